/**
 * Takes a conversation's notifications away, wherever they are shown: once it has been read, and when it is muted.
 * What was read is cleared a little later and for the newest conversation only, since reading calls for it often.
 */
import { sinceMs, whenIdle } from '../../core/clock.ts'
import { bridges, callBridge, type Bridge } from '../../core/device/android-app.ts'
import { guard } from '../../core/guard.ts'
import { pageGlobal } from '../../core/page.ts'
import type { Conversation } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { kvdQxPostToAllServiceWorkersV635, tellServiceWorker } from '../../core/wire/service-worker.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxCanMarkRead } from './read-active.ts'

const waitMs = 90
const longestIdleWaitMs = 420
const repeatMs = 4500
const repeatInAppMs = 2200

/** In the order in which they are asked; the app's own bridge comes first here. */
const clearingBridges = [
  'PelorixAndroid',
  'PelorixNative',
  'AndroidBridge',
  'Android',
  'KorvadineAndroid',
  'NativeAndroid',
] as const

const clearingMethods = [
  'clearPelorixNotifications',
  'clearConversationNotifications',
  'cancelPelorixNotifications',
  'cancelNotificationsForConversation',
  'clearNotifications',
] as const

let wanted = 0
let isWaiting = false
let last = { conversation: 0, at: 0 }

const idsOf = (id: number) => ({ conversation_id: id, conv_id: id, chat_id: id })

/** For a conversation that the member has in front of them; any other keeps its notifications. */
export function qxClearPushForConversation(id: number): void {
  if (!id || !kvdQxCanMarkRead(id)) return
  if (last.conversation === id && sinceMs(last.at) < repeatMs) return
  wanted = id
  if (isWaiting) return
  isWaiting = true
  whenIdle(() => setTimeout(clearWanted, waitMs), longestIdleWaitMs)
}

function clearWanted(): void {
  isWaiting = false
  const id = wanted
  last = { conversation: id, at: Date.now() }
  guard(() => qxNotifyParentBadgeRead(id))
  if (isDue(clearedInApp, id, repeatInAppMs)) clearInApp(id)
  if (isDue(toldServer, id, repeatMs))
    void api('read_clear_notify', { conversation_id: id, conv_id: id, reason: 'read_open' })
  tellServiceWorker({ type: 'KVD_QXCHAT_CLEAR_NOTIFICATIONS', ...idsOf(id) })
}

/** When each conversation was last cleared there, in ms. */
const clearedInApp = new Map<number, number>()
const toldServer = new Map<number, number>()

function isDue(times: Map<number, number>, id: number, interval: number): boolean {
  if (sinceMs(times.get(id) ?? 0) < interval) return false
  times.set(id, Date.now())
  return true
}

/** A page around this one may show how much is unread. */
function qxNotifyParentBadgeRead(id: number): void {
  if (window.parent === window) return
  const message = { type: 'KVD_QXCHAT_BADGE_READ_CLEAR', ...idsOf(id), unread: 0, ts: Date.now() }
  window.parent.postMessage(message, location.origin)
}

/** Versions of the app differ in what they call it; the first method that works has done it. */
function clearInApp(id: number): void {
  const found = bridges(clearingBridges)
  const offers = (bridge: Bridge, method: string) => typeof bridge[method] === 'function'
  const ways = found.flatMap((bridge) =>
    [...clearingMethods, 'markConversationRead']
      .filter((method) => offers(bridge, method))
      .map((method) => ({ bridge, method })),
  )
  if (ways.length) return void ways.some(({ bridge, method }) => works(bridge, method, String(id)))
  const listener = found.find((bridge) => offers(bridge, 'postMessage'))
  const message = { type: 'KVD_QXCHAT_CLEAR_NATIVE_NOTIFICATIONS', ...idsOf(id) }
  if (listener) callBridge(listener, 'postMessage', JSON.stringify(message))
}

const works = (bridge: Bridge, method: string, value: string): boolean =>
  guard(() => {
    Reflect.apply(bridge[method] as () => unknown, bridge, [value])
    return true
  }, false)

/**
 * What else has been read, or is gone: the worker closes its notifications. It is told what is unread, since a state says
 * nothing of conversations that the member has no more; `newest` is how far this state knows what has come.
 */
export function closeWhatWasRead(conversations: readonly Conversation[]): void {
  if (pageGlobal<typeof Notification>('Notification')?.permission !== 'granted') return
  tellServiceWorker({
    type: 'KVD_QXCHAT_UNREAD',
    conversation_ids: conversations.filter(({ unread }) => num(unread)).map(({ id }) => id),
    newest: Math.max(0, ...conversations.map(({ last }) => num(last?.id))),
  })
}

/** For a conversation that has just been muted, read or not. */
export function kvdQxClearMutedConversationNotificationsV635(id: number): void {
  if (!(id > 0)) return
  for (const bridge of bridges(clearingBridges)) {
    for (const method of clearingMethods) callBridge(bridge, method, String(id))
  }
  kvdQxPostToAllServiceWorkersV635({
    type: 'KVD_QXCHAT_CLEAR_NOTIFICATIONS',
    ...idsOf(id),
    reason: 'conversation_muted',
  })
}
