/**
 * Opens and closes the main menu. Over a conversation it closes with every press beside it and with every choice but
 * that of a switch; on the home view it is a page like the others.
 */
import { onHeaderPainted } from '../conversation/frame/header.ts'
import { doors } from '../core/later.ts'
import { onDialogOpening } from '../core/layers/dialogs.ts'
import { kvdQxRunMenuSyncV578 } from '../core/model/menu-sync.ts'
import { isLaidOut, page, publish } from '../core/page.ts'
import { kvdChatHomeSelect } from './home-shell.ts'
import { installFontSize } from './menu/menu-font.ts'
import { installMenuIdentity } from './menu/menu-identity.ts'
import { floatMenu, isMenuFloating, kvdChatHomeMenuRestore, placeMenu } from './menu/menu-panel.ts'
import { kvdQxIsHomeView, kvdQxUpdateMenuScope } from './menu/menu-scope.ts'
import { installMenuToggles } from './menu/menu-toggles.ts'

export function installMainMenu(): void {
  page.menuBtn?.addEventListener('click', pressButton)
  // Others may keep a press to themselves: it closes the menu all the same.
  document.addEventListener('click', pressAnywhere, true)
  window.addEventListener('resize', () => isMenuFloating() && placeMenu())
  // What the member may do in the open conversation has changed.
  onHeaderPainted(() => isMenuFloating() && kvdQxUpdateMenuScope())
  onDialogOpening(close)
  installMenuIdentity()
  installMenuToggles()
  installFontSize()
  publish('kvdQxSetMainHambiMenuV304', (open: unknown) => setMenu(Boolean(open)))
  publish('kvdQxToggleMainHambiMenuV304', () => setMenu(!isMenuFloating()))
  publish('kvdQxIsMainHambiOpenV304', isMenuFloating)
}

export function setMenu(open: boolean): void {
  if (!open) return close()
  if (kvdQxIsHomeView()) return kvdChatHomeSelect('menu')
  doors.kvdQxCloseHeaderThreadMenu?.()
  floatMenu()
  kvdQxRunMenuSyncV578()
}

function close(): void {
  if (isMenuFloating()) kvdChatHomeMenuRestore()
}

function pressButton({ detail }: MouseEvent): void {
  setMenu(!isMenuFloating())
  if (detail || !isMenuFloating()) return
  // A click without a press comes from the keyboard, which has to go on in the menu: it is the last thing of the page.
  const buttons = [...page.menuPanel!.querySelectorAll('button')]
  buttons.find(isLaidOut)?.focus()
}

function pressAnywhere({ target }: Event): void {
  if (!isMenuFloating() || !(target instanceof Element) || page.menuBtn?.contains(target)) return
  const isInside = page.menuPanel!.contains(target)
  const isChoice = target.closest('button:not([aria-checked], [aria-pressed])')
  if (!isInside || isChoice) close()
}
