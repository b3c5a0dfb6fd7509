/**
 * Tells the server whether the member is writing in the open conversation: "on" with the first letter, again every
 * few seconds while the writing goes on, "off" after a pause, on a send and when the text is gone.
 */
import { chat } from '../../core/chat.ts'
import { sinceMs, wait } from '../../core/clock.ts'
import { inHomeMode, qxPageVisible } from '../../core/page.ts'
import { accountMark, fresh, headersFor } from '../../core/wire/api-request.ts'
import { kvdQxRtPoke } from '../../core/wire/realtime-channel.ts'
import { composerShowsText } from './rich-input.ts'

const repeatOnMs = 2400
const repeatOffMs = 180
const heartbeatMs = 5000
const pauseMs = 3600

let on = false
let lastSentAt = 0
let pauseTimer = 0
let heartbeat = 0

/** A change is always sent, a repetition only when forced and not too soon. */
export function setTyping(typing: boolean, force = false): void {
  if (!chat.current) {
    if (!typing) resetTypingSignal()
    return
  }
  const sinceLast = sinceMs(lastSentAt)
  if (typing === on && (!force || sinceLast < (typing ? repeatOnMs : repeatOffMs))) return
  const changed = typing !== on
  on = typing
  lastSentAt = Date.now()
  void send(chat.current, typing, changed)
}

/** The member has written something. */
export function markTyping(force = false): void {
  if (!chat.current) return
  if (!composerShowsText()) return stopTypingNow()
  if (!on || force) setTyping(true, true)
  heartbeat ||= window.setInterval(beat, heartbeatMs)
  clearTimeout(pauseTimer)
  pauseTimer = window.setTimeout(stopTypingNow, pauseMs)
}

function beat(): void {
  const writing = chat.current && !inHomeMode() && qxPageVisible() && composerShowsText()
  if (writing) setTyping(true, true)
  else stopTypingNow()
}

export function stopTypingNow(): void {
  endTimers()
  setTyping(false, true)
}

/** Forgets the signal without a word to the server: another conversation opens. */
export function resetTypingSignal(): void {
  endTimers()
  on = false
}

function endTimers(): void {
  clearTimeout(pauseTimer)
  clearInterval(heartbeat)
  pauseTimer = heartbeat = 0
}

/** A plain request that may outlive the page. A failed one is not repeated: the next signal tells. */
async function send(conversationId: number, typing: boolean, changed: boolean): Promise<void> {
  if (typing) {
    // First the letter appears.
    await wait(0)
    if (!on || conversationId !== chat.current) return
  }
  const now = Date.now()
  const stamp = `${now}_${Math.random().toString(36).slice(2)}`
  const fields = { conversation_id: String(conversationId), typing: typing ? '1' : '0', _: stamp, ...accountMark() }
  const address = `?api=typing&${new URLSearchParams(fields)}`
  try {
    // Until somebody reads its answer, the browser keeps a request open: two a message would end the tab one day.
    await (await fetch(address, { ...fresh, headers: headersFor('typing'), keepalive: true })).text()
  } catch {
    // No network, or the page goes: the others' line for it ends by itself.
  }
  if (changed) kvdQxRtPoke(typing ? 'typing_on' : 'typing_off', conversationId)
}
