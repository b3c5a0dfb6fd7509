/**
 * Who has watched the member's own story: a line under the story, and a panel with everybody and what they felt. While the
 * panel is open the story waits in a small frame, in which its reactions can be played again.
 */
import { qxPageVisible, setText } from '../../core/page.ts'
import { build, fill, html, noMarkup, num } from '../../core/text.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdChatStory, kvdChatStoryOwner, type Story } from '../lists/story-model.ts'
import { type FlightQueue, kvdChatStoryReactionPlayback, type ReactionRun } from './flight-queue.ts'
import { kvdChatStoryFlyReaction } from './reaction-flights.ts'
import type { StoryReaction } from './story-reactions.ts'
import { firstViewer, panelMarkup, readViewer, summaryMarkup, type Viewer, viewerRow } from './viewers-markup.ts'

/**
 * The finger has to travel further than this: from 400 up to 369 is a swipe, up to 370 is not.
 */
const swipePx = 30

/**
 * Both elements are handed over unattached, and the caller places them. The methods go through the
 * same checks as the buttons, so they do nothing once the story has ended.
 */
export interface StoryViewers {
  summary: HTMLButtonElement
  panel: HTMLElement
  readonly expanded: boolean
  collapse(): void
  refresh(): void
  /** Over the story, or in the small frame while the panel is open. */
  fly(key: StoryReaction, slot: number): HTMLElement | null
  /** Reactions that can be played again. */
  setReplay(runs: readonly ReactionRun[]): void
}

/** The member's own story is open in this dialog, and nothing else has taken it over. */
export const isOpenStory = (dialog: HTMLDialogElement, owner: string): boolean =>
  dialog.open &&
  kvdChatStory.dialog === dialog &&
  kvdChatStoryOwner() === owner &&
  !dialog.classList.contains('kvdChatStoryOutroOpen')

/**
 * Everything here shares a few variables: viewers feeds render, isExpanded decides where the story
 * and its flights are, and playback exists only during a replay. Changes go through refresh,
 * setExpanded, replay and setReplay, which first look at that state.
 */
export function kvdChatStoryOwnerViewers(
  dialog: HTMLDialogElement,
  record: Story,
  owner: string,
  media: HTMLElement,
  syncPlayback: () => void,
  addStory: () => void,
): StoryViewers {
  const summary = build<HTMLButtonElement>(summaryMarkup)
  const panel = build(panelMarkup)
  const part = (name: string) => panel.querySelector<HTMLElement>(`.kvdChatStoryOwner${name}`)!
  const frame = part('Frame')
  const replayButton = part('Replay') as HTMLButtonElement
  // Aborted once, when the dialog closes or its outro begins. From then on isCurrent is false for
  // good, and the listeners on the document and the dialog are gone.
  const ended = new AbortController()
  /** Where the story stands while the panel is closed. */
  const place = document.createComment('')
  // Undefined until a first list has arrived; an empty array means that nobody has watched yet.
  // The notice tells these two apart.
  let viewers: Viewer[] | undefined
  let isAsking = false
  let asksAgain = false
  let isExpanded = false
  let runs: readonly ReactionRun[] = []
  let playback: FlightQueue | null = null
  // Asked again after every wait, since the dialog, the member or the page's visibility may have
  // changed meanwhile.
  const isCurrent = () => !ended.signal.aborted && isOpenStory(dialog, owner) && qxPageVisible()

  function render(): void {
    // Until the list is there, the story's own count stands in, never below zero. Afterwards those
    // who only reacted are left out: three rows, one of them with hasWatched false, give "2 néző"
    // above a list of three.
    const watched = viewers?.filter(({ hasWatched }) => hasWatched).length ?? Math.max(0, num(record.view_count))
    const count = `${watched} néző`
    setText(summary.querySelector('.kvdChatStoryOwnerCount'), count)
    setText(part('Total'), count)
    // Somebody who reacted goes before somebody who only watched, wherever they are in the list.
    const first = viewers?.find(({ reactions }) => reactions.length) ?? viewers?.[0]
    const firstPlace = summary.querySelector<HTMLElement>('.kvdChatStoryOwnerFirst')!
    firstPlace.hidden = !first
    fill(firstPlace, first ? firstViewer(first) : noMarkup)
    fill(part('List'), html`${viewers?.map(viewerRow)}`)
    part('Notice').hidden = Boolean(viewers?.length)
    setText(part('Notice'), viewers ? 'Még nincsenek nézők.' : 'Betöltés…')
  }

  async function refresh(): Promise<void> {
    if (!isCurrent()) return
    // One request runs at a time. Calls during it only leave a mark, so three of them cause a
    // single further request, which starts after the running one and brings the newer state.
    asksAgain = isAsking
    if (isAsking) return
    isAsking = true
    const answer = await api<{ viewers: unknown }>(`story_viewers&id=${encodeURIComponent(record.id)}`, {}, 'GET')
    isAsking = false
    // A failed answer arrives in take as false, which is no array.
    if (isCurrent()) take(answer.ok && answer.viewers)
    if (!asksAgain) return
    asksAgain = false
    void refresh()
  }

  // A list that was shown once survives a later failure; the notice about it appears only if there
  // has been none.
  function take(list: unknown): void {
    if (Array.isArray(list)) {
      viewers = list.flatMap(readViewer)
      render()
    } else if (!viewers) setText(part('Notice'), 'A megtekintők listája nem tölthető be.')
  }

  function setExpanded(expands: boolean): void {
    // Opening twice would put the marker in the wrong place, so a repeated call must stop here.
    if (expands === isExpanded || !isCurrent()) return
    isExpanded = expands
    panel.hidden = !expands
    summary.setAttribute('aria-expanded', String(expands))
    dialog.classList.toggle('kvdChatStoryOwnerExpanded', expands)
    if (expands) {
      // The whole canvas moves if the media is in one. The marker keeps its place in the dialog,
      // and going in front of the replay button makes it the frame's first child, which is what
      // closing takes back.
      const surface = media.closest('.kvdStoryCanvas') ?? media
      surface.replaceWith(place)
      frame.prepend(surface)
      part('Back').focus({ preventScroll: true })
      void refresh()
    } else {
      stopReplay()
      place.replaceWith(frame.firstElementChild!)
      summary.focus({ preventScroll: true })
    }
    // Comes last, so that the caller already reads the new value of expanded.
    syncPlayback()
  }

  const fly = (key: StoryReaction, slot: number) =>
    isCurrent() ? kvdChatStoryFlyReaction(isExpanded ? frame : dialog, key, null, slot) : null

  function replay(): void {
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
    // With reduced motion the button does nothing; a replay that is running is not started over.
    if (!isCurrent() || !isExpanded || playback || !runs.length || isStill) return
    const finished = () => {
      stopReplay()
      syncPlayback()
    }
    // Kept before it is resumed, so that whatever stops it finds it here. The condition ends with
    // the panel, not just with the dialog.
    playback = kvdChatStoryReactionPlayback(runs, () => isCurrent() && isExpanded, fly, finished)
    replayButton.disabled = true
    playback.resume()
  }

  function stopReplay(): void {
    playback?.stop()
    playback = null
    replayButton.disabled = !runs.length
  }

  // Aborting also removes this very listener, so an outro followed by a close gets here once.
  function end(): void {
    ended.abort()
    stopReplay()
  }

  const until = { signal: ended.signal }
  // Calls to refresh are dropped while the page is hidden, so the list is asked for when it shows
  // again.
  document.addEventListener('visibilitychange', () => (qxPageVisible() ? void refresh() : stopReplay()), until)
  for (const event of ['close', 'kvd-story-outro']) dialog.addEventListener(event, end, until)
  summary.addEventListener('click', () => setExpanded(true))
  onSwipeUp(summary, () => setExpanded(true))
  part('Back').addEventListener('click', () => setExpanded(false))
  replayButton.addEventListener('click', replay)
  part('Add').addEventListener('click', addStory)
  // Fills in the stored count and the loading notice; no request is made until refresh is called,
  // the panel opens or the page becomes visible again.
  render()

  return {
    summary,
    panel,
    get expanded() {
      return isExpanded
    },
    collapse: () => setExpanded(false),
    refresh: () => void refresh(),
    fly,
    // A running replay was given the earlier runs. The button stays disabled through it, and
    // stopReplay then decides by the new ones.
    setReplay(next) {
      runs = next
      replayButton.disabled = Boolean(playback) || !runs.length
    },
  }
}

/**
 * The end is read from changedTouches, because a lifted finger is no longer among touches. Only
 * the vertical distance counts, not the time or the sideways drift.
 */
function onSwipeUp(element: HTMLElement, step: () => void): void {
  let from = 0
  element.addEventListener('touchstart', (touch) => (from = touch.touches[0]!.clientY), { passive: true })
  element.addEventListener('touchend', (touch) => from - touch.changedTouches[0]!.clientY > swipePx && step())
}
