/** The owner's look at all members' devices: who is signed in from where, and a way out for each. */
import { kvdConfirm } from '../core/layers/dialogs.ts'
import { displayName } from '../core/names.ts'
import { newestOnly } from '../core/newest-only.ts'
import { $, page } from '../core/page.ts'
import type { Flag } from '../core/records.ts'
import { fill, html, num, trimmed, type Markup } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { kvdQxHandleSessionExpired } from '../core/wire/session-end.ts'
import { api } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { accountDialog, statusLine, type AccountDialog } from './account-dialog.ts'
import { onLocationReported } from './device-location.ts'
import { deviceIcon, deviceTitle, kvdQxDeviceTimeText, noDevices, type LoginDevice } from './login-device-rows.ts'

/**
 * The device as the owner sees it, with marks for a foreign place and for how exactly the place is
 * known.
 */
interface AuditDevice extends LoginDevice {
  foreign?: Flag
  geo_exact?: Flag
}

interface AuditMember {
  name: string
  devices?: readonly AuditDevice[]
  active_count?: number
}

interface Audit {
  members: readonly AuditMember[]
}

/**
 * The keys are in capitals, and the lookup raises the code to match.
 */
const countries = new Map([
  ['HU', 'Magyarország'],
  ['UY', 'Uruguay'],
  ['AT', 'Ausztria'],
  ['SK', 'Szlovákia'],
  ['RO', 'Románia'],
  ['RS', 'Szerbia'],
  ['HR', 'Horvátország'],
  ['SI', 'Szlovénia'],
  ['UA', 'Ukrajna'],
  ['DE', 'Németország'],
  ['GB', 'Egyesült Királyság'],
  ['US', 'Egyesült Államok'],
])

/**
 * Set at install, which also registers what uses it; without the dialog on the page neither
 * happens.
 */
let dialog: AccountDialog
const loads = newestOnly()

const modal = () => page.kvdQxHalvoDeviceAuditModal!
const list = () => $('kvdQxHalvoDeviceAuditList')!
const say = statusLine('kvdQxHalvoDeviceAuditStatus')

export function installDeviceAudit(): void {
  if (!page.kvdQxHalvoDeviceAuditModal) return
  const closers = '#kvdQxHalvoDeviceAuditClose, [data-halvo-device-audit-close]'
  // Closing ends the load under way, so that its answer is neither drawn nor reported.
  dialog = accountDialog(modal(), closers, loads.end)
  $('kvdQxHalvoDeviceAuditBtn')?.addEventListener('click', kvdQxOpenHalvoDeviceAudit)
  // The button's data goes along as it is, so the handler has no need to find the device in a
  // list.
  modal().addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLElement>('[data-halvo-device-kick]')
    if (button) void kvdQxHalvoKickMemberDevice(button.dataset)
  })
  // A newly reported place may change what the list shows. It is loaded again only while the
  // dialog is open.
  onLocationReported(() => !modal().hidden && void kvdQxLoadHalvoDeviceAudit())
}

function kvdQxOpenHalvoDeviceAudit(): void {
  setMenu(false)
  // Opening starts from an empty list, unlike a reload, which leaves the rows standing until the
  // answer is there.
  list().replaceChildren()
  say('', 'Betöltés...')
  dialog.open()
  void kvdQxLoadHalvoDeviceAudit()
}

/** What is on screen stays until there is something newer. */
async function kvdQxLoadHalvoDeviceAudit(): Promise<void> {
  // Opening and location reports can overlap; only the answer to the latest request is drawn.
  const isNewest = loads.begin()
  const answer = await api<Audit>('halvo_member_login_devices')
  if (!isNewest()) return
  if (!answer.ok) return say('err', `Nem sikerült betölteni: ${reasonOf(answer, 'ismeretlen hiba')}`)
  say('', '')
  kvdQxRenderHalvoDeviceAudit(answer.members)
}

/**
 * Used for a load and for the answer to a removal alike. A missing list is treated as an empty
 * one.
 */
function kvdQxRenderHalvoDeviceAudit(members: readonly AuditMember[] = []): void {
  fill(list(), members.length ? html`${members.map(section)}` : noDevices('Nincs megjeleníthető tag.'))
}

/**
 * The server's count goes first, and a count of 0 gives way to the number of devices listed:
 * active_count 0 with two devices shows 2. A member without devices still gets a section, with a
 * notice in it.
 */
function section({ name, devices = [], active_count }: AuditMember): Markup {
  const shownName = displayName(name) || name
  return html`<section class="kvdQxHalvoDeviceMember">
    <div class="kvdQxHalvoDeviceMemberHead">
      <strong>${shownName}</strong><span>${num(active_count) || devices.length} aktív eszköz</span>
    </div>
    ${
      devices.length
        ? devices.map((device) => row(device, name, shownName))
        : html`<div class="kvdQxHalvoDeviceNoSession">Nincs aktív munkamenet.</div>`
    }
  </section>`
}

/**
 * Member and device are both written on the button: the id says which device, the login name whose
 * it is, and the shown texts are repeated in the question.
 */
function row(device: AuditDevice, member: string, shownName: string): Markup {
  const { details, label, ip } = device
  // The country is no substitute for a place here; it appears in the mark for foreign devices.
  const place = device.city || device.geo_label || 'Helymeghatározás folyamatban'
  return html`<div class="kvdQxLoginDeviceRow kvdQxHalvoDeviceRow">
    ${deviceIcon(device)}
    <div class="kvdQxLoginDeviceMain">
      <div class="kvdQxLoginDeviceTitle">
        <strong>${deviceTitle(device)}</strong>${num(device.current) === 1 && html`<span>ez az eszköz</span>`}
        ${
          num(device.foreign) === 1 &&
          html`<em class="kvdQxHalvoDeviceForeign">⚠︎ Külföld: ${kvdQxHalvoDeviceCountryLabel(device.country)}</em>`
        }
      </div>
      ${(details || label) && html`<div class="kvdQxLoginDeviceLabel">${details || label}</div>`}
      <div class="kvdQxLoginDeviceMeta">
        <span><b>Hely:</b> ${place}${precision(device)}</span>
        <span><i> · </i><b>IP:</b> ${ip || 'ismeretlen'}</span>
      </div>
      <div class="kvdQxLoginDeviceSmall">
        <span>Belépett: ${kvdQxDeviceTimeText(device.first_seen)}</span>
        <span><i> · </i>Utolsó aktivitás: ${kvdQxDeviceTimeText(device.last_seen)}</span>
      </div>
    </div>
    <button
      type="button"
      class="kvdQxLoginDeviceKick"
      data-halvo-device-kick="1"
      data-member="${member}"
      data-member-display="${shownName}"
      data-device-id="${device.id}"
      data-device-label="${deviceTitle(device)}"
      data-device-city="${place}"
    >
      Kitesz
    </button>
  </div>`
}

/**
 * "hu" becomes "Magyarország"; a code that is not in the table, such as "fr", is shown as "FR".
 */
function kvdQxHalvoDeviceCountryLabel(code = ''): string {
  const upper = code.toUpperCase()
  return countries.get(upper) ?? upper
}

/**
 * Exact goes before approximate, so a device with both marks gets no addition. With neither mark,
 * the place still counts as an estimate from the IP.
 */
function precision({ geo_exact, geo_approx }: AuditDevice): string {
  if (num(geo_exact) === 1) return ''
  return num(geo_approx) === 1 ? ' · ország-szintű IP-becslés' : ' · IP-becslés'
}

/** What the pressed button says of its device. */
async function kvdQxHalvoKickMemberDevice(device: DOMStringMap): Promise<void> {
  const [member, id] = [trimmed(device.member), trimmed(device.deviceId)]
  // Both parts are needed to point at one device; if either is blank, the owner isn't even asked.
  if (!member || !id) return
  const name = device.memberDisplay
  const question = [
    `Kiteszed ${name} ezt az eszközét?`,
    `${device.deviceLabel}\n${device.deviceCity}`,
    'A munkamenete megszűnik, a készülék csak új mail/push jóváhagyással léphet vissza.',
  ].join('\n\n')
  // Only a clear yes goes on. Everything the question and the request need was read from the
  // button before this wait.
  if ((await kvdConfirm(question, { okText: 'Kiteszem', cancelText: 'Mégse' })) !== true) return
  say('', `${name} eszközének kiléptetése...`)
  const answer = await api<Audit & { current_revoked: Flag }>('halvo_logout_member_device', {
    target_member: member,
    target_device_id: id,
  })
  // After a refusal the rows stay as they are, since nothing newer has come.
  if (!answer.ok) return say('err', `Nem sikerült kiléptetni: ${reasonOf(answer, 'ismeretlen hiba')}`)
  // The owner has ended the session in use, so the list is not drawn and the session's end is
  // handled instead.
  if (num(answer.current_revoked) === 1) {
    return kvdQxHandleSessionExpired('A saját jelenlegi eszközödet kiléptetted. Jelentkezz be újra.')
  }
  // A list that was asked for before may still have the device.
  loads.end()
  say('ok', `${name} eszköze ki lett léptetve.`)
  // The answer brings the list as it is after the removal, which saves a second request.
  kvdQxRenderHalvoDeviceAudit(answer.members)
  // The redraw removed the pressed button, and the focus with it. The dialog may have been closed
  // meanwhile, and then it must not take the focus.
  if (!modal().hidden) dialog.keepFocus()
}
