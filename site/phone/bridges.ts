/**
 * The objects that the Android app puts into the page. Their methods take and give only text, numbers and booleans and
 * answer at once; each call is recorded. One general object alone: a second one would repeat calls that the client
 * makes on every bridge it finds.
 */
import { publish } from '../../src/core/page.ts'
import { gallery } from './gallery.ts'
import { keyboardMedia } from './keyboard-media.ts'
import { change, isAllowed, notify, phone, type Right } from './phone-state.ts'

type Value = string | number | boolean
type Method = (...values: never[]) => Value | void

export interface BridgeCall {
  bridge: string
  method: string
  values: Value[]
  answer: Value | void
}

/** Puts the bridges on the window; `record` sees every call with its answer. */
export function installBridges(record: (call: BridgeCall) => void): void {
  const bridges: Record<string, Record<string, Method>> = {
    PelorixNative: { ...device, ...push, ...location, ...conversations, ...account, ...gallery },
    KVDKeyboardMediaBridge: keyboardMedia,
    KVDStoryTextInput: { postMessage: noted },
  }
  for (const [bridge, methods] of Object.entries(bridges)) {
    const recorded = Object.entries(methods).map(([method, run]) => [
      method,
      (...values: Value[]) => {
        const answer = run(...(values as never[]))
        record({ bridge, method, values, answer })
        return answer
      },
    ])
    publish(bridge, Object.fromEntries(recorded))
  }
}

const noted = (): void => {}

export const deviceInfo = () => ({
  token: phone.pushToken,
  native_device_id: phone.deviceId,
  device_name: 'Szimulált telefon',
  app_version: '1.0',
  channel_id: 'pelorix_messages',
  permission: isAllowed('notifications'),
  sdk: 34,
})

const device: Record<string, Method> = {
  setPelorixUrl: noted,
  setApiBaseUrl: noted,
  getNativeDeviceInfo: () => JSON.stringify(deviceInfo()),
  getNativeDeviceId: () => phone.deviceId,
  getNativeDeviceName: () => 'Szimulált telefon',
}

const push: Record<string, Method> = {
  getFcmToken: () => phone.pushToken,
  requestFcmToken() {
    const announce = () => window.dispatchEvent(new CustomEvent('PelorixNativePushToken', { detail: deviceInfo() }))
    setTimeout(announce, 300)
  },
  hasNotificationPermission: () => (isAllowed('notifications') ? '1' : '0'),
  requestNotificationPermission: () => ask('notifications'),
  ensureFullPushSetup: noted,
  enablePushNow: noted,
  getPushDebug() {
    const on = isAllowed('notifications') ? 1 : 0
    return `perm=${on};appnotify=${on};channel=${on};token=1;battery=1;bgrestrict=0;watch=ok`
  },
  openNotificationSettings: askAgain,
  openChannelNotificationSettings: askAgain,
  showLocalTestNotification() {
    if (!isAllowed('notifications')) return 'tiltva'
    const about = { conversation_id: 0, message_id: 0, kind: 'local', tag: '', url: '/chat/' }
    notify({ ...about, title: 'Pelorix', body: 'Helyi próba' })
    return 'ok'
  },
}

const location: Record<string, Method> = {
  getLastKnownLocationJson() {
    if (!isAllowed('location')) return 'no_permission'
    return phone.place ? JSON.stringify({ ...phone.place, accuracy: 20, ts: Date.now() }) : 'null'
  },
  requestLocationPermissionForChat: () => ask('location'),
}

/** The page asks before every request; the member is asked once. */
function ask(right: Right): void {
  if (phone.permissions[right] === 'unasked') change({ permissions: { ...phone.permissions, [right]: 'asking' } })
}

/** Stands for the phone's settings, which a page may open but not change. */
function askAgain(): void {
  if (!isAllowed('notifications')) change({ permissions: { ...phone.permissions, notifications: 'asking' } })
}

const conversations: Record<string, Method> = {
  setActiveConversation: (id: string, visible: string) => change({ conversation: visible === '1' ? Number(id) : 0 }),
  clearPelorixNotifications: (id: string) =>
    change({ notices: phone.notices.filter((notice) => notice.conversation_id !== Number(id)) }),
  setConversationMuteUntil: (id: string, end: string) => change({ muted: { ...phone.muted, [id]: Number(end) } }),
  syncMutedConversations(list: string) {
    const pairs = list.split(',').filter(Boolean)
    change({ muted: Object.fromEntries(pairs.map((pair) => pair.split(':')).map(([id, end]) => [id, Number(end)])) })
  },
  editBluetoothContact: noted,
}

const account: Record<string, Method> = {
  bindNativeAuthOwner: () => true,
  confirmCallSecurityProtocol: () => true,
  clearNativeAuthSession: noted,
}
