/**
 * Whose turn it is to load messages. One load runs at a time: what is asked for meanwhile becomes one more load after
 * it. Where the server has more new messages than a page holds, the pages that follow come first. The loading itself
 * stands in load-messages.ts.
 */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { newestOnly } from '../../core/newest-only.ts'
import { kvdQxNativeScrollingV733, kvdQxQueueMessagesAfterScrollV737 } from '../../message-view/log/log-scroll.ts'

const pauseMs = 45

export const messageLoad = {
  /** A load runs. */
  qxMessagesBusy: false,
}

/** A page that goes on where the last one ended. */
interface NextPage {
  conversation: number
  /** The id to load after. */
  after: number
  /** The newest message that was there when the conversation opened; 0 for no limit. */
  ceiling: number
}

const loads = newestOnly()
let wanted: { scroll: boolean; full: boolean } | undefined
let nextPage: NextPage | undefined
/** False once the page has been asked for: when that fails, the next load that anybody wants tries again. */
let nextPageIsDue = false
let timer = 0

/** For an opening or a clear: the running load's answer is dropped, and nothing follows it. */
export function resetMessageLoad(): void {
  dropRunningLoad()
  nextPage = undefined
}

/** The page goes, or the line has broken: nobody waits for the answer. The next load goes on from there. */
export function dropRunningLoad(): void {
  loads.end()
  clearTimeout(timer)
  messageLoad.qxMessagesBusy = false
  wanted = undefined
}

/** Answers whether the load is still the newest, at any later moment. */
export function beginMessageLoad(): () => boolean {
  messageLoad.qxMessagesBusy = true
  return loads.begin()
}

/** Any number of wishes make one load. */
export function loadAgainAfterThis(scroll: boolean, full: boolean): void {
  wanted = { scroll: scroll || wanted?.scroll === true, full: full || wanted?.full === true }
}

export function noteNextPage(page: NextPage | undefined): void {
  nextPage = page
  nextPageIsDue = true
}

/** The page that any load of the conversation has to begin with. */
export function takeNextPage(conversation: number): NextPage | undefined {
  nextPageIsDue = false
  return nextPage?.conversation === conversation ? nextPage : undefined
}

/** Call it for the newest load only. */
export function endMessageLoad(): void {
  messageLoad.qxMessagesBusy = false
  if (!wanted && !goesOn()) return
  clearTimeout(timer)
  timer = window.setTimeout(loadNext, pauseMs)
}

const goesOn = (): boolean => nextPageIsDue && nextPage?.conversation === chat.current

function loadNext(): void {
  const { scroll, full } = (!goesOn() && wanted) || { scroll: false, full: false }
  if (!goesOn()) wanted = undefined
  if (kvdQxNativeScrollingV733()) kvdQxQueueMessagesAfterScrollV737(full, scroll)
  else void ask.loadMessages(scroll, full)
}
