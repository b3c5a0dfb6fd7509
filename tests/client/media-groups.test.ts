/** Pictures sent one after another are one row. */
import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { isMediaGroup, type Message } from '../../src/core/records.ts'
import {
  dropWaitingPicture,
  kvdQxRenderConfirmedMediaBatchV770,
  showWaitingPicture,
} from '../../src/message-view/media/confirmed-media.ts'
import { installMediaGallery } from '../../src/message-view/media/media-gallery.ts'
import { qxChatGroupMediaMessages, waitingPictures } from '../../src/message-view/media/media-grouping.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { installRowGestures } from '../../src/message-view/rows/row-gestures.ts'
import {
  kvdQxFindMediaGroupContainingId,
  kvdQxMediaGroupActionMessageV752,
} from '../../src/message-view/rows/row-lookup.ts'
import { message, sampleState, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  chat.current = 1
})

const picture = (id: number, seconds = 0, fields: Partial<Message> = {}): Message =>
  message(id, {
    body: '',
    created_at: 1_700_000_000 + seconds,
    file_url: `/media/${id}.jpg`,
    file_name: `${id}.jpg`,
    file_mime: 'image/jpeg',
    ...fields,
  })
const ids = (messages: Message[]) => qxChatGroupMediaMessages(messages).map((item) => item.id)
const rowIds = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')].map((row) => row.dataset.mid)

test.each([
  ['twenty seconds', [picture(1), picture(2, 20)], ['grp_1_2']],
  ['a longer pause', [picture(1), picture(2, 21)], [1, 2]],
  [
    'a longer pause within one send',
    [picture(1, 0, { client_nonce: 'media_batch_k3x9_0' }), picture(2, 99, { client_nonce: 'media_batch_k3x9_1' })],
    ['grp_1_2'],
  ],
  ['a chain', [picture(1), picture(2, 15), picture(3, 30)], ['grp_1_2_3']],
  ['another sender', [picture(1), picture(2, 0, { sender: 'Réka' })], [1, 2]],
  ['one that answers', [picture(1), picture(2, 0, { reply_to: 5 })], [1, 2]],
  ['words between', [picture(1), picture(2, 0, { body: 'Nézd' }), picture(3), picture(4)], [1, 2, 'grp_3_4']],
  ['a moving picture between', [picture(1), picture(2, 0, { file_mime: 'image/gif' }), picture(3)], [1, 2, 3]],
])('pictures with %s', (_, messages, display) => {
  expect(ids(messages)).toEqual(display)
})

test('an album stands for its pictures', () => {
  const [album] = qxChatGroupMediaMessages([
    picture(1, 0, { reactions: { Anna: 'heart' } }),
    picture(2, 1, { was_unread_for_me: 1 }),
    picture(3, 2, { seen: [{ name: 'Réka', at: 1 }] }),
  ])
  expect(album).toMatchObject({
    reactions: { Anna: 'heart' },
    seen: [{ name: 'Réka' }],
    reaction_target_id: 1,
    seen_target_id: 3,
    was_unread_for_me: 1,
    first_unread_id: 2,
  })
})

const sent = (id: number, at: number) => picture(id, id * 60, { sender: 'Anna', client_nonce: `media_batch_k_${at}` })
const waiting = (at: number) =>
  picture(0, 0, {
    id: `media_batch_k_${at}`,
    client_nonce: `media_batch_k_${at}`,
    sender: 'Anna',
    _send_pending: 1,
    _slow: 1,
  })

test.each([
  ['of one send', [sent(1, 0), sent(2, 1), sent(3, 2)], ['grp_1_2_3']],
  ['sent one by one', [picture(1), picture(2, 9), picture(3, 60)], ['grp_1_2', '3']],
  ['with words between two', [sent(1, 0), message(2), sent(3, 1)], ['2', 'grp_1_3']],
  ['with words between many', [sent(1, 0), sent(2, 1), message(3), sent(4, 2), sent(5, 3)], ['3', 'grp_1_2_4_5']],
])('pictures %s stand the same for who sends them, who watches them come, and later', (_, messages, rows) => {
  const comes = (message: Message) => {
    addMsg(message)
    chat.msgStore.set(String(message.id), message)
  }
  messages.forEach(comes)
  expect(rowIds()).toEqual(rows)
  expect(ids(messages).map(String)).toEqual(rows)

  page.log.replaceChildren()
  chat.msgStore.clear()
  const own = messages.filter((message) => message.client_nonce?.startsWith('media_batch'))
  for (const at of own.keys()) showWaitingPicture(waiting(at))
  // The site has taken them all before the words of others arrive.
  own.forEach(comes)
  messages.filter((message) => !own.includes(message)).forEach(comes)
  for (const at of own.keys()) waitingPictures.delete(`media_batch_k_${at}`)
  expect(rowIds()).toEqual(rows)
})

test('a photo that leaves an album for the last one of its own send leaves the others there', () => {
  const photo = (id: number, client_nonce: string) => picture(id, id, { client_nonce })
  for (const photos of [
    [photo(1, 'media_batch_a_0'), photo(2, 'media_batch_a_1'), photo(3, 'media_batch_b_0')],
    [message(4), photo(5, 'media_batch_b_1')],
  ]) {
    addMessages(photos)
  }
  expect(rowIds()).toEqual(['grp_1_2', '4', 'grp_3_5'])
})

test('an album takes the place of the rows that show its pictures, and answers for them', () => {
  const pictures = [sent(1, 0), sent(3, 1), sent(4, 2), sent(5, 3)]
  addMessages([pictures[0]!, message(2), pictures[1]!, pictures[2]!])
  const row = addMsg(pictures[3]!)
  expect(rowIds()).toEqual(['2', 'grp_1_3_4_5'])
  expect(addMsg(pictures[2]!)).toBe(row)
  expect(kvdQxFindMediaGroupContainingId(4)).toBe(row)
  expect(kvdQxFindMediaGroupContainingId('c4')).toBeNull()
  const items = [{ id: 1 }, { id: 3 }, { id: 4 }, { id: 5 }]
  expect(kvdQxMediaGroupActionMessageV752(row)).toMatchObject({ id: 1, conversation_id: 1, items })
  expect(addMsg(qxChatGroupMediaMessages(pictures)[0]!)).toBe(row)
})

test('the pictures of a send are one album from the beginning, whichever of them the server has', () => {
  const tiles = () =>
    [...page.log.querySelectorAll('.kvdPelorixMediaGroupItem')].map((tile) => tile.className.includes('is-sending'))

  for (const at of [0, 1, 2]) showWaitingPicture(waiting(at))
  const [row] = page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')
  expect([rowIds().length, tiles(), row!.textContent]).toEqual([
    1,
    [true, true, true],
    expect.stringContaining('Küldés'),
  ])

  expect(kvdQxRenderConfirmedMediaBatchV770([sent(8, 0)])).toBe(1)
  expect(tiles()).toEqual([false, true, true])
  expect(row!.isConnected).toBe(true)
  chat.msgStore.set('8', sent(8, 0))

  dropWaitingPicture('media_batch_k_1')
  expect(tiles()).toEqual([false, true])
  kvdQxRenderConfirmedMediaBatchV770([sent(9, 2)])
  expect(rowIds()).toEqual(['grp_8_9'])
  expect(page.log.textContent).not.toContain('Küldés')
})

test('a picture that the site has stays above words that wait, whatever waits behind them', () => {
  const words = () => addMsg(message(0, { id: 'c1', sender: 'Anna', _send_pending: 1 }))
  for (const writes of [
    [words, () => showWaitingPicture(waiting(0))],
    [() => showWaitingPicture(waiting(0)), words],
  ]) {
    page.log.replaceChildren()
    waitingPictures.clear()
    addMsg(picture(1, 0, { sender: 'Anna' }))
    for (const write of writes) write()
    expect(rowIds()).toEqual(['1', 'c1', 'media_batch_k_0'])
  }
})

test('six pictures show four, and all in the strip that a tap opens', async () => {
  installRowGestures()
  installMediaGallery()
  const pictures = [1, 2, 3, 4, 5, 6].map((id) => picture(id))
  const [album] = qxChatGroupMediaMessages(pictures)
  expect(isMediaGroup(album!)).toBe(true)
  const tiles = addMsg(album!).querySelectorAll<HTMLElement>('.kvdPelorixMediaGroupItem')
  expect([...tiles].map((tile) => tile.textContent)).toEqual(['', '', '', '+2'])
  tiles[2]!.click()
  const gallery = document.getElementById('kvdQxMediaGallery')!
  expect(gallery.hidden).toBe(false)
  expect(gallery.querySelector('.kvdQxMediaGalleryTitle')?.textContent).toBe('Média csokor (6)')
  expect(gallery.querySelectorAll('[data-gallery-idx]')).toHaveLength(6)
  await userEvent.keyboard('{Escape}')
  expect(gallery.hidden).toBe(true)
})
