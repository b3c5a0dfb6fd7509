/** How login devices are written out: what kind, where, when, and one way out. */
import computer from '../../art/icons/computer.svg'
import mobile from '../../art/icons/mobile.svg'
import { appFact } from '../core/device/android-app.ts'
import { guard } from '../core/guard.ts'
import { icon } from '../core/icons.ts'
import type { Flag } from '../core/records.ts'
import { fill, html, num, trimmed, type Markup } from '../core/text.ts'

/** One device from which an account is signed in, as the server knows it. */
export interface LoginDevice {
  /**
   * Sent back as it stands when the device is logged out; the rows carry it in their data
   * attributes.
   */
  id: string
  /** The device that asks. */
  current: Flag
  type?: string
  browser?: string
  label?: string
  details?: string
  device_model?: string
  ip?: string
  city?: string
  geo_label?: string
  country?: string
  /** The place is only known as far as its country. */
  geo_approx?: Flag
  session_count?: number
  /** It has a living session; older servers say so in `session`. */
  active?: Flag
  session?: Flag
  first_seen?: number
  last_seen?: number
}

const nobody = 'Nincs mentett hitelesített eszköz. Ez ritka, mint a becsületes cache.'

/**
 * An empty list still draws something: the notice takes the place of the rows.
 */
export const kvdQxRenderLoginDevices = (list: Element, devices: readonly LoginDevice[]): void =>
  fill(list, devices.length ? html`${devices.map(row)}` : noDevices(nobody))

export const noDevices = (text: string): Markup => html`<div class="kvdQxLoginDevicesEmpty">${text}</div>`

/**
 * The kind falls back to a general word, while a missing browser is dropped along with its slash.
 * A type of "Mobil" with the browser "Firefox" gives "Mobil / Firefox"; with neither known,
 * "Eszköz" is left.
 */
export const deviceTitle = ({ type, browser }: LoginDevice): string =>
  [type || 'Eszköz', browser].filter(Boolean).join(' / ')

/**
 * The match is on part of the type, in any letter case. Whatever names neither a phone nor a
 * tablet gets the computer, a missing type included.
 */
export const deviceIcon = ({ type = '' }: LoginDevice): Markup =>
  html`<div class="kvdQxLoginDeviceIcon" aria-hidden="true">
    ${icon(/mobil|tablet/i.test(type) ? mobile : computer)}
  </div>`

function row(device: LoginDevice): Markup {
  const { label, details, ip } = device
  // The finest place known wins, from city down to country.
  const place = device.city || device.geo_label || device.country || 'Helymeghatározás folyamatban'
  // The number is written out only above 1, since a single session is what a row stands for
  // anyway.
  const sessions = num(device.session_count)
  return html`<div
    class="kvdQxLoginDeviceRow"
    role="group"
    aria-label="${deviceTitle(device)}"
    data-device-id="${device.id}"
  >
    ${deviceIcon(device)}
    <div class="kvdQxLoginDeviceMain">
      <div class="kvdQxLoginDeviceTitle">
        <strong>${deviceTitle(device)}</strong>${num(device.current) === 1 && html`<span>ez az eszköz</span>`}
        ${sessions > 1 && html`<em>${sessions} munkamenet</em>`}
      </div>
      <div class="kvdQxLoginDeviceLabel">${details || label}</div>
      ${details && label && details !== label && html`<div class="kvdQxLoginDeviceSmall">${label}</div>`}
      <div class="kvdQxLoginDeviceMeta">
        <span><b>IP:</b> ${ip || 'ismeretlen'}</span>
        <span><i> · </i><b>Település:</b> ${place}</span>
        ${num(device.geo_approx) === 1 && html`<em>ország-szintű becslés</em>`}
      </div>
      <div class="kvdQxLoginDeviceSmall">
        <span>Utolsó aktivitás: ${kvdQxDeviceTimeText(device.last_seen)}</span>
        <span><i> · </i>Első hitelesítés: ${kvdQxDeviceTimeText(device.first_seen)}</span>
      </div>
    </div>
    <button type="button" class="kvdQxLoginDeviceKick" data-device-logout="${device.id}">Kijelentkeztetés</button>
  </div>`
}

const dateAndTime = new Intl.DateTimeFormat('hu-HU', {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
})

/**
 * Takes seconds, while the formatter wants milliseconds, hence the factor of 1000. Zero counts as
 * unknown and not as 1970. The formatter throws on a number beyond the range of dates, and then
 * the bare number is the fallback.
 */
export function kvdQxDeviceTimeText(seconds: unknown): string {
  const at = num(seconds)
  return at ? guard(() => dateAndTime.format(at * 1000), String(at)) : 'ismeretlen idő'
}

/** Labels that say no more than that it is a device. */
const generic = /^(android(\s+eszköz)?|mobil|eszköz|ismeretlen eszköz)\s*(\/.*)?$/i

/** What the device in the member's hands is called. */
export function kvdChatPreviewCurrentDeviceText(devices: readonly LoginDevice[] | null): string {
  // The empty object covers both a list that is not loaded yet (null) and one without a current
  // device, so each field below is simply undefined.
  const { label, device_model, details } = devices?.find(({ current }) => num(current) === 1) ?? {}
  const inApp = appFact('deviceName').slice(0, 96)
  // A label that only says "Android eszköz / Chrome" is dropped here, so that a model or the
  // details can give a better name. "Android 14" is kept, because the pattern allows nothing but a
  // slash part after the general word.
  const own = generic.test(trimmed(label)) ? '' : trimmed(label)
  // The order matters: the name from the app comes first, then a telling label, the model and the
  // details.
  const name = inApp || own || trimmed(device_model) || trimmed(details)
  if (!name) return 'Ez a készülék'
  // The label is tested as it came, even if it was too general to be the name. So the label
  // "Android / Chrome" with the model "Pixel 7" gives "Pixel 7 · Android", while a name that
  // already has the word gets no second one.
  const isNamelessAndroid = (inApp || /\bandroid\b/i.test(label ?? '')) && !/\bandroid\b/i.test(name)
  return isNamelessAndroid ? `${name} · Android` : name
}
