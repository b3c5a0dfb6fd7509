/** The list of sent pictures and links. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { installSentList, kvdQxCloseSentListModal, kvdQxOpenSentList } from '../../src/actions/sent-list.ts'
import { chat } from '../../src/core/chat.ts'
import { $ } from '../../src/core/page.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { rowActions } from '../../src/message-view/rows/row-actions.ts'
import { now, openFirstConversation, site, startPage, type SentRequest } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const openMediaViewer = vi.fn<NonNullable<typeof rowActions.openMediaViewer>>()

const sent = (id: number, fields: Record<string, unknown> = {}) => ({
  id,
  sender: 'Anna',
  created_at: now() - id,
  can_delete: 1,
  ...fields,
})
const images = (...ids: number[]) =>
  ids.map((id) => sent(id, { file_url: `data:,${id}`, file_name: 'a.jpg', file_mime: 'image/jpeg' }))
const links = [
  sent(1, { url: 'https://www.pelda.hu/turak', title: 'Három <b>túra</b>', description: ' Könnyű ' }),
  sent(2, { url: 'javascript:alert(1)', sender: 'Bence', can_delete: 0 }),
]

beforeEach(() => {
  startPage()
  connectRooms()
  openFirstConversation()
  installSentList()
  Object.assign(rowActions, { openMediaViewer })
  openMediaViewer.mockClear()
  site.answer('conversation_media_list', ({ body }: SentRequest) =>
    body.kind === 'images' ? { ok: true, images: images(5, 4, 3, 2, 1) } : { ok: true, links },
  )
})

afterEach(() => {
  kvdQxCloseSentListModal()
  delete rowActions.openMediaViewer
})

const modal = () => $('kvdQxSentListModal')!
const part = (name: string) => modal().querySelector<HTMLElement>(`.kvdQxSent${name}`)!
const items = () => [...modal().querySelectorAll<HTMLElement>('[data-sent-message-id]')]
const dialogText = () => document.querySelector('.kvdPelorixDialogBody')!.textContent
const dialogButton = (name: 'Ok' | 'Cancel') => document.querySelector<HTMLElement>(`.kvdPelorixDialog${name}`)!
const pointer = (type: string, on: Element) =>
  on.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'touch' }))

test('Escape closes it, and a late answer to an earlier question changes nothing', async () => {
  let answer!: (images: unknown) => void
  site.answer('conversation_media_list', () => new Promise((resolve) => (answer = resolve as typeof answer)))
  const late = kvdQxOpenSentList('images')
  expect([part('ListTitle').textContent, part('ListBody').textContent]).toEqual(['Küldött képek', 'Betöltés…'])
  await userEvent.keyboard('{Escape}')
  expect(modal().hidden).toBe(true)
  await vi.waitFor(() => expect(site.asked('conversation_media_list')).toHaveLength(1))
  site.answer('conversation_media_list', { ok: true, links })
  $('kvdPelorixSentLinksBtn')!.click()
  await vi.waitFor(() => expect(items()).toHaveLength(2))
  answer({ ok: true, images: images(1) })
  await late
  expect([part('ListTitle').textContent, items().length]).toEqual(['Küldött linkek (2) • Bence', 2])
  expect(modal().hidden).toBe(false)
})

test('links show where they lead, open and are copied', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const copy = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await kvdQxOpenSentList('links')
  const text = (name: string) => items().map((item) => item.querySelector(`.kvdQxSentLink${name}`)?.textContent.trim())
  expect(text('Title')).toEqual(['Három <b>túra</b>', 'javascript:alert(1)'])
  expect([text('Host')[0], text('Desc')[0]]).toEqual(['pelda.hu', 'Könnyű'])
  expect(text('Meta').map((meta) => meta!.endsWith('saját'))).toEqual([true, false])
  for (const title of modal().querySelectorAll<HTMLElement>('.kvdQxSentLinkTitle')) title.click()
  expect(open.mock.calls.map(([address]) => String(address))).toEqual(['https://www.pelda.hu/turak'])
  part('LinkCopy').click()
  await vi.waitFor(() => expect(part('LinkCopy').textContent).toBe('Másolva'))
  expect(copy).toHaveBeenCalledWith('https://www.pelda.hu/turak')
  await vi.waitFor(() => expect(part('LinkCopy').textContent).toBe('Másolás'))
})

test('an own picture goes after a long press and a question, and the others still open as themselves', async () => {
  await kvdQxOpenSentList('images')
  const second = items()[1]!
  pointer('pointerdown', second)
  await vi.waitFor(() => expect(dialogButton('Ok').checkVisibility()).toBe(true))
  expect(dialogText()).toBe('Törlöd ezt a saját küldött képet mindenkinél?')
  // The finger lifts, over whatever has opened.
  pointer('pointerup', second)
  dialogButton('Cancel').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  dialogButton('Ok').click()
  await vi.waitFor(() => expect(items()).toHaveLength(4))
  expect(site.asked('conversation_media_delete_own').map(({ body }) => body.message_id)).toEqual([4])
  expect(part('ListTitle').textContent).toBe('Küldött képek (4) • Bence')
  items()[2]!.click()
  const [shown, index] = openMediaViewer.mock.calls[0]!
  expect(shown[index]!.id).toBe(2)
})

test('a short press opens the picture', async () => {
  await kvdQxOpenSentList('images')
  vi.useFakeTimers()
  pointer('pointerdown', items()[0]!)
  vi.advanceTimersByTime(600)
  pointer('pointerup', items()[0]!)
  vi.advanceTimersByTime(600)
  vi.useRealTimers()
  items()[0]!.click()
  expect(openMediaViewer).toHaveBeenCalledOnce()
  expect(dialogButton('Ok')?.checkVisibility() ?? false).toBe(false)
})

test('links of one message open as themselves, and go together', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  const both = ['https://egy.hu/', 'https://ketto.hu/'].map((url) => sent(1, { url }))
  site.answer('conversation_media_list', { ok: true, links: both })
  await kvdQxOpenSentList('links')
  items()[1]!.querySelector<HTMLElement>('.kvdQxSentLinkTitle')!.click()
  expect(String(open.mock.lastCall![0])).toBe('https://ketto.hu/')
  items()[1]!.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  dialogButton('Ok').click()
  await vi.waitFor(() => expect(part('ListTitle').textContent).toContain('(0)'))
  expect(items()).toEqual([])
})

test.each([
  ["someone else's", 1, {}, 'Ezt nem te küldted, ezért innen nem törölheted.', 2],
  ['refused', 0, { ok: false, err: 'not_yours' }, 'Művelet nem sikerült: Nem a tiéd, nem törölhető.', 2],
  ['deleted', 0, { ok: true }, 'Törlöd ezt a saját küldött linket mindenkinél?', 1],
])('a link that is %s', async (_, at, answer, words, left) => {
  site.answer('conversation_media_delete_own', answer)
  await kvdQxOpenSentList('links')
  const item = items()[at]!
  item.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
  if (at === 0) dialogButton('Ok').click()
  await vi.waitFor(() => expect([dialogText(), items().length]).toEqual([words, left]))
  expect(item.classList.contains('is-deleting')).toBe(false)
  dialogButton('Ok').click()
})

test('it says when there is nothing to show, and why', async () => {
  site.answer('conversation_media_list', { ok: true, links: [] })
  await kvdQxOpenSentList('links')
  const said = () => [part('ListTitle').textContent, part('ListEmpty').textContent]
  expect(said()).toEqual(['Küldött linkek (0) • Bence', 'Ebben a beszélgetésben még nincs elküldött link.'])
  site.answer('conversation_media_list', { ok: false, err: 'db_busy', detail: 'x'.repeat(300) })
  await kvdQxOpenSentList('links')
  expect(said()).toEqual(['Küldött linkek', `Nem sikerült betölteni: ${'x'.repeat(160)} (db_busy)`])
  kvdQxCloseSentListModal()
  chat.current = 0
  await kvdQxOpenSentList('links')
  expect([dialogText(), modal().hidden]).toEqual(['Nyiss meg egy beszélgetést.', true])
})
