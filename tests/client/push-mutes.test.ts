/** Mutes of notifications: for the account, a conversation, and the website's own notices. */
import { beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { kvdQxRunMenuSyncV578 } from '../../src/core/model/menu-sync.ts'
import { $, page } from '../../src/core/page.ts'
import { installPushMutes, setPushMuteMenuState } from '../../src/notify/push-mutes.ts'
import { group, now, sampleState, site, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState({ server: now() })
  installPushMutes()
})

/**
 * Clock times depend on when the test runs, so a fixed word takes the place of the hour and minute
 * before texts are compared.
 */
const says = () => $('kvdPelorixPushMuteStatus')!.textContent!.replace(/\d\d:\d\d/, 'óra:perc')
const button = (hours: number) => document.querySelector<HTMLElement>(`[data-push-mute-hours="${hours}"]`)!
/**
 * The hours on the highlighted button, or undefined when none is highlighted.
 */
const active = () => document.querySelector<HTMLElement>('[data-push-mute-hours].active')?.dataset.pushMuteHours

/**
 * Puts a conversation in front of the member. Home mode must be off and both the id and the record
 * set before the menu syncs, since the sync gets no arguments and can only read the shared page
 * and chat.
 */
function open(conversation = group(5, ['Bence'])): void {
  page.panel.classList.remove('home-mode')
  Object.assign(chat, { current: conversation.id, currentConv: conversation })
  kvdQxRunMenuSyncV578()
}

test('what is left of a mute is told in hours and minutes', () => {
  const left = (seconds: number) => {
    // The end is counted from the server's time in the state, not from the clock of the device.
    setPushMuteMenuState(chat.state!.server + seconds)
    // Without a mute the text has no "kb. " to split at, so the last part is the whole text.
    return [says().split('kb. ').at(-1), active()]
  }
  // Begun minutes count as whole ones: 59 seconds read as 1p, and 45,001 seconds, one more than 12
  // hours 30 minutes, as 12ó 31p. That same second moves the highlight from the 12 hour button to
  // the 24 hour one.
  expect([0, 59, 3600, 7199, 45_000, 45_001].map(left)).toEqual([
    ['Nincs némítás', '0'],
    ['1p', '12'],
    ['1ó 0p', '12'],
    ['1ó 60p', '12'],
    ['12ó 30p', '12'],
    ['12ó 31p', '24'],
  ])
})

test('the same buttons mute the account at home and the conversation inside it', async () => {
  site.answer('push_mute_set', { ok: true, push_mute_until: now() + 43_200 })
  button(12).click()
  expect(says()).toBe('Némítás mentése...')
  // Either 11 or 12 hours may be left of the 43,200 seconds, depending on how much time has passed
  // since the answer was made.
  await vi.waitFor(() => expect(says()).toMatch(/^Némítva eddig: óra:perc · hátra kb. 1[12]ó/))
  expect(chat.state!.push_mute_until).toBeGreaterThan(now())

  open()
  site.answer('conversation_push_mute_set', { ok: true, conversation_id: 5, conversation_push_mute_until: 0 })
  button(0).click()
  await vi.waitFor(() => expect(says()).toBe('Nincs némítás'))
  expect(site.asked('conversation_push_mute_set')[0]!.body).toMatchObject({ conversation_id: 5, hours: 0 })
  site.answer('conversation_push_mute_set', { ok: false, err: 'db_busy' })
  button(24).click()
  await vi.waitFor(() =>
    expect(says()).toBe('Push némítás hiba: a szerver most túlterhelt, próbáld újra egy kicsit később (db_busy)'),
  )
})

test('the switch for the notices shows in their room alone', async () => {
  const box = $('kvdPelorixWebNotifyMuteTools')!
  const toggle = $('kvdPelorixWebNotifyToggleBtn')!
  open()
  expect(box.style.display).toBe('none')
  // The room is known by its type and name together with blanks round the name and capitals inside
  // it.
  open(group(6, [], { type: 'common', name: ' Weboldal Értesítések ' }))
  expect([box.style.display, toggle.textContent]).toEqual(['block', 'Push értesítés: BE'])
  // The answer follows what the request asked for, so the label can only change back if the second
  // click really sends 0.
  site.answer('web_notify_mute_set', ({ body }) => ({ ok: true, web_notify_mute_until: body.mute ? now() + 999 : 0 }))
  toggle.click()
  await vi.waitFor(() => expect(toggle.textContent).toBe('Push értesítés: KI'))
  toggle.click()
  await vi.waitFor(() => expect(toggle.textContent).toBe('Push értesítés: BE'))
  expect(site.asked('web_notify_mute_set').map(({ body }) => body.mute)).toEqual([1, 0])
})
