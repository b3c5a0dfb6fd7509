/** The conversation's header: way back, title block, calls and menus. The home view shows only its network strip. */
import back from '../../art/icons/back.svg'
import call from '../../art/icons/call.svg'
import menu from '../../art/icons/menu.svg'
import moreVertical from '../../art/icons/more-vertical.svg'
import video from '../../art/icons/video.svg'
import { icon } from '../../src/core/icons.ts'
import { html, type Markup } from '../../src/core/text.ts'
import { mainMenu } from './shell-menu.ts'
import { iconButton } from './shell-parts.ts'

/** The client shows these by their inline display, so they carry no `hidden`. */
const headerButton = (id: string, label: string, drawing: string): Markup =>
  html`<button
    type="button"
    id="${id}"
    class="kvdPelorixHeadBtn round"
    aria-label="${label}"
    title="${label}"
    aria-hidden="true"
    style="display:none"
  >
    ${icon(drawing)}
  </button>`

export const header = html`<header class="kvdPelorixHead">
  ${iconButton('kvdPelorixBack', 'Vissza', back)}
  <div class="kvdPelorixTitle">
    <span id="kvdPelorixMainTitle" class="oneLine" role="heading" aria-level="1"></span
    ><span id="kvdPelorixCurrentRoom"></span>
    <div class="kvdPelorixRoomLine oneLine"><span id="kvdPelorixHeaderStatus"></span></div>
    <div id="kvdPelorixPrivateNotice" class="oneLine"></div>
  </div>
  <div class="kvdPelorixHeadBtns">
    ${headerButton('kvdPelorixVoiceHeadBtn', 'Hanghívás indítása', call)}
    ${headerButton('kvdPelorixVideoHeadBtn', 'Videóhívás indítása', video)}
    <button
      type="button"
      id="kvdPelorixHeaderMenuBtn"
      class="kvdPelorixHeadBtn round"
      aria-label="Beszélgetés menü"
      title="Beszélgetés menü"
      aria-expanded="false"
      aria-hidden="true"
      style="display:none"
    >
      ${icon(moreVertical)}
    </button>
    <div class="kvdPelorixMenuWrap">
      <button
        type="button"
        id="kvdPelorixMenuBtn"
        class="kvdPelorixHeadBtn round"
        aria-label="Menü"
        aria-expanded="false"
      >
        ${icon(menu)}
      </button>
      ${mainMenu}
    </div>
  </div>
  <div id="kvdQxNetStrip" class="kvdQxNetStrip" aria-live="polite" hidden aria-hidden="true"></div>
</header>`
