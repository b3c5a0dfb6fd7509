/** Messages that a member takes back or deletes for themselves, and the markers that are left. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installDeleteSheet, openDeleteSheet } from '../../src/actions/delete-sheet.ts'
import { doDelete } from '../../src/actions/deleting.ts'
import { installMarkerMenu } from '../../src/actions/marker-menu.ts'
import {
  canEdit,
  closeOverlay,
  installMessageOverlay,
  messageOverlay,
  openOverlay,
  overlayPart,
} from '../../src/actions/message-overlay.ts'
import {
  kvdQxResidentCaptureThreadV738,
  kvdQxTakeResidentHistoryV1,
} from '../../src/conversation/opening/resident-threads.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdQxApplyDeleteTombstonesToMessages, kvdQxDeleteTombstones } from '../../src/core/model/delete-tombstones.ts'
import { $, page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { qxChatGroupMediaMessages } from '../../src/message-view/media/media-grouping.ts'
import { addMessages } from '../../src/message-view/rows/message-row.ts'
import { replyMsgFromQuoteTarget } from '../../src/message-view/rows/quotes.ts'
import { rowActions } from '../../src/message-view/rows/row-actions.ts'
import {
  currentMsgFromRow,
  kvdQxMediaGroupActionMessageV752,
  kvdQxRowByMid,
  type MessageRow,
} from '../../src/message-view/rows/row-lookup.ts'
import { connectUnsentMessages } from '../../src/message-view/rows/unsent-messages.ts'
import { qxReadMsgCache } from '../../src/store/message-cache.ts'
import { message, now, openFirstConversation, site, startPage, type SentRequest } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadMessages = vi.fn(async () => {})

beforeEach(() => {
  startPage()
  connectRooms({ loadMessages })
  loadMessages.mockClear()
  kvdQxDeleteTombstones.clear()
  openFirstConversation()
  installMessageOverlay()
  installDeleteSheet()
  installMarkerMenu()
})

afterEach(closeOverlay)

const own = { sender: 'Anna' }
const picture = (id: number): Message =>
  message(id, { ...own, body: '', file_url: `data:,${id}`, file_mime: 'image/jpeg' })

function show(...messages: Message[]): void {
  for (const one of messages) chat.msgStore.set(String(one.id), one)
  addMessages(qxChatGroupMediaMessages(messages), page.log)
}

const rows = () => [...page.log.querySelectorAll<MessageRow>('.kvdPelorixMsg')]
const texts = () => rows().map((row) => row.querySelector('.kvdPelorixText')?.textContent.trim())
const deletions = () =>
  site.requests
    .filter(({ action }) => action.startsWith('delete_'))
    .map(({ action, body }) => [action, body.message_id, body.marker_delete, body.erase])
const alertText = () => document.querySelector('.kvdPelorixDialogBody')?.textContent

function press(row: MessageRow): void {
  const isAlbum = row.dataset.mediaGroup === '1'
  openOverlay(row, isAlbum ? kvdQxMediaGroupActionMessageV752(row) : currentMsgFromRow(row))
}
const choose = (choice: string) =>
  overlayPart('deleteSheet')!.querySelector<HTMLElement>(`[data-overlay-delete="${choice}"]`)!.click()

/** The site answers one request at a time, when it is told to. */
function slowSite(action: string): (answer?: Record<string, unknown>) => Promise<void> {
  const waiting: ((answer: Record<string, unknown>) => void)[] = []
  site.answer(action, () => new Promise((resolve) => waiting.push(resolve)))
  return async (answer = { ok: true }) => {
    await vi.waitFor(() => expect(waiting).toHaveLength(1))
    waiting.pop()!(answer)
  }
}

test.each<[string, Partial<Message>, string, string[]]>([
  ['own', own, 'Kinél szeretnéd visszavonni?', ['Visszavonás mindenkinél', 'Visszavonás nálam']],
  ["someone else's", {}, 'Más üzenetét csak nálad törölheted', ['Törlés nálam']],
  ['own marker', { ...own, deleted_at: now() }, 'Visszavont bubi törlése', ['Törlés mindenkinél', 'Törlés nálam']],
  ["someone else's marker", { deleted_at: now() }, 'Visszavont bubi törlése nálad', ['Törlés nálam']],
])('the sheet asks about %s what can be done with it', (_, fields, title, choices) => {
  show(message(5, fields))
  press(rows()[0]!)
  openDeleteSheet('hard')
  const sheet = overlayPart('deleteSheet')!
  expect(sheet.querySelector('.kvdPelorixDeleteTitle')!.textContent).toBe(title)
  const labels = [...sheet.querySelectorAll('strong')].filter((label) => label.checkVisibility())
  expect(labels.map(({ textContent }) => textContent)).toEqual(choices)
})

test('taken back for everyone, a message is a marker at once, also in the answers to it', async () => {
  show(message(1, own), message(2, { reply_to: 1 }))
  const answer = slowSite('delete_message')
  press(rows()[0]!)
  openDeleteSheet('hard')
  choose('hard')
  expect(texts()).toEqual(['Visszavont egy üzenetet', 'Üzenet 2'])
  expect(page.log.querySelector('.kvdPelorixReplyQuote')!.textContent).toContain('Visszavont egy üzenetet')
  // It has no menu as long as the site may refuse.
  press(rows()[0]!)
  expect($('kvdPelorixMsgOverlay')!.hidden).toBe(true)
  expect(rows()[0]!.dataset.deleteBusy).toBe('1')
  await answer()
  await vi.waitFor(() => expect(loadMessages).toHaveBeenCalledWith(false, true))
  expect(rows()[0]!.dataset.deleteBusy).toBeUndefined()
  expect(deletions()).toEqual([['delete_message', 1, 0, undefined]])
})

test("someone else's message goes for the member alone, and the empty log says so", async () => {
  show(message(1))
  press(rows()[0]!)
  await doDelete('hard')
  expect(deletions()).toEqual([['delete_self', 1, 0, undefined]])
  expect(page.log.textContent).toBe('Ebben a beszélgetésben még nincs üzenet.')
})

test('an album goes picture by picture, and what the site refuses comes back', async () => {
  show(message(1), picture(2), picture(3), picture(4), message(5))
  const before = rows().map((row) => row.dataset.mediaItemIds)
  site.answer('delete_message', ({ body }: SentRequest) =>
    body.message_id === 3 ? { ok: false, err: 'db_busy', detail: 'később' } : { ok: true },
  )
  press(rows()[1]!)
  const deletion = doDelete('hard')
  expect(texts()).toEqual(['Üzenet 1', 'Üzenet 5'])
  await deletion
  expect(deletions()).toEqual([
    ['delete_message', 2, 0, 1],
    ['delete_message', 3, 0, 1],
  ])
  expect(before[1]).toBe('2,3,4')
  expect(rows().map((row) => row.dataset.mediaItemIds)).toEqual([undefined, '3,4', undefined])
  expect(alertText()).toBe('Művelet nem sikerült: később (db_busy)')
  expect([...kvdQxDeleteTombstones.keys()]).toEqual([2])
})

test('an album that is still on its way goes whole, with the pictures that wait', async () => {
  const remove = vi.fn()
  connectUnsentMessages({ find: () => null, confirm: () => 0, remove })
  const waits = { ...picture(0), id: 'media_batch_k_1', client_nonce: 'media_batch_k_1', _send_pending: 1 } as const
  show({ ...picture(2), client_nonce: 'media_batch_k_0' }, waits)
  press(rows()[0]!)
  await doDelete('hard')
  expect(remove).toHaveBeenCalledWith('media_batch_k_1', false)
  const asked = site.asked('delete_message').map(({ body }) => body.client_nonce ?? body.message_id)
  expect(asked).toEqual(['media_batch_k_1', 2])
})

test('a message that the site does not take back says again what it said', async () => {
  show(message(1, own))
  site.answer('delete_message', new Error('no network'))
  press(rows()[0]!)
  const deletion = doDelete('hard')
  expect(texts()).toEqual(['Visszavont egy üzenetet'])
  await deletion
  expect(texts()).toEqual(['Üzenet 1'])
  expect([rows()[0]!.dataset.msgDeleted, rows()[0]!.dataset.deleteBusy]).toEqual(['0', undefined])
})

test('several deletions show at once and are asked for one after another, none twice', async () => {
  show(message(1), message(2), message(3, { id: 'c3a4' }))
  const [first, second, unsent] = rows() as [MessageRow, MessageRow, MessageRow]
  const answer = slowSite('delete_self')
  const done = [first, second, unsent].map((row) => {
    press(row)
    return doDelete('self')
  })
  openOverlay(second, message(1))
  done.push(doDelete('self'))
  expect(texts()).toEqual(['Üzenet 3'])
  await answer()
  await answer()
  await Promise.all(done)
  expect(deletions().map(([, id]) => id)).toEqual([1, 2])
})

test('of a quote it is the quoted message that goes, not the answer', async () => {
  show(message(1, own), message(2, { ...own, reply_to: 1 }))
  const answer = rows()[1]!
  const quote = answer.querySelector('.kvdPelorixReplyQuote')!
  openOverlay(answer, replyMsgFromQuoteTarget(quote, answer)!)
  await doDelete('self')
  expect(texts()).toEqual(['Üzenet 2'])
  expect(deletions()).toEqual([['delete_self', 1, 0, undefined]])
})

test('what is only quoted here is taken back too: a message with a marker, an album as a whole', async () => {
  const album = [picture(3), picture(4), picture(5)]
  site.answer('messages', { ok: true, messages: [...album, message(6)] })
  show(
    message(7, { reply_to: 1, reply: { ...own, id: 1, body: 'Nem így értettem' } }),
    message(8, { reply_to: 3, reply: { ...own, id: 3, body: '', file_url: 'data:,3', file_mime: 'image/jpeg' } }),
  )
  const takeBack = async (row: MessageRow) => {
    openOverlay(row, replyMsgFromQuoteTarget(row.querySelector('.kvdPelorixReplyQuote')!, row)!)
    await doDelete('hard')
  }
  await takeBack(rows()[0]!)
  await takeBack(rows()[1]!)
  expect(deletions()).toEqual([
    ['delete_message', 1, 0, undefined],
    ...album.map(({ id }) => ['delete_message', id, 0, 1]),
  ])
  expect(rows()[0]!.querySelector('.kvdPelorixReplyQuote')!.textContent).toBe('Visszavont egy üzenetet')
  // Copies of the two that are still on their way, or come when the member scrolls up.
  const late = kvdQxApplyDeleteTombstonesToMessages([message(1, own), ...album])
  expect(late).toMatchObject([{ id: 1, body: '', deleted_at: expect.any(Number) }])
})

test('the quote of an album on screen means the album', async () => {
  show(picture(1), picture(2), message(3, { reply_to: 1 }))
  const answer = rows()[1]!
  openOverlay(answer, replyMsgFromQuoteTarget(answer.querySelector('.kvdPelorixReplyQuote')!, answer)!)
  expect(canEdit(messageOverlay.overlayMsg!)).toBe(false)
  await doDelete('self')
  expect(deletions().map(([, id]) => id)).toEqual([1, 2])
  expect(texts()).toEqual(['Üzenet 3'])
})

test('a refusal after the member has left is not hidden by the rows kept for the return', async () => {
  show(message(1, own))
  const answer = slowSite('delete_message')
  press(rows()[0]!)
  const deletion = doDelete('hard')
  expect(kvdQxResidentCaptureThreadV738(1)).toBe(true)
  chat.current = 0
  await answer({ ok: false, err: 'db_busy' })
  await deletion
  expect(kvdQxTakeResidentHistoryV1(1)).toBeNull()
  expect(qxReadMsgCache(1)).toEqual([])
})

test('a marker goes after a question, and the rows below it stay where they are', async () => {
  const marker = { body: '', deleted_at: now() }
  show(...Array.from({ length: 40 }, (_, at) => message(at + 1, at === 19 ? marker : {})))
  const [row, below] = [kvdQxRowByMid(20)!, kvdQxRowByMid(21)!]
  row.scrollIntoView({ block: 'center' })
  const { top } = below.getBoundingClientRect()
  rowActions.kvdQxOpenDeletedMarkerMenu!(row, currentMsgFromRow(row))
  const question = overlayPart('question')!
  expect(question.checkVisibility()).toBe(true)
  question.querySelector<HTMLElement>('[data-delete-confirm="ok"]')!.click()
  expect(row.isConnected).toBe(false)
  await vi.waitFor(() => expect(deletions()).toEqual([['delete_self', 20, 1, undefined]]))
  expect(below.getBoundingClientRect().top).toBeCloseTo(top, 0)
  expect(loadMessages).not.toHaveBeenCalled()
})
