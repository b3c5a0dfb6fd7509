/** Answers and reactions to another member's story, from the line under it to the row in the conversation. */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { qxDraftKey, qxRestoreDraftFor } from '../../src/composer/box/drafts.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { kvdQxOfflineQueueLoad } from '../../src/composer/sending/send-queue.ts'
import { chat } from '../../src/core/chat.ts'
import { recall } from '../../src/core/device/device-store.ts'
import { $, page, publish } from '../../src/core/page.ts'
import type { State } from '../../src/core/records.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { addMessages } from '../../src/message-view/rows/message-row.ts'
import { messageRows } from '../../src/message-view/rows/row-lookup.ts'
import { kvdChatGroupIncomingMessages } from '../../src/message-view/rows/runs.ts'
import { kvdChatStoryReplyPreview } from '../../src/message-view/rows/story-preview.ts'
import { kvdChatStory } from '../../src/stories/lists/story-model.ts'
import { kvdChatStoryVisible } from '../../src/stories/lists/visible-stories.ts'
import { kvdChatStoryReplyBar, type StoryReplyBar } from '../../src/stories/viewer/reply-bar.ts'
import { atOnce } from './at-once.ts'
import {
  loseNetwork,
  message,
  openFirstConversation,
  sampleState,
  site,
  startPage,
  type SentRequest,
} from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { storyOf } from './story-fixtures.ts'

/**
 * Story ids here are 32 lowercase hexadecimal digits, the form that a nonce must contain to be
 * recognised further below.
 */
const id = '0123456789abcdef'.repeat(2)
const story = storyOf('Bence', { id })
/**
 * Both names have to be among the members for an answer to go out. A later test leaves one away to
 * provoke a refusal.
 */
const conversation = { ok: true, conversation_id: 1, my_can_write: 1, target: 'bence', members: ['Bence', 'anna'] }

let dialog: HTMLDialogElement
let status: HTMLElement
let bar: StoryReplyBar

/**
 * Calling it again replaces the dialog and builds a new bar for the same story, as when a member
 * comes back to it. What the modules and the device keep survives, and several tests depend on
 * that.
 */
function openBar(fields: Partial<State> = {}): void {
  chat.state = sampleState({ stories_csrf: 'secret', story_reaction_batch_supported: 1, ...fields })
  page.panel.innerHTML = '<dialog class="kvdChatStoryDialog kvdChatStoryViewer"><p></p></dialog>'
  dialog = page.panel.querySelector('dialog')!
  status = dialog.querySelector('p')!
  bar = kvdChatStoryReplyBar(
    dialog,
    story,
    'anna',
    status,
    () => {},
    () => {},
  )
  dialog.append(bar.form)
  dialog.showModal()
}

beforeEach(() => {
  startPage()
  connectRooms()
  site.answer('create_private', () => atOnce(conversation))
  site.answer('send', () => atOnce({ ok: true }))
})

// The real clock returns before the dialog closes, so that whatever the closing sets off does not
// hang on timers nobody advances.
afterEach(() => {
  vi.useRealTimers()
  dialog?.close()
})

/**
 * Only these three are faked. Date and the other timers stay real, and tests that use this clock
 * move it on by hand.
 */
const useOwnClock = () => vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
const tap = (...keys: string[]) => {
  for (const key of keys) bar.form.querySelector<HTMLElement>(`[data-reaction="${key}"]`)!.click()
}
const sent = () => site.asked('send').map(({ body }: SentRequest) => body)
/**
 * The pattern is anchored at both ends, so extra text in a nonce fails. Tags are pieces of a
 * regular expression, which is why their dots are escaped.
 */
const nonceOf = (tag: string) => expect.stringMatching(new RegExp(`^story\\.image\\.${id}\\.${tag}$`))

test('taps in a row go out as one message, soon after the last and not long after the first', async () => {
  useOwnClock()
  openBar()
  // Taps fall at 0, 100, 200 and 300, and the sad one at 400. From the first on, the story must
  // not end, because a message is still owed.
  for (const key of ['heart', 'heart', 'like', 'wow']) {
    tap(key)
    expect(bar.holdsEnd).toBe(true)
    await vi.advanceTimersByTimeAsync(100)
  }
  tap('sad')
  // One tap alone waits 180, which would put the sending at 580. The batch may not wait longer
  // than 480 after its first tap, so it leaves at 479 + 1.
  await vi.advanceTimersByTimeAsync(79)
  expect(sent()).toHaveLength(0)
  await vi.advanceTimersByTimeAsync(1)
  // One message carries five codes in the order of the taps, the repeated heart included. Its body
  // and the r1 in its nonce come from the first reaction, so it still reads as a heart where the
  // codes are not understood.
  expect(sent()).toEqual([
    expect.objectContaining({
      conversation_id: 1,
      body: '❤️',
      client_nonce: nonceOf('r1\\.[0-9a-f]{29}'),
      story_reaction_codes: ['1', '1', '2', '5', '6'],
      story_reaction_owner: 'anna',
    }),
  ])
  expect(status.textContent).toBe('Reakció elküldve.')
  // With 64 taps the batch is full and leaves without any wait: advancing by 0 is enough.
  tap(...Array.from({ length: 64 }, () => 'care'))
  await vi.advanceTimersByTimeAsync(0)
  expect(sent()).toHaveLength(2)
})

// The mark r1. with 29 digits is as long as the 32 digits of a plain answer, so both kinds of
// nonce have the same length. The mark is used only where the server says it knows reactions.
test.each([
  ['knows reactions', { story_reactions_supported: 1 }, ['r1\\.[0-9a-f]{29}', 'r2\\.[0-9a-f]{29}']],
  ['knows only answers', {}, ['[0-9a-f]{32}', '[0-9a-f]{32}']],
] as const)('a server that %s gets a message for each', async (_, fields, tags) => {
  openBar({ story_reaction_batch_supported: 0, ...fields })
  tap('heart', 'like')
  await vi.waitFor(() => expect(sent()).toHaveLength(2))
  expect(sent().map(({ client_nonce }) => client_nonce)).toEqual(tags.map(nonceOf))
  // A server that does not take batches must not be sent the field with the codes.
  expect(sent()[1]).not.toHaveProperty('story_reaction_codes')
})

test('a passing trouble costs no reaction, a refusal those that wait', async () => {
  useOwnClock()
  openBar({ story_reaction_batch_supported: 0 })
  // The first three answers belong to the heart: two failures that may pass, then success. The
  // fourth refuses the like for good.
  const answers = [{ err: 'server_timeout' }, { err: 'server_error' }, { ok: true }, { err: 'story_not_found' }]
  site.answer('send', () => atOnce({ ok: false, ...answers.shift() }))
  tap('heart')
  // Sendings are due at 180, then 360 later at 540, then 720 later at 1260. At 1259 there are two,
  // and one step further comes the third.
  await vi.advanceTimersByTimeAsync(180 + 360 + 719)
  expect(sent()).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(1)
  // All three attempts bear one nonce, by which they can be known as the same message if an
  // earlier one did arrive.
  expect(new Set(sent().map(({ client_nonce }) => client_nonce)).size).toBe(1)
  expect(status.textContent).toBe('Reakció elküldve.')
  tap('like', 'sad')
  await vi.advanceTimersByTimeAsync(5000)
  // Three attempts for the heart and one for the like make four. The sad one waiting behind it is
  // given up, since the story is gone for it too; five seconds would have been enough to send it.
  expect([sent().length, status.textContent]).toEqual([4, 'Ez a történet már nem érhető el.'])
})

test('an answer that failed stays in its field and keeps its nonce until it is changed', async () => {
  openBar()
  // The first answer lacks anna among its members, so the bar refuses before anything is sent. The
  // other two let the message go on.
  const answers = [{ ...conversation, members: ['Bence'] }, conversation, conversation]
  site.answer('create_private', () => atOnce(answers.shift()!))
  let field = bar.form.querySelector('input')!
  const send = async (expected: string) => {
    // The status is emptied first, because the same failure text is expected twice and the old one
    // would pass for the new.
    status.textContent = ''
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(status.textContent).toBe(expected))
  }
  // The spaces around the text are cut off on sending, as the list of bodies below shows.
  await userEvent.fill(field, ' Szép! ')
  expect(bar.paused).toBe(true)
  await send('Erre a történetre már nem válaszolhatsz.')
  site.answer('send', { ok: false, err: 'server_error' })
  await send('A válasz nem küldhető el. Próbáld újra.')

  // The story closes meanwhile, and is opened again.
  dialog.close()
  openBar()
  // The new bar has a field of its own, already filled with the text that failed. Nothing is typed
  // before the next Enter.
  field = bar.form.querySelector('input')!
  field.focus()
  await send('A válasz nem küldhető el. Próbáld újra.')
  site.answer('send', { ok: true })
  await userEvent.fill(field, 'Hol ez?')
  await send('Válasz elküldve.')
  expect(sent().map(({ body }) => body)).toEqual(['Szép!', 'Szép!', 'Hol ez?'])
  // The two attempts at Szép! share a nonce, even across closing and reopening; the changed text
  // gets another. Three messages thus have two nonces.
  expect(new Set(sent().map(({ client_nonce }) => client_nonce)).size).toBe(2)
  // Four presses of Enter cost three questions for the conversation, so one already found is used
  // again.
  expect([field.value, bar.paused, site.asked('create_private').length]).toEqual(['', false, 3])
})

test('what was sent goes out although the story is closed, but not for another member', async () => {
  let open = () => {}
  // The question stays open until the test calls open, which stands for the newest one. The story
  // can thus be closed while the conversation is still unknown.
  site.answer('create_private', () => new Promise((done) => (open = () => done(atOnce(conversation)))))
  openBar()
  await userEvent.fill(bar.form.querySelector('input')!, 'Szia!')
  await userEvent.keyboard('{Enter}')
  tap('heart')
  dialog.close()
  // The answer and the heart wait for the same conversation, and a single question serves both.
  await vi.waitFor(() => expect(site.asked('create_private')).toHaveLength(1))
  open()
  await vi.waitFor(() =>
    expect(
      sent()
        .map(({ body }) => body)
        .sort(),
    ).toEqual(['Szia!', '❤️']),
  )

  useOwnClock()
  openBar()
  tap('like')
  dialog.close()
  await vi.advanceTimersByTimeAsync(1000)
  expect(site.asked('create_private')).toHaveLength(2)
  // Another member is signed in when the conversation arrives. The like was tapped by anna and
  // must not go out in Réka's name, so the count stays at the two from before.
  chat.state = sampleState({ me: 'Réka', stories_csrf: 'other' })
  open()
  await vi.advanceTimersByTimeAsync(5000)
  expect(sent()).toHaveLength(2)
})

// The expected pair is the draft in the box of conversation 1 and the number of sendings. A
// refusal puts the text back for the member; a trouble of the server leads to a second sending and
// leaves the box empty.
test.each([
  ['waits in the box when it is refused', { ok: false, err: 'blocked' }, ['Merre jártál?', 1]],
  ['goes again under its name when the site may have it', { ok: false, err: 'server_error' }, ['', 2]],
])('an answer that fails behind a closed story %s', async (_, failure, expected) => {
  let fail = () => {}
  site.answer('send', () => new Promise((done) => (fail = () => done(atOnce(failure)))))
  openBar({ stories_supported: 1 })
  await userEvent.fill(bar.form.querySelector('input')!, 'Merre jártál?')
  bar.form.requestSubmit()
  await vi.waitFor(() => expect(sent()).toHaveLength(1))
  dialog.close()
  openBar({ stories_supported: 1 })
  // The same text is submitted again while its first sending is still out. It must join that one
  // and not become a second message, which the count of 1 below confirms.
  bar.form.requestSubmit()
  dialog.close()
  expect([recall(qxDraftKey(1)), sent().length]).toEqual(['', 1])
  // The good answer is set before the first one fails, so that a repeated sending already meets
  // it.
  site.answer('send', { ok: true })
  fail()
  await vi.waitFor(() => expect([recall(qxDraftKey(1)), sent().length]).toEqual(expected))
  // Body and nonce together give one distinct value, so the repeated sending is the same message
  // and not a new one.
  expect(new Set(sent().map(({ body, client_nonce }) => `${body} ${client_nonce}`)).size).toBe(1)
  // Once the second sending has succeeded, nothing may stay in the queue, or it would go out yet
  // again.
  await vi.waitFor(() => expect(kvdQxOfflineQueueLoad()).toEqual([]))
})

// The last column says whether the story closes before the failure or after it. Both orders must
// end with the text kept, since the member may leave at either moment.
test.each([
  ['create_private', 'the line is weak and the story closed', new Error('no network'), true],
  ['create_private', 'the line is weak, and then the story closes', new Error('no network'), false],
  ['send', 'the story is deleted meanwhile', { ok: false, err: 'story_not_found' }, true],
])(
  'first words to somebody wait for their conversation when %s fails: %s',
  async (asked, _, failure, isClosedFirst) => {
    kvdQxNetMark(true)
    // With no conversations there is no box that could take the text, so it has to be kept under
    // the name of the other member.
    openBar({ stories_supported: 1, conversations: [] })
    let fail = () => {}
    site.answer(asked, () => new Promise((done) => (fail = () => done(failure))))
    await userEvent.fill(bar.form.querySelector('input')!, 'Szia, hol ez?')
    bar.form.requestSubmit()
    await vi.waitFor(() => expect(site.asked(asked)).toHaveLength(1))
    // A dialog fires its close event later than the call to close(), so the promise waits for the
    // event. Listeners that the bar added earlier have then run.
    const close = () =>
      new Promise((closed) => {
        dialog.addEventListener('close', closed)
        dialog.close()
      })
    if (isClosedFirst) await close()
    fail()
    if (!isClosedFirst) {
      await vi.waitFor(() => expect(status.textContent).toContain('nem küldhető el'))
      await close()
    }
    await vi.waitFor(() => expect($('kvdPelorixDialogBody')!.textContent).toContain('A válaszod megmaradt'))

    // Another page, in which the two begin to talk.
    const kept = Object.entries(localStorage)
    startPage()
    for (const [key, value] of kept) localStorage.setItem(key, value)
    openFirstConversation()
    qxRestoreDraftFor(1)
    // The text has moved from the key of the name to the box of the conversation, and the old key
    // is empty. Left in both places, it could turn up a second time.
    expect([composerInput()!.value, recall(qxDraftKey('@bence'))]).toEqual(['Szia, hol ez?', ''])
  },
)

test('a mouse that moves the line holds the story and presses nothing', async () => {
  openBar()
  // The events are made by script, and no real pointer stands behind them. The real
  // setPointerCapture would throw for an unknown pointer.
  vi.spyOn(bar.form, 'setPointerCapture').mockReturnValue()
  const heart = bar.form.querySelector('[data-reaction="heart"]')!
  const mouse = (type: string, clientX: number) =>
    heart.dispatchEvent(new PointerEvent(type, { pointerType: 'mouse', clientX, bubbles: true }))
  // A detail of 1 marks a click made with a pointer. Clicks from the keyboard or from click() have
  // 0.
  const click = () => heart.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true }))
  mouse('pointerdown', 200)
  // Six pixels are still a trembling hand, not a pull, so the story goes on.
  mouse('pointermove', 194)
  expect(bar.paused).toBe(false)
  mouse('pointermove', 150)
  // From 200 to 150 the mouse has gone 50 to the left, and the line has scrolled by the same 50.
  expect([bar.paused, bar.form.scrollLeft]).toEqual([true, 50])
  mouse('pointerup', 150)
  // Browsers send a click after the button is released even at the end of a pull. It must be
  // swallowed: holdsEnd stays false because no reaction is waiting.
  click()
  expect(bar.holdsEnd).toBe(false)
  await vi.waitFor(() => expect(bar.paused).toBe(false))
  // A press without movement still counts as a tap, so the swallowing ends with the pull that
  // caused it.
  mouse('pointerdown', 200)
  mouse('pointerup', 200)
  click()
  await vi.waitFor(() => expect(sent()).toHaveLength(1))
})

test('story and line stand above the keyboard for as long as it is open', async () => {
  const phone = { native: true, keyboardOpen: true, viewportHeight: 480.4, viewportOffsetTop: 0 }
  // The snapshot returns the same object each time, so changing a field of it below is enough to
  // change what the bar reads.
  publish('KVDMobileLayoutControllerV780', { snapshot: () => phone })
  openBar()
  const isLifted = () => dialog.classList.contains('kvdChatStoryKeyboard')
  // An open keyboard alone lifts nothing; the field of this bar must have the focus first.
  expect(isLifted()).toBe(false)
  bar.form.querySelector('input')!.focus()
  // The height of 480.4 is taken as 480 whole pixels. The field ends at 474, which leaves 6 below
  // it.
  expect([isLifted(), dialog.getBoundingClientRect().height]).toEqual([true, 480])
  const { bottom } = bar.form.querySelector('input')!.getBoundingClientRect()
  expect(bottom).toBe(474)
  // The keyboard closes after the field was left.
  bar.form.querySelector('input')!.blur()
  // Leaving the field must not drop the dialog while the keyboard still covers the lower part of
  // the screen.
  expect(isLifted()).toBe(true)
  phone.keyboardOpen = false
  // The changed snapshot is noticed through this event, so the field has to be changed before it
  // is sent.
  window.dispatchEvent(new Event('KVDMobileViewportChanged'))
  expect(isLifted()).toBe(false)
  publish('KVDMobileLayoutControllerV780', undefined)
})

test('so do those that are sent while the loss of the network is known', async () => {
  openBar({ stories_supported: 1, conversations: [] })
  const { owner } = kvdChatStory
  // The list of stories is shared by the tests, so it is put back in a hook that also runs when an
  // expectation fails.
  onTestFinished(() => void Object.assign(kvdChatStory, { owner, server: false, items: [] }))
  Object.assign(kvdChatStory, { owner: 'anna', server: true, items: [story] })
  // This makes sure that the story counts as visible before the network goes, so that what follows
  // is due to the loss alone.
  expect(kvdChatStoryVisible()).toHaveLength(1)
  await userEvent.fill(bar.form.querySelector('input')!, 'Szia, hol ez?')
  await loseNetwork()
  bar.form.requestSubmit()
  // With the loss already known, the member is told at once, and the text is stored under the name
  // when the story closes.
  expect(status.textContent).toContain('internetkapcsolat kell')
  dialog.close()
  await vi.waitFor(() => expect(recall(qxDraftKey('@bence'))).toBe('Szia, hol ez?'))
  kvdQxNetMark(true)
})

test('who is no friend of the author reads why nothing can be sent', async () => {
  openBar({ friendships: { Bence: 'outgoing' } })
  const reason = 'A válaszhoz előbb vissza kell igazolni az ismerősjelölést.'
  tap('heart')
  expect([status.textContent, bar.holdsEnd]).toEqual([reason, false])
  // Emptied, so that the same reason below must have been written by the click into the field.
  status.textContent = ''
  await userEvent.click(bar.form.querySelector('input')!)
  expect([status.textContent, bar.form.querySelector('input')!.readOnly]).toEqual([reason, true])
  // The refusal comes from the friendship known on this page; the site is not asked at all.
  expect(site.requests).toHaveLength(0)
})

/**
 * The id of the story can be replaced, for a nonce with a malformed id or one that belongs to
 * another story.
 */
const nonce = (kind: string, rest: string, storyId = id) => `story.${kind}.${storyId}.${rest}`
const digits = 'a'.repeat(32)

// An undefined address means that the row gets no preview. The reaction mark r7 is accepted and r8
// is not; capitals in the id or a line break at the end spoil the whole nonce.
test.each([
  ['an answer', nonce('image', digits), `?api=story_media&id=${id}&poster=1`],
  ['a reaction to a film', nonce('video', `r7.${digits.slice(3)}`), `?api=story_media&id=${id}&poster=1`],
  ['an unknown reaction', nonce('image', `r8.${digits.slice(3)}`), undefined],
  ['capital letters', nonce('image', digits, id.toUpperCase()), undefined],
  ['more than a nonce', `${nonce('image', digits)}\n`, undefined],
])('the row of %s', (_, client_nonce, address) => {
  openFirstConversation()
  addMessages([message(7, { client_nonce, body: 'Szép! https://pelda.hu' })])
  // The preview has to be a direct child of the text. The link in the body is there as well and
  // must not be taken for it.
  const preview = page.log.querySelector('.kvdPelorixText > .kvdChatStoryReplyPreview')
  // Without a preview both values are undefined, and address && 'Történet' is undefined too, so
  // one comparison serves all five cases.
  expect([preview?.querySelector('img')?.getAttribute('src'), preview?.textContent]).toEqual([
    address,
    address && 'Történet',
  ])
  // A deleted message shows no story, even where its nonce is a good one.
  expect(kvdChatStoryReplyPreview({ client_nonce, deleted_at: 5 }).toString()).toBe('')
})

test('reactions in a row show their story once', () => {
  openFirstConversation()
  // The number serves both as the place of the message and as its reaction mark, so the four rows
  // differ in reaction while their stories come in pairs.
  const reaction = (at: number, storyId: string) =>
    message(at, { client_nonce: nonce('image', `r${at}.${digits.slice(3)}`, storyId), body: '❤️' })
  addMessages([reaction(1, id), reaction(2, id), reaction(3, digits), reaction(4, digits)])
  // Which previews are shown depends on the neighbours of a row, so the grouping runs when all
  // four are in place.
  kvdChatGroupIncomingMessages(messageRows())
  const previews = [...page.log.querySelectorAll('.kvdChatStoryReplyPreview')]
  // All four previews stay in the page, and the second of each pair is hidden. The third is shown
  // again because another story begins there.
  expect(previews.map((preview) => preview.checkVisibility())).toEqual([true, false, true, false])
})
