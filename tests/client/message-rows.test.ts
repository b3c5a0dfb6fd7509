/** Messages become rows: what a row shows, and what happens when its message comes again. */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { installBrokenPhotos, loadPhotosAgain } from '../../src/message-view/media/broken-photos.ts'
import { installVideoThumbs } from '../../src/message-view/media/file-cards.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { currentMsgFromRow } from '../../src/message-view/rows/row-lookup.ts'
import { connectUnsentMessages } from '../../src/message-view/rows/unsent-messages.ts'
import { message, now, openFirstConversation, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  openFirstConversation()
  // With an empty queue no message counts as waiting on this device. The test of the queue
  // connects one of its own.
  connectUnsentMessages({ find: () => null, confirm: () => 0, remove: () => {} })
})

/**
 * Rows come in the order of the page, so comparing the list also checks where each row was placed.
 */
const rows = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')]
const textOf = (row: Element) => row.querySelector('.kvdPelorixText')?.textContent
/**
 * An unsent message has no number yet: its id is its nonce. The confirmed message carries the same
 * nonce, and by that it finds this row.
 */
const waiting = (fields: Partial<Message> = {}) =>
  message(0, { id: 'c3a4', client_nonce: 'c3a4', sender: 'Anna', body: 'Szia', _send_pending: 1, ...fields })

test('a row tells what it shows, in its attributes and to the eye', () => {
  const row = addMsg(message(7, { body: 'Szia', edited_at: now(), source_device: 'mobile' }))
  expect(row.dataset).toMatchObject({ mid: '7', orderId: '7', cid: '1', sender: 'Bence', mine: '0', msgDeleted: '0' })
  expect(textOf(row)).toBe('Szia')
  expect(row.querySelector('.kvdPelorixMeta')?.textContent).toBe('Bence módosítva')
  expect(row.querySelector('.kvdPelorixSourceInBubble')?.textContent).toBe('Mobilról')
  expect(row.style.getPropertyValue('--kvd-row-bubble-fg')).toBe('#ffffff')
  expect(currentMsgFromRow(row)).toMatchObject({ id: '7', conversation_id: 1, body: 'Szia', deleted_at: 0 })
})

test('what members write stays text', () => {
  // The text tries several ways out of its place: a quote that would end an attribute, tags, an
  // entity that must not be decoded, and a character that turns the direction of what follows, so
  // that the ending reads as another type of file.
  const evil = `"><img src=x onerror="window.harmed=1"><script>window.harmed=1</script>&lt; \u202Egnp.exe`
  const shown = addMessages([
    message(1, { body: evil, sender: evil, source_device: evil }),
    message(2, { reply_to: 1, reply: { id: 1, sender: evil, body: evil } }),
    message(3, { file_url: 'javascript:alert(1)', file_name: evil, file_mime: 'application/pdf' }),
    message(4, { file_url: 'javascript:alert(1)', file_mime: 'image/png' }),
    message(5, { file_url: 'javascript:alert(1)', file_mime: 'video/mp4' }),
    message(6, { body: '😀'.repeat(1200) }),
  ])
  expect(rows()).toEqual(shown)
  expect(textOf(shown[0]!)).toContain('<script>')
  // Looking for elements shows whether markup came to life, while the next check reads the HTML
  // itself, where data attributes ending in "url" are caught as well.
  expect(page.log.querySelector('script, [onerror], img[src="x"]')).toBeNull()
  expect(page.log.innerHTML).not.toMatch(/(href|src|url)="javascript:/)
  // Each emoji takes two UTF-16 units, so 1200 of them give 2400. A shorter result would mean that
  // the body was cut.
  expect(textOf(shown[5]!)).toHaveLength(2400)
})

// Six emoji still get the large style and seven do not. The space after the beer is ignored, and a
// heart with its variation selector counts as ordinary text.
test.each([
  ['🍺 ', 'kvdPelorixBeerBubble'],
  ['😀😀😀😀😀😀', 'kvdPelorixEmojiOnly'],
  ['😀😀😀😀😀😀😀', ''],
  ['❤\uFE0F', ''],
])('the bubble of %s', (body, extra) => {
  // The whole class name is compared, so an unexpected extra class fails too. Filtering drops the
  // empty entry, which would otherwise leave a space at the end.
  expect(addMsg(message(1, { body })).querySelector('.kvdPelorixBubble')?.className).toBe(
    ['kvdPelorixBubble', extra].filter(Boolean).join(' '),
  )
})

// The same elements must come back, not equal ones: a replaced bubble would be a needless redraw
// of content that did not change.
test('a confirmed send keeps its row, loses its mark and goes where it belongs', () => {
  const row = addMsg(waiting())
  const bubble = row.querySelector('.kvdPelorixBubble')
  expect(row.querySelector('.kvdQxDeliveryPending')?.textContent).toContain('Küldés')
  // Message 11 is in the log before the send learns that it is number 10, so the confirmed row has
  // to be placed before it by id.
  addMsg(message(11))
  const confirmed = addMsg(message(10, { client_nonce: 'c3a4', sender: 'Anna', body: 'Szia' }))
  expect(confirmed).toBe(row)
  expect(row.querySelector('.kvdPelorixBubble')).toBe(bubble)
  expect(row.querySelector('.kvdQxDeliveryPending')).toBeNull()
  expect(row.classList.contains('kvdQxSendPending')).toBe(false)
  expect(rows().map(({ dataset }) => dataset.mid)).toEqual(['10', '11'])
})

test('a confirmed send that looks different is drawn again in its row, which then goes where it belongs', () => {
  addMsg(message(9))
  // This device's clock runs behind.
  const row = addMsg(waiting({ created_at: now() - 600 }))
  expect(rows()[1], 'what is on its way stands last all the same').toBe(row)
  // The link address is new compared with the waiting message, so the bubble has to be drawn
  // again. The row element itself is kept all the same.
  const confirmed = message(10, { client_nonce: 'c3a4', sender: 'Anna', body: 'Szia', link_url: 'https://a.hu/' })
  expect(addMsg(confirmed)).toBe(row)
  expect(row.querySelector('.kvdPelorixLinkPreview')).not.toBeNull()
  expect(rows().map(({ dataset }) => dataset.mid)).toEqual(['9', '10'])
})

test('the queue on this device decides how a waiting message looks', () => {
  const removed: unknown[] = []
  // The lookup reads this map at the time of each call, so changing an entry and adding the same
  // message again is enough to change its look.
  const queue = new Map([['off_1', { failed: 0 }]])
  connectUnsentMessages({
    find: (nonce) => queue.get(nonce),
    confirm: () => 0,
    remove: (...nonce) => removed.push(nonce),
  })
  // The message itself says that it is not pending. The mark "Küldés" therefore has to come from
  // the entry in the queue.
  const queued = waiting({ id: 'off_1', client_nonce: 'off_1', _send_pending: 0 })
  const row = addMsg(queued)
  expect(row.querySelector('.kvdPelorixSourceInBubble')?.textContent).toBe('Küldés')
  queue.set('off_1', { failed: 1 })
  expect(addMsg(queued).querySelector('.is-failed')?.textContent).toBe('nem ment el')

  queue.clear()
  // The confirmed message takes over by its nonce. When the stale queued copy is added afterwards,
  // it has to lead to row 12 and not make a second one.
  addMsg(message(12, { client_nonce: 'off_1', sender: 'Anna', body: 'Szia' }))
  expect(addMsg(queued).dataset.mid).toBe('12')
  // The rest parameter gathers the arguments of a call in one array, so this proves a single
  // removal and both values passed with it.
  expect(removed).toEqual([['off_1', true]])
})

test('an unchanged message touches nothing but its status', () => {
  const row = addMsg(message(5))
  const bubble = row.querySelector('.kvdPelorixBubble')
  // The time is read back from the row, so a second passing between the two calls can't count as a
  // change. The reactions are then the one difference, and they are drawn without touching the
  // bubble.
  addMsg(message(5, { created_at: Number(row.dataset.createdAt), reactions: { Anna: 'heart' } }))
  expect(row.querySelector('.kvdPelorixBubble')).toBe(bubble)
  expect(row.querySelector('.kvdPelorixReacts')).not.toBeNull()
})

// Deleting replaces the row element, unlike an edit or a confirmation. A later deletion time on
// the same message must not draw the marker again, which the identity of the text element proves.
test('a deleted message leaves a marker that stays', () => {
  const row = addMsg(message(5))
  const deleted = message(5, { body: '', deleted_at: now() })
  const marker = addMsg(deleted)
  expect(marker).not.toBe(row)
  expect(rows()).toEqual([marker])
  expect(textOf(marker)).toBe('Visszavont egy üzenetet')
  const text = marker.querySelector('.kvdPelorixText')
  expect(addMsg({ ...deleted, deleted_at: now() + 1 })).toBe(marker)
  expect(marker.querySelector('.kvdPelorixText')).toBe(text)
})

test('a quote says what its message says now', () => {
  // The quote comes with its own copy of the text. Once the quoted message is loaded, a change to
  // it has to reach the quote although the answer itself is not sent again.
  addMessages([message(1), message(2, { reply_to: 1, reply: { id: 1, sender: 'Bence', body: 'Üzenet 1' } })])
  const quoted = () => page.log.querySelector('.kvdPelorixReplyQuote span')?.textContent
  expect(quoted()).toBe('Üzenet 1')
  addMsg(message(1, { body: 'Átírva', edited_at: now() }))
  expect(quoted()).toBe('Átírva')
  addMsg(message(1, { body: '', deleted_at: now() }))
  expect(quoted()).toBe('Visszavont egy üzenetet')
})

test('a quote follows what the site says of a message that is not loaded, also in the marker of an answer', () => {
  const quoted = () => page.log.querySelector('.kvdPelorixReplyQuote span')?.textContent
  const original = { id: 1, sender: 'Bence', body: 'Szia' }
  // The two rounds use the same id: first an ordinary answer, then its deleted marker. The first
  // round ends with the quote removed, so the second starts without one.
  for (const answer of [message(2, { reply_to: 1 }), message(2, { reply_to: 1, deleted_at: now() })]) {
    // The device's short copies don't have it.
    addMsg(answer)
    expect(quoted()).toBeUndefined()
    // The three steps are a first text, an edit and a deletion. The last has an empty body, so the
    // expected quote falls back to the text for withdrawn messages.
    for (const reply of [original, { ...original, body: 'Szia!' }, { ...original, body: '', deleted_at: now() }]) {
      addMsg({ ...answer, reply })
      expect(quoted()).toBe(reply.body || 'Visszavont egy üzenetet')
      // This copy has no `reply` field at all, which says nothing about the original. The quote
      // shown before must therefore stay.
      addMsg(answer)
      expect(quoted()).toBe(reply.body || 'Visszavont egy üzenetet')
    }
    // An explicit null differs from a missing field: it says that the original is gone, so the
    // quote goes too.
    addMsg({ ...answer, reply: null })
    expect(quoted(), 'it is gone').toBeUndefined()
  }
})

test('the system tells of a new name in a pill, whatever the letters', () => {
  // The sender alone does not make a notice: message 6 has the same sender with an ordinary body
  // and gets a bubble. The capitals check that the wording is matched whatever the case, and `<b>`
  // has to stay text.
  const notice = addMsg(message(5, { sender: 'pelorix', body: 'Réka ELNEVEZTE a chatet: <b>' }))
  expect(notice.className).toBe('kvdPelorixMsg kvdPelorixSystemNotice')
  expect(notice.querySelector('.kvdPelorixSystemPill span')?.textContent).toBe('Réka ELNEVEZTE a chatet: <b>')
  expect(addMsg(message(6, { sender: 'pelorix' })).querySelector('.kvdPelorixBubble')).not.toBeNull()
})

// Anna is the one looking, so the wording depends on whether she wrote the answer, the quoted
// message, both or neither. The selector after the arrow asks for its text form instead of an
// emoji.
test.each([
  ['Anna', 'Anna', '↩\uFE0E Válaszoltál saját magadnak.'],
  ['Anna', 'Bence', '↩\uFE0E Válaszoltál neki: Bence'],
  ['Bence', 'Anna', '↩\uFE0E Bence válaszolt neked.'],
  ['Bence', 'Réka', '↩\uFE0E Bence válaszolt neki: Réka'],
])('%s answers %s', (sender, quoted, line) => {
  // The quoted body has 300 characters, of which the quote shows the first 220.
  const row = addMsg(message(9, { sender, reply_to: 3, reply: { id: 3, sender: quoted, body: 'x'.repeat(300) } }))
  expect(row.querySelector('.kvdPelorixReplyInfo')?.textContent).toBe(line)
  expect(row.querySelector('.kvdPelorixReplyQuote span')?.textContent).toHaveLength(220)
})

// Without a MIME type the file's ending decides, in capitals too; with one, the type wins, so
// `kép.png` of an application type becomes a download. SVG, HEIC and AVIF are offered as downloads
// although their types are images. A sticker is told by its nonce: the prefix and 32 hexadecimal
// digits.
test.each([
  [{ file_name: 'kép.JPG' }, '.is-image img'],
  [{ file_name: 'rajz.svg', file_mime: 'image/svg+xml' }, '.is-download'],
  [{ file_name: 'kép.png', file_mime: 'application/x-large-picture' }, '.is-download'],
  [{ file_name: 'IMG_1.HEIC', file_mime: 'image/heic' }, '.is-download'],
  [{ file_name: 'kép.avif', file_mime: 'image/avif' }, '.is-download'],
  [{ file_name: 'film.MOV' }, '.kvdPelorixVideoLinkOnly[data-video-url]'],
  [{ file_name: 'hang.bin', file_mime: 'audio/mpeg' }, '.kvdPelorixVoiceMsg'],
  [
    { file_name: 'a.png', file_mime: 'image/png', client_nonce: `sticker.${'0a'.repeat(16)}` },
    'img.kvdChatStickerImage',
  ],
  [
    { file_name: 'levél.pdf' },
    '.is-download[data-download-url="?api=download_upload&file=msg_7a.bin&name=lev%C3%A9l.pdf"]',
  ],
])('the card of %o', (fields, selector) => {
  // The stored name in the address differs from the name shown. For `levél.pdf` the download
  // address takes `msg_7a.bin` as the file and the percent-encoded original as the name.
  const row = addMsg(message(9, { body: '', file_url: '/pelorix_uploads/msg_7a.bin', file_size: 300, ...fields }))
  expect(row.querySelector(selector), row.innerHTML).not.toBeNull()
})

// The size of 2048 bytes reads as 2 KB. Picture types are called "kép" instead of being spelled
// out, including one that starts with `application/`.
test.each([
  ['application/pdf', 'Letöltés · application/pdf · 2 KB'],
  ['application/x-large-picture', 'Letöltés · kép · 2 KB'],
  ['image/avif', 'Letöltés · kép · 2 KB'],
])('under the name of a file of type %s stands: %s', (file_mime, about) => {
  const row = addMsg(message(9, { body: '', file_url: '/msg_7a.bin', file_name: 'fájl', file_size: 2048, file_mime }))
  expect(row.querySelector('.kvdPelorixFileMeta')?.textContent).toBe(about)
})

test.each([
  ['a photo', { body: '', file_url: '/nincs.jpg', file_mime: 'image/jpeg' }],
  ['a gift', { body: '[[gift:like]]' }],
])('%s that did not load is loaded again', async (_name, fields) => {
  // The handler has to be in place before the row is added, because the picture's first failure is
  // not reported again.
  installBrokenPhotos()
  const photo = addMsg(message(9, fields)).querySelector('img')!
  await vi.waitFor(() => expect(photo).toHaveClass('is-broken'))
  // The counter is attached after the first failure was seen, so it counts just the second try.
  const tries = vi.fn<() => void>()
  photo.addEventListener('error', tries)
  loadPhotosAgain()
  await vi.waitFor(() => expect(tries).toHaveBeenCalledOnce())
  // This picture is held in the address itself and loads without the site. After that the photo is
  // no longer broken, and a further call must leave it alone, so the counter stays at one.
  photo.src = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
  await vi.waitFor(() => expect(photo).not.toHaveClass('is-broken'))
  loadPhotosAgain()
  await photo.decode()
  expect(tries).toHaveBeenCalledOnce()
})

test('a film of the site shows its first frame, until that is found missing', () => {
  installVideoThumbs()
  const film = { body: '', file_url: '/chat/pelorix_db/uploads/msg_7.mp4', file_mime: 'video/mp4' }
  const thumb = addMsg(message(9, film)).querySelector<HTMLImageElement>('.kvdPelorixVideoThumb')
  // The thumbnail keeps the film's full file name and adds `.jpg`, so `msg_7.mp4` becomes
  // `msg_7.mp4.jpg` in the neighbouring folder.
  expect(thumb?.src).toBe(`${location.origin}/chat/pelorix_db/video_thumbs/msg_7.mp4.jpg`)
  // This event does not bubble, as with a real failed picture. A listener further up the page can
  // get it only in the capture phase.
  thumb!.dispatchEvent(new Event('error'))
  expect(page.log.querySelector('.kvdPelorixVideoThumb')).toBeNull()
})
