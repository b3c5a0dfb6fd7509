/** Dialogs that the page delivers: the member's profile inside the panel, the others at the end of the body. */
import camera from '../../art/icons/camera.svg'
import close from '../../art/icons/close.svg'
import edit from '../../art/icons/edit.svg'
import { icon } from '../../src/core/icons.ts'
import { html, type Markup } from '../../src/core/text.ts'
import { iconButton } from './shell-parts.ts'

/** The first button of a dialog about the account closes it. */
const top = (title: string, closeId: string): Markup =>
  html`<div class="sheetTop"><strong>${title}</strong>${iconButton(closeId, 'Bezárás', close)}</div>`

/** Inside the panel, since the colour wheel reads colours that the client writes there. */
export const profileDialog = html`<div
    id="kvdPelorixProfileModal"
    class="accountDialog layer"
    hidden
    aria-hidden="true"
  >
    <div data-profile-close="1"></div>
    <div class="accountDialogCard sheet" role="dialog" aria-modal="true" aria-label="Profil">
      ${top('Profil', 'kvdPelorixProfileCloseBtn')}
      <div class="kvdPelorixProfileBody">
        <div class="kvdPelorixProfileHead">
          <button type="button" id="kvdPelorixProfileModalAvatar" aria-label="Profilkép cseréje">
            <span></span>${icon(camera)}
          </button>
          <div id="kvdPelorixProfileModalName" class="oneLine"></div>
          <button type="button" id="kvdPelorixProfileAvatarInsideBtn">Profilkép cseréje</button>
        </div>
        <label for="kvdPelorixProfileNameInput">Megjelenített név</label>
        <div class="kvdPelorixProfileNameRow">
          <input type="text" id="kvdPelorixProfileNameInput" class="field" maxlength="80" autocomplete="nickname" />
          ${iconButton('kvdPelorixProfileNameEditBtn', 'Név szerkesztése', edit)}
        </div>
        <label for="kvdPelorixProfileEmailInput">Email cím</label>
        <input type="email" id="kvdPelorixProfileEmailInput" class="field" maxlength="254" autocomplete="email" />
        <div id="kvdPelorixBubbleColorGrid"></div>
        <button type="button" id="kvdPelorixProfileSaveBtn" class="answer primary">Mentés</button>
        <div id="kvdPelorixProfileStatus" class="kvdPelorixProfileStatus" role="status"></div>
        <button type="button" id="kvdPelorixDeleteAccountBtn">Profil törlése</button>
      </div>
    </div>
  </div>
  <input type="file" id="kvdPelorixAvatarInput" accept="image/*" hidden />`

export const groupDialog = html`<div id="kvdQxGroupModal" class="layer" hidden aria-hidden="true">
  <div class="kvdQxGroupBox sheet" role="dialog" aria-modal="true" aria-labelledby="kvdQxGroupTitle">
    <div id="kvdQxGroupTitle">Új csoport</div>
    <div id="kvdQxGroupErr" role="alert"></div>
    <div id="kvdQxGroupNameWrap">
      <input
        type="text"
        id="kvdQxGroupName"
        class="field"
        maxlength="60"
        placeholder="Csoport neve"
        aria-label="Csoport neve"
      />
    </div>
    <div id="kvdQxGroupSelected" class="kvdQxGroupSelected"></div>
    <input type="search" id="kvdQxGroupSearch" class="searchField" placeholder="Keresés" aria-label="Keresés" />
    <div id="kvdQxGroupChecks" class="kvdQxGroupChecks"></div>
    <div class="kvdQxGroupActions">
      <button type="button" id="kvdQxGroupCancel" class="answer">Mégse</button>
      <button type="button" id="kvdQxGroupCreate" class="answer primary" disabled>LÉTREHOZÁS</button>
    </div>
  </div>
</div>`

interface ListDialog {
  /** All ids of the dialog begin with it. */
  name: string
  title: string
  /** The attribute that lets a press on the shade close the dialog. */
  shade: Markup
}

/** A titled list over a shade: devices, and the owner's tools for devices and access codes. */
const listDialog = ({ name, title, shade }: ListDialog): Markup =>
  html`<div id="${name}Modal" class="accountDialog layer kvdQxLoginDevicesModal" hidden aria-hidden="true">
    <div ${shade}></div>
    <div class="accountDialogCard sheet" role="dialog" aria-modal="true" aria-label="${title}">
      ${top(title, `${name}Close`)}
      <div id="${name}Status" class="kvdQxLoginDevicesStatus" role="status"></div>
      <div id="${name}List" class="kvdQxLoginDevicesList"></div>
    </div>
  </div>`

const giftPermissionsDialog = html`<div
  id="kvdQxGiftPermissionsModal"
  class="accountDialog layer"
  hidden
  aria-hidden="true"
>
  <div data-gift-permissions-close="1"></div>
  <div class="accountDialogCard sheet" role="dialog" aria-modal="true" aria-label="Ajándékjogosultságok">
    ${top('Ajándékjogosultságok', 'kvdQxGiftPermissionsClose')}
    <select id="kvdQxGiftPermissionsMember" aria-label="Tag"></select>
    <div id="kvdQxGiftPermissionsStatus" role="status"></div>
    <div id="kvdQxGiftPermissionsList"></div>
  </div>
</div>`

export const accountDialogs = html`${listDialog({
  name: 'kvdQxLoginDevices',
  title: 'Bejelentkezett eszközök',
  shade: html`data-devices-close="1"`,
})}${listDialog({
  name: 'kvdQxHalvoDeviceAudit',
  title: 'Eszközök ellenőrzése',
  shade: html`data-halvo-device-audit-close="1"`,
})}${listDialog({
  name: 'kvdQxHalvoMemberAccess',
  title: 'Belépési kódok',
  shade: html`data-halvo-member-access-close="1"`,
})}${giftPermissionsDialog}`
