/**
 * The member logs out. Only the server can end the session: without its word nothing is cleared, and the member stays.
 * What goes from the device stands in local-traces.ts.
 */
import { kvdQxLogoutPayload } from '../core/device-identity.ts'
import { kvdAlert } from '../core/dialogs.ts'
import { guardAsync } from '../core/guard.ts'
import { publish } from '../core/page.ts'
import { leaveFor, markLeaving, sessionHasEnded } from '../core/session-end.ts'
import { api } from '../core/transport.ts'
import { kvdQxClearLocalAccountCaches, kvdQxPurgeAuthShellCacheV697 } from './local-traces.ts'

const notNow = 'A biztonságos kijelentkezés most nem menthető. Próbáld újra pár másodperc múlva.'
const broken = 'A kijelentkezés hálózati hiba miatt nem fejeződött be. Próbáld újra.'

export function installLogout(): void {
  publish('qxLogout', qxLogout)
  // Before all others, whatever they do with a press in the menu.
  document.addEventListener('click', pressLogout, true)
}

/** One logout at a time; after a failed one the entry works again. */
function pressLogout(click: MouseEvent): void {
  const entry = click.target instanceof Element && click.target.closest<HTMLElement>('#kvdPelorixLogoutBtn')
  if (!entry) return
  click.preventDefault()
  click.stopPropagation()
  if (entry.dataset.kvdBusy === '1') return
  entry.dataset.kvdBusy = '1'
  entry.setAttribute('aria-disabled', 'true')
  void guardAsync(() => qxLogout(click)).then(() => {
    entry.dataset.kvdBusy = '0'
    entry.removeAttribute('aria-disabled')
  })
}

/** Answers false, for the page's own links; after a logout the page leaves. */
export async function qxLogout(event?: Event): Promise<false> {
  event?.preventDefault()
  event?.stopPropagation()
  const login = `${location.pathname || '/chat/'}?logout=1&auth_transition=logout&_=${Date.now()}#pelorix`
  const answer = await guardAsync(async () => api('logout', await kvdQxLogoutPayload()))
  if (answer?.ok) {
    markLeaving()
    kvdQxClearLocalAccountCaches()
    await kvdQxPurgeAuthShellCacheV697()
    leaveFor(login)
  } else if (!sessionHasEnded()) {
    // A session that had ended before has told the member so, and leaves by itself.
    await kvdAlert(answer ? notNow : broken)
  }
  return false
}
