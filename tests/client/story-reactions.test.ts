/** Reactions to stories: how they fly, how the owner hears of them, and the panel that tells who has watched. */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { kvdChatStory, type StoryViewer } from '../../src/stories/lists/story-model.ts'
import { kvdStoryPreviewAttach187, kvdStoryResetPreviews187 } from '../../src/stories/rail/cover-previews.ts'
import {
  fewerRuns,
  kvdStoryFlightQueue187,
  kvdStoryRuns187,
  type ReactionRun,
} from '../../src/stories/reactions/flight-queue.ts'
import { kvdChatStoryListenForReactions, kvdStoryReactionReader187 } from '../../src/stories/reactions/reaction-feed.ts'
import { kvdChatStoryFlyReaction } from '../../src/stories/reactions/reaction-flights.ts'
import { kvdStoryGlyph187 } from '../../src/stories/reactions/story-reactions.ts'
import { kvdChatStoryOwnerViewers } from '../../src/stories/reactions/viewers-panel.ts'
import { atOnce } from './at-once.ts'
import { sampleState, site, startPage } from './fixtures.ts'
import { storyOf } from './story-fixtures.ts'

/**
 * The count of 4 is what the summary under the story shows until a list of viewers has arrived.
 */
const story = storyOf('Anna', { view_count: 4 })
/**
 * An inline picture decodes without a request, so the tests over the open story depend on no image
 * from the site.
 */
const picture = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" width="90" height="160"/>')}`

beforeEach(() => {
  startPage()
  chat.state = sampleState({ stories_supported: 1, story_reactions_supported: 1, stories_csrf: 's1' })
})

// The dialog is closed before its reference is dropped, and real timers come back even when a test
// on a fake clock fails halfway. Mocks are restored last, among them the one for matchMedia.
afterEach(() => {
  kvdChatStory.dialog?.close()
  kvdChatStory.dialog = null
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Given a parent, it counts the flights inside that element alone. This tells a flight over the
 * dialog from one over a card or inside the frame.
 */
const flights = (parent: Element = document.body) => [...parent.querySelectorAll<HTMLElement>('.kvdStoryFlight187')]
const heart = (count: number): ReactionRun => ({ key: 'heart', count })

describe('flights', () => {
  // Ids are shared by the whole document, and url(#id) finds the first element that bears the id.
  // Two badges with the same ids would both paint from the first one and could lose their colours
  // when it is hidden or removed.
  test('every badge paints with definitions of its own', () => {
    const copies = [kvdStoryGlyph187('care')!, kvdStoryGlyph187('care')!]
    // For both copies this gathers the ids their markup refers to and the ids it defines, so that
    // the two lists can be compared.
    const [first, second] = copies.map(({ outerHTML }) => ({
      used: [...outerHTML.matchAll(/url\(#([^)]+)\)/g)].map(([, id]) => id),
      own: [...outerHTML.matchAll(/ id="([^"]+)"/g)].map(([, id]) => id),
    }))
    // Equal sets mean that the second badge refers to nothing outside itself and defines nothing
    // it does not use.
    expect(new Set(second!.own)).toEqual(new Set(second!.used))
    expect(first!.own.filter((id) => second!.own.includes(id))).toEqual([])
    // The name toString is there because a plain object inherits it: a bare lookup by key would
    // return a function instead of nothing.
    expect(['', 'toString', 'star', null].map(kvdStoryGlyph187)).toEqual([null, null, null, null])
  })

  test('only rows that make sense become flights', () => {
    // A missing count means one, so like becomes a run of 1. A count of 0 or 1.5 is no number of
    // flights, and its row is dropped rather than rounded.
    const rows = [{ key: 'like' }, { key: 'wow', count: 2 }, { key: 'heart', count: 0 }, { key: 'sad', count: 1.5 }]
    // The added entries are an inherited property name, a null and a bare string. They must fall
    // out without an exception, and the good rows keep their order.
    expect(kvdStoryRuns187([...rows, { key: 'constructor' }, null, 'like'])).toEqual([
      { key: 'like', count: 1 },
      { key: 'wow', count: 2 },
    ])
    expect(kvdStoryRuns187(undefined)).toEqual([])
  })

  test('of hundreds a share flies, mixed as they came', () => {
    const like = (count: number): ReactionRun => ({ key: 'like', count })
    // 150 reactions share 24 places, 0.16 for each. The 99 hearts come to 15.84, so 16, and the 50
    // to 8; the single like comes to 0.16 and gets none. The two runs of hearts stay apart,
    // because joining them would lose the order in which they came.
    expect(fewerRuns([heart(99), like(1), heart(50)], 24)).toEqual([heart(16), heart(8)])
    // Three reactions are below the limit of 24, so nothing is scaled and the lone like survives.
    expect(fewerRuns([heart(2), like(1)], 24)).toEqual([heart(2), like(1)])
    expect(fewerRuns([], 24)).toEqual([])
  })

  test('they start with a burst and go on unevenly', () => {
    vi.useFakeTimers()
    const starts: number[] = []
    const drained = vi.fn()
    let isSeen = false
    // It notes the moment of the start and returns null, so no element is in the air and the test
    // measures the timing of the queue alone. Date runs on the fake clock too.
    const fly = () => (starts.push(Date.now()), null)
    const queue = kvdStoryFlightQueue187(() => isSeen, fly, drained)
    const runs = [heart(4), heart(2), { key: 'like', count: 4 } as const]
    queue.append(runs)
    queue.resume()
    // Five seconds pass with nobody looking. No flight may start, and none of the waiting ones may
    // be lost.
    vi.advanceTimersByTime(5000)
    expect(starts).toEqual([])
    isSeen = true
    // The first gap is measured from here, not from the append, since the unseen time must not
    // count as waiting.
    const from = Date.now()
    queue.resume()
    vi.advanceTimersByTime(5000)
    const gaps = starts.map((start, at) => start - (starts[at - 1] ?? from))
    // Ten gaps for 4 + 2 + 4 reactions. After a pause of 760 come three close starts, then wider
    // and uneven ones. They add up to 2805, well within the 5000 that pass.
    expect(gaps).toEqual([760, 80, 100, 125, 315, 355, 240, 305, 210, 315])
    expect(drained).toHaveBeenCalledOnce()
    // The first run still holds 4 afterwards: the queue counts down on its own copy, so a caller
    // may keep its runs and hand them in again.
    expect([queue.busy, runs[0]!.count]).toEqual([false, 4])
  })

  test('what nobody can see waits in the air, and flies on from there', async () => {
    const drained = vi.fn()
    let isSeen = true
    // Here real flights are used on the real clock, because the point is what becomes of their
    // animations during a pause.
    const fly = (key: string, slot: number) => kvdChatStoryFlyReaction(document.body, key, null, slot)
    const queue = kvdStoryFlightQueue187(() => isSeen, fly, drained)
    queue.append([heart(1)])
    queue.resume()
    await vi.waitFor(() => expect(flights()).toHaveLength(1))
    isSeen = false
    queue.pause()
    const [flight] = flights()
    // One flight consists of four animations, counting those of its descendants. All must stop
    // together, or its parts would drift apart after the pause.
    expect(flight!.getAnimations({ subtree: true }).map(({ playState }) => playState)).toEqual(Array(4).fill('paused'))
    // Without visibilityProperty, checkVisibility would ignore visibility: hidden and could call a
    // hidden flight visible.
    expect(flight!.checkVisibility({ visibilityProperty: true })).toBe(false)
    isSeen = true
    queue.resume()
    expect(flight!.checkVisibility({ visibilityProperty: true })).toBe(true)
    // The queue reports itself drained when the last flight has landed, not when it has started,
    // so no element may be left at this moment.
    await vi.waitFor(() => expect(drained).toHaveBeenCalledOnce())
    expect(flights()).toEqual([])
  })
})

test('the reader goes on from where it was, and only while somebody looks', async () => {
  vi.useFakeTimers()
  const accept = vi.fn()
  const unavailable = vi.fn()
  let isSeen = true
  // In turn: a failure, a first answer, one whose cursor stands still, one whose cursor goes back,
  // and one that moves on. Only the second and the last may reach accept.
  const answers = [
    { ok: false, err: 'busy' },
    { ok: true, cursor: 7, reactions: [{ key: 'heart', count: 2 }] },
    { ok: true, cursor: 7, reactions: [{ key: 'heart' }] },
    { ok: true, cursor: 6, reactions: [] },
    { ok: true, cursor: 9, reactions: [{ key: 'like' }] },
  ]
  site.answer('story_reactions', () => atOnce(answers.shift()!))
  const yes = () => true
  const reader = kvdStoryReactionReader187(story.id, yes, () => isSeen, yes, accept, unavailable, 1000)
  reader.wake()
  // Five questions fit into this time at a pace of 1000. It must end before a sixth, for which no
  // answer is left in the list.
  await vi.advanceTimersByTimeAsync(4500)
  const asked = site.asked('story_reactions').map(({ query }) => [query.get('replay'), query.get('after')])
  // After the failure there is still no cursor, so the reader asks for the replay once more. From
  // then on it asks after 7; the answer with cursor 6 does not move it back.
  expect(asked).toEqual([
    ['1', null],
    ['1', null],
    [null, '7'],
    [null, '7'],
    [null, '7'],
  ])
  // The second argument tells earlier reactions from new ones: true for the replay, false for what
  // came after it. The heart that arrived with an unchanged cursor is missing, since it would
  // otherwise fly twice.
  expect(accept.mock.calls).toEqual([
    [[heart(2)], true],
    [[{ key: 'like', count: 1 }], false],
  ])
  // Trouble is reported when it begins and again when it ends. The three good answers after the
  // recovery cause no further calls.
  expect(unavailable.mock.calls).toEqual([
    [true, 'busy'],
    [false, undefined],
  ])
  // Waking the reader is not enough while nobody looks: the count of questions stays at 5 for as
  // long as the condition is false.
  isSeen = false
  reader.wake()
  await vi.advanceTimersByTimeAsync(5000)
  expect(site.asked('story_reactions')).toHaveLength(5)
  reader.stop()
})

/** The member's own story, open as the viewer opens it. */
async function openOwnStory() {
  // The viewer keeps the story and its archive flag on the dialog element itself, so both are set
  // here before anything reads them.
  const dialog = Object.assign(document.createElement('dialog'), { story, archived: false }) as StoryViewer
  const media = new Image()
  const plane = document.createElement('div')
  media.src = picture
  plane.className = 'kvdStoryFlightPlane187'
  plane.style.cssText = 'inset:0'
  // Waiting for the decoding gives the picture its size before it is laid out in the dialog.
  await media.decode()
  const sync = vi.fn()
  const viewers = kvdChatStoryOwnerViewers(dialog, story, 'anna', media, sync, () => {})
  // The picture goes in first. A later test relies on this when it checks that collapsing the
  // panel puts it back as the first child.
  dialog.append(media, plane, viewers.summary, viewers.panel)
  page.panel.append(dialog)
  kvdChatStory.dialog = dialog
  // The dialog must already be in the document here, because showModal throws on one that is not
  // connected.
  dialog.showModal()
  return { dialog, media, viewers, sync }
}

describe('over the open story', () => {
  test('earlier reactions fly before it may end, new ones as they come', async () => {
    // The answer is built anew for each question from these two variables, so a test can let
    // something happen on the site by changing them.
    let reactions = [{ key: 'wow' }]
    let cursor = 1
    site.answer('story_reactions', () => ({ ok: true, cursor, reactions }))
    const { dialog, media, viewers } = await openOwnStory()
    const done = vi.fn()
    const listener = kvdChatStoryListenForReactions(dialog, story, 'anna', media, viewers, done)!
    // The end is held from the start, before any answer is in, or a short story could be over
    // before its earlier reactions are known.
    expect(listener.holdsEnd).toBe(true)
    await vi.waitFor(() => expect(flights(dialog).map(({ dataset }) => dataset.reaction)).toEqual(['wow']))
    await vi.waitFor(() => expect(done).toHaveBeenCalledOnce())
    expect(listener.holdsEnd).toBe(false)
    // Replayed reactions tell nothing new about the viewers, so they must not cause a question for
    // the list.
    expect(site.asked('story_viewers')).toHaveLength(0)
    // The cursor has to rise along with the new row. With cursor 1 unchanged, the answer would
    // count as already seen and sad would not fly.
    reactions = [{ key: 'sad' }]
    cursor = 2
    await vi.waitFor(() => expect(flights(dialog).map(({ dataset }) => dataset.reaction)).toEqual(['sad']))
    expect(site.asked('story_viewers')).toHaveLength(1)
    // Closing the dialog has to clear the air as well, even though a flight may be under way.
    dialog.close()
    await vi.waitFor(() => expect(flights(dialog)).toEqual([]))
  })

  test('a story without a feed may end at once', async () => {
    // If this failure did not call done, the story would wait for a replay that cannot come.
    site.answer('story_reactions', { ok: false, err: 'story_not_found' })
    const { dialog, media, viewers } = await openOwnStory()
    const done = vi.fn()
    const listener = kvdChatStoryListenForReactions(dialog, story, 'anna', media, viewers, done)!
    await vi.waitFor(() => expect(done).toHaveBeenCalledOnce())
    expect(listener.holdsEnd).toBe(false)
  })

  test('who wants no motion gets the list alone', async () => {
    // An EventTarget lets the code under test listen for changes as on a real media query list,
    // while matches stays true whatever is asked.
    const still = Object.assign(new EventTarget(), { matches: true }) as MediaQueryList
    vi.spyOn(window, 'matchMedia').mockReturnValue(still)
    let cursor = 1
    // The cursor rises with each question, so the answers count as new. That no flight appears is
    // then due to the wish for no motion and not to a stale cursor.
    site.answer('story_reactions', () => ({ ok: true, cursor: cursor++, reactions: [{ key: 'wow' }] }))
    const { dialog, media, viewers } = await openOwnStory()
    const listener = kvdChatStoryListenForReactions(dialog, story, 'anna', media, viewers, () => {})!
    expect(listener.holdsEnd).toBe(false)
    await vi.waitFor(() => expect(site.asked('story_viewers')).toHaveLength(1))
    // Without flights there is nothing to replay, so the first question already leaves it out. New
    // reactions still refresh the list of viewers.
    expect(site.asked('story_reactions')[0]!.query.has('replay')).toBe(false)
    expect(flights()).toEqual([])
  })
})

describe('the viewers', () => {
  const text = (root: Element, name: string) => root.querySelector(`.kvdChatStoryOwner${name}`)!.textContent!.trim()
  const badges = (root: Element) => [...root.querySelectorAll('[role="img"]')].map((badge) => badge.ariaLabel)

  test('stand in their order; who felt something comes first under the story', async () => {
    const { viewers } = await openOwnStory()
    expect([text(viewers.summary, 'Count'), text(viewers.panel, 'Notice')]).toEqual(['4 néző', 'Betöltés…'])
    // A failed question changes the notice in the panel, while the count of 4 from the story
    // stays, being still the best number known.
    site.answer('story_viewers', { ok: false, err: 'server_error' })
    viewers.refresh()
    await vi.waitFor(() => expect(text(viewers.panel, 'Notice')).toBe('A megtekintők listája nem tölthető be.'))
    expect(text(viewers.summary, 'Count')).toBe('4 néző')
    // The repeated like shows once, and the two entries that name no reaction fall out. Two badges
    // remain, in the order of their first appearance.
    const reactions = ['like', 'heart', 'like', 'constructor', 3]
    const rows = [{ name: 'Bence' }, { name: 'Réka', viewed: false, reactions }, { name: '' }, null]
    site.answer('story_viewers', { ok: true, viewers: rows })
    viewers.refresh()
    // Four rows make one viewer: Réka is marked as not having viewed, and the nameless row and the
    // null are dropped. Réka is still listed for her reactions.
    await vi.waitFor(() => expect(text(viewers.summary, 'Count')).toBe('1 néző'))
    // The summary has Réka in front because she reacted, although Bence stands first in the
    // answer. The panel below keeps the order of the answer.
    expect([text(viewers.summary, 'Name'), badges(viewers.summary)]).toEqual(['Réka', ['Tetszik', 'Szív']])
    const names = [...viewers.panel.querySelectorAll('.kvdChatStoryOwnerPerson b')].map((name) => name.textContent)
    expect(names).toEqual(['Bence', 'Réka'])
  })

  test('what is asked while a question is out becomes one more question', async () => {
    // The resolvers are kept, so the test decides when a question is answered and can hold it open
    // meanwhile.
    const answers: ((answer: Record<string, unknown>) => void)[] = []
    site.answer('story_viewers', () => new Promise((resolve) => answers.push(resolve)))
    const { viewers } = await openOwnStory()
    // The first call asks; the other three find that question open and are merged into a single
    // one that follows it.
    for (let i = 0; i < 4; i++) viewers.refresh()
    await vi.waitFor(() => expect(answers).toHaveLength(1))
    answers[0]!({ ok: true, viewers: [] })
    await vi.waitFor(() => expect(answers).toHaveLength(2))
    answers[1]!({ ok: true, viewers: [{ name: 'Bence' }] })
    await vi.waitFor(() => expect(text(viewers.panel, 'Total')).toBe('1 néző'))
    // The second answer leaves nothing to ask, so the chain ends at two and does not go on by
    // itself.
    expect(answers).toHaveLength(2)
    const place = (selector: string) => viewers.summary.querySelector(selector)!.getBoundingClientRect()
    expect(place('.kvdChatStoryOwnerCount').left).toBeGreaterThan(place('.kvdPelorixAvatar').right)
  })

  test('while their panel is open, the story waits in a frame and its reactions can be played again', async () => {
    const { dialog, media, viewers, sync } = await openOwnStory()
    const replay = viewers.panel.querySelector<HTMLButtonElement>('[aria-label="Reakciók lejátszása"]')!
    // There is nothing to play until setReplay has handed over some runs.
    expect(replay.disabled).toBe(true)
    viewers.setReplay([heart(1)])
    viewers.summary.click()
    // The picture itself is moved into the frame, not copied, so it has to be put back when the
    // panel closes.
    expect([viewers.expanded, media.parentElement!.className]).toEqual([true, 'kvdChatStoryOwnerFrame'])
    // The summary that was clicked is now hidden, so the focus must move into the panel or a
    // keyboard user would lose their place.
    expect([viewers.summary.checkVisibility(), document.activeElement!.ariaLabel]).toEqual([
      false,
      'Vissza a történethez',
    ])
    // Two rounds show that playing does not use up the stored runs, and that the button is freed
    // only when the flights are over.
    for (let round = 1; round <= 2; round++) {
      replay.click()
      expect(replay.disabled).toBe(true)
      await vi.waitFor(() => expect(flights(media.parentElement!)).toHaveLength(1))
      await vi.waitFor(() => expect(replay.disabled).toBe(false))
    }
    // Earlier calls are forgotten here, so that the one counted below belongs to the collapse.
    sync.mockClear()
    viewers.collapse()
    expect([dialog.firstElementChild, document.activeElement]).toEqual([media, viewers.summary])
    expect(sync).toHaveBeenCalledOnce()
  })
})

test('a new cover card goes on where the old one was, unless a dialog covers it', async () => {
  let cursor = 5
  site.answer('story_reactions', () => ({ ok: true, cursor, reactions: [{ key: 'like' }] }))
  const card = () => {
    const plane = document.createElement('div')
    plane.className = 'kvdStoryCardFlight187'
    const home = document.createElement('div')
    // Fixed at the highest z-index, the card cannot be covered by ordinary elements of the page. A
    // modal dialog still covers it, because that stands in the top layer.
    home.style.cssText = 'position:fixed;z-index:2147483647;inset:0 auto auto 0;width:96px;height:178px'
    home.append(plane)
    document.body.append(home)
    kvdStoryPreviewAttach187(plane, story, 'anna')
    return plane
  }
  const first = card()
  await vi.waitFor(() => expect(flights(first)).toHaveLength(1))
  const dialog = document.createElement('dialog')
  document.body.append(dialog)
  dialog.showModal()
  await vi.waitFor(() => expect(flights(first)).toHaveLength(0))
  // The old card leaves while the dialog is open, and its successor is attached before the dialog
  // closes. The place in the feed must therefore outlive the element.
  first.parentElement!.remove()
  const second = card()
  dialog.close()
  await vi.waitFor(() => expect(site.asked('story_reactions')).toHaveLength(2))
  // Asking after 5, with no replay flying, shows that the second card took over the cursor of the
  // first. With the cursor still at 5, the like is not flown again.
  expect(site.asked('story_reactions')[1]!.query.get('after')).toBe('5')
  expect(flights(second)).toHaveLength(0)
  cursor = 6
  await vi.waitFor(() => expect(flights(second)).toHaveLength(1))
  // The reset has to remove flights at once, without waiting for them to land.
  kvdStoryResetPreviews187()
  expect(flights(second)).toHaveLength(0)
})
