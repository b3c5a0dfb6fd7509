/**
 * The send button: whether there is something to send, and how the button and the panel show it. Its face is drawn
 * anew only when it would change, since this runs at every letter.
 */
import send from '../../art/icons/send-up.svg'
import { icon } from '../core/icons.ts'
import { inHomeMode, page } from '../core/page.ts'
import { fill, noMarkup } from '../core/text.ts'
import { isIos, kvdQxIsDesktopWebComposer } from './desktop-mode.ts'
import { composerShowsText } from './rich-input.ts'

/** Visible text stands in the box. */
export const kvdQxComposerHasSendPayloadV671 = (): boolean => composerShowsText()

export const kvdQxIsMobileSendLike = (): boolean => matchMedia('(max-width: 900px), (pointer: coarse)').matches

/** Brings everything about the button up to date, its place included. */
export function updateMobileSendIcon(): void {
  if (!page.send) return
  mountSendButton(page.send)
  const { classList } = document.documentElement
  const enterSends =
    !kvdQxIsMobileSendLike() &&
    !classList.contains('kvd-pelorix-app') &&
    !classList.contains('kvd-qxchat-mobile-like') &&
    kvdQxIsDesktopWebComposer() &&
    !inHomeMode()
  page.panel.classList.toggle('kvdQxDesktopNoSendArrow', enterSends)
  page.send.classList.toggle('kvdQxDesktopTextHidden', enterSends)
  kvdQxUpdateMobileSendIconLightV321()
}

/** The face alone. */
export function kvdQxUpdateMobileSendIconLightV321(): void {
  if (page.send) drawFace(page.send, kvdQxComposerHasSendPayloadV671())
}

/** For every edit: draws only when the face is stale. Answers whether there is something to send. */
export function kvdQxSyncSendStateOnInputV776(): boolean {
  if (!page.send) return false
  const ready = kvdQxComposerHasSendPayloadV671()
  if (ready !== page.send.classList.contains('kvdSendHasText')) kvdQxUpdateMobileSendIconLightV321()
  return ready
}

/** Shows the arrow before the letter has landed: the keyboard may take a moment. */
export function showSendArrowAtOnce(): void {
  if (page.send && !page.send.classList.contains('kvdSendHasText')) drawFace(page.send, true)
}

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
  if (button.dataset.face === String(ready)) return
  button.dataset.face = String(ready)
  button.classList.toggle('kvdSendHasText', ready)
  button.classList.toggle('kvdQxQuickGiftDisabledEmpty', !ready)
  button.ariaDisabled = String(!ready)
  button.ariaLabel = button.title = 'Küldés'
  // The style sheet draws the arrow of a button that is ready.
  fill(button, ready ? noMarkup : icon(send))
}

/** Last in the foot, behind the box. */
function mountSendButton(button: HTMLElement): void {
  const foot = page.panel.querySelector('.kvdPelorixFoot')
  if (!foot || button.parentElement === foot) return
  const wrapper = foot.querySelector(':scope > .kvdPelorixInputWrap')
  if (wrapper) wrapper.after(button)
  else foot.append(button)
  page.panel.classList.add('kvdQxGiftSendOutsideInput')
}
