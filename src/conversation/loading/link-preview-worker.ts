/**
 * The server builds link previews when it is asked to, one at a time. This room asks while there is something to build,
 * and looks after the message that was just sent until its picture is there.
 */
import { chat } from '../../core/chat.ts'
import { sinceMs, wait, whenIdle } from '../../core/clock.ts'
import { qxPageVisible } from '../../core/page.ts'
import type { ApiResult } from '../../core/records.ts'
import { num, trimmed } from '../../core/text.ts'
import { qxCanPoll } from '../../core/wire/poll-permission.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxApplyLinkPreviewPatchV796, kvdQxRefreshMessageByIdV796 } from './message-patches.ts'

const shortestPauseMs = 1800
const pauseMs = 1850
const nextMs = 2200
const usualRetrySeconds = 3
const wakePauseMs = 30_000
const startup = { waitMs: 1800, longestIdleWaitMs: 2200 }
/** Before each look at a message that was just sent. */
const looksMs = [120, 500, 1400, 3000, 6000, 12_000]

let timer = 0
let isBusy = false
/** In ms; 0 before the first request. */
let askedAt = 0

/** Has the server build the next preview, and whatever it says is left after that. */
export function kvdQxLinkPreviewWorkerKickV691(delayMs = 0): void {
  clearTimeout(timer)
  timer = window.setTimeout(work, Math.max(0, delayMs))
}

async function work(): Promise<void> {
  if (isBusy || !qxCanPoll()) return
  const age = sinceMs(askedAt)
  if (age < shortestPauseMs) return kvdQxLinkPreviewWorkerKickV691(pauseMs - age)
  askedAt = Date.now()
  isBusy = true
  const answer = await api('link_preview_work')
  isBusy = false
  if (!answer.ok) return
  const { done, retry, throttled, backfill_pending: isMoreLeft } = answer
  if (done || retry) show(answer)
  if (!(done || retry || throttled || isMoreLeft)) return
  const retryMs = retry ? 1000 * (num(answer.retry_after) || usualRetrySeconds) : 0
  kvdQxLinkPreviewWorkerKickV691(Math.max(nextMs, retryMs))
}

function show(answer: ApiResult): void {
  const conversation = num(answer.conversation_id)
  if (conversation !== chat.current || kvdQxApplyLinkPreviewPatchV796(answer)) return
  void kvdQxRefreshMessageByIdV796(conversation, num(answer.message_id))
}

let startupState: 'waiting' | 'queued' | 'done' | undefined

/** Once after the start, at an idle moment; later at most every half minute, when network or page come back. */
export function kvdQxLinkPreviewStartupKickV745(): void {
  if (startupState === 'queued') return
  if (startupState === 'done') {
    if (qxPageVisible() && sinceMs(askedAt) >= wakePauseMs) kvdQxLinkPreviewWorkerKickV691()
    return
  }
  startupState = 'queued'
  setTimeout(() => whenIdle(start, startup.longestIdleWaitMs), startup.waitMs)
}

/** Links may have been waiting for the network, or for a page that shows. */
export function wakeLinkPreviews(): void {
  if (startupState) kvdQxLinkPreviewStartupKickV745()
}

function start(): void {
  startupState = qxCanPoll() ? 'done' : 'waiting'
  if (startupState === 'done') kvdQxLinkPreviewWorkerKickV691()
}

/** The message that is looked after in each chain, by conversation and message; a new chain replaces the old one. */
const chains = new Map<string, symbol>()

/** Looks for the preview of a message that was just sent, less and less often. */
export function kvdQxScheduleLinkPreviewAckRefreshV852(conversation: number, id: number): boolean {
  if (!(conversation > 0) || !(id > 0)) return false
  const key = `${conversation}:${id}`
  const chain = Symbol(key)
  chains.set(key, chain)
  void look(conversation, id, () => chains.get(key) === chain).then((isMine) => isMine && chains.delete(key))
  return true
}

async function look(conversation: number, id: number, isNewest: () => boolean): Promise<boolean> {
  const isWanted = () =>
    isNewest() && conversation === chat.current && !trimmed(chat.msgStore.get(String(id))?.link_image)
  for (const delay of looksMs) {
    await wait(delay)
    if (!isWanted()) break
    await kvdQxRefreshMessageByIdV796(conversation, id)
    if (!isWanted()) break
  }
  return isNewest()
}
