/** Deleting the own account: nothing happens without a clear yes, and nothing comes back afterwards. */
import { expect, test, vi } from 'vitest'
import { installAccountDeletion } from '../../src/account/account-deletion.ts'
import { installLogout } from '../../src/account/logout.ts'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { qxCanPoll } from '../../src/core/wire/poll-permission.ts'
import { api } from '../../src/core/wire/transport.ts'
import { sampleState, site, startPage } from './fixtures.ts'

/**
 * An empty string stands for no open dialog, so waiting for '' means waiting until it has closed.
 */
const dialogText = () =>
  document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogBody')?.textContent ?? ''
/**
 * Throws when no dialog is open, so wait for its text before answering.
 */
const answer = (button: 'Ok' | 'Cancel') =>
  document.querySelector<HTMLElement>(`.kvdPelorixDialogOverlay.show .kvdPelorixDialog${button}`)!.click()

test('an account is deleted by who says so, and the page stays until the last words are read', async () => {
  const left: string[] = []
  // Cancelling the event keeps the test's page where it is; only the query of each attempted
  // address is noted.
  const stay = (event: NavigateEvent) => {
    left.push(new URL(event.destination.url).search)
    event.preventDefault()
  }
  navigation.addEventListener('navigate', stay)
  startPage()
  chat.state = sampleState()
  installLogout()
  installAccountDeletion()
  localStorage.setItem('kvdQxChatDraft:1', 'Szia')
  const button = document.getElementById('kvdPelorixDeleteAccountBtn')!

  const press = async (yes: boolean) => {
    // The button is disabled while an attempt runs, and a press in that time would be lost. The
    // attribute must be gone before the next one.
    await vi.waitFor(() => expect(button.ariaDisabled).toBeNull())
    button.click()
    await vi.waitFor(() => expect(dialogText()).toMatch(/^Biztos törölni akarod ezt a profilt\?\n\nAnna\n\n/))
    answer(yes ? 'Ok' : 'Cancel')
  }
  await press(false)
  await vi.waitFor(() => expect(dialogText()).toBe(''))
  expect(site.asked('delete_self_account')).toEqual([])

  // The first code has a sentence of its own, the second gets the general one with the code in
  // brackets.
  const refusals = {
    core_locked: 'Halvo / JX / ZOLK fix fiók, ezt nem törlöm.',
    db_busy: 'Nem sikerült törölni: a szerver most túlterhelt, próbáld újra egy kicsit később (db_busy)',
  }
  for (const [err, text] of Object.entries(refusals)) {
    site.answer('delete_self_account', { ok: false, err })
    await press(true)
    await vi.waitFor(() => expect(dialogText()).toBe(text))
    answer('Ok')
  }
  // A refused deletion must leave the drafts on the device.
  expect(localStorage.getItem('kvdQxChatDraft:1')).toBe('Szia')

  site.answer('delete_self_account', { ok: true })
  await press(true)
  await vi.waitFor(() => expect(dialogText()).toBe('Profil törölve. Kidoblak a főoldalra.'))
  expect(site.asked('delete_self_account').at(-1)!.body.confirm_delete).toBe('1')
  // Both hold while the last dialog is still open: the draft is gone and polling is forbidden
  // before the member presses Ok.
  expect([localStorage.getItem('kvdQxChatDraft:1'), qxCanPoll()]).toEqual([null, false])
  // An answer that was still on its way is no news.
  site.answer('state', { ok: false, err: 'session_expired' })
  // The expired session would normally be reported in the log. After the deletion it must stay
  // silent, and it must not cause a navigation either.
  await api('state', {}, 'GET')
  expect([page.log.textContent!.includes('munkamenet'), left]).toEqual([false, []])
  answer('Ok')
  await vi.waitFor(() => expect(left).toHaveLength(1))
  // The last number differs from run to run, so only its form is checked.
  expect(left[0]).toMatch(/^\?profile_deleted=1&auth_transition=logout&_=\d+$/)
  navigation.removeEventListener('navigate', stay)
})
