/** What the simulated phone is like at this moment. It outlives a reload, as a phone does. */
import { recall, remember } from '../../src/core/device/device-store.ts'
import { isRecord, parseJson } from '../../src/core/text.ts'

export interface Notice {
  conversation_id: number
  message_id: number
  kind: string
  /** Of one that belongs to no conversation, such as a reminder. */
  tag: string
  title: string
  body: string
  url: string
}

export interface Place {
  lat: number
  lon: number
}

/** What the app may only do when the member allows it; it asks for each once. */
export type Right = 'notifications' | 'location'
type Permission = 'unasked' | 'asking' | 'granted' | 'denied'

export interface PhoneState {
  deviceId: string
  pushToken: string
  permissions: Record<Right, Permission>
  place: Place | null
  /** The network's name, "" for none. */
  network: string
  keyboardOpen: boolean
  /** The member looks at something else than the app. */
  away: boolean
  /** The conversation on screen as the page tells it, 0 for none. */
  conversation: number
  /** Ends of the muted conversations, in Unix seconds, by id. */
  muted: Record<string, number>
  /** The notifications in the shade, newest first. */
  notices: Notice[]
}

const key = 'kvd-simulated-phone'

const randomHex = (length: number): string =>
  Array.from(crypto.getRandomValues(new Uint8Array(length)), (byte) => (byte & 15).toString(16)).join('')

const newPhone = (): PhoneState => ({
  deviceId: `sim-${randomHex(16)}`,
  pushToken: `sim-${randomHex(60)}`,
  permissions: { notifications: 'unasked', location: 'unasked' },
  place: null,
  network: 'wifi',
  keyboardOpen: false,
  away: false,
  conversation: 0,
  muted: {},
  notices: [],
})

export let phone: PhoneState = newPhone()

let tell: (state: PhoneState) => void = () => {}

/** Takes up the phone that this browser played last; `listener` hears of every change. */
export function startPhoneState(listener: (state: PhoneState) => void): void {
  const kept = parseJson(recall(key))
  phone = { ...newPhone(), ...(isRecord(kept) ? kept : {}), keyboardOpen: false, away: false, conversation: 0 }
  tell = listener
  change({})
}

/** A newer notification of the same conversation takes the place of the older, and so does one with the same tag. */
export function notify(notice: Notice): void {
  const { conversation_id: id, tag } = notice
  const others = phone.notices.filter((other) => other.conversation_id !== id || other.tag !== tag)
  change({ notices: [notice, ...others] })
}

export const isAllowed = (right: Right): boolean => phone.permissions[right] === 'granted'

export function change(fields: Partial<PhoneState>): void {
  Object.assign(phone, fields)
  remember(key, JSON.stringify(phone))
  tell(phone)
}
