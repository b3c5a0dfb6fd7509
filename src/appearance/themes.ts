/** Starts what members can do about themes: the picker, the ways to it, and the site's own page for those who keep the library. */
import { doors } from '../core/later.ts'
import { kvdChatHomeGuardHoldRelease } from '../core/layers/held-release.ts'
import { $, page, publish } from '../core/page.ts'
import { kvdQxApplyConversationThemeV238, kvdQxThemeCanUseV238 } from './theme-paint.ts'

const holdMs = 520

export function installThemes(): void {
  kvdQxBindThemeLongPressV238()
  $('kvdQxThemeLibraryBtn')?.addEventListener('click', () => {
    location.assign(`${location.pathname}?theme_admin=1&auth_transition=theme_admin`)
  })
  publish('kvdQxOpenThemePickerV238', openPicker)
  publish('kvdQxApplyConversationThemeV238', kvdQxApplyConversationThemeV238)
}

/** A header that is held down opens the picker; its buttons keep their own presses. */
function openPicker(event?: Event): void {
  event?.preventDefault()
  event?.stopPropagation()
  doors.kvdQxOpenThemePickerV238?.()
}

function kvdQxBindThemeLongPressV238(): void {
  const head = page.panel.querySelector<HTMLElement>('.kvdPelorixHead')
  if (!head) return
  let timer = 0
  const isHeld = ({ target }: Event) =>
    kvdQxThemeCanUseV238() && !(target as Element).closest('button, a, input, textarea, select, .kvdPelorixHeadBtns')
  const release = () => clearTimeout(timer)
  const open = (event?: Event) => {
    release()
    kvdChatHomeGuardHoldRelease(() => true)
    openPicker(event)
  }
  head.addEventListener('pointerdown', (event) => {
    release()
    if (event.button || !isHeld(event)) return
    timer = window.setTimeout(open, holdMs)
  })
  for (const end of ['pointerup', 'pointercancel', 'pointerleave']) head.addEventListener(end, release)
  // Phones send it for a held finger, a mouse for its right button.
  head.addEventListener('contextmenu', (event) => isHeld(event) && open(event))
}
