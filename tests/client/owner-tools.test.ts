/** The owner's tools: all members' devices, login codes, and the way out for a member. */
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { kvdQxRefreshDeviceLocationOnChatOpen } from '../../src/account/device-location.ts'
import { installAccessCodes } from '../../src/account/owner-access-codes.ts'
import { installDeviceAudit } from '../../src/account/owner-device-audit.ts'
import { installMemberRemoval } from '../../src/account/owner-member-removal.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import { onSessionEnd, sessionHasEnded } from '../../src/core/wire/session-end.ts'
import { kvdQxUpdateMenuScope } from '../../src/home/menu/menu-scope.ts'
import { sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadState = vi.fn(async () => {})

beforeEach(() => {
  startPage()
  connectRooms({ loadState })
  chat.state = sampleState({ can_ban_members: 1 })
  installDeviceAudit()
  installAccessCodes()
  installMemberRemoval()
})

const dialog = () => document.querySelector('.kvdPelorixDialogOverlay.show')
const says = () => dialog()?.querySelector('.kvdPelorixDialogBody')!.textContent
const pressOk = () => dialog()!.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
const status = (tool: string) => $(`kvdQxHalvo${tool}Status`)!
/** As it is read. */
const text = (element: Element | null) => element?.textContent.replace(/\s+/g, ' ').trim()

/** Waits for the chat's question or message, and answers it. */
async function agree(beginning: string): Promise<void> {
  await vi.waitFor(() => expect(says()).toContain(beginning))
  pressOk()
  await vi.waitFor(() => expect(dialog()).toBeNull())
}

test('only who may remove members sees the tools, and only at home', () => {
  const shown = () => ['BanMember', 'MemberAccess', 'DeviceAudit'].map((tool) => !$(`kvdQxHalvo${tool}Btn`)!.hidden)
  const scope = (can_ban_members: 0 | 1, current = 0) => {
    chat.state = sampleState({ can_ban_members })
    chat.current = current
    page.panel.classList.toggle('home-mode', !current)
    kvdQxUpdateMenuScope()
    return shown()
  }
  expect(scope(1)).toEqual([true, true, true])
  expect(scope(0)).toEqual([false, false, false])
  expect(scope(1, 1)).toEqual([false, false, false])
})

test('a device says where it is as far as that is known', async () => {
  const devices = [
    { id: '1', type: 'Mobil', browser: 'Edge', city: 'Bécs', country: 'at', foreign: 1, geo_exact: 1, geo_approx: 1 },
    { id: '2', country: 'FR', foreign: 1, geo_approx: 1, details: '<b>Gép</b>' },
    { id: '3', geo_label: 'Győr', ip: '203.0.113.61' },
  ]
  site.answer('halvo_member_login_devices', { ok: true, members: [{ name: 'Bence', devices }, { name: 'Réka' }] })
  $('kvdQxHalvoDeviceAuditBtn')!.click()
  const list = $('kvdQxHalvoDeviceAuditList')!
  await vi.waitFor(() => expect(list.children).toHaveLength(2))
  const lines = (name: string) => [...list.querySelectorAll(`.kvdQxLoginDevice${name}`)].map(text)
  expect(lines('Title')).toEqual(['Mobil / Edge ⚠\uFE0E Külföld: Ausztria', 'Eszköz ⚠\uFE0E Külföld: FR', 'Eszköz'])
  expect(lines('Meta')).toEqual([
    'Hely: Bécs · IP: ismeretlen',
    'Hely: Helymeghatározás folyamatban · ország-szintű IP-becslés · IP: ismeretlen',
    'Hely: Győr · IP-becslés · IP: 203.0.113.61',
  ])
  expect(lines('Label')).toEqual(['<b>Gép</b>'])
  expect(text(list.lastElementChild)).toBe('Réka0 aktív eszköz Nincs aktív munkamenet.')
  await userEvent.keyboard('{Escape}')
  expect($('kvdQxHalvoDeviceAuditModal')!.hidden).toBe(true)
})

test('a code goes out once all is right, and is handed over when nothing could be sent', async () => {
  const members = [
    { name: 'Bence', email: 'bence@pelda.hu', push_count: 2, web_push_count: 1, fcm_count: 1, session_count: 2 },
    { name: 'reka', display_name: 'Réka', session_count: -1, temporary_active: 1 },
  ]
  site.answer('halvo_member_access_overview', { ok: true, members })
  $('kvdQxHalvoMemberAccessBtn')!.click()
  const rows = () => [...document.querySelectorAll<HTMLElement>('[data-member-access-row]')]
  await vi.waitFor(() => expect(rows()).toHaveLength(2))
  expect(rows().map((row) => text(row.querySelector('.kvdQxHalvoMemberAccessBadges')))).toEqual([
    'iPhone/web: 1 Android: 1 Belépés: 2',
    'iPhone/web: 0 Android: 0 Belépés: 0 Ideiglenes kód aktív',
  ])
  const field = (row: number, name: string) =>
    rows()[row]!.querySelector<HTMLInputElement>(`[data-member-access-${name}]`)!
  const issue = (row: number) => field(row, 'issue').click()
  const asked = () => site.asked('halvo_member_access_issue').map(({ body }) => body)
  expect(field(0, 'code').value).toMatch(/^[1-9]\d{4}$/)
  expect([field(0, 'push').checked, field(1, 'push').disabled, field(1, 'mail').checked]).toEqual([true, true, false])

  await userEvent.fill(field(0, 'code'), '1234x')
  issue(0)
  await agree('Pontosan 5 számjegyű')
  await userEvent.fill(field(0, 'code'), '01234')
  await userEvent.fill(field(0, 'email'), 'bence@pelda')
  issue(0)
  await agree('Az email cím hibás.')
  await userEvent.fill(field(0, 'email'), 'b@pelda.hu')
  expect(asked()).toEqual([])
  site.answer('halvo_member_access_issue', { ok: true, sent_push: 1, sent_email: 1, revoked_sessions: 2 })
  issue(0)
  await agree('Kód: 01234\nÁtadás: push + mail')
  await vi.waitFor(() =>
    expect(text(status('MemberAccess'))).toBe(
      'Bence új kódja 24 óráig aktív. Kiküldve: push + mail. Régi belépések lezárva: 2.',
    ),
  )
  expect(field(0, 'code').value).toBe('')
  expect(asked()).toMatchObject([
    { target_member: 'Bence', temporary_code: '01234', email: 'b@pelda.hu', send_push: 1, send_email: 1 },
  ])

  const code = field(1, 'code').value
  site.answer('halvo_member_access_issue', { ok: true, sent_push: 0, sent_email: 0 })
  issue(1)
  await agree(`Kód: ${code}\nÁtadás: kézi átadás`)
  await vi.waitFor(() => expect(text(status('MemberAccess'))).toMatch(`Réka új kódja aktív, de nem volt`))
  expect([status('MemberAccess').classList.contains('err'), field(1, 'code').value]).toEqual([true, code])
  expect(asked()[1]).toMatchObject({ target_member: 'reka', send_push: 0, send_email: 0 })

  // Whoever has closed the dialog meanwhile still learns that the code waits to be handed over.
  let tell: (answer: Record<string, unknown>) => void = () => {}
  site.answer('halvo_member_access_issue', () => new Promise((resolve) => (tell = resolve)))
  issue(1)
  await agree('Réka')
  await vi.waitFor(() => expect(asked()).toHaveLength(3))
  await userEvent.keyboard('{Escape}')
  expect([$('kvdQxHalvoMemberAccessModal')!.hidden, rows()]).toEqual([true, []])
  tell({ ok: true, manual_code: '55555' })
  await agree('Add át kézzel ezt a kódot: 55555.')
})

test('a member is removed after a question, and a refusal says why', async () => {
  let tell: (answer: Record<string, unknown>) => void = () => {}
  site.answer('halvo_ban_members_list', () => new Promise((resolve) => (tell = resolve)))
  const open = () => $('kvdQxHalvoBanMemberBtn')!.click()
  open()
  open()
  await vi.waitFor(() => expect(site.asked('halvo_ban_members_list')).toHaveLength(1))
  const body = () => document.querySelector('#kvdQxHalvoBanModal:not([hidden]) .kvdQxHalvoBanBody')
  expect(text(body())).toBe('Betöltés…')
  tell({ ok: true, members: ['<i>', { name: ' ' }, { name: 'Bence', display_name: 'Beni', email: 'b@pelda.hu' }] })
  await vi.waitFor(() => expect(text(body())).toBe('<i>extra regisztrált tag Tag törlése Benib@pelda.hu Tag törlése'))

  const remove = () => body()!.querySelector<HTMLElement>('[data-kvd-halvo-ban-name="Bence"]')!.click()
  for (const [err, reason] of [
    ['core_locked', 'Fix/core fiókot'],
    ['self', 'Saját magad'],
    ['db_busy', 'Nem sikerült törölni/kilőni: a szerver most túlterhelt, próbáld újra egy kicsit később (db_busy)'],
  ] as const) {
    site.answer('halvo_ban_member', { ok: false, err })
    remove()
    await agree('Törlöd/kilövöd ezt a tagot?\n\nBeni')
    await agree(reason)
  }
  site.answer('halvo_ban_member', { ok: true })
  site.answer('halvo_ban_members_list', { ok: true, members: [] })
  remove()
  await agree('Törlöd/kilövöd')
  expect(loadState).not.toHaveBeenCalled()
  await agree('Beni törölve/kilőve.')
  await vi.waitFor(() => expect(text(body())).toMatch(/^Nincs törölhető extra tag\./))
  expect(loadState).toHaveBeenCalledOnce()

  await userEvent.keyboard('{Escape}')
  site.answer('halvo_ban_members_list', { ok: false })
  open()
  await vi.waitFor(() => expect(text(body())).toBe('Nem tudtam betölteni a listát: API hiba'))
})

// The last one: from here on the session has ended.
test('a device is put out, the own one too', async () => {
  const members = (...ids: string[]) => [{ name: 'Réka', devices: ids.map((id) => ({ id, city: 'Győr' })) }]
  site.answer('halvo_member_login_devices', { ok: true, members: members('1', '2') })
  $('kvdQxHalvoDeviceAuditBtn')!.click()
  const kicks = () => [...document.querySelectorAll<HTMLElement>('[data-halvo-device-kick]')]
  await vi.waitFor(() => expect(kicks()).toHaveLength(2))
  const kick = async (answer: Record<string, unknown>) => {
    site.answer('halvo_logout_member_device', answer)
    kicks()[0]!.click()
    await agree('Kiteszed Réka ezt az eszközét?\n\nEszköz\nGyőr\n\n')
  }
  await kick({ ok: false, err: 'not_found' })
  await vi.waitFor(() =>
    expect(text(status('DeviceAudit'))).toBe('Nem sikerült kiléptetni: már nem érhető el (not_found)'),
  )
  await kick({ ok: true, members: members('2') })
  await vi.waitFor(() => expect(text(status('DeviceAudit'))).toBe('Réka eszköze ki lett léptetve.'))
  expect(kicks()).toHaveLength(1)

  // The site has just learnt where this device is.
  site.answer('halvo_member_login_devices', { ok: true, members: members('2', '3', '4') })
  await kvdQxRefreshDeviceLocationOnChatOpen('', true)
  await vi.waitFor(() => expect(kicks()).toHaveLength(3))

  const ended = vi.fn()
  onSessionEnd(ended)
  navigation.addEventListener('navigate', (event) => event.preventDefault())
  await kick({ ok: true, current_revoked: 1 })
  await vi.waitFor(() => expect(sessionHasEnded()).toBe(true))
  expect(ended).toHaveBeenCalledWith('A saját jelenlegi eszközödet kiléptetted. Jelentkezz be újra.')
})
