/** While a reply is written, the keyboard covers the lower half of a phone: story and reply line move into the rest. */
import { hasMouse } from '../../core/device/device-platform.ts'
import { phoneLayout } from '../../core/layers/phone-layout.ts'

/** A browser's own bars take less. */
const leastKeyboardPx = 80

interface Band {
  top: number
  height: number
}

/** Keeps the dialog within what the keyboard leaves, until it closes. */
export function fitAboveKeyboard(dialog: HTMLDialogElement, field: HTMLElement): void {
  const fit = () => {
    const isWritten = field === document.activeElement || dialog.classList.contains('kvdChatStoryKeyboard')
    const band = isWritten ? visibleBand() : undefined
    dialog.classList.toggle('kvdChatStoryKeyboard', Boolean(band))
    if (!band) return
    dialog.style.setProperty('--kvd-story-visible-top', `${Math.round(band.top)}px`)
    dialog.style.setProperty('--kvd-story-visible-height', `${Math.round(band.height)}px`)
  }
  const closed = new AbortController()
  const until = { signal: closed.signal }
  keepWidth(dialog, field, closed.signal)
  for (const event of ['focus', 'blur']) field.addEventListener(event, fit)
  for (const event of ['resize', 'scroll']) window.visualViewport?.addEventListener(event, fit, until)
  window.addEventListener('KVDMobileViewportChanged', fit, until)
  dialog.addEventListener('close', () => closed.abort(), until)
}

/** Some keyboards make the window lower. In a low one the story would be narrower, and the line under it with it. */
function keepWidth(dialog: HTMLDialogElement, field: HTMLElement, signal: AbortSignal): void {
  if (hasMouse()) return
  let width = 0
  field.addEventListener('focus', () => {
    if (width === innerWidth) return
    width = innerWidth
    dialog.style.setProperty('--side', `${dialog.getBoundingClientRect().left}px`)
  })
  const turn = () => {
    if (width === innerWidth) return
    width = 0
    dialog.style.removeProperty('--side')
  }
  window.addEventListener('resize', turn, { signal })
}

/** What can be seen beside an open keyboard; the phone app tells itself, since it makes the whole page smaller. */
function visibleBand(): Band | undefined {
  const phone = phoneLayout()?.snapshot?.()
  if (phone?.native && phone.keyboardOpen && phone.viewportHeight) {
    return { top: phone.viewportOffsetTop ?? 0, height: phone.viewportHeight }
  }
  const view = window.visualViewport
  if (view?.scale !== 1) return undefined
  const isCovered = window.innerHeight - view.height > leastKeyboardPx || view.offsetTop > 1
  return isCovered ? { top: view.offsetTop, height: view.height } : undefined
}
