/**
 * Faces: the round picture or initial that stands for a member in rows, lists and under messages, and the signed-in
 * member's own in the menu and the profile dialog.
 */
import { me } from '../chat.ts'
import { displayName, initial, nameKey, prof } from '../names.ts'
import { page, setText } from '../page.ts'
import { cssUrl, html, trimmed, type Markup } from '../text.ts'

/** Two avatars with the same key look the same, so a repaint may keep the old element and its decoded picture. */
export const kvdQxAvatarContentKeyV719 = (name: string, address: string, variant: string): string =>
  `${trimmed(address) ? `src:${trimmed(address)}` : `initial:${nameKey(name)}`}|${variant}`

const fixedBox = ['width', 'height', 'min-width', 'min-height', 'max-width', 'max-height']
  .map((side) => `${side}:48px!important`)
  .concat('flex:0 0 48px!important')
  .join(';')

/** Seen avatars and those with a flexible size get their size from the style sheet, all others a box of 48 px. */
export function avatarHtml(account: string, classes = '', style = '', flexible = false): Markup {
  const address = trimmed(prof(account)?.avatar)
  const name = displayName(account) || account
  const seen = classes.includes('kvdPelorixSeenAvatar')
  const size = [!seen && !flexible && fixedBox, style.trim()].filter(Boolean).join(';')
  const look = [size, address && `background-image:${cssUrl(address)}`].filter(Boolean).join(';')
  const key = kvdQxAvatarContentKeyV719(name, address, `${seen ? 'seen' : 'std'}|${size}`)
  const className = ['kvdPelorixAvatar', classes, address && 'has-avatar-bg'].filter(Boolean).join(' ')
  return html`<span
    class="${className}"
    title="${name}"
    data-kvd-avatar-key="${key}"
    ${address && html` data-kvd-avatar-src="${address}"`}${look && html` style="${look}"`}
    ><span>${initial(name)}</span></span
  >`
}

/** Paints the signed-in member's own picture; a call that would change nothing changes nothing. */
export function updateAvatarMenuPreview(): void {
  const trigger = page.profileAvatarTrigger
  if (!trigger) return
  const address = trimmed(prof(me())?.avatar)
  const letter = me() ? initial(displayName(me())) : '?'
  const signature = `${letter}|${address}`
  if (trigger.dataset.kvdAvatarSig === signature) return
  trigger.dataset.kvdAvatarSig = signature
  trigger.title = address ? 'Profilkép cseréje' : 'Profilkép feltöltése'
  paintOwnAvatar(trigger, letter, address)
  if (page.profileModalAvatar) paintOwnAvatar(page.profileModalAvatar, letter, address)
}

/** An avatar that the page delivers, not one of `avatarHtml`. */
export function paintOwnAvatar(element: HTMLElement, letter: string, address: string): void {
  setText(element.querySelector('span') ?? element, letter)
  element.classList.toggle('has-img', Boolean(address))
  if ((element.dataset.kvdAvatarSrc ?? '') === address) return
  if (address) {
    element.style.setProperty('background-image', cssUrl(address), 'important')
    element.dataset.kvdAvatarSrc = address
  } else {
    element.style.removeProperty('background-image')
    delete element.dataset.kvdAvatarSrc
  }
}
