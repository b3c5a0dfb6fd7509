/** Layers over the page: menus, dialogs, the emoji panel. */
import archive from '../../art/icons/archive.svg'
import block from '../../art/icons/block.svg'
import edit from '../../art/icons/edit.svg'
import eye from '../../art/icons/eye.svg'
import theme from '../../art/icons/theme.svg'
import trash from '../../art/icons/trash.svg'
import { icon } from '../../src/core/icons.ts'
import { html, type Markup } from '../../src/core/text.ts'

/**
 * Icon, label, explanation and an optional class for a dangerous entry. The order here is the
 * order in the menu.
 */
const headerEntries: [string, string, string, string?][] = [
  [edit, 'Becenév beállítása', 'Fejlécnév ehhez a beszélgetéshez'],
  [theme, 'Chat háttértéma', 'Fejléc hosszan nyomva is nyílik'],
  [block, 'Tiltás', 'Privát chat letiltása'],
  [eye, 'Olvasási visszaigazolások', 'Bekapcsolva'],
  [archive, 'Chat archiválása', 'Eltűnik a fő listából'],
  [trash, 'Chat törlése', 'Csak megerősítés után', 'is-danger'],
]

/**
 * Written as already open, but without a place: openHeaderMenu in states.ts appends it and then
 * sets the box's left, top and width from the position of the header's button.
 */
export const headerMenu = html`<div id="kvdQxHeaderThreadMenu" class="kvdQxHeaderThreadMenu open" aria-hidden="false">
  <div class="kvdQxHeaderThreadMenuBox" role="menu">
    ${headerEntries.map(
      ([drawing, label, sub, danger]) =>
        html`<button type="button" class="kvdQxHeaderThreadMenuItem ${danger}" role="menuitem">
          <span class="kvdQxHeaderThreadMenuIcon" aria-hidden="true">${icon(drawing)}</span
          ><span class="kvdQxHeaderThreadMenuText"
            ><span class="kvdQxHeaderThreadMenuLabel">${label}</span
            ><span class="kvdQxHeaderThreadMenuSub">${sub}</span></span
          >
        </button>`,
    )}
  </div>
</div>`

/**
 * One markup serves three kinds, and the parts that do not belong are hidden, not left out. An
 * alert has only OK; a confirm has MÉGSE and IGEN; a prompt has the field, MÉGSE and OK. The line
 * under the title is looked up by kind, so a new kind needs its text there too.
 */
export const dialog = (kind: 'alert' | 'confirm' | 'prompt', words: string): Markup =>
  html`<div id="kvdPelorixDialogOverlay" class="kvdPelorixDialogOverlay show" data-dialog-kind="${kind}">
    <div class="kvdPelorixDialogCard" role="dialog" aria-modal="true">
      <div class="kvdPelorixDialogGlow"></div>
      <div class="kvdPelorixDialogHead">
        <div class="kvdPelorixDialogIcon">P</div>
        <div class="kvdPelorixDialogTitleWrap">
          <div id="kvdPelorixDialogTitle" class="kvdPelorixDialogTitle">Pelorix</div>
          <div class="kvdPelorixDialogSub">
            ${{ alert: 'Rendszerüzenet', confirm: 'Megerősítés', prompt: 'Kitöltés' }[kind]}
          </div>
        </div>
      </div>
      <div class="kvdPelorixDialogBody">${words}</div>
      <div class="kvdPelorixDialogInputWrap" ${kind !== 'prompt' && 'hidden'}>
        <input class="kvdPelorixDialogInput field" value="Balatoni hétvége" />
      </div>
      <div class="kvdPelorixDialogActions">
        <button type="button" class="kvdPelorixDialogBtn kvdPelorixDialogCancel" ${kind === 'alert' && 'hidden'}>
          MÉGSE</button
        ><button type="button" class="kvdPelorixDialogBtn kvdPelorixDialogOk">
          ${kind === 'confirm' ? 'IGEN' : 'OK'}
        </button>
      </div>
    </div>
  </div>`

/**
 * Split with a spread, which cuts by code point. That works because each of these is a single code
 * point; a heart with a variation selector or a joined family would fall into pieces. Reactions in
 * messages.ts are split by grapheme for that reason.
 */
const emoji =
  '😀😃😄😁😆😅😂🤣🥲😊😇🙂🙃😉😌😍🥰😘😗😙😚😋😛😝😜🤪🤨🧐🤓😎🥸🤩🥳😏😒😞😔😟😕🙁😣😖😫😩🥺😢😭😤😠😡🤬🤯😳🥵'

/**
 * Has no element around it, since openEmoji fills it into the panel that the page already has. The
 * first tab is the active one.
 */
export const emojiPanel = html`<input type="search" class="searchField" placeholder="Hangulatjel keresése" />
  <div class="kvdQxEmojiTitle">Hangulatjelek</div>
  <div class="kvdQxEmojiGrid">
    ${[...emoji].map((one) => html`<button type="button" class="kvdQxEmojiPick">${one}</button>`)}
  </div>
  <div class="kvdQxEmojiTabs">
    ${[...'😀👋🐻🍔⚽🚗💡🖤'].map(
      (one, i) => html`<button type="button" class="kvdQxEmojiTab ${i === 0 && 'active'}">${one}</button>`,
    )}
  </div>`
