/**
 * The main menu. All entries are served hidden and stand side by side in one element: the client shows those that fit
 * the view and the member's rights.
 */
import albums from '../../art/icons/albums.svg'
import archive from '../../art/icons/archive.svg'
import bellRinging from '../../art/icons/bell-ringing.svg'
import block from '../../art/icons/block.svg'
import broom from '../../art/icons/broom.svg'
import call from '../../art/icons/call.svg'
import deviceCheck from '../../art/icons/device-check.svg'
import devices from '../../art/icons/devices.svg'
import eyeHidden from '../../art/icons/eye-hidden.svg'
import eye from '../../art/icons/eye.svg'
import giftAllowed from '../../art/icons/gift-allowed.svg'
import gift from '../../art/icons/gift.svg'
import groupAdd from '../../art/icons/group-add.svg'
import install from '../../art/icons/install.svg'
import key from '../../art/icons/key.svg'
import leaveGroup from '../../art/icons/leave-group.svg'
import link from '../../art/icons/link.svg'
import logOut from '../../art/icons/log-out.svg'
import mobileRinging from '../../art/icons/mobile-ringing.svg'
import personAdd from '../../art/icons/person-add.svg'
import personBan from '../../art/icons/person-ban.svg'
import personHidden from '../../art/icons/person-hidden.svg'
import personRemove from '../../art/icons/person-remove.svg'
import pictures from '../../art/icons/pictures.svg'
import quickGift from '../../art/icons/quick-gift.svg'
import reminder from '../../art/icons/reminder.svg'
import settingsIcon from '../../art/icons/settings.svg'
import sliders from '../../art/icons/sliders.svg'
import sos from '../../art/icons/sos.svg'
import trash from '../../art/icons/trash.svg'
import { icon } from '../../src/core/icons.ts'
import { html, noMarkup, raw, type Markup } from '../../src/core/text.ts'

const scoped = raw('hidden data-kvd-menu-hidden="1" aria-hidden="true"')

/** Marks where a group of entries begins. Which of its entries show, and so which is the last, is the client's wisdom. */
const newGroup = raw('data-menu-group')

const content = (label: string, drawing: string): Markup =>
  html`<span class="kvdPelorixBtnIcon" aria-hidden="true">${icon(drawing)}</span
    ><span class="kvdPelorixBtnLabel">${label}</span>`

/** An entry that the client shows where it belongs. */
const entry = (id: string, label: string, drawing: string, marks: Markup = noMarkup, more: Markup = noMarkup): Markup =>
  html`<button type="button" id="${id}" class="kvdPelorixMenuItem kvdQxMenuHidden" ${marks} ${scoped}>
    ${content(label, drawing)}${more}
  </button>`

const count = (id: string): Markup => html`<span id="${id}" class="kvdPelorixMenuCount"></span>`

/** The client writes whether it is on. */
const isSwitch = raw('role="switch" aria-checked="false"')

const identity = html`<div id="kvdQxMenuIdentityTop" class="kvdQxMenuHidden" ${scoped}>
    <div id="kvdQxMenuIdentityAvatar"><span></span></div>
    <div id="kvdQxMenuIdentityName"></div>
  </div>
  <button type="button" id="kvdPelorixProfileOpenBtn" class="kvdPelorixMenuItem kvdQxMenuHidden" ${newGroup} ${scoped}>
    <span class="kvdQxSettingsIcon" aria-hidden="true">${icon(settingsIcon)}</span
    ><span id="kvdPelorixProfileAvatarTrigger" role="button" tabindex="0" aria-label="Profilkép cseréje"
      ><span></span></span
    ><span id="kvdPelorixProfileNameLabel" class="kvdPelorixBtnLabel">Beállítások</span
    ><span id="kvdPelorixProfileNameMini"></span>
  </button>`

const reminders = html`${entry('kvdPelorixReminderBtn', 'Emlékeztető', reminder, raw('aria-expanded="false" aria-controls="kvdPelorixReminderPanel"'))}
  <div id="kvdPelorixReminderPanel" hidden>
    <input type="date" id="kvdPelorixReminderDate" class="field" aria-label="Nap" />
    <input type="time" id="kvdPelorixReminderTime" class="field" aria-label="Időpont" />
    <input
      type="text"
      id="kvdPelorixReminderNote"
      class="field"
      placeholder="Jegyzet"
      aria-label="Jegyzet"
      maxlength="500"
    />
    <button type="button" id="kvdPelorixReminderSave">Mentés</button>
    <div id="kvdPelorixReminderStatus" role="status"></div>
    <div id="kvdPelorixReminderList"></div>
    <label><input type="checkbox" id="kvdPelorixReminderGcalSync" disabled /> Google Naptárba is</label>
    <span id="kvdPelorixGcalInlineState"></span>
    <div id="kvdPelorixGcalStatus" class="kvdPelorixGcalStatus" role="status"></div>
    <button type="button" id="kvdPelorixGcalConnect" disabled>Google összekötés</button>
    <button type="button" id="kvdPelorixGcalDisconnect" hidden>Leválasztás</button>
    <button type="button" id="kvdPelorixGcalEventsBtn" disabled>Google események</button>
    <div id="kvdPelorixGcalEvents" hidden></div>
  </div>`

const folders = html`${entry('kvdQxArchivedBtn', 'Archivált', archive, newGroup, count('kvdQxArchivedCount'))}
${entry('kvdQxBlockedBtn', 'Tiltott', block, noMarkup, count('kvdQxBlockedCount'))}
${entry('kvdQxHiddenMembersBtn', 'Elrejtett tagok', personHidden, noMarkup, count('kvdQxHiddenMembersCount'))}`

const conversationContent = html`<div class="kvdPelorixRooms"></div>
  ${entry('kvdPelorixGiftBtn', 'Ajándék / cucc küldése', gift, newGroup)}
  ${entry('kvdPelorixSentImagesBtn', 'Küldött képek', pictures)}
  ${entry('kvdPelorixSentLinksBtn', 'Küldött linkek', link)}
  ${entry('kvdPelorixWebNotifyVisibilityBtn', 'Ki lássa ezt?', eyeHidden)}
  ${entry('kvdPelorixAddGroupMemberBtn', 'Új tag felvétele', personAdd)}
  ${entry('kvdPelorixRemoveGroupMemberBtn', 'Tag kirakása', personRemove)}
  ${entry('kvdQxNewGroupBtn', 'Új csoport', groupAdd)}`

const settings = html`${entry('kvdQxMemberVisibilityBtn', 'Ki láthat engem', eyeHidden, newGroup)}
  ${entry('kvdQxLoginDevicesBtn', 'Bejelentkezett eszközök', devices)}
  ${entry('kvdPelorixConversationIncomingCallsBtn', 'Hívások fogadása tőle', call, isSwitch)}
  ${entry('kvdPelorixAvailabilityBtn', 'Láthatóság', eye, isSwitch)}
  ${entry('kvdPelorixIncomingCallsBtn', 'Hívások fogadása', call, isSwitch)}
  ${entry('kvdPelorixPushBtn', 'Web push: koppints a bekapcsoláshoz', bellRinging)}
  ${entry('kvdPelorixAndroidPushBtn', 'Android push: ellenőrzés...', mobileRinging)}
  ${entry('kvdPelorixQuickGiftEnabledBtn', 'Gyorsajándék gomb: BE', quickGift, isSwitch)}
  <div
    id="kvdPelorixFontTools"
    class="kvdPelorixFontTools kvdQxMenuHidden"
    role="group"
    aria-label="Betűméret"
    ${scoped}
  >
    <button type="button" data-pelorix-font="1" aria-label="Kis betűk">A</button>
    <button type="button" data-pelorix-font="2" aria-label="Közepes betűk">A</button>
    <button type="button" data-pelorix-font="3" aria-label="Nagy betűk">A</button>
  </div>`

const sosTools = html`${entry('kvdPelorixSosBtn', 'SOS', sos, newGroup)}
  <div id="kvdPelorixSosStatus" class="kvdQxMenuHidden" role="status" ${scoped}></div>
  <div id="kvdPelorixSosPanel" class="kvdQxMenuHidden" ${scoped}><div id="kvdPelorixSosList"></div></div>`

const ownerTools = html`${entry('kvdQxHalvoBanMemberBtn', 'Tag kitiltása', personBan, newGroup)}
${entry('kvdQxHalvoMemberAccessBtn', 'Belépési kódok', key)}
${entry('kvdQxHalvoDeviceAuditBtn', 'Eszközök ellenőrzése', deviceCheck)}
${entry('kvdQxThemeLibraryBtn', 'Háttéralbumok', albums)}
${entry('kvdQxGiftPermissionsBtn', 'Ajándékjogosultságok', giftAllowed)}`

const waysOut = html`${entry('kvdPelorixClearBtn', 'Ürítés nálam', broom, newGroup)}
${entry('kvdPelorixLeaveGroupBtn', 'Kilépés a csoportból', leaveGroup)}
${entry('kvdPelorixDeleteGroupBtn', 'Csoport törlése', trash)}
${entry('kvdChatStorySettingsMenu', 'Történetek beállításai', sliders)}
${entry('kvdChatStoryArchiveMenu', 'Történetarchívum', archive)}
${entry('kvdPelorixLogoutBtn', 'Kijelentkezés', logOut)}`

/** Never on show; the client binds them all the same. */
const unseenTools = html`<div class="kvdPelorixPushMuteTools kvdQxMenuHidden" ${scoped}>
    <div id="kvdPelorixPushMuteStatus"></div>
    <button type="button" data-push-mute-hours="12">12 óra</button>
    <button type="button" data-push-mute-hours="24">24 óra</button>
    <button type="button" data-push-mute-hours="0">Bekapcsolás</button>
  </div>
  <div id="kvdPelorixWebNotifyMuteTools" class="kvdQxMenuHidden" ${scoped}>
    <div id="kvdPelorixWebNotifyMuteStatus"></div>
    <button type="button" id="kvdPelorixWebNotifyToggleBtn"></button>
  </div>
  ${entry('kvdPelorixInstallBtn', 'Chat telepítése', install)}
  <div id="kvdPelorixInstallHelp" hidden></div>`

export const mainMenu = html`<div id="kvdPelorixMenuPanel" aria-hidden="true">
  ${identity}${reminders}${folders}${conversationContent}${settings}${sosTools}${ownerTools}${waysOut}${unseenTools}
</div>`
