/**
 * The devices from which the member is signed in: a row on the notifications page names the one in their hands, and a
 * dialog lists all of them, each with its way out.
 */
import devicesIcon from '../../art/icons/devices.svg'
import { me } from '../core/chat.ts'
import { sinceMs } from '../core/clock.ts'
import { icon } from '../core/icons.ts'
import { kvdConfirm } from '../core/layers/dialogs.ts'
import { onStatePublished } from '../core/model/publish-state.ts'
import { $, page } from '../core/page.ts'
import { build, fill, html, num } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { kvdQxHandleSessionExpired } from '../core/wire/session-end.ts'
import { api } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { endNotificationsWith } from '../home/notifications-page.ts'
import { accountDialog, statusLine, type AccountDialog } from './account-dialog.ts'
import {
  kvdChatPreviewCurrentDeviceText,
  kvdQxRenderLoginDevices,
  noDevices,
  type LoginDevice,
} from './login-device-rows.ts'

/**
 * For half a minute an answer is used again, so opening the dialog right after the page has drawn
 * its row sends no second request.
 */
const freshMs = 30_000

/** What the server has told of one account. What changes it takes its place, and late answers go to the old one. */
interface Known {
  /**
   * Who was signed in when this record was made. Comparing it with me() shows that the account has
   * changed.
   */
  owner: string
  devices: readonly LoginDevice[] | null
  /** In ms, 0 for never. */
  toldAt: number
  /**
   * The request under way, shared by whoever needs the list meanwhile. It is gone once the answer
   * is in.
   */
  asking?: Promise<void>
}

/** One opening of the dialog. */
interface Opening {
  /** Without the device in the member's hands. */
  others: boolean
}

/**
 * Makes a new object each time, which a shared constant could not replace: a running request
 * recognises its own record by identity.
 */
const nothing = (): Known => ({ owner: me(), devices: null, toldAt: 0 })

let known = nothing()
/**
 * Set while the dialog is open. Each opening is its own object, and async work compares it with
 * the one it began with to see whether it may still write to the dialog.
 */
let opening: Opening | undefined
let dialog: AccountDialog | undefined
let summary: HTMLElement | undefined

export function installLoginDevices(): void {
  const modal = page.kvdQxLoginDevicesModal
  if (!modal) return
  // Closing clears the opening, and that is what stops a load or a logout still under way from
  // drawing into a closed dialog.
  dialog = accountDialog(modal, '#kvdQxLoginDevicesClose, [data-devices-close]', () => (opening = undefined))
  // One listener on the dialog serves every row, since the rows are replaced with each new list.
  modal.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLElement>('[data-device-logout]')
    if (button) void kvdQxLogoutLoginDevice(button.dataset.deviceLogout!)
  })
  $('kvdQxLoginDevicesBtn')?.addEventListener('click', () => kvdChatPreviewOpenLoginDevices())
  // Must exist before the notifications page asks for it, because the function handed over below
  // returns it without a check.
  summary = buildSummary()
  endNotificationsWith(kvdChatPreviewLoginDevicesSummary)
  // Runs with each published state, but resets only when the record belongs to somebody else than
  // the member now signed in.
  onStatePublished(() => known.owner !== me() && kvdChatPreviewResetLoginDevices())
}

/** Another account, or none: nothing of this one stays. */
export function kvdChatPreviewResetLoginDevices(): void {
  // The new record also cuts off a request still running for the old one: its answer no longer
  // finds its own record in place and is dropped.
  known = nothing()
  paintSummary()
  dialog?.close()
}

function buildSummary(): HTMLElement {
  const row = build(
    html`<button
      type="button"
      class="kvdPelorixThreadBtn"
      aria-label="Bejelentkezett eszközök"
      aria-haspopup="dialog"
      aria-describedby="kvdChatPreviewCurrentDevice"
    >
      <span class="kvdPelorixAvatar kvdChatNotificationIcon">${icon(devicesIcon)}</span
      ><span class="kvdPelorixThreadText"
        ><span class="kvdPelorixThreadTitle oneLine">Bejelentkezett eszközök</span
        ><span id="kvdChatPreviewCurrentDevice" class="kvdPelorixThreadSub oneLine"></span
      ></span>
    </button>`,
  )
  // From this row, which already names the device in hand, the dialog lists only the others.
  row.addEventListener('click', () => kvdChatPreviewOpenLoginDevices(true))
  return row
}

/** Always the same element, so that the dialog can give the focus back to it. */
function kvdChatPreviewLoginDevicesSummary(): HTMLElement {
  // Paints what is known at once; if the request brings a list, keep() paints the name again.
  paintSummary()
  if (me()) void getDevices()
  return summary!
}

function paintSummary(): void {
  const name = summary?.querySelector('#kvdChatPreviewCurrentDevice')
  if (name) name.textContent = kvdChatPreviewCurrentDeviceText(known.devices)
}

/**
 * An empty list counts as an answer, but null does not, so a failed or missing answer is asked for
 * again at once.
 */
const isFresh = (): boolean => known.devices !== null && sinceMs(known.toldAt) < freshMs

/** Asks the server, unless it has just answered. */
function getDevices(): Promise<void> {
  if (isFresh()) return Promise.resolve()
  // The first caller starts the request and later ones get the same promise, so the page's row and
  // the dialog can ask together at the cost of one call.
  return (known.asking ??= ask(known))
}

/**
 * Takes the record it asks for, so that it can tell after each wait whether that record is still
 * the current one. Callers learn nothing from the promise itself; they look at the record
 * afterwards.
 */
async function ask(asker: Known): Promise<void> {
  const question = () => api<{ devices: LoginDevice[] }>('my_login_devices')
  let answer = await question()
  // An empty list is not believed at first: the client reports itself and then asks once more. If
  // the record has been replaced meanwhile, neither is sent.
  if (known === asker && answer.ok && !answer.devices?.length) {
    // The server has yet to write this device down.
    const { ok } = await api('active_client_touch', { chat_open_location_refresh: 1 })
    // When the report fails, only its failed result goes on, so the empty first answer is not kept
    // as if it were the truth.
    answer = ok ? await question() : { ok }
  }
  // Cleared on the record that asked, not on the current one, which may have a request of its own.
  // It happens after a refusal too, so that the next caller can try again.
  asker.asking = undefined
  if (known === asker && answer.ok && answer.devices) keep(answer.devices)
}

/**
 * Replaces the whole record instead of changing it, which also makes an older request drop its
 * answer. Without a list the time is 0 and the devices null, so the next load asks the server.
 */
function keep(devices: readonly LoginDevice[] | undefined): void {
  known = { owner: me(), devices: devices ?? null, toldAt: devices ? Date.now() : 0 }
  paintSummary()
}

const list = (): HTMLElement => $('kvdQxLoginDevicesList')!

const kvdQxSetLoginDevicesMsg = statusLine('kvdQxLoginDevicesStatus')

export function kvdChatPreviewOpenLoginDevices(others = false): void {
  if (!dialog || !me()) return
  setMenu(false)
  // Even a second press makes a new object, so a load begun for an earlier opening, perhaps with
  // the other choice of devices, no longer draws.
  opening = { others }
  const title = others ? 'Többi bejelentkezett eszköz' : 'Bejelentkezett eszközök'
  page.kvdQxLoginDevicesModal!.querySelector('[role="dialog"]')!.ariaLabel = title
  page.kvdQxLoginDevicesModal!.querySelector('strong')!.textContent = title
  // Rows of the last opening go before the dialog shows, as they may be of the other kind or out
  // of date.
  list().replaceChildren()
  dialog.open()
  void load(opening)
}

async function load(mine: Opening): Promise<void> {
  kvdQxSetLoginDevicesMsg('', 'Betöltés…')
  list().ariaBusy = 'true'
  await getDevices()
  // Closed or opened anew during the wait: the busy mark and the status line now belong to
  // somebody else.
  if (opening !== mine) return
  list().ariaBusy = null
  // The request reports no failure of its own, so success is read from the record: a good answer
  // has just made it fresh.
  if (!isFresh()) return kvdQxSetLoginDevicesMsg('err', 'Nem sikerült betölteni az eszközlistát.')
  kvdQxSetLoginDevicesMsg('', '')
  show(mine)
}

function show({ others }: Opening): void {
  const devices = known.devices ?? []
  const shown = others ? devices.filter(isOther) : devices
  if (shown.length) return kvdQxRenderLoginDevices(list(), shown)
  const none = others ? 'Nincs másik bejelentkezett eszköz.' : 'Nincs megjeleníthető bejelentkezett eszköz.'
  fill(list(), noDevices(none))
}

/**
 * A device counts as another one only if the server says so: without `current` it is left out.
 * `session` is used just where `active` is missing, so active 0 with session 1 stays hidden, while
 * session 1 alone is listed.
 */
const isOther = ({ current, active, session }: LoginDevice): boolean =>
  current != null && num(current) === 0 && num(active ?? session) === 1

const ownQuestion = 'Ezt az eszközt is kijelentkezteted?\n\nUtána a munkamenet lejár, és visszadoblak a belépő oldalra.'
const question =
  'Kijelentkezteted ezt az eszközt?\n\nA másik gépen/telefonon a következő frissítésnél ezt írja majd: A munkamenet lejárt.'

async function kvdQxLogoutLoginDevice(id: string): Promise<void> {
  // The opening, the owner and the list are taken before the question is asked, because each of
  // them can change while it waits.
  const mine = opening
  const { owner, devices } = known
  // The id comes from a data attribute and is text, so the device's id is turned into text before
  // the two are compared.
  const isOwn = devices?.some((device) => String(device.id) === id && num(device.current) === 1)
  const answers = { okText: 'Kijelentkeztetem', cancelText: 'Mégse' }
  const isSure = await kvdConfirm(isOwn ? ownQuestion : question, answers)
  // It may have closed while the question was open.
  if (isSure !== true || !mine || opening !== mine) return
  kvdQxSetLoginDevicesMsg('', 'Kijelentkeztetés...')
  const answer = await api<{ current_revoked: number; devices: LoginDevice[] }>('logout_login_device', {
    logout_device_id: id,
  })
  // The member may have changed during the request; this answer must not be stored under the new
  // one.
  if (me() !== owner) return
  // The device logged out was this one. The session is over, so no list is kept or drawn.
  if (answer.ok && num(answer.current_revoked) === 1) {
    return kvdQxHandleSessionExpired('A munkamenet lejárt. Visszadoblak a belépő oldalra.')
  }
  // Kept before the dialog is checked: the row on the notifications page should be right even if
  // the dialog has closed.
  if (answer.ok) keep(answer.devices)
  if (opening !== mine) return
  // The list comes before the message, since a load on the way writes to the same status line and
  // would wipe out the word of success.
  if (answer.ok) await showRest(mine)
  if (answer.ok) kvdQxSetLoginDevicesMsg('ok', 'Eszköz kijelentkeztetve.')
  else kvdQxSetLoginDevicesMsg('err', `Nem sikerült kijelentkeztetni: ${reasonOf(answer, 'ismeretlen hiba')}`)
}

/** An answer may leave out the devices that remain. */
async function showRest(mine: Opening): Promise<void> {
  // With a list in the answer no second request is needed. Without one, keep() has left null
  // behind, and load() asks again.
  if (known.devices) show(mine)
  else await load(mine)
  // The button that was pressed went with the old rows, so the focus needs a new place in the
  // dialog.
  dialog!.keepFocus()
}
