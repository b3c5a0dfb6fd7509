/** The member leaves the site for good. The server deletes the account, and what it has left on this device goes too. */
import { kvdAlert, kvdConfirm } from '../core/layers/dialogs.ts'
import { page, publish } from '../core/page.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { leaveFor, markLeaving, sessionHasEnded } from '../core/wire/session-end.ts'
import { api, kvdQxAbortInflightGetsV707 } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { kvdQxClearLocalAccountCaches, kvdQxPurgeAuthShellCacheV697 } from './local-traces.ts'
import { waysOut } from './logout.ts'

const question = (name: string): string =>
  [
    'Biztos törölni akarod ezt a profilt?',
    name,
    'Ez végleges: a saját üzeneteid, feltöltéseid, push-tokenjeid és profiladataid mennek a levesbe. A privát beszélgetések a másik félnél megmaradnak, de ezt látják: A tag már nem elérhető.',
    'Ugyanezzel a névvel később visszajöhetsz, de a régi beszélgetéseket nem nyitja vissza.',
  ].join('\n\n')

const refusals = new Map([
  ['confirm_required', 'A törléshez megerősítés kell. Nyomd meg újra a Profil törlése gombot.'],
  ['core_locked', 'Halvo / JX / ZOLK fix fiók, ezt nem törlöm.'],
])

export function installAccountDeletion(): void {
  publish('qxDeleteSelfAccount', qxDeleteSelfAccount)
  waysOut.kvdPelorixDeleteAccountBtn = qxDeleteSelfAccount
}

/** Answers false, for the page's own links; after a deletion the page leaves. */
async function qxDeleteSelfAccount(event?: Event): Promise<false> {
  event?.preventDefault()
  event?.stopPropagation()
  const answers = { okText: 'Igen, törlöm', cancelText: 'Mégse' }
  if ((await kvdConfirm(question(page.panel.dataset.adminName || 'ez a fiók'), answers)) !== true) return false
  const answer = await api('delete_self_account', { confirm_delete: '1' })
  if (answer.ok) await leave()
  // A session that had ended before has told the member so, and leaves by itself.
  else if (!sessionHasEnded()) {
    void kvdAlert(refusals.get(answer.err ?? '') ?? `Nem sikerült törölni: ${reasonOf(answer)}`)
  }
  return false
}

async function leave(): Promise<void> {
  // While the last words are being read, nothing may ask the server or write on the device.
  markLeaving()
  kvdQxAbortInflightGetsV707()
  kvdQxClearLocalAccountCaches({ hard: true })
  setMenu(false)
  await kvdAlert('Profil törölve. Kidoblak a főoldalra.')
  const login = `${location.pathname || '/chat/'}?profile_deleted=1&auth_transition=logout&_=${Date.now()}#pelorix`
  await kvdQxPurgeAuthShellCacheV697()
  leaveFor(login)
}
