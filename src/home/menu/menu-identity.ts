/** Whose menu it is: the member's face and name above the entries of the home view's menu. */
import { me } from '../../core/chat.ts'
import { paintOwnAvatar } from '../../core/model/avatars.ts'
import { kvdQxRegisterMenuSyncV578 } from '../../core/model/menu-sync.ts'
import { displayName, initial, prof } from '../../core/names.ts'
import { page, setText } from '../../core/page.ts'
import { trimmed } from '../../core/text.ts'

export const installMenuIdentity = (): void => kvdQxRegisterMenuSyncV578(syncMenu)

function syncMenu(): void {
  const face = page.menuPanel?.querySelector<HTMLElement>('#kvdQxMenuIdentityAvatar')
  const name = page.menuPanel?.querySelector('#kvdQxMenuIdentityName')
  if (!face || !name) return
  const account = trimmed(me()) || trimmed(page.panel.dataset.adminName) || 'Profil'
  const shown = displayName(account)
  setText(name, shown)
  paintOwnAvatar(face, initial(shown), trimmed(prof(account)?.avatar))
}
