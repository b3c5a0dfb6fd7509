/**
 * The layer that opens over a pressed message: reactions, actions and the questions behind them. It is served hidden
 * in both ways, since a visible one tells the client to put off every new message.
 */
import copy from '../../art/icons/copy.svg'
import edit from '../../art/icons/edit.svg'
import eyeOff from '../../art/icons/eye-off.svg'
import more from '../../art/icons/more.svg'
import plus from '../../art/icons/plus.svg'
import reply from '../../art/icons/reply.svg'
import translate from '../../art/icons/translate.svg'
import trash from '../../art/icons/trash.svg'
import undo from '../../art/icons/undo.svg'
import { icon } from '../../src/core/icons.ts'
import { html, raw, type Markup } from '../../src/core/text.ts'

const quickReactions = ['heart', 'haha', 'wow', 'sad', 'angry', 'like']

/** The client fills in the emoji and its name. */
const reactBar = html`<div id="kvdPelorixMsgReactBar">
  ${quickReactions.map(
    (key) => html`<button type="button" class="kvdPelorixMsgReactPick" data-overlay-react="${key}"></button>`,
  )}
  <button type="button" data-overlay-more-react="1" aria-label="További reakciók">${icon(plus)}</button>
</div>`

const actions = [
  { action: 'reply', label: 'Válasz', drawing: reply },
  { action: 'copy', label: 'Másolás', drawing: copy },
  { action: 'translate', label: 'Fordítás', drawing: translate },
  { action: 'edit', label: 'Szerkesztés', drawing: edit },
  { action: 'delete', label: 'Törlés', drawing: trash },
  { action: 'more', label: 'Továbbiak', drawing: more },
]

const actionSheet = html`<div id="kvdPelorixMsgActionSheet">
  ${actions.map(
    ({ action, label, drawing }) =>
      html`<button type="button" class="kvdPelorixMsgActionBtn" data-overlay-action="${action}">
        <span class="kvdPelorixMsgActionIcon" aria-hidden="true">${icon(drawing)}</span>${label}
      </button>`,
  )}
</div>`

const choice = (attribute: string, content: Markup): Markup =>
  html`<button type="button" class="kvdPelorixMsgMoreBtn" ${raw(attribute)}>${content}</button>`

const cancel = html`Mégse`

const moreSheet = html`<div id="kvdPelorixMsgMoreSheet" hidden aria-hidden="true">
  ${choice(
    'data-overlay-more="edit" title="Bejegyzés szerkesztése"',
    html`${icon(edit)}<span class="kvdPelorixEditLabel">Szerkesztés</span>`,
  )}
  ${choice('data-overlay-more="unsend"', html`${icon(undo)}<span>Visszavonás</span>`)}
  ${choice('data-overlay-more="delete"', html`${icon(trash)}<span>Törlés nálam</span>`)}
  ${choice('data-overlay-more="cancel"', cancel)}
</div>`

const deleteSheet = html`<div id="kvdPelorixMsgDeleteSheet" hidden aria-hidden="true">
  <div class="kvdPelorixDeleteTitle"></div>
  ${choice('data-overlay-delete="hard"', html`${icon(undo)}<strong></strong><small></small>`)}
  ${choice('data-overlay-delete="self"', html`${icon(eyeOff)}<strong></strong><small></small>`)}
  ${choice('data-overlay-delete="cancel"', cancel)}
</div>`

const deleteQuestion = html`<div id="kvdPelorixDeleteConfirm" hidden aria-hidden="true">
  <div id="kvdPelorixConfirmTitle" class="kvdPelorixConfirmTitle">Eltávolítod magadnál?</div>
  <div id="kvdPelorixConfirmText" class="kvdPelorixConfirmText">
    Ezzel törlöd az üzenetet a készülékeidről. A chat többi résztvevője továbbra is meg fogja tudni nézni.
  </div>
  ${choice('data-delete-confirm="cancel"', html`Mégsem`)} ${choice('data-delete-confirm="ok"', html`ELTÁVOLÍTÁS`)}
</div>`

export const messageOverlay = html`<div
  id="kvdPelorixMsgOverlay"
  role="dialog"
  aria-modal="true"
  aria-label="Üzenet menüje"
  hidden
  aria-hidden="true"
>
  <div class="kvdPelorixMsgOverlayShade"></div>
  ${reactBar}
  <div id="kvdPelorixReactionSheet" class="sheet" hidden aria-hidden="true"></div>
  ${actionSheet}${moreSheet}${deleteSheet}${deleteQuestion}
</div>`
