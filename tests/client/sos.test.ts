/** The SOS alarm: with a position, without one, and the list of those who may end alarms. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import { chat } from '../../src/core/chat.ts'
import { kvdAlert } from '../../src/core/layers/dialogs.ts'
import { $ } from '../../src/core/page.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { kvdChatHomeSelect } from '../../src/home/home-shell.ts'
import { setMenu } from '../../src/home/menu-button.ts'
import { applyState } from '../../src/live/state-steps.ts'
import { installSosAlarm } from '../../src/notify/sos-alarm.ts'
import { kvdRenderSosPanel } from '../../src/notify/sos-panel.ts'
import { now, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

type Fix = { coords: { latitude: number; longitude: number; accuracy?: number } }
type Failure = { code: number; message: string }

/** How the device answers the next question for its position. */
let device: Fix | Failure
let moveTo: (fix: Fix) => void
const loadState = vi.fn(async () => {})

beforeEach(() => {
  startPage()
  connectRooms({ renderHome, loadState })
  kvdChatHome.page = 'chats'
  chat.state = sampleState()
  installSosAlarm()
  vi.spyOn(navigator.geolocation, 'getCurrentPosition').mockImplementation((found, failed) => {
    if ('coords' in device) found(device as GeolocationPosition)
    else failed?.(device as GeolocationPositionError)
  })
  vi.spyOn(navigator.geolocation, 'watchPosition').mockImplementation((found) => {
    moveTo = (fix) => found(fix as GeolocationPosition)
    return 7
  })
  renderHome()
  setMenu(true)
})

afterEach(() => {
  vi.restoreAllMocks()
})

const status = () => $('kvdPelorixSosStatus')!
const question = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogBody')?.textContent
const answer = (button: 'Ok' | 'Cancel') =>
  document.querySelector<HTMLElement>(`.kvdPelorixDialogOverlay.show .kvdPelorixDialog${button}`)!.click()

/** Takes longer than to press a button. */
function read(): void {
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 5000)
  answer('Ok')
}

async function raise(): Promise<void> {
  $('kvdPelorixSosBtn')!.click()
  await vi.waitFor(() => expect(question()).toContain('Biztos megnyomod az SOS riasztást?'))
  answer('Ok')
}

test('without a position it goes out only when the member has refused it', async () => {
  const cases: [Failure, string | RegExp][] = [
    [{ code: 3, message: 'Timeout expired' }, 'SOS nem indult: A GPS nem talált helyet időben.'],
    [{ code: 2, message: '' }, /^SOS nem indult: ./],
    [{ code: 1, message: 'x'.repeat(200) }, 'SOS elküldve Halvo-nak • GPS tiltva ezen a telefonon'],
    [{ code: 0, message: 'Nincs ENGEDÉLYEZVE' }, 'SOS elküldve Halvo-nak • GPS tiltva ezen a telefonon'],
  ]
  for (const [failure, text] of cases) {
    device = failure
    status().textContent = ''
    site.requests = []
    site.answer('sos_start', { ok: true, id: 4 })
    await raise()
    await vi.waitFor(() => expect(status().textContent).toMatch(text))
    expect([status().classList.contains('is-bad'), site.asked('sos_start').length]).toEqual([
      true,
      typeof text === 'string' && text.includes('elküldve') ? 1 : 0,
    ])
    await vi.waitFor(() => expect($('kvdPelorixSosBtn')!.ariaDisabled).toBe('false'))
  }
  expect(site.asked('sos_start')[0]!.body).toMatchObject({
    gps_denied: 1,
    no_gps: 1,
    lat: 0,
    lon: 0,
    note: 'GPS nincs engedélyezve Tazel/telefon oldalon: Nincs ENGEDÉLYEZVE',
  })
  // Nothing tells a position that nobody knows.
  expect(navigator.geolocation.watchPosition).not.toHaveBeenCalled()
})

test('who has left the menu learns that no alarm has gone out', async () => {
  device = { code: 2, message: '' }
  $('kvdPelorixSosBtn')!.click()
  await vi.waitFor(() => expect(question()).toContain('Biztos megnyomod'))
  kvdChatHomeSelect('chats')
  answer('Ok')
  const problem = 'A készülék most nem tudja, hol van.'
  await vi.waitFor(() => expect(question()).toBe(problem))
  // Another dialog in its place is no answer.
  void kvdAlert('Nem ment el.')
  await vi.waitFor(() => expect(question()).toBe('Nem ment el.'))
  answer('Ok')
  await vi.waitFor(() => expect(question()).toBe(problem))
  read()
  await vi.waitFor(() => expect(question()).toBeUndefined())
})

test('it tells where the device is, again and again', async () => {
  device = { coords: { latitude: 47.5, longitude: 19.04, accuracy: 12.6 } }
  site.answer('sos_start', { ok: false, err: 'nincs, aki megkapja' })
  await raise()
  await vi.waitFor(() => expect(status().textContent).toBe('SOS nem indult: nincs, aki megkapja'))

  site.answer('sos_start', { ok: true, id: 5 })
  await vi.waitFor(() => expect($('kvdPelorixSosBtn')!.ariaDisabled).toBe('false'))
  await raise()
  await vi.waitFor(() => expect(status().textContent).toBe('SOS aktív • GPS frissítve • Halvo kapja'))
  expect(site.asked('sos_start').at(-1)!.body).toMatchObject({ lat: 47.5, lon: 19.04, accuracy: 12.6 })
  expect(loadState).toHaveBeenCalled()

  site.answer('sos_ping', { ok: false, err: 'db_busy' })
  moveTo({ coords: { latitude: 47.6, longitude: 19.04 } })
  expect(site.asked('sos_ping').at(-1)!.body).toMatchObject({ id: 5, lat: 47.6, lon: 19.04, accuracy: 0 })
  await vi.waitFor(() =>
    expect(status().textContent).toBe(
      'SOS fut, de a helyfrissítés akadozik: a szerver most túlterhelt, próbáld újra egy kicsit később (db_busy)',
    ),
  )
  site.answer('sos_ping', { ok: false, err: 'sos_stopped' })
  await vi.waitFor(() => expect(status().textContent).toBe('SOS leállítva.'))

  const reports = site.asked('sos_ping').length
  moveTo({ coords: { latitude: 0, longitude: 19.04 } })
  expect(site.asked('sos_ping')).toHaveLength(reports)
})

test('the member reads that nobody has heard it, until somebody has', async () => {
  device = { coords: { latitude: 47.5, longitude: 19.04 } }
  site.answer('sos_start', { ok: true, id: 6, unheard: 1 })
  site.answer('sos_ping', { ok: true, unheard: 1 })
  await raise()
  await vi.waitFor(() => expect(question()).toBe('Halvo telefonja nem kap értesítést. Hívd fel!'))
  read()
  moveTo(device)
  await vi.waitFor(() => expect(status().textContent).toMatch(/^SOS aktív .*Hívd fel!$/))
  expect(status().classList.contains('is-bad')).toBe(true)
  site.answer('sos_ping', { ok: true })
  moveTo(device)
  await vi.waitFor(() => expect(status().textContent).toBe('SOS aktív • GPS frissítve • Halvo kapja'))
})

test('the owner sees each new alarm at once, and once', async () => {
  const openMap = vi.spyOn(window, 'open').mockReturnValue(null)
  const map_url = 'https://terkep.example.hu/'
  const alarms = [
    { id: 12, sender: 'Bence' },
    { id: 11, sender: 'Eszter', map_url },
  ]
  const comeState = () => applyState(sampleState({ can_manage_sos: 1, sos_active: alarms }), false)
  comeState()
  const title = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogTitle')?.textContent
  await vi.waitFor(() => expect(title()).toBe('🚨 SOS: Eszter'))
  // An Enter that was meant for a message.
  answer('Ok')
  await vi.waitFor(() => expect([title(), openMap.mock.calls.length]).toEqual(['🚨 SOS: Eszter', 0]))
  read()
  await vi.waitFor(() => expect(title()).toBe('🚨 SOS: Bence'))
  expect(String(openMap.mock.calls[0]![0])).toBe(map_url)

  // Another dialog in its place is no answer.
  void kvdAlert('Nem ment el.')
  await vi.waitFor(() => expect(question()).toBe('Nem ment el.'))
  answer('Ok')
  await vi.waitFor(() => expect(question()).toContain('Nem tudjuk, hol van: hívd fel!'))
  read()
  await vi.waitFor(() => expect(title()).toBeUndefined())
  // Nor on a device that keeps nothing.
  localStorage.clear()
  comeState()
  expect(title()).toBeUndefined()
})

test('who manages alarms sees those that run, and ends them', async () => {
  const panel = $('kvdPelorixSosPanel')!
  const show = (fields: Parameters<typeof sampleState>[0]) => {
    chat.state = sampleState(fields)
    kvdRenderSosPanel()
    renderHome()
  }
  const map_url = 'https://terkep.example.hu/'
  const alarm = { id: 9, sender: '<b>Eszter</b>', updated_at: now(), accuracy: 12.6, map_url }
  show({ sos_active: [alarm] })
  expect(panel.checkVisibility()).toBe(false)
  show({ can_manage_sos: 1 })
  expect([panel.checkVisibility(), panel.textContent]).toEqual([true, 'Nincs aktív SOS.'])
  show({ can_manage_sos: 1, sos_active: [alarm, { ...alarm, id: 10, accuracy: 0, map_url: 'javascript:alert(1)' }] })
  expect(panel.textContent).toContain('🚨 <b>Eszter</b>')
  expect(panel.textContent!.match(/ • ±13 m/g)).toHaveLength(1)
  expect([...panel.querySelectorAll('a')].map(({ href }) => href)).toEqual([map_url])

  const [first] = panel.querySelectorAll('.kvdPelorixSosItem')
  show({ can_manage_sos: 1, sos_active: [alarm, { ...alarm, id: 10, accuracy: 0, map_url: 'javascript:alert(1)' }] })
  expect(panel.querySelector('.kvdPelorixSosItem')).toBe(first)

  site.answer('sos_stop', { ok: false })
  for (const outcome of [/^SOS leállítás hiba: ismeretlen$/, undefined]) {
    panel.querySelector<HTMLElement>('[data-sos-stop="9"]')!.click()
    await vi.waitFor(() => expect(question()).toBe('Leállítod ezt az SOS riasztást?'))
    answer('Ok')
    if (outcome) await vi.waitFor(() => expect(question()).toMatch(outcome))
    else await vi.waitFor(() => expect(status().textContent).toBe('SOS leállítva.'))
    site.answer('sos_stop', { ok: true })
  }
  expect(site.asked('sos_stop').map(({ body }) => body.id)).toEqual([9, 9])
})
