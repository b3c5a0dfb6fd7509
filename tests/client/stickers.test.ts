/** The page's sticker keyboard, and what the client lets it do. */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { installStickerKeyboard } from '../../site/page/modules/sticker-keyboard.ts'
import { installStickers, type StickerBridge } from '../../src/composer/media/stickers.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { $, page, pageGlobal } from '../../src/core/page.ts'
import { chooseFile, message, privateWith, sampleState, site, startPage, type SentRequest } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { blobOf } from './story-media.ts'

const id = 'ab'.repeat(32)
/**
 * The stickers as the server has them: the scripted answers read and change this list, and
 * openKeyboard() waits until the keyboard shows as many.
 */
let saved: string[]

// Once for all tests, so what the keyboard remembers, such as the chosen view, carries over from
// one test to the next.
beforeAll(installStickerKeyboard)

beforeEach(() => {
  startPage()
  connectRooms()
  chat.state = sampleState()
  open(1)
  saved = [id]
  site.answer('chat_stickers', ({ method, body }) => {
    if (method === 'GET') return { ok: true, stickers: saved.map((one) => ({ id: one })) }
    // Whatever is not a deletion counts as saving and puts the new sticker in front, so the first
    // one moves to index 1.
    saved = body.action === 'delete' ? saved.filter((one) => one !== body.id) : ['cd'.repeat(32), ...saved]
    return { ok: true }
  })
  site.answer('send', stores)
  installStickers()
})

function open(conversation: number): void {
  chat.current = conversation
  chat.currentConv = privateWith('Bence', conversation)
  // In home mode no conversation counts as open, and sending a sticker would be refused.
  page.panel.classList.remove('home-mode')
}

/**
 * Gives back the conversation and the nonce of the request, so that the answer belongs to the
 * sticker that was sent.
 */
const stores = ({ body }: SentRequest) => ({
  ok: true,
  message: message(900, {
    conversation_id: Number(body.conversation_id),
    sender: 'Anna',
    body: '',
    client_nonce: String(body.client_nonce),
    file_url: '/chat/pelorix_db/uploads/sticker_1_ab.png',
    file_mime: 'image/png',
  }),
})

const bridge = () => pageGlobal<StickerBridge>('kvdChatStickerBridge')!
const toggle = () => $('kvdChatStickerToggle')!
const keyboard = () => $('kvdChatStickerKeyboard')!
const stickers = () => [...keyboard().querySelectorAll<HTMLElement>('[data-sticker]')]
const drawn = () => page.log.querySelectorAll('.kvdChatStickerImage').length

async function openKeyboard(): Promise<void> {
  toggle().click()
  await vi.waitFor(() => expect(stickers().length).toBe(saved.length))
}

test('a tap sends a sticker; one that may have arrived goes again under the same name', async () => {
  await openKeyboard()
  // A broken connection does not tell whether the sticker has arrived. The second tap therefore
  // repeats the nonce, by which both requests can be known as one.
  site.answer('send', new Error('no network'))
  stickers()[0]!.click()
  await vi.waitFor(() => expect(keyboard().textContent).toContain('A matrica nem ment el.'))
  site.answer('send', stores)
  stickers()[0]!.click()
  await vi.waitFor(() => expect(keyboard().hidden).toBe(true))
  const [first, second] = site.asked('send').map(({ body }) => body)
  expect(first).toMatchObject({ conversation_id: 1, sticker_id: id, sticker_scope: 'Anna' })
  expect(first!.client_nonce).toMatch(/^sticker\.[0-9a-f]{32}$/)
  expect(second!.client_nonce).toBe(first!.client_nonce)
  expect(drawn()).toBe(1)
})

test('any picture becomes a small one with its see-through parts, and stickers can be removed', async () => {
  await openKeyboard()
  const canvas = Object.assign(document.createElement('canvas'), { width: 1024, height: 300 })
  // Only a corner of 10 by 10 is painted; the rest of the canvas stays transparent.
  canvas.getContext('2d')!.fillRect(0, 0, 10, 10)
  const picture = await blobOf(canvas)
  const add = (file: File) => {
    // The keyboard opens the file dialog by a click on an input. This one click is replaced by
    // choosing the file, so it has to be set up before the button is pressed.
    vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (this: HTMLInputElement) {
      chooseFile(this, file)
    })
    keyboard().querySelector<HTMLElement>('[data-act="add"]')!.click()
  }
  // Named and typed as a PNG, but its three letters cannot be decoded: the keyboard says so and
  // nothing is saved.
  add(new File(['abc'], 'a.png', { type: 'image/png' }))
  await vi.waitFor(() => expect(keyboard().textContent).toContain('Ebből a képből nem lehet matrica.'))
  add(new File([picture], 'a.png', { type: 'image/png' }))
  await vi.waitFor(() => expect(stickers()).toHaveLength(2))
  const sent = site.asked('chat_stickers').find(({ body }) => body.action === 'save')!.body
  // The longer side shrinks from 1024 to 512, and 300 is halved with it to 150.
  expect(await createImageBitmap(sent.file as File)).toMatchObject({ width: 512, height: 150 })
  expect([(sent.file as File).name, sent.scope]).toEqual(['matrica.png', 'Anna'])

  keyboard().querySelector<HTMLElement>('[data-act="removing"]')!.click()
  // While removing, a tap deletes and does not send. Index 1 is the sticker that was there first,
  // as the new one stands before it.
  stickers()[1]!.click()
  await vi.waitFor(() => expect(stickers()).toHaveLength(1))
  expect([saved.includes(id), site.asked('send').length]).toEqual([false, 0])
})

test('emoji go where the member wrote', async () => {
  page.inp!.textContent = 'abcd'
  page.inp!.focus()
  // The caret stands after "ab" and must be remembered while the keyboard is used. After an
  // insertion it moves behind the emoji, or the second would land before the first.
  getSelection()!.collapse(page.inp!.firstChild, 2)
  await openKeyboard()
  keyboard().querySelector<HTMLElement>('[data-view="emoji"]')!.click()
  for (const emoji of ['😀', '😃']) keyboard().querySelector<HTMLElement>(`[data-emoji="${emoji}"]`)!.click()
  expect(page.inp!.textContent).toBe('ab😀😃cd')
  // On a desktop the member goes on writing beside it.
  document.execCommand('insertText', false, '!')
  keyboard().querySelector<HTMLElement>('[data-emoji="😀"]')!.click()
  expect(page.inp!.textContent).toBe('ab😀😃!😀cd')
  // Back to the sticker view, for the keyboard is shared and openKeyboard() waits for stickers in
  // the next tests.
  keyboard().querySelector<HTMLElement>('[data-view="stickers"]')!.click()
})

test('stickers go only into the open conversation of the signed-in member', async () => {
  const send = (conversation: number) => bridge().send(id, 'Anna', conversation, 'sticker.1')
  const refused = { ok: false, err: 'sticker_conversation_changed' }
  expect([bridge().owner(), bridge().conversation()]).toEqual(['Anna', 1])
  expect(await send(2)).toEqual(refused)
  chat.currentConv!.my_can_write = 0
  expect(await send(1)).toEqual(refused)
  page.panel.classList.add('home-mode')
  expect(await send(1)).toEqual(refused)
  // All three refusals come from the client itself, before any request.
  expect(site.asked('send')).toEqual([])

  open(1)
  // Not awaited, so that the conversation changes while the request is under way: it succeeds, but
  // its sticker must not be drawn in conversation 2.
  const sending = send(1)
  open(2)
  expect(await sending).toMatchObject({ ok: true })
  // The server may report a duplicate. The caller gets that mark unaltered, and this sticker is
  // not drawn either.
  site.answer('send', (request) => ({ ...stores(request), duplicate_deleted: 1 }))
  expect(await send(2)).toMatchObject({ duplicate_deleted: 1 })
  expect(drawn()).toBe(0)
})

test('the keyboard goes with its conversation and its member', async () => {
  await openKeyboard()
  // The mere intent to go to a conversation closes the keyboard, at once and before `chat.current`
  // changes.
  kvdQxConversationIntentBeginV753()
  expect(keyboard().hidden).toBe(true)
  await openKeyboard()
  chat.state = sampleState({ me: 'Réka' })
  // The state was replaced directly, which tells the keyboard nothing; sync() makes it compare its
  // member with the present one.
  pageGlobal<{ sync(): void }>('kvdChatStickers')!.sync()
  expect(keyboard().hidden).toBe(true)
})
