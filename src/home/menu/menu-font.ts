/**
 * How large messages are written: three levels, which the style sheet gives their sizes. The choice belongs to the
 * account; the device keeps it too, so that the next start shows it before the server has answered.
 */
import { kvdQxScheduleComposerResizeV320 } from '../../composer/box/composer-size.ts'
import { chat } from '../../core/chat.ts'
import { recall, remember } from '../../core/device/device-store.ts'
import { onStatePublished } from '../../core/model/publish-state.ts'
import { same } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { api } from '../../core/wire/transport.ts'

const storageKey = 'kvdPelorixFontSize'
const levels = ['1', '2', '3']
/** This account reads large letters unless it has chosen others. */
const largeByDefault = 'JX'

export function installFontSize(): void {
  for (const button of fontButtons()) {
    button.addEventListener('click', () => applyFont(button.dataset.pelorixFont, true))
  }
  applyFont()
  onStatePublished(applyFont)
}

const fontButtons = (): HTMLElement[] => [
  ...(page.menuPanel?.querySelectorAll<HTMLElement>('[data-pelorix-font]') ?? []),
]

/** Without a level: as the account has it, or else the device. */
export function applyFont(chosen = '', save = false): void {
  const wanted = chosen || String(chat.state?.chat_font_size || recall(storageKey) || usual())
  const level = levels.includes(wanted) ? wanted : '2'
  const { classList } = page.panel
  if (!classList.contains(`kvdPelorixFont${level}`)) {
    for (const each of levels) classList.toggle(`kvdPelorixFont${each}`, each === level)
    for (const button of fontButtons()) {
      const isChosen = button.dataset.pelorixFont === level
      button.classList.toggle('active', isChosen)
      button.ariaPressed = String(isChosen)
    }
    remember(storageKey, level)
    kvdQxScheduleComposerResizeV320()
  }
  if (!save) return
  const size = Number(level)
  if (chat.state) chat.state.chat_font_size = size
  void api('chat_font_size_set', { size })
}

const usual = (): string => (same(page.panel.dataset.adminName, largeByDefault) ? '3' : '2')
