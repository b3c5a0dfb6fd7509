/** The devices from which the member is signed in: named on the notifications page, listed in a dialog, logged out. */
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import {
  kvdChatPreviewCurrentDeviceText,
  kvdQxDeviceTimeText,
  type LoginDevice,
} from '../../src/account/login-device-rows.ts'
import {
  installLoginDevices,
  kvdChatPreviewOpenLoginDevices,
  kvdChatPreviewResetLoginDevices,
} from '../../src/account/login-devices.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdQxPublishStateVRoot } from '../../src/core/model/publish-state.ts'
import { $, page } from '../../src/core/page.ts'
import { onSessionEnd, sessionHasEnded } from '../../src/core/wire/session-end.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { kvdChatHomeSelect } from '../../src/home/home-shell.ts'
import { sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const phone: LoginDevice = {
  id: '1',
  current: 1,
  type: 'Mobil',
  browser: 'Chrome',
  label: 'Android / Chrome',
  device_model: 'Pixel 8',
  active: 1,
}
const computer: LoginDevice = { id: '2', current: 0, type: 'Számítógép', label: '<b>Iroda</b>', active: 1 }
const signedOut: LoginDevice = { id: '3', current: 0, label: 'Régi', active: 0 }

beforeEach(() => {
  startPage()
  connectRooms({ renderHome })
  kvdChatHome.page = 'chats'
  chat.state = sampleState()
  installLoginDevices()
  kvdChatPreviewResetLoginDevices()
  site.answer('my_login_devices', { ok: true, devices: [phone, computer, signedOut] })
})

const modal = () => page.kvdQxLoginDevicesModal!
const ids = () => [...modal().querySelectorAll<HTMLElement>('[data-device-id]')].map(({ dataset }) => dataset.deviceId)
const status = () => $('kvdQxLoginDevicesStatus')!.textContent
const question = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogBody')?.textContent
const pressOk = () => document.querySelector<HTMLElement>('.kvdPelorixDialogOverlay.show .kvdPelorixDialogOk')!.click()
const logOut = (id: string) => modal().querySelector<HTMLElement>(`[data-device-logout="${id}"]`)!.click()

test('the notifications page names this device and leads to the others', async () => {
  renderHome()
  kvdChatHomeSelect('notifications')
  const row = page.log.querySelector<HTMLElement>('[aria-label="Bejelentkezett eszközök"]')!
  expect(row.textContent).toContain('Ez a készülék')
  await vi.waitFor(() => expect(row.textContent).toContain('Pixel 8 · Android'))
  row.focus()
  await userEvent.keyboard('{Enter}')
  await vi.waitFor(() => expect(ids()).toEqual(['2']))
  expect(modal().textContent).toContain('<b>Iroda</b>')
  await userEvent.keyboard('{Escape}')
  expect([modal().hidden, document.activeElement]).toEqual([true, row])

  // The menu shows all, from what has just been told.
  kvdChatPreviewOpenLoginDevices()
  await vi.waitFor(() => expect(ids()).toEqual(['1', '2', '3']))
  expect(site.asked('my_login_devices')).toHaveLength(1)
})

test('a site that does not know the device yet is told of it once', async () => {
  site.answer('my_login_devices', { ok: true, devices: [] })
  kvdChatPreviewOpenLoginDevices(true)
  await vi.waitFor(() => expect(modal().textContent).toContain('Nincs másik bejelentkezett eszköz.'))
  expect([site.asked('my_login_devices').length, site.asked('active_client_touch').length]).toEqual([2, 1])

  kvdChatPreviewResetLoginDevices()
  site.answer('active_client_touch', { ok: false })
  kvdChatPreviewOpenLoginDevices()
  await vi.waitFor(() => expect(status()).toBe('Nem sikerült betölteni az eszközlistát.'))
})

test('another account gets nothing of what the first one saw, nor a late answer', async () => {
  let tell: (answer: Record<string, unknown>) => void = () => {}
  site.answer('my_login_devices', () => new Promise((resolve) => (tell = resolve)))
  kvdChatPreviewOpenLoginDevices()
  await vi.waitFor(() => expect(site.asked('my_login_devices')).toHaveLength(1))
  chat.state = sampleState({ me: 'Bence' })
  kvdQxPublishStateVRoot()
  await vi.waitFor(() => expect(modal().hidden).toBe(true))
  tell({ ok: true, devices: [phone] })
  site.answer('my_login_devices', { ok: true, devices: [computer] })
  kvdChatPreviewOpenLoginDevices()
  await vi.waitFor(() => expect(ids()).toEqual(['2']))
})

test('what a device is called and when it was there', () => {
  const cases: [Partial<LoginDevice>, string][] = [
    [{ label: 'Android / Chrome', device_model: 'Pixel 8' }, 'Pixel 8 · Android'],
    [{ label: 'Android eszköz', details: 'Android tablet' }, 'Android tablet'],
    [{ label: 'Windows gép / Firefox' }, 'Windows gép / Firefox'],
    [{ label: 'Ismeretlen eszköz' }, 'Ez a készülék'],
  ]
  for (const [device, name] of cases) {
    expect(kvdChatPreviewCurrentDeviceText([{ id: '1', current: 1, ...device }])).toBe(name)
  }
  expect(kvdQxDeviceTimeText(0)).toBe('ismeretlen idő')
  expect(kvdQxDeviceTimeText('1798799000')).toMatch(/^2027\. 01\. 01\. \d\d:\d\d$/)
})

// The last one: from here on the session has ended.
test('another device is logged out where it stands, this one ends the session', async () => {
  const ended = vi.fn()
  onSessionEnd(ended)
  kvdChatPreviewOpenLoginDevices()
  await vi.waitFor(() => expect(ids()).toHaveLength(3))
  site.answer('logout_login_device', { ok: false, err: 'not_found' })
  logOut('2')
  await vi.waitFor(() => expect(question()).toMatch(/^Kijelentkezteted ezt az eszközt\?/))
  pressOk()
  await vi.waitFor(() => expect(status()).toBe('Nem sikerült kijelentkeztetni: már nem érhető el (not_found)'))

  site.answer('logout_login_device', { ok: true, current_revoked: 0, devices: [phone] })
  logOut('2')
  await vi.waitFor(() => expect(question()).toBeDefined())
  pressOk()
  await vi.waitFor(() => expect([status(), ids()]).toEqual(['Eszköz kijelentkeztetve.', ['1']]))
  expect(site.asked('logout_login_device')[1]!.body.logout_device_id).toBe('2')

  site.answer('logout_login_device', { ok: true, current_revoked: 1 })
  const stay = (event: NavigateEvent) => event.preventDefault()
  navigation.addEventListener('navigate', stay)
  logOut('1')
  await vi.waitFor(() => expect(question()).toMatch(/^Ezt az eszközt is kijelentkezteted\?/))
  pressOk()
  await vi.waitFor(() => expect(sessionHasEnded()).toBe(true))
  expect(ended).toHaveBeenCalledWith('A munkamenet lejárt. Visszadoblak a belépő oldalra.')
  expect(modal().hidden).toBe(true)
})
