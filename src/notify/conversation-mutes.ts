/**
 * Which conversations are muted is decided on the server; the service worker and the Android app, which show the
 * notifications, learn it from here.
 */
import { kvdQxClearMutedConversationNotificationsV635 } from '../conversation/reading/clear-notifications.ts'
import { nowSeconds } from '../core/chat.ts'
import { bridges, callBridge, chatBridges } from '../core/device/android-app.ts'
import type { Conversation } from '../core/records.ts'
import { num } from '../core/text.ts'
import { kvdQxPostToAllServiceWorkersV635 } from '../core/wire/service-worker.ts'

/** Stands for a mute without an end: 1 January 2100. */
const endlessSeconds = 4_102_444_800

let muted = new Set<number>()
/** What was sent last; nothing yet, so that the first state always sends. */
let sent: string | undefined

const byNumber = (one: number, other: number): number => one - other

/** Passes on the mutes of a new state when they differ from the last ones, and clears what has become muted. */
export function kvdQxSyncConversationMutesV635(conversations: Conversation[]): void {
  const ends = mutedUntil(conversations)
  const ids = [...ends.keys()].sort(byNumber)
  const pairs = ids.map((id) => `${id}:${Math.floor(ends.get(id)!)}`).join(',')
  if (pairs === sent) return
  for (const id of ids) if (!muted.has(id)) kvdQxClearMutedConversationNotificationsV635(id)
  muted = new Set(ids)
  sent = pairs
  for (const bridge of bridges(chatBridges)) callBridge(bridge, 'syncMutedConversations', pairs)
  kvdQxPostToAllServiceWorkersV635({
    type: 'KVD_QXCHAT_CONVERSATION_MUTES_SYNC',
    conversation_ids: ids,
    ts: Date.now(),
  })
}

function mutedUntil(conversations: Conversation[]): Map<number, number> {
  const ends = new Map<number, number>()
  for (const { id, conversation_push_mute_until } of conversations) {
    const until = num(conversation_push_mute_until)
    if (id > 0 && until > nowSeconds()) ends.set(id, Math.max(until, ends.get(id) ?? 0))
  }
  return ends
}

/** Passes on one mute that the member has just set or lifted; `until` 0 mutes without an end. */
export function kvdQxSetConversationMuteTransportStateV635(id: number, mute: boolean, until: number): void {
  if (!(id > 0)) return
  if (mute) muted.add(id)
  else muted.delete(id)
  // Differs from the pairs that a state gives, so the next one passes all mutes on again.
  sent = [...muted].sort(byNumber).join(',')
  tellApp(id, mute, until)
  kvdQxPostToAllServiceWorkersV635({
    type: 'KVD_QXCHAT_CONVERSATION_MUTE_STATE',
    conversation_id: id,
    conv_id: id,
    chat_id: id,
    muted: mute ? 1 : 0,
    ts: Date.now(),
  })
  if (mute) kvdQxClearMutedConversationNotificationsV635(id)
}

function tellApp(id: number, mute: boolean, until: number): void {
  const end = mute ? Math.floor(Math.max(nowSeconds() + 1, until || endlessSeconds)) : 0
  for (const bridge of bridges(chatBridges)) {
    if (typeof bridge.setConversationMuteUntil === 'function') {
      callBridge(bridge, 'setConversationMuteUntil', String(id), String(end))
    } else callBridge(bridge, 'setConversationMuted', String(id), mute ? '1' : '0')
  }
}
