/**
 * What calls leave behind. The lines that the end of a call writes into its conversation are no news, so they must not
 * make it look unread; a voicemail is, and shows at once.
 */
import { ask } from '../../core/ask.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { conversationIn } from '../../core/model/conversations.ts'
import { inHomeMode, publish, qxPageVisible } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import { isRecord, num, trimmed } from '../../core/text.ts'
import { loadNewMessages, reloadMessages } from '../../core/wire/load-occasions.ts'
import { kvdQxRtPoke } from '../../core/wire/realtime-channel.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { kvdQxScheduleBottomAfterRow, showLogEnd } from '../../message-view/log/log-end.ts'
import { addMsg } from '../../message-view/rows/message-row.ts'
import { kvdQxMarkConversationReadLocal } from '../reading/read-marks.ts'

const quietMs = 14_000
const longestWaitMs = 15_000
/** Who hangs up sees the end at once; the server needs a moment to write it down. */
const hungUpMs = 180
const fullLoadMs = 650

const callEndLine = /^☎\uFE0F?\s*(?:h[íi]v[áa]s v[ée]ge|h[íi]v[áa]s megszakadt|foglalt|elutas[íi]tott)/iu

/** Conversations whose call has just ended, with their newest message at that moment. */
const quiet = new Map<number, { since: number; lastId: number }>()

export function installCallEvents(): void {
  addEventListener('KVDVoiceCallEnded', (event) => callEnded(detailOf(event)))
  addEventListener('kvd-qxchat-voicemail-saved', (event) => voicemailSaved(detailOf(event)))
  publish('__kvdQxVoicemailSavedEventV611', 1)
}

function detailOf(event: Event): Record<string, unknown> {
  const { detail } = event as CustomEvent<unknown>
  return isRecord(detail) ? detail : {}
}

function callEnded(detail: Record<string, unknown>): void {
  const id = conversationIn(detail)
  if (!(id > 0)) return
  if (trimmed(detail.state).toLowerCase() === 'missed') {
    quiet.delete(id)
    return kvdQxRequestCallEndRefreshV690(id, 0)
  }
  quiet.set(id, { since: Date.now(), lastId: num(conversationById(id)?.last?.id) })
  kvdQxMarkConversationReadLocal(id)
  kvdQxApplyCallEndQuietToState()
  if (!chat.current) ask.renderHome()
  const hungUp = trimmed(detail.reason).toLowerCase().startsWith('manual_')
  kvdQxRequestCallEndRefreshV690(id, hungUp ? hungUpMs : 0)
}

/** For every new state: what is unread because of a call alone counts as read. */
export function kvdQxApplyCallEndQuietToState(): void {
  for (const [id, { since, lastId }] of quiet) {
    if (sinceMs(since) > quietMs) quiet.delete(id)
    const conversation = conversationById(id)
    if (!quiet.has(id) || !conversation?.unread) continue
    const { last } = conversation
    if (!last || (lastId > 0 && num(last.id) === lastId) || callEndLine.test(trimmed(last.body))) {
      conversation.unread = 0
    }
  }
}

/** Conversations to look at again, and when, in ms. */
const refreshes = new Map<number, number>()
let timer = 0

function kvdQxRequestCallEndRefreshV690(id: number, delay: number): void {
  if (!(id > 0)) return
  const due = Date.now() + Math.max(0, delay)
  refreshes.set(id, Math.min(due, refreshes.get(id) ?? due))
  schedule()
}

function schedule(): void {
  clearTimeout(timer)
  if (!refreshes.size || !qxPageVisible()) return
  const next = Math.min(...refreshes.values()) - Date.now()
  timer = window.setTimeout(kvdQxDrainCallEndRefreshV690, Math.min(longestWaitMs, Math.max(0, next)))
}

/** Also for the page's return to the screen: what became due while it was hidden has waited. */
export function kvdQxDrainCallEndRefreshV690(): void {
  if (!qxPageVisible()) return
  for (const [id, due] of refreshes) {
    if (due > Date.now()) continue
    refreshes.delete(id)
    if (id === chat.current && !inHomeMode()) void loadNewMessages()
    else kvdQxHomeStateChangedV770(0)
  }
  schedule()
}

function voicemailSaved(detail: Record<string, unknown>): void {
  const conversation = conversationIn(detail)
  if (!(conversation > 0)) return
  const message = isRecord(detail.message) ? (detail.message as unknown as Message) : undefined
  const id = num(detail.message_id || message?.id)
  kvdQxRtPoke('message', conversation, { mid: id, channel: trimmed(detail.realtime_channel) })
  if (conversation !== chat.current) return void kvdQxHomeStateChangedV770(35)
  if (message && id > 0) showVoicemail({ ...message, id })
  setTimeout(() => {
    if (conversation === chat.current) void reloadMessages()
  }, fullLoadMs)
}

function showVoicemail(message: Message): void {
  chat.msgStore.set(String(message.id), message)
  kvdQxScheduleBottomAfterRow(addMsg(message), true)
  chat.lastId = Math.max(chat.lastId, num(message.id))
  showLogEnd()
}
