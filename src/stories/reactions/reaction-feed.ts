/**
 * The reactions to a member's own story, as the server tells them: over the open story first those of earlier, then each
 * as it comes. Reading them changes nothing and marks nothing as seen.
 */
import { chat } from '../../core/chat.ts'
import { qxPageVisible } from '../../core/page.ts'
import { api } from '../../core/wire/transport.ts'
import type { StoryMedia } from '../lists/story-media.ts'
import type { Story } from '../lists/story-model.ts'
import { fewerRuns, kvdStoryFlightQueue187, kvdStoryRuns187, type ReactionRun } from './flight-queue.ts'
import type { StoryReaction } from './story-reactions.ts'
import { isOpenStory, type StoryViewers } from './viewers-panel.ts'

const pollMs = 2100
/** They fly within the time of a picture. Its end waits for them: of hundreds it would wait for minutes. */
const mostFlights = 24

export interface ReactionReader {
  /** Asks at once, unless a question is out or planned. */
  wake(): void
  pause(): void
  stop(): void
}

interface Feed {
  cursor: number
  reactions: unknown
}

/** Asks for a story's reactions again and again, as long as it counts (`current`) and somebody can see it (`visible`). */
export function kvdStoryReactionReader187(
  id: string,
  current: () => boolean,
  visible: () => boolean,
  /** Whether the first answer shall bring what was before. */
  replay: () => boolean,
  accept: (runs: ReactionRun[], initial: boolean) => void,
  unavailable: (initial: boolean, error?: string) => void,
  interval: number,
): ReactionReader {
  let cursor: number | undefined
  let next: number | undefined
  let isAsking = false
  let isStopped = false
  const isWanted = () => !isStopped && current()

  async function poll(): Promise<void> {
    pause()
    if (isAsking || !isWanted() || !visible()) return
    isAsking = true
    const since = cursor === undefined ? (replay() ? '&replay=1' : '') : `&after=${cursor}`
    const answer = await api<Feed>(`story_reactions&id=${encodeURIComponent(id)}${since}`, {}, 'GET')
    isAsking = false
    if (!isWanted()) return
    take(answer)
    if (isWanted() && visible()) next = window.setTimeout(() => void poll(), interval)
  }

  function take(answer: Partial<Feed> & { ok: boolean; err?: string }): void {
    const before = cursor
    const isFirst = before === undefined
    const position = Number.isSafeInteger(answer.cursor) ? answer.cursor! : -1
    if (!answer.ok || position < (before ?? 0)) return unavailable(isFirst, answer.err)
    cursor = position
    if (isFirst || position > before) accept(kvdStoryRuns187(answer.reactions), isFirst)
  }

  function pause(): void {
    clearTimeout(next)
    next = undefined
  }

  return {
    wake() {
      if (!visible()) pause()
      else if (next === undefined) void poll()
    },
    pause,
    stop() {
      isStopped = true
      pause()
    },
  }
}

export interface ReactionListener {
  /** Reactions are still to be shown: the story's end waits. */
  readonly holdsEnd: boolean
  /** Looks again whether they may fly. */
  resume(): void
}

/** Shows the reactions over the member's own open story; null when the server has none to tell. */
export function kvdChatStoryListenForReactions(
  dialog: HTMLDialogElement,
  record: Story,
  owner: string,
  media: StoryMedia,
  viewers: Pick<StoryViewers, 'fly' | 'refresh' | 'setReplay' | 'expanded'>,
  onOpeningDone: () => void,
  isPaused: () => boolean = () => false,
): ReactionListener | null {
  if (Number(chat.state?.story_reactions_supported) !== 1) return null
  const session = chat.state?.stories_csrf
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  const ended = new AbortController()
  const collected: ReactionRun[] = []
  let isOpening = !stillness.matches
  let failures = 0
  let isBroken = false
  let listIsOld = false

  const isActive = () => !ended.signal.aborted && isOpenStory(dialog, owner) && chat.state?.stories_csrf === session
  const isVisible = () => isActive() && qxPageVisible()
  const mayFly = () =>
    isVisible() &&
    !stillness.matches &&
    !isPaused() &&
    !viewers.expanded &&
    !dialog.querySelector('.kvdChatStoryViewerSheet:not([hidden])') &&
    isReady(media)

  const fly = (key: StoryReaction, slot: number) => viewers.fly(key, slot)
  const queue = kvdStoryFlightQueue187(mayFly, fly, endOpening)
  const reader = kvdStoryReactionReader187(record.id, isActive, isVisible, () => isOpening, accept, miss, pollMs)

  function endOpening(): void {
    isOpening = false
    if (isActive()) onOpeningDone()
  }

  function accept(runs: ReactionRun[], initial: boolean): void {
    if (!initial) listIsOld = true
    if (isBroken || stillness.matches) {
      if (isOpening) endOpening()
    } else {
      collected.push(...runs)
      viewers.setReplay(collected)
      queue.append(fewerRuns(runs, mostFlights))
      if (initial && isOpening && !runs.length) endOpening()
    }
    sync()
  }

  function miss(initial: boolean, error?: string): void {
    if (initial && isOpening && (error === 'story_not_found' || ++failures > 1)) endOpening()
  }

  function sync(): void {
    if (mayFly()) queue.resume()
    else queue.pause()
    if (!listIsOld || !isVisible()) return
    listIsOld = false
    viewers.refresh()
  }

  function giveUpFlying(): void {
    queue.stop()
    if (isOpening) endOpening()
  }

  function end(): void {
    ended.abort()
    reader.stop()
    queue.stop()
  }

  const until = { signal: ended.signal }
  for (const event of ['loadeddata', 'load', 'playing']) media.addEventListener(event, sync, until)
  const breakOff = () => {
    isBroken = true
    giveUpFlying()
  }
  media.addEventListener('error', breakOff, until)
  stillness.addEventListener('change', () => (stillness.matches ? giveUpFlying() : sync()), until)
  const look = () => {
    sync()
    reader.wake()
  }
  document.addEventListener('visibilitychange', look, until)
  for (const event of ['close', 'kvd-story-outro']) dialog.addEventListener(event, end, until)
  look()

  return {
    get holdsEnd() {
      return isOpening || queue.busy
    },
    resume: sync,
  }
}

const isReady = (media: StoryMedia): boolean =>
  media instanceof HTMLVideoElement ? media.readyState >= 2 : media.complete && media.naturalWidth > 0
