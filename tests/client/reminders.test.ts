/** Personal reminders: when the client asks for those that are due, how it shows them, and the panel in the menu. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { chat } from '../../src/core/chat.ts'
import { kvdAlert } from '../../src/core/layers/dialogs.ts'
import { $ } from '../../src/core/page.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { setMenu } from '../../src/home/menu-button.ts'
import { installReminders } from '../../src/notify/reminder-panel.ts'
import {
  kvdReminderCheckDue,
  kvdReminderLocalParts,
  kvdReminderSchedule,
  type Reminder,
} from '../../src/notify/reminders.ts'
import { atOnce } from './at-once.ts'
import { now, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms, followPage } from './rooms.ts'

/** What the system has been asked to show. */
let shown: { title: string; body: string; tag: string }[]
const requestPermission = vi.fn()

function systemNotifications(permission: NotificationPermission): void {
  class FakeNotification {
    static permission = permission
    static requestPermission = requestPermission
    constructor(title: string, { body = '', tag = '' }: NotificationOptions) {
      shown.push({ title, body, tag })
    }
  }
  vi.stubGlobal('Notification', FakeNotification)
}

beforeEach(() => {
  startPage()
  connectRooms({ renderHome })
  kvdChatHome.page = 'chats'
  chat.state = sampleState()
  shown = []
  systemNotifications('denied')
  installReminders()
  followPage()
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const reminder = (id: number, remind_at: number, sent_at = 0): Reminder => ({
  id,
  remind_at,
  note: `Jegyzet ${id}`,
  sent_at,
})
const field = (id: string) => $(id) as HTMLInputElement
const status = () => $('kvdPelorixReminderStatus')!.textContent
const press = (id: string) => $(id)!.click()
const items = () =>
  [...$('kvdPelorixReminderList')!.children].map((item) => item.textContent!.replace(/\s+/g, ' ').trim())

function openPanel(): void {
  renderHome()
  setMenu(true)
  press('kvdPelorixReminderBtn')
}

test('it looks again when the next one is due, at least once a minute, and rarely when none is known', async () => {
  vi.useFakeTimers()
  site.answer('due_reminders', () => atOnce({ ok: true, due: [], next: null }))
  const hidden = vi.spyOn(document, 'hidden', 'get')
  for (const [secondsAhead, isHidden, waits] of [
    [600, false, 60_000],
    [30, false, 30_250],
    [-20, false, 1000],
    [0, false, 300_000],
    [0, true, 600_000],
  ] as const) {
    hidden.mockReturnValue(isHidden)
    site.requests = []
    kvdReminderSchedule(secondsAhead ? { remind_at: Date.now() / 1000 + secondsAhead } : null)
    await vi.advanceTimersByTimeAsync(waits - 1)
    expect(site.asked('due_reminders'), `${secondsAhead}`).toHaveLength(0)
    await vi.advanceTimersByTimeAsync(1)
    expect(site.asked('due_reminders'), `${secondsAhead}`).toHaveLength(1)
  }

  hidden.mockReturnValue(false)
  site.answer('due_reminders', () => atOnce({ ok: false, err: 'db_busy' }))
  site.requests = []
  kvdReminderSchedule({ remind_at: Date.now() / 1000 + 80 })
  await vi.advanceTimersByTimeAsync(80_250 + 59_999)
  expect(site.asked('due_reminders'), 'after a minute, and when it was due').toHaveLength(2)
  await vi.advanceTimersByTimeAsync(1)
  expect(site.asked('due_reminders'), 'a minute later').toHaveLength(3)

  site.answer('due_reminders', () => atOnce({ ok: true, due: [], next: null }))
  for (const [secondsAhead, asks] of [
    [80, 0],
    [60, 1],
  ] as const) {
    site.requests = []
    kvdReminderSchedule({ remind_at: Date.now() / 1000 + secondsAhead })
    document.dispatchEvent(new Event('visibilitychange'))
    await vi.advanceTimersByTimeAsync(120)
    expect(site.asked('due_reminders').length > 0).toBe(asks > 0)
  }
})

test('due ones are shown by the system', async () => {
  const due = [reminder(1, now() - 1), { ...reminder(2, now()), note: '' }]
  site.answer('due_reminders', { ok: true, due, next: null })
  systemNotifications('granted')
  await kvdReminderCheckDue()
  const title = 'Pelorix emlékeztető'
  expect(shown).toEqual([
    { title, body: 'Jegyzet 1', tag: `qxchat-reminder-${due[0]!.remind_at}` },
    { title, body: 'Emlékeztető', tag: `qxchat-reminder-${due[1]!.remind_at}` },
  ])

  expect(shown).toHaveLength(2)
})

test('without those, each waits in a dialog until it is read, and only then the server hears of it', async () => {
  const due = [reminder(3, now() - 1), { ...reminder(4, now()), note: '' }]
  site.answer('due_reminders', { ok: true, due, next: null })
  const text = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogBody')?.textContent
  const answer = () => document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
  const told = () => site.asked('reminders').flatMap(({ body }) => body.shown)
  void kvdAlert('Nem ment el.')
  await kvdReminderCheckDue()
  // What it took now would not reach the member's other devices.
  await kvdReminderCheckDue()
  expect(site.asked('due_reminders')).toHaveLength(1)
  await vi.waitFor(() => expect(text()).toBe('Nem ment el.'))
  answer()
  await vi.waitFor(() => expect(text()).toBe('Emlékeztető: Jegyzet 3'))
  // An Enter that was meant for a message, and an alarm in its place.
  answer()
  await vi.waitFor(() => expect(text()).toBe('Emlékeztető: Jegyzet 3'))
  void kvdAlert('SOS')
  await vi.waitFor(() => expect(text()).toBe('SOS'))
  answer()
  const clock = vi.spyOn(Date, 'now')
  for (const [at, body] of ['Jegyzet 3', 'Emlékeztető'].entries()) {
    await vi.waitFor(() => expect(text()).toBe(`Emlékeztető: ${body}`))
    expect(told()).toEqual([3].slice(0, at))
    clock.mockReturnValue(Date.now() + 5000)
    answer()
  }
  await vi.waitFor(() => expect(told()).toEqual([3, 4]))
  expect(text()).toBeUndefined()
})

test('the server hears which were shown, at the latest with the next question', async () => {
  const due = [reminder(7, now())]
  site.answer('due_reminders', ({ body }) => ({ ok: true, due: String(body.shown) ? [] : due, next: null }))
  site.answer('reminders', { ok: false, err: 'db_busy' })
  systemNotifications('granted')
  await kvdReminderCheckDue()
  await kvdReminderCheckDue()
  expect(shown).toHaveLength(1)
  const told = ['due_reminders', 'reminders'].map((action) => site.asked(action).map(({ body }) => body.shown))
  expect(told).toEqual([[[], [7]], [[7]]])
})

test('the panel proposes a time, lists what is saved, and waits for the earliest', async () => {
  const later = Array.from({ length: 24 }, (_, index) => reminder(index + 2, now() + 9000 + index))
  site.answer('reminders', {
    ok: true,
    reminders: [reminder(1, now() - 900, now() - 900), ...later, reminder(26, now())],
  })
  openPanel()
  expect($('kvdPelorixReminderBtn')!.ariaExpanded).toBe('true')
  const proposed = new Date(`${field('kvdPelorixReminderDate').value}T${field('kvdPelorixReminderTime').value}`)
  expect(Math.abs(proposed.getTime() / 1000 - now() - 570)).toBeLessThan(60)
  await vi.waitFor(() => expect(items()).toHaveLength(20))
  expect(items()[0]).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d · elküldve Jegyzet 1 Törlés$/)
  // Beyond the twenty that show.
  await vi.waitFor(() => expect(site.asked('due_reminders')).toHaveLength(1))

  site.answer('reminders', { ok: true, reminders: [] })
  $('kvdPelorixReminderList')!.querySelector<HTMLElement>('[data-reminder-delete="3"]')!.click()
  await vi.waitFor(() => expect(items()).toEqual(['Nincs mentett emlékeztető.']))
  expect([site.asked('delete_reminder')[0]!.body.id, status()]).toEqual([3, 'Törölve.'])

  // A conversation's menu has no reminders, whether the panel was open or not.
  chat.current = 1
  chat.currentConv = privateWith('Bence', 1)
  $('kvdPelorixPanel')!.classList.remove('home-mode')
  setMenu(true)
  expect($('kvdPelorixReminderPanel')!.checkVisibility()).toBe(false)
})

test('a reminder is saved with the time of this device, whatever becomes of the question about notifications', async () => {
  openPanel()
  await vi.waitFor(() => expect(items()).toHaveLength(1))
  systemNotifications('default')
  requestPermission.mockReturnValue(new Promise(() => {}))
  const at = (seconds: number) => {
    const { date, time } = kvdReminderLocalParts(seconds)
    field('kvdPelorixReminderDate').value = date
    field('kvdPelorixReminderTime').value = time
    press('kvdPelorixReminderSave')
    return status()
  }
  expect(at(now() + 600)).toBe('Írj rövid jegyzetet.')
  await userEvent.fill($('kvdPelorixReminderNote')!, '  Sátor ')
  expect(at(now() - 180)).toBe('Ez már elmúlt.')
  expect(at(0 / 0)).toBe('Nap és idő kell.')
  expect(site.asked('save_reminder')).toHaveLength(0)

  const remind_at = Math.floor(now() / 60) * 60 + 3600
  const { date, time } = kvdReminderLocalParts(remind_at)
  site.answer('save_reminder', { ok: true, remind_at })
  expect(at(remind_at)).toBe('Mentés...')
  await vi.waitFor(() => expect(status()).toBe(`Mentve: ${date} ${time}`))
  expect(site.asked('save_reminder')[0]!.body).toMatchObject({ date, time, remind_at, note: 'Sátor', gcal: 0 })
  expect([field('kvdPelorixReminderNote').value, requestPermission.mock.calls.length]).toEqual(['', 1])

  for (const [err, text] of [
    ['past_time', 'Ez már elmúlt.'],
    ['too_many_reminders', 'Túl sok emlékeztetőd vár már. Törölj előbb néhányat.'],
    ['empty_note', 'Jegyzet kell.'],
    ['db_busy', 'Mentés hiba: a szerver most túlterhelt, próbáld újra egy kicsit később (db_busy)'],
  ]) {
    site.answer('save_reminder', { ok: false, err })
    await userEvent.fill($('kvdPelorixReminderNote')!, 'Sátor')
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(status()).toBe(text))
    expect(field('kvdPelorixReminderNote').value).toBe('Sátor')
  }
})

test('a linked calendar takes new reminders and tells what comes next, as text', async () => {
  const calendarStatus = () => $('kvdPelorixGcalStatus')!
  const events = () => $('kvdPelorixGcalEvents')!
  const account = { google_email: 'anna@example.hu', push_minutes: 0 }
  site.answer('gcal_status', { ok: true, configured: 1, connected: 1, ...account })
  openPanel()
  await vi.waitFor(() =>
    expect(calendarStatus().textContent).toBe('✅ Google aktív · anna@example.hu · push 10 perc előtt'),
  )
  expect([calendarStatus().className, field('kvdPelorixReminderGcalSync').checked]).toEqual([
    'kvdPelorixGcalStatus ok',
    true,
  ])

  site.answer('gcal_events', {
    ok: true,
    events: [
      { summary: '<img src=x>', start_at: now(), htmlLink: 'javascript:alert(1)' },
      { summary: '', start_at: 0, htmlLink: 'https://calendar.example.hu/1' },
    ],
  })
  press('kvdPelorixGcalEventsBtn')
  await vi.waitFor(() => expect(events().textContent).toContain('<img src=x>'))
  expect(events().textContent).toContain('(névtelen esemény)')
  expect([...events().querySelectorAll('a')].map(({ href }) => href)).toEqual(['https://calendar.example.hu/1'])

  await userEvent.fill($('kvdPelorixReminderNote')!, 'Sátor')
  site.answer('save_reminder', { ok: true, remind_at: now(), gcal: { ok: false } })
  press('kvdPelorixReminderSave')
  await vi.waitFor(() => expect(status()).toMatch(/ · Google nem ment, helyi megvan$/))
  expect(site.asked('save_reminder')[0]!.body.gcal).toBe(1)
  await vi.waitFor(() => expect(site.asked('gcal_events')).toHaveLength(2))

  vi.spyOn(window, 'confirm').mockReturnValue(true)
  site.answer('gcal_disconnect', { ok: false, err: 'refresh_failed' })
  press('kvdPelorixGcalDisconnect')
  await vi.waitFor(() => expect(calendarStatus().textContent).toBe('Google token frissítés hiba.'))
  site.answer('gcal_disconnect', { ok: true })
  press('kvdPelorixGcalDisconnect')
  await vi.waitFor(() => expect(calendarStatus().textContent).toBe('Google fiók leválasztva.'))
  expect([
    events().hidden,
    field('kvdPelorixReminderGcalSync').disabled,
    $('kvdPelorixGcalDisconnect')!.hidden,
  ]).toEqual([true, true, true])

  site.answer('gcal_auth_url', { ok: false, err: 'gcal_not_configured' })
  press('kvdPelorixGcalConnect')
  await vi.waitFor(() => expect(calendarStatus().textContent).toBe('Google naptár központi bekötése még nincs kész.'))
})
