/**
 * Says which conversation is on screen, so that nobody is notified of what they are looking at: to the phone app, to
 * the service worker and, less often, to the server.
 */
import { chat } from '../chat.ts'
import { sinceMs, whenIdle } from '../clock.ts'
import { appFact, bridges, callBridge, chatBridges } from '../device/android-app.ts'
import { inHomeMode, qxPageVisible } from '../page.ts'
import { tellServiceWorker } from './service-worker.ts'
import { api } from './transport.ts'

const repeatMs = 12_000
const forcedRepeatMs = 1500
const longestWaitMs = 500

/** A phone fires several events for one return or one departure. */
const burstMs = { here: 500, gone: 1500 }
let noted = { what: '', at: 0 }

/** Whether a return or a departure is news. However soon one follows the other, it is. */
export function isNewPresence(what: keyof typeof burstMs): boolean {
  if (what === noted.what && sinceMs(noted.at) < burstMs[what]) return false
  noted = { what, at: Date.now() }
  return true
}

/** What the server was told last, and when. */
let told = { what: '', at: 0 }

/** `force` asks for a word to the server although nothing has changed since a moment ago. */
export function qxNotifyServiceWorkerState(force = false): void {
  const visible = qxPageVisible()
  const conversation = visible && !inHomeMode() ? chat.current : 0
  for (const bridge of bridges(chatBridges)) {
    callBridge(bridge, 'setActiveConversation', String(conversation), conversation ? '1' : '0')
  }
  tellServiceWorker({
    type: 'KVD_QXCHAT_CLIENT_STATE',
    activeConversation: conversation,
    visible,
    ts: Date.now(),
  })
  // To begin a request takes longer than a frame may; a page that goes out of sight may have no other moment.
  if (visible) whenIdle(() => qxPageVisible() && void tellServer(conversation, visible, force), longestWaitMs)
  else void tellServer(conversation, visible, force)
}

async function tellServer(conversation: number, visible: boolean, force: boolean): Promise<void> {
  const token = appFact('token')
  const what = [conversation, visible, token].join('|')
  const age = sinceMs(told.at)
  if (what === told.what && age < repeatMs && !(force && age > forcedRepeatMs)) return
  const mine = { what, at: Date.now() }
  told = mine
  const answer = await api('active_conversation', {
    conversation_id: conversation,
    visible: visible ? 1 : 0,
    native_token: token,
    view: conversation ? 'conversation' : 'chatlist',
  })
  // The next report tries again, unless a newer one has gone out already.
  if (!answer.ok && told === mine) told = { what: '', at: 0 }
}
