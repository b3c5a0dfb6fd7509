/** The owner's editor of who sees the website's notices. */
import { beforeEach, expect, test, vi } from 'vitest'
import { installHeaderMenu } from '../../src/conversation/frame/header-menu.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import {
  installNoticeVisibility,
  kvdQxCloseWebNotifyVisibilityModal,
  kvdQxOpenWebNotifyVisibilityModal,
} from '../../src/notify/notice-visibility.ts'
import { group, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

/**
 * Tests call this again to change the member, so an editor left open is closed first. The room is
 * the open conversation, and the lists are answered by the site.
 */
function signIn(me: string): void {
  kvdQxCloseWebNotifyVisibilityModal()
  startPage(me)
  connectRooms()
  page.panel.classList.remove('home-mode')
  const room = group(7, [], { type: 'common', name: 'Weboldal értesítések' })
  Object.assign(chat, { state: sampleState({ me, conversations: [room] }), current: 7, currentConv: room })
  installHeaderMenu()
  installNoticeVisibility()
  // The access list writes "anna" while the members list has "Anna", so the two have to be matched
  // whatever the case. Bence and Réka have no entry and start without any right.
  site.answer('conversation_visibility_get', {
    ok: true,
    members: ['Anna', 'Bence', 'Halvo', 'Réka'],
    access: [{ name: 'anna', can_view: 1, can_write: 0 }],
  })
}

beforeEach(() => signIn('Halvo'))

/**
 * The element is looked up on each call, so a redrawn editor does not leave the tests holding an
 * old button.
 */
const part = (selector: string) => $('kvdQxWebNotifyVisibilityModal')!.querySelector<HTMLButtonElement>(selector)!
const says = () => part('.kvdQxVisibilityErr').textContent
const ring = (name: string, right: string) => part(`[data-name="${name}"] [data-vis-toggle="${right}"]`)
const isOpen = () => !$('kvdQxWebNotifyVisibilityModal')!.hidden

test('whoever is not let in sees nothing; the lists go to the room for which it was opened', async () => {
  page.headerMenuBtn!.click()
  const items = [...document.querySelectorAll<HTMLElement>('[data-header-thread-action]')]
  expect(items.map(({ dataset }) => dataset.headerThreadAction)).toEqual(['webnotify_visibility'])
  items[0]!.click()
  // The line for errors being empty marks the point where the lists have arrived. The rings are
  // used only after that.
  await vi.waitFor(() => expect(says()).toBe(''))
  expect(ring('Halvo', 'view').disabled).toBe(true)
  // The right to write brings the right to view with it, so this one click puts Réka in both
  // lists. Bence is switched on and off again and ends up in neither.
  ring('Réka', 'write').click()
  ring('Bence', 'view').click()
  ring('Bence', 'view').click()

  // Another conversation is opened while the editor is up. The save must still carry id 7, the
  // room it was opened for.
  chat.current = 9
  site.answer('conversation_visibility_set', { ok: false, err: 'db_busy', detail: 'Most nem megy.' })
  part('[data-vis-save]').click()
  // The site's sentence loses its full stop, and the error code follows in brackets. The editor
  // stays open with the choices intact, so the same save can be tried again.
  await vi.waitFor(() => expect(says()).toBe('Nem ment el: Most nem megy (db_busy)'))
  site.answer('conversation_visibility_set', { ok: true })
  part('[data-vis-save]').click()
  await vi.waitFor(() => expect(isOpen()).toBe(false))
  expect(site.asked('conversation_visibility_set').at(-1)!.body).toMatchObject({
    conversation_id: 7,
    view: ['Anna', 'Halvo', 'Réka'],
    write: ['Halvo', 'Réka'],
  })
})

test('lists that did not come are not saved, and nobody else gets that far', async () => {
  // Saving lists that never arrived would overwrite the real ones with empty ones. The button is
  // therefore disabled, and clicking it sends nothing.
  site.answer('conversation_visibility_get', { ok: false, err: 'server_timeout' })
  await kvdQxOpenWebNotifyVisibilityModal()
  expect([says(), part('[data-vis-save]').disabled]).toEqual([
    'Nem nyílt meg: a szerver nem válaszolt időben (server_timeout)',
    true,
  ])
  part('[data-vis-save]').click()
  expect(site.asked('conversation_visibility_set')).toEqual([])
  // The key is pressed inside a field and has to bubble up to whatever closes the editor.
  part('input').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  expect(isOpen()).toBe(false)

  // Anna is turned away before anything is sent: a dialog explains it, and not even the lists are
  // asked for.
  signIn('Anna')
  await kvdQxOpenWebNotifyVisibilityModal()
  expect(document.querySelector('.kvdPelorixDialogBody')!.textContent).toMatch(/^Ezt csak Halvo állítja/)
  expect(site.requests).toEqual([])
})

test('on a site with another owner they keep their place', async () => {
  signIn('Anna')
  // This flag makes the signed-in member count as the owner. The fixed place then follows the
  // owner, not a name: Anna can't change her own ring, while Halvo's can be switched.
  chat.state!.can_ban_members = 1
  await kvdQxOpenWebNotifyVisibilityModal()
  expect(part('.is-self').textContent).toContain('Anna, mindig bent marad')
  expect([ring('Anna', 'view').disabled, ring('Halvo', 'view').disabled]).toEqual([true, false])
})
