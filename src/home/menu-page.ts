/** The main menu as a page of the home view: the same element, taken out of its drop-down and put back. */
import { page } from '../core/page.ts'
import { kvdQxUpdateMenuScope } from './menu-scope.ts'

/** What the floating menu leaves on its elements. */
const floatingMarks = [
  'kvdPelorixMenuPanelDetachedV254',
  'kvdPelorixMenuPanelDetachedHomeV305',
  'kvdMenuOpeningNoFlashV282',
]
const floatingRootMarks = ['kvdPelorixMenuDetachedOpenV254', 'kvdPelorixHomeMenuDetachedOpenV305']
const floatingStyles =
  'display visibility pointer-events position left right top bottom width max-width height max-height overflow z-index'

/** Separators have no place on the page; each leaves a node behind that keeps its own. */
let separators: [place: Text, separator: Element][] = []

export function kvdChatHomeMenuMount(view: HTMLElement): void {
  const panel = page.menuPanel
  if (!panel) return
  if (!view.contains(panel)) {
    panel.classList.remove(...floatingMarks)
    for (const root of [document.documentElement, document.body]) root.classList.remove(...floatingRootMarks)
    for (const name of floatingStyles.split(' ')) panel.style.removeProperty(name)
    panel.classList.add('kvdChatHomeMenu')
    separators = [...panel.querySelectorAll('.kvdPelorixMenuSep')].map((separator) => {
      const place = document.createTextNode('')
      separator.replaceWith(place)
      return [place, separator]
    })
    panel.hidden = false
    panel.setAttribute('aria-hidden', 'false')
    view.append(panel)
  }
  kvdQxUpdateMenuScope()
}

export function kvdChatHomeMenuRestore(): void {
  const panel = page.menuPanel
  const wrap = page.menuBtn?.closest('.kvdPelorixMenuWrap')
  if (!panel?.classList.contains('kvdChatHomeMenu') || !wrap) return
  panel.classList.remove('kvdChatHomeMenu')
  panel.setAttribute('aria-hidden', 'true')
  wrap.classList.remove('open')
  page.menuBtn?.setAttribute('aria-expanded', 'false')
  for (const [place, separator] of separators) place.replaceWith(separator)
  separators = []
  wrap.append(panel)
}
