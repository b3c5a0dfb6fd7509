/**
 * The send button: whether there is something to send, and how the button and the panel show it. While there is not, it
 * holds the gift that one tap sends. Its face is drawn anew only when it would change, since this runs at every letter.
 * On a desktop Enter sends, and the button is there for the gift alone.
 */
import { giftHtml } from '../../appearance/gift-art.ts'
import { kvdQxAllowedGiftIdsV1, quickGift } from '../../appearance/gift-choice.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { doors } from '../../core/later.ts'
import { page } from '../../core/page.ts'
import { fill, html, noMarkup } from '../../core/text.ts'
import { pickedMedia } from '../media/picked-media.ts'
import { isIos } from './desktop-mode.ts'
import { composerShowsText } from './rich-input.ts'

/** Visible text stands in the box, or photos wait for this button. */
export const kvdQxComposerHasSendPayloadV671 = (): boolean => composerShowsText() || pickedMedia.files.length > 0

/** Brings everything about the button up to date, its place included. */
export function updateMobileSendIcon(): void {
  if (page.send) mountSendButton(page.send)
  kvdQxUpdateMobileSendIconLightV321()
}

/** The face alone. */
function kvdQxUpdateMobileSendIconLightV321(): void {
  if (page.send) drawFace(page.send, kvdQxComposerHasSendPayloadV671())
}

/** For every edit: draws only when the face is stale. Answers whether there is something to send. */
export function kvdQxSyncSendStateOnInputV776(): boolean {
  if (!page.send) return false
  const ready = kvdQxComposerHasSendPayloadV671()
  if (ready !== showsPayload()) kvdQxUpdateMobileSendIconLightV321()
  return ready
}

/** Shows the arrow before the letter has landed: the keyboard may take a moment. */
export function showSendArrowAtOnce(): void {
  if (page.send && !showsPayload() && !kvdQxNativeAndroidRuntimeV800()) drawFace(page.send, true)
}

const showsPayload = (): boolean => page.panel.classList.contains('kvdQxComposerHasText')

let iosFrame = 0

/** The iPhone's keyboard changes text without telling; a later look sees it. */
export function kvdQxSyncIOSSendStateSoonV331(delay: number): void {
  if (!isIos()) return
  if (delay > 0) return void setTimeout(updateMobileSendIcon, delay)
  cancelAnimationFrame(iosFrame)
  iosFrame = requestAnimationFrame(updateMobileSendIcon)
}

function drawFace(button: HTMLElement, ready: boolean): void {
  page.panel.classList.toggle('kvdQxComposerHasText', ready)
  // An edit can be pressed without text, too: the member then sees what is missing.
  const isEdit = chat.kvdPelorixEditTarget !== null
  const sends = isEdit || ready
  const gift = sends ? null : quickGift()
  const label = isEdit ? 'Módosítás mentése' : ready ? 'Küldés' : gift ? `${gift.name} küldése` : noGiftLabel()
  const face = gift ? gift.token : label
  if (button.dataset.face === face) return
  button.dataset.face = face
  button.classList.toggle('kvdSendHasText', sends)
  button.classList.toggle('kvdQxQuickGiftMode', gift !== null)
  button.classList.toggle('kvdQxQuickGiftDisabledEmpty', !sends && !gift)
  button.ariaDisabled = String(!sends && !gift)
  button.ariaLabel = button.title = label
  // The style sheet draws the arrow of a button that sends or saves.
  fill(button, gift ? html`<span class="kvdQxQuickGiftBtnVis" aria-hidden="true">${giftHtml(gift)}</span>` : noMarkup)
  if (gift) doors.preloadGift?.(gift)
}

/** Without a network the gift's picture is missing. Its icon stands there until the next state has it drawn again. */
export function showGiftIcon(): void {
  delete page.send!.dataset.face
  page.send!.querySelector('.kvdQxQuickGiftBtnVis')?.replaceChildren(quickGift()?.icon || '🎁')
}

const noGiftLabel = (): string =>
  kvdQxAllowedGiftIdsV1().length ? 'Gyorsajándék kikapcsolva' : 'Nincs küldhető ajándék'

/** Last in the foot, behind the box. */
function mountSendButton(button: HTMLElement): void {
  const foot = page.panel.querySelector('.kvdPelorixFoot')
  if (!foot || button.parentElement === foot) return
  const wrapper = foot.querySelector(':scope > .kvdPelorixInputWrap')
  if (wrapper) wrapper.after(button)
  else foot.append(button)
}
