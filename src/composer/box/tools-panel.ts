/**
 * On a desktop the attach buttons fold away while the member writes; a toggle unfolds them. The style sheet does the
 * folding, by the class that is written here.
 */
import { chat } from '../../core/chat.ts'
import { remember } from '../../core/device/device-store.ts'
import { inHomeMode, page } from '../../core/page.ts'
import { kvdQxIsDesktopWebComposer } from './desktop-mode.ts'
import { focusComposer } from './keyboard.ts'

const openClass = 'kvdKeyboardToolsOpen'

const toolsOpen = (): boolean => page.panel.classList.contains(openClass)

function openTools(open: boolean): void {
  page.panel.classList.toggle(openClass, open)
  remember('kvdPelorixKeyboardToolsOpen', open ? '1' : '0')
}

/** Whether the box is being written in, and with it the tools: they close when the writing ends. */
function kvdQxSyncComposerFaceState(): void {
  if (!page.inp) return
  const desktop = kvdQxIsDesktopWebComposer()
  const writing = desktop && Boolean(chat.current) && !inHomeMode() && document.activeElement === page.inp
  if (desktop && !writing && toolsOpen()) openTools(false)
  const toggle = page.keyboardToolsToggle
  if (!toggle) return
  toggle.ariaExpanded = String(toolsOpen())
  toggle.title = toolsOpen() ? 'Menük elrejtése' : 'Menük előhúzása'
}

export function kvdQxCollapseComposerToolsForTyping(): void {
  if (!toolsOpen() || !kvdQxIsDesktopWebComposer()) return
  openTools(false)
  kvdQxSyncComposerFaceState()
}

export function installToolsPanel(): void {
  const toggle = page.keyboardToolsToggle
  if (!toggle) return
  kvdQxSyncComposerFaceState()
  // Closed at once, they could not take the focus that leaves the box for one of them.
  toggle.parentElement!.addEventListener('focusout', ({ relatedTarget }) => {
    if (!(relatedTarget instanceof Element && relatedTarget.matches('.kvdPelorixTool'))) kvdQxSyncComposerFaceState()
  })
  // The box keeps the focus.
  toggle.addEventListener('pointerdown', (press) => kvdQxIsDesktopWebComposer() && press.preventDefault())
  toggle.addEventListener('click', (click) => {
    if (!kvdQxIsDesktopWebComposer()) return
    click.preventDefault()
    click.stopPropagation()
    // First of all, since the tools close when the box gets the focus.
    focusComposer()
    openTools(!toolsOpen())
    kvdQxSyncComposerFaceState()
  })
}
