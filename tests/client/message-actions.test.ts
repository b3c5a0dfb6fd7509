/** What the entries of a message's menu do: answering, copying, translating, and the sheet with further entries. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installActionSheet } from '../../src/actions/action-sheet.ts'
import { closeOverlay, installMessageOverlay, openOverlay, overlayPart } from '../../src/actions/message-overlay.ts'
import { installReplyBar } from '../../src/composer/box/reply-bar.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page, publish } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { replyMsgFromQuoteTarget } from '../../src/message-view/rows/quotes.ts'
import { currentMsgFromRow, type MessageRow } from '../../src/message-view/rows/row-lookup.ts'
import { message, openFirstConversation, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

beforeEach(() => {
  startPage()
  connectRooms()
  openFirstConversation()
  installMessageOverlay()
  installActionSheet()
  installReplyBar()
})

afterEach(() => {
  closeOverlay()
  publish('KVDMobileLayoutControllerV780', undefined)
  publish('__PELORIX_NATIVE_INSETS', undefined)
  vi.restoreAllMocks()
})

/** Opens the menu of a message and presses one of its entries. */
function choose(action: string, row: MessageRow, pressed: Message = currentMsgFromRow(row)): void {
  openOverlay(row, pressed)
  overlayPart('actionSheet')!.querySelector<HTMLElement>(`[data-overlay-action="${action}"]`)!.click()
}

const replyBar = () => [
  $('kvdPelorixReplyDraft')!.hidden,
  $('kvdPelorixReplyDraftLabel')!.textContent,
  $('kvdPelorixReplyDraftMeta')!.textContent,
]

test('an answer names whom it is for and what is answered, until it is dropped', () => {
  const long = 'Szombaton tízkor indulunk. '.repeat(12).trim()
  choose('reply', addMsg(message(5, { body: long })))
  expect([chat.replyTo, ...replyBar()]).toEqual([5, false, 'Válasz neki: Bence', long])
  expect([overlayPart('actionSheet')!.checkVisibility(), document.activeElement]).toEqual([false, page.inp])

  choose('reply', addMsg(message(6, { sender: 'Anna', body: '', file_url: '/a.png', file_mime: 'image/png' })))
  expect([chat.replyTo, ...replyBar()]).toEqual([6, false, 'Válasz saját magadnak', 'Képet küldött'])
  page.inp!.blur()
  $('kvdPelorixReplyDraftClose')!.click()
  expect([chat.replyTo, replyBar()[0], document.activeElement]).toEqual([0, true, page.inp])
})

test('a begun text goes on at its end when the member answers', () => {
  composerInput()!.value = 'Ott'
  getSelection()?.removeAllRanges()
  choose('reply', addMsg(message(5)))
  document.execCommand('insertText', false, ' leszek')
  expect(composerInput()!.value).toBe('Ott leszek')
})

test('in the app, a box whose keyboard was closed lets go of the focus: the next tap opens the keyboard', () => {
  publish('KVDMobileLayoutControllerV780', { isNativeAndroid: () => true })
  publish('__PELORIX_NATIVE_INSETS', { keyboardOpen: false })
  const row = addMsg(message(5))
  choose('reply', row)
  expect(document.activeElement).toBe(page.inp)
  choose('reply', row)
  expect([chat.replyTo, document.activeElement]).toEqual([5, document.body])
})

const toast = () => [$('kvdQxCopyToastV530')?.textContent, $('kvdQxCopyToastV530')?.className.includes('is-error')]

test('copying takes the words, of a quote the whole ones, and says whether it went well', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  const first = message(5, { body: 'Első sor\nmásodik' })
  const answered = addMsg(first)
  const answer = addMsg(message(6, { reply_to: 5, reply: { ...first, id: 5 }, sender: 'Anna', body: 'Jó!' }))
  choose('copy', answered)
  await vi.waitFor(() => expect(toast()).toEqual(['Szöveg másolva', false]))

  // Of the quoted message only its row is known.
  const quote = answer.querySelector('.kvdPelorixReplyQuote')!
  choose('copy', answer, { ...replyMsgFromQuoteTarget(quote, answer)!, body: '' })
  await vi.waitFor(() => expect(write.mock.calls).toEqual([['Első sor\nmásodik'], ['Első sor\nmásodik']]))

  const photo = addMsg(message(7, { body: '', file_url: '/a.png', file_mime: 'image/png' }))
  choose('copy', photo)
  await vi.waitFor(() => expect(toast()).toEqual(['A másolás nem sikerült', true]))
  await vi.waitFor(() => expect($('kvdQxCopyToastV530')!.classList.contains('show')).toBe(false))
})

test('a web view without a clipboard copies all the same, and the caret stays', async () => {
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('refused'))
  const copied: string[] = []
  vi.spyOn(document, 'execCommand').mockImplementation(() => {
    copied.push((document.activeElement as HTMLTextAreaElement).value)
    return true
  })
  const row = addMsg(message(5, { body: 'a\nb' }))
  composerInput()!.value = 'Félig kész'
  page.inp!.focus()
  getSelection()!.collapse(page.inp!.firstChild, 5)
  choose('copy', row)
  await vi.waitFor(() => expect(toast()).toEqual(['Szöveg másolva', false]))
  expect([copied, document.activeElement, getSelection()!.anchorOffset]).toEqual([['a\nb'], page.inp, 5])
})

test('a translation stands under its message, and so does a refusal', async () => {
  const row = addMsg(message(5, { body: 'We will see the <b>fireworks</b>' }))
  const shown = () => [...row.querySelectorAll('.kvdPelorixTranslationBox')].map((box) => box.textContent!.trim())
  let answer: (reply: Record<string, unknown>) => void = () => {}
  site.answer('translate_message', () => new Promise((resolve) => (answer = resolve)))
  choose('translate', row)
  expect(shown()).toEqual([expect.stringMatching(/^Fordítás · HU\s+Fordítás\.\.\.$/)])
  expect(site.asked('translate_message').map(({ body }) => body)).toMatchObject([{ message_id: '5', target: 'hu' }])
  answer({ ok: true, text: 'Látni fogjuk a <b>tűzijátékot</b>' })
  await vi.waitFor(() => expect(shown()).toEqual([expect.stringContaining('a <b>tűzijátékot</b>')]))
  choose('translate', row)
  answer({ ok: false, err: 'not_available' })
  await vi.waitFor(() =>
    expect(shown()).toEqual([expect.stringContaining('Fordítás nem sikerült: ismeretlen (not_available)')]),
  )
})

test('a message without words is not translated', async () => {
  choose('translate', addMsg(message(5, { body: '', file_url: '/a.png', file_mime: 'image/png' })))
  await vi.waitFor(() => expect(document.querySelector('.kvdPelorixDialogBody')!.textContent).toContain('Nincs'))
  expect(site.asked('translate_message')).toEqual([])
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
})

const notices = privateWith('Weboldal', 9, { type: 'common', name: 'Weboldal értesítések' })

test.each<[string, Partial<Message>, string[], () => void]>([
  ['an own message', { sender: 'Anna' }, ['edit', 'unsend', 'delete', 'cancel'], () => {}],
  ['an own deleted one', { sender: 'Anna', deleted_at: 5 }, ['unsend', 'delete', 'cancel'], () => {}],
  ["someone else's", {}, ['delete', 'cancel'], () => {}],
  ['any, for the owner', {}, ['unsend', 'delete', 'cancel'], () => (chat.state = sampleState({ me: 'Halvo' }))],
  [
    "the website's, where it reports",
    { sender: 'Weboldal' },
    ['unsend', 'delete', 'cancel'],
    () => (chat.currentConv = notices),
  ],
])('further entries of %s', (_, fields, entries, prepare) => {
  prepare()
  const row = addMsg(message(5))
  choose('more', row, message(5, fields))
  const shown = [...overlayPart('moreSheet')!.querySelectorAll<HTMLElement>('button')].filter(({ hidden }) => !hidden)
  expect(shown.map(({ dataset }) => dataset.overlayMore)).toEqual(entries)
  shown.at(-1)!.click()
  expect($('kvdPelorixMsgOverlay')!.hidden).toBe(true)
})
