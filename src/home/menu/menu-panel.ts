/**
 * Where the main menu stands. It is one element: it rests beside its button, is a page of the home view, and floats
 * over an open conversation.
 */
import { closeLayer, openLayer } from '../../core/layers/layers.ts'
import { page, setHidden } from '../../core/page.ts'
import { kvdQxUpdateMenuScope } from './menu-scope.ts'

const pageMark = 'kvdChatHomeMenu'
const floatingMark = 'kvdPelorixMenuPanelDetachedV254'

const menuWrap = (): Element | null | undefined => page.menuBtn?.closest('.kvdPelorixMenuWrap')

export const isMenuFloating = (): boolean => Boolean(menuWrap()?.classList.contains('open'))

export function kvdChatHomeMenuMount(view: HTMLElement): void {
  const panel = page.menuPanel
  if (!panel) return
  if (!view.contains(panel)) {
    kvdChatHomeMenuRestore()
    panel.classList.add(pageMark)
    setHidden(panel, false)
    view.append(panel)
  }
  kvdQxUpdateMenuScope()
}

/** Puts the menu to rest, wherever it stands. */
export function kvdChatHomeMenuRestore(): void {
  const panel = page.menuPanel
  const wrap = menuWrap()
  if (!panel || !wrap || panel.parentElement === wrap) return
  closeLayer(panel)
  panel.classList.remove(pageMark, floatingMark)
  setHidden(panel, true)
  wrap.append(panel)
  wrap.classList.remove('open')
  page.menuBtn?.setAttribute('aria-expanded', 'false')
}

/** On the body it lies above everything, and nothing cuts it off. */
export function floatMenu(): void {
  const panel = page.menuPanel
  const wrap = menuWrap()
  if (!panel || !wrap) return
  kvdChatHomeMenuRestore()
  panel.classList.add(floatingMark)
  document.body.append(panel)
  openLayer(panel, kvdChatHomeMenuRestore, null)
  wrap.classList.add('open')
  page.menuBtn?.setAttribute('aria-expanded', 'true')
  placeMenu()
  kvdQxUpdateMenuScope()
}

/** The style sheet places the menu by its button. */
export function placeMenu(): void {
  const { right = 0, bottom = 0 } = page.menuBtn?.getBoundingClientRect() ?? {}
  page.menuPanel?.style.setProperty('--button-right', `${Math.round(right)}px`)
  page.menuPanel?.style.setProperty('--button-bottom', `${Math.round(bottom)}px`)
}
