/** On iPhone and iPad the visible part of the page is known to scripts alone: it is handed to the style sheet here. */
import { kvdPelorixIsStandalone } from '../../core/device/device-platform.ts'
import { kvdQxComposerLayoutSyncV780 } from '../../core/layers/phone-layout.ts'
import { page, pageGlobal } from '../../core/page.ts'
import { onReturn } from '../../core/wake.ts'

const rootMarks = ['kvd-qxchat-ios', 'kvd-qxchat-ios-v321']

export function kvdChatHomeBindIosViewport(): void {
  const root = document.documentElement.classList
  if (pageGlobal('__KVD_CLIENT_PLATFORM') !== 'ios' && !rootMarks.some((mark) => root.contains(mark))) return
  let frame = 0
  const soon = (): void => {
    frame ||= requestAnimationFrame(() => {
      frame = 0
      update()
    })
  }
  window.visualViewport?.addEventListener('resize', soon, { passive: true })
  window.visualViewport?.addEventListener('scroll', soon, { passive: true })
  window.addEventListener('resize', soon, { passive: true })
  onReturn(soon)
  update()
  soon()
}

function update(): void {
  if ((window.visualViewport?.scale ?? 1) !== 1) return
  const { top, height } = visibleBox()
  if (height <= 0) return
  const { style } = page.panel
  const before = style.cssText
  style.setProperty('--chat-home-ios-top', `${Math.round(top)}px`)
  style.setProperty('--chat-home-ios-height', `${Math.round(height)}px`)
  if (style.cssText === before) return
  kvdQxComposerLayoutSyncV780('ios-home-viewport')
}

function visibleBox(): { top: number; height: number } {
  const top = Math.max(0, window.visualViewport?.offsetTop ?? 0)
  const height = window.visualViewport?.height ?? window.innerHeight
  if (!kvdPelorixIsStandalone() || isWriting()) return { top, height }
  // An installed page may be told a height without the system bars although it reaches under them.
  const layoutHeight = Math.max(window.innerHeight, document.documentElement.clientHeight)
  return { top: 0, height: Math.max(layoutHeight, height + top) }
}

function isWriting(): boolean {
  const focused = document.activeElement
  return focused instanceof HTMLElement && (focused.isContentEditable || focused.matches('input, textarea'))
}
