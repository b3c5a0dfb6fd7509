/** Editing an own message in the message box: what was being written waits meanwhile and is never lost. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { installActionSheet } from '../../src/actions/action-sheet.ts'
import { installMessageOverlay, openOverlay, overlayPart } from '../../src/actions/message-overlay.ts'
import { installComposer } from '../../src/composer/box/composer-events.ts'
import { giveTextBack, qxDraftKey, qxSaveDraftFor } from '../../src/composer/box/drafts.ts'
import { closeEditModal } from '../../src/composer/box/edit-mode.ts'
import { setReply } from '../../src/composer/box/reply-bar.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { sendMsg } from '../../src/composer/sending/send-text.ts'
import { kvdQxEnsureBlockedNotice } from '../../src/conversation/frame/composer-lock.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { currentMsgFromRow, type MessageRow } from '../../src/message-view/rows/row-lookup.ts'
import { message, openFirstConversation, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

beforeEach(() => {
  startPage()
  connectRooms({ kvdQxEnsureBlockedNotice })
  openFirstConversation()
  installComposer()
  installMessageOverlay()
  installActionSheet()
})

afterEach(async () => {
  closeEditModal()
  await userEvent.clear(page.inp!)
  qxSaveDraftFor(1)
})

const box = () => composerInput()!
const send = () => page.send as HTMLButtonElement
const edits = () => site.asked('edit_message').map(({ body }) => [body.message_id, body.body])

function show(fields: Partial<Message>): MessageRow {
  const shown = message(5, { sender: 'Anna', ...fields })
  chat.msgStore.set('5', shown)
  return addMsg(shown)
}

function choose(entry: 'edit' | 'reply', row: MessageRow): void {
  openOverlay(row, currentMsgFromRow(row))
  overlayPart('actionSheet')!.querySelector<HTMLElement>(`[data-overlay-action="${entry}"]`)!.click()
}

const edit = (row: MessageRow): void => choose('edit', row)

async function write(text: string): Promise<void> {
  await userEvent.clear(box())
  await userEvent.type(box(), text)
}

test('a new text is saved and shown without its old preview; words and answer in progress come back', async () => {
  const row = show({ body: 'Elírás', link_url: 'https://example.hu/', link_title: 'Régi cím' })
  expect(row.textContent).toContain('Régi cím')
  await write('Félig kész')
  const answered = message(4, { sender: 'Anna', body: 'x'.repeat(200) })
  chat.msgStore.set('4', answered)
  setReply(answered)
  edit(row)
  expect([box().value, box().placeholder, send().title]).toEqual(['Elírás', 'Üzenet szerkesztése', 'Módosítás mentése'])
  expect([chat.replyTo, $('kvdPelorixReplyDraft')!.hidden]).toEqual([0, true])
  expect(localStorage.getItem(qxDraftKey(1))).toBe('Félig kész')
  await write('Javítás')

  await sendMsg()
  expect(edits()).toEqual([['5', 'Javítás']])
  expect(row.textContent).toContain('Javítás')
  expect(row.textContent).toContain('módosítva')
  expect(row.textContent).not.toContain('Régi cím')
  expect([box().value, box().placeholder, send().title]).toEqual(['Félig kész', 'Üzenet', 'Küldés'])
  const bar = [$('kvdPelorixReplyDraftLabel')!.textContent, $('kvdPelorixReplyDraftMeta')!.textContent]
  expect([chat.replyTo, ...bar]).toEqual([4, 'Válasz neki: Anna', 'x'.repeat(150)])
  expect(localStorage.getItem(qxDraftKey(1))).toBe('Félig kész')
})

test('who answers a message during an edit writes the answer, not into the edited one', async () => {
  const others = addMsg(message(6, { sender: 'Bence', body: 'Mikor?' }))
  edit(show({ body: 'Elírás' }))
  choose('reply', others)
  expect([chat.kvdPelorixEditTarget, box().value, chat.replyTo]).toEqual([null, '', 6])
})

test('an empty text is asked for, an unchanged one ends the edit, and neither is sent', async () => {
  const vibrate = vi.spyOn(navigator, 'vibrate').mockReturnValue(true)
  const row = show({ body: 'Marad' })
  edit(row)
  box().value = '\u200b'
  expect(send().checkVisibility() && getComputedStyle(send()).pointerEvents).not.toBe('none')
  await sendMsg()
  expect([box().getAttribute('aria-invalid'), vibrate.mock.calls]).toEqual(['true', [[18]]])
  await userEvent.clear(box())
  await userEvent.type(box(), 'Marad ')
  expect(box().hasAttribute('aria-invalid')).toBe(false)
  await sendMsg()
  expect([chat.kvdPelorixEditTarget, edits()]).toEqual([null, []])
})

test('a refused text stays for another try', async () => {
  site.answer('edit_message', { ok: false, err: 'blocked' })
  edit(show({ body: 'Elírás' }))
  await write('Javítás')
  await sendMsg()
  expect(document.querySelector('.kvdPelorixDialogBody')!.textContent).toBe(
    'A módosítás mentése nem sikerült: a beszélgetés nem elérhető (blocked)',
  )
  expect([box().value, send().disabled, box().placeholder]).toEqual(['Javítás', false, 'Üzenet szerkesztése'])
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
})

test('while a text is being saved it is not sent again, and whoever writes on loses nothing', async () => {
  let answer: (reply: Record<string, unknown>) => void = () => {}
  site.answer('edit_message', () => new Promise((resolve) => (answer = resolve)))
  const row = show({ body: 'a' })
  edit(row)
  await write('ab')
  const saved = sendMsg()
  await sendMsg()
  expect([edits().length, send().disabled]).toEqual([1, true])
  await userEvent.type(box(), 'c')
  answer({ ok: true })
  await saved
  expect([row.dataset.body, box().value, send().disabled]).toEqual(['ab', 'abc', false])

  const late = sendMsg()
  await userEvent.keyboard('{Escape}')
  edit(row)
  answer({ ok: false, err: 'blocked' })
  await late
  expect([box().value, box().placeholder], 'the next edit goes on').toEqual(['ab', 'Üzenet szerkesztése'])
  const told = document.querySelector('.kvdPelorixDialogBody')!.textContent
  expect(told).toBe('A módosítás mentése nem sikerült: a beszélgetés nem elérhető (blocked)\n\nabc')
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
})

test('words that come back from a failed send wait behind the edit, and so does a lock', async () => {
  edit(show({ body: 'Elírás' }))
  giveTextBack(1, 'Nem ment el')
  chat.currentConv!.my_blocked_by_other = 1
  kvdQxEnsureBlockedNotice()
  expect([box().value, box().readOnly]).toEqual(['Elírás', false])
  await userEvent.keyboard('{Escape}')
  expect([box().value, box().readOnly, localStorage.getItem(qxDraftKey(1))]).toEqual(['', true, 'Nem ment el'])
  chat.currentConv!.my_blocked_by_other = 0
  kvdQxEnsureBlockedNotice()
  expect(box().value).toBe('Nem ment el')
})
