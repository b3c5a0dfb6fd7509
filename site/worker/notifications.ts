/** Notifications of new messages: shown when a push arrives, closed once the conversation is read, opened by a tap. */
import { guardAsync } from '../../src/core/guard.ts'
import { oneAfterAnother } from '../../src/core/one-after-another.ts'
import { isRecord, num, trimmed } from '../../src/core/text.ts'
import { memory, rememberSwept } from './memory.ts'
import { home, siteWindows, worker, type SiteWindow } from './scope.ts'

/** What the server sends, encrypted for this browser. */
interface Push {
  kind: string
  conversation_id: number
  message_id: number
  title: string
  body: string
  icon: string
  url: string
  unread: number
  /** Of a reminder or an alarm, which belong to no conversation. */
  tag: string
  /** Corrects what is shown of its conversation: that is no reason to ring. */
  quiet: boolean
  /** For the call module; its fields ride along when the notification is opened. */
  call: Record<string, unknown>
}

function readPush(value: unknown): Push {
  const record = isRecord(value) ? value : {}
  return {
    kind: trimmed(record.kind) || 'msg',
    conversation_id: num(record.conversation_id),
    message_id: num(record.message_id),
    title: trimmed(record.title) || 'Pelorix',
    body: trimmed(record.body),
    icon: trimmed(record.icon) || '/chat/?pwa=icon192',
    url: trimmed(record.url),
    unread: num(record.unread),
    tag: trimmed(record.tag),
    quiet: num(record.quiet) === 1,
    call: isRecord(record.call) ? record.call : {},
  }
}

/**
 * One push after the other: of two messages in a conversation the newer one must stand there in the end. Whoever closes
 * notifications takes a turn, too: Chromium forgets one that is just appearing when it is asked what there is, and a tap
 * on it then does nothing. So pages never ask, they tell this worker.
 */
const afterLastPush = oneAfterAnother()

export const receivePush = (value: unknown): Promise<void> => afterLastPush(() => showPush(readPush(value)))

async function showPush(push: Push): Promise<void> {
  for (const window of await siteWindows()) window.postMessage({ type: 'KVD_QXCHAT_LIST_CHANGED' })
  if ((await memory()).nativeOnly) return
  if (push.quiet && !(await corrects(push))) return setBadge(push.unread)
  if (push.kind === 'signed_out') await closeThose(isPrivate)
  if (push.kind === 'read') closeSoon(push)
  else if (push.kind === 'call') await showCall(push)
  else if (!(await isOnScreen(push.conversation_id))) await showMessage(push)
  await setBadge(push.unread)
}

/** Apple's push service takes no more for a browser that has shown nothing three times. */
const showsEveryPush = async (): Promise<boolean> =>
  (await worker.registration.pushManager.getSubscription())?.endpoint.startsWith('https://web.push.apple.com/') === true

/**
 * Closes the old words: where one tag has several notifications, they would stay beside the new ones. False when the
 * member has swept the message away. A device that was off may get the correction alone: there it is news.
 */
async function corrects(push: Push): Promise<boolean> {
  const closed = await closeThose(ofConversation(push.conversation_id))
  if (await showsEveryPush()) return true
  push.quiet = closed.length > 0
  const { swept } = await memory()
  return closed.includes(push.message_id) || push.message_id > (swept[push.conversation_id] ?? 0)
}

const showMessage = (push: Push): Promise<void> =>
  push.tag ? show(push, push.tag, { requireInteraction: true }) : show(push, `kvd-c-${push.conversation_id}`)

const showCall = (push: Push): Promise<void> =>
  show(push, `kvd-call-${trimmed(push.call.call_id) || push.conversation_id}`, { requireInteraction: true })

/** A tap hands `data` to the page, which opens the conversation and the message that it names: the fields are fixed. */
async function show(push: Push, tag: string, more: NotificationOptions = {}): Promise<void> {
  const { kind, conversation_id, message_id, url, call } = push
  const options = {
    body: push.body,
    icon: push.icon,
    badge: '/assets/sign/badge-96.png',
    tag,
    // A newer message replaces the older one, and is heard all the same.
    renotify: !push.quiet,
    silent: push.quiet,
    data: { ...call, kind, conversation_id, message_id, url },
    ...more,
  }
  await worker.registration.showNotification(push.title, options)
}

/** A window reports what it shows at least this often, in ms; one that has fallen silent counts no more. */
const reportLife = 45_000

async function isOnScreen(conversation: number): Promise<boolean> {
  // A push about none, such as the first one after subscribing, is on no screen.
  if (!conversation) return false
  const { windows } = await memory()
  return (await siteWindows()).some(({ id, visibilityState }) => {
    const shown = windows[id]
    if (!shown?.visible || visibilityState !== 'visible') return false
    return shown.conversation === conversation && Date.now() - shown.at < reportLife
  })
}

/** Browsers look whether something is shown once a push is through, and else show a sentence of their own. */
const lookedMs = 5000

function closeSoon({ conversation_id, message_id }: Push): void {
  setTimeout(() => void guardAsync(() => closeInTurn(ofConversation(conversation_id, message_id))), lookedMs)
}

export async function clearNotifications(conversation: number): Promise<void> {
  await closeInTurn(ofConversation(conversation))
  await setBadge(0)
}

/**
 * Messages that were read on another device or are gone: not every browser is told by a push, and none while it is off.
 * Of those up to `newest` only these conversations have unread ones. Of a reaction nobody knows whether it was looked at.
 */
export const closeAllBut = (unread: readonly unknown[], newest: number): Promise<void> =>
  closeInTurn(
    ({ kind, conversation, message }) =>
      ['msg', 'web_notify'].includes(kind) && message > 0 && message <= newest && !unread.includes(conversation),
  )

/** Nobody is signed in any more. */
export const closePrivate = (): Promise<void> => closeInTurn(isPrivate)

interface Shown {
  kind: string
  conversation: number
  message: number
}

type Choice = (shown: Shown) => boolean

const closedByReading = ['msg', 'web_notify', 'reaction', 'local']

const ofConversation =
  (id: number, newest = Infinity): Choice =>
  ({ kind, conversation, message }) =>
    conversation === id && message <= newest && closedByReading.includes(kind)

/** The site's own words may be the code with which the member comes back. */
const isPrivate: Choice = ({ kind }) => kind !== 'local'

const closeInTurn = async (isOver: Choice): Promise<void> => void (await afterLastPush(() => closeThose(isOver)))

/** Answers the messages that they told of. */
async function closeThose(isOver: Choice): Promise<number[]> {
  const over = (await worker.registration.getNotifications()).filter((notification) => isOver(shownBy(notification)))
  for (const notification of over) notification.close()
  return over.map((notification) => shownBy(notification).message)
}

function shownBy({ data }: Notification): Shown {
  const { kind, conversation_id, message_id } = data ?? {}
  return { kind: kind || 'msg', conversation: num(conversation_id), message: num(message_id) }
}

export async function noteSwept(notification: Notification): Promise<void> {
  const { conversation, message } = shownBy(notification)
  if (conversation && message) await rememberSwept(conversation, message)
}

/** The number on the app's icon, where the platform has one. */
export async function setBadge(unread: number): Promise<void> {
  if ('setAppBadge' in worker.navigator) await worker.navigator.setAppBadge(unread)
}

/** Opens the conversation in the window that is nearest to the member's eyes, else in a new one. */
export async function openNotification(notification: Notification): Promise<void> {
  notification.close()
  const data = isRecord(notification.data) ? notification.data : {}
  // Whoever hears of an alarm needs the map, not the chat.
  const url = trimmed(data.url)
  if (data.kind === 'sos' && url.startsWith('https:')) return void (await worker.clients.openWindow(url))
  const window = await chatWindow()
  if (!window) {
    await worker.clients.openWindow(addressFor(data))
    return
  }
  // First into view: a page that stays hidden soon gives up on the message.
  await guardAsync(() => window.focus())
  window.postMessage({ type: 'KVD_QXCHAT_PUSH_OPEN', data })
}

/** Only windows with the chat in them report what they show; the login page never does. */
async function chatWindow(): Promise<SiteWindow | undefined> {
  const { windows } = await memory()
  const chats = (await siteWindows()).filter(({ id }) => windows[id])
  return (
    chats.find(({ focused }) => focused) ??
    chats.find(({ visibilityState }) => visibilityState === 'visible') ??
    chats[0]
  )
}

function addressFor(data: Record<string, unknown>): string {
  const wanted = new URL(trimmed(data.url) || `#c=${num(data.conversation_id)}`, home())
  return wanted.origin === home().origin ? wanted.href : home().href
}
