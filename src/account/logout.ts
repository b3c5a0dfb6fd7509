/**
 * The member logs out. Only the server can end the session: without its word nothing is cleared, and the member stays.
 * What goes from the device stands in local-traces.ts.
 */
import { kvdQxLogoutPayload } from '../core/device/device-identity.ts'
import { guardAsync } from '../core/guard.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { publish } from '../core/page.ts'
import { leaveFor, markLeaving, sessionHasEnded } from '../core/wire/session-end.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxClearLocalAccountCaches, kvdQxPurgeAuthShellCacheV697 } from './local-traces.ts'

const notNow = 'A biztonságos kijelentkezés most nem menthető. Próbáld újra pár másodperc múlva.'
const broken = 'A kijelentkezés hálózati hiba miatt nem fejeződött be. Próbáld újra.'

/** By their buttons. The one that deletes the account is pressed in the same way. */
export const waysOut: Record<string, (click: Event) => Promise<false>> = { kvdPelorixLogoutBtn: qxLogout }

export function installLogout(): void {
  publish('qxLogout', qxLogout)
  // Before all others, whatever they do with a press in the menu.
  document.addEventListener('click', press, true)
}

function press(click: MouseEvent): void {
  for (const [id, leave] of Object.entries(waysOut)) {
    const button = click.target instanceof Element && click.target.closest<HTMLElement>(`#${id}`)
    if (button) void leaveOnce(button, leave, click)
  }
}

/** One try at a time; after a failed one the button works again. */
async function leaveOnce(button: HTMLElement, leave: (click: Event) => Promise<false>, click: Event): Promise<void> {
  click.preventDefault()
  click.stopPropagation()
  if (button.dataset.kvdBusy === '1') return
  button.dataset.kvdBusy = '1'
  button.setAttribute('aria-disabled', 'true')
  await guardAsync(() => leave(click))
  button.dataset.kvdBusy = '0'
  button.removeAttribute('aria-disabled')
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
