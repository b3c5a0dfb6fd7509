/*
 * Files are sent to a running server as messages from Anna to Bence, then fetched back as Bence,
 * as Réka, who is not in the conversation, or without a login. The answers are checked together
 * with the data folder, since a refusal or a deletion must leave nothing behind on the disk. The
 * contents are built by hand from a few bytes, just enough for the server to recognise a kind or
 * to find notes about a place. One server and one conversation serve all tests, so several of them
 * compare with a listing taken before or put back what they changed.
 */
import Libsql from 'libsql'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { forgetCameraNotes } from '../../site/server/files/camera-notes.ts'
import { anna, bence, reka, shareSite, site, until, type Answer } from './server.ts'

/** Runs in the server's process before it: the disk is nearly full as long as the data folder says so. */
const fillableDisk = `
  import { existsSync } from 'node:fs'
  import files from 'node:fs/promises'
  import { syncBuiltinESMExports } from 'node:module'
  const { statfs } = files
  files.statfs = async (folder) =>
    existsSync(process.env.CHAT_DATA + '/nearly-full') ? { bavail: 1000, bsize: 4096, blocks: 1e6 } : statfs(folder)
  syncBuiltinESMExports()`

// The module travels in the address itself, encoded because Node splits NODE_OPTIONS at spaces.
// While the sign file exists, the disk seems to have 1000 blocks of 4096 bytes left, about 4 MB of
// 4 GB.
shareSite({ env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(fillableDisk)}` } })

/** Of Anna and Bence. */
let cid: number

beforeAll(async () => {
  cid = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})

/**
 * Latin-1 turns each sign up to \xff into exactly one byte. With UTF-8, \xff would become two
 * bytes and the lengths computed below would be wrong.
 */
const bytes = (text: string) => Buffer.from(text, 'latin1')

function upload(content: Buffer, name: string, type = '', fields: Answer = {}, still?: Buffer): Promise<Answer> {
  const form = new FormData()
  // The given fields come after conversation_id and so can replace it.
  for (const [key, value] of Object.entries({ conversation_id: cid, ...fields })) form.set(key, String(value))
  form.set('file', new File([new Uint8Array(content)], name, { type }))
  if (still) form.set('still', new File([new Uint8Array(still)], 'still.jpg'))
  return anna.api('send', form)
}
const stored = () => readdirSync(join(site.dataFolder, 'uploads'))

/**
 * Nine bytes, which the test about ranges counts on. The same content passes as film or as sound,
 * depending on what the sender says.
 */
const film = bytes('\x1aE\xdf\xa3 webm')
const archive = bytes('PK\x03\x04....')

// The type that the sender names is a hint at most: the bytes decide.
const accepted: [name: string, sent: string, content: Buffer, mime: string, isInline: boolean, shown?: string][] = [
  ['kép.JPG', 'application/octet-stream', bytes('\xff\xd8\xff\xe0'), 'image/jpeg', true],
  ['film.webm', 'video/webm', film, 'video/webm', true],
  ['hangüzenet.webm', 'audio/webm;codecs=opus', film, 'audio/webm', true],
  ['mp4.mov', 'video/mp4', bytes('\0\0\0\x20ftypisom'), 'video/mp4', true],
  ['dal.mp3', '', bytes('ID3\x04'), 'audio/mpeg', true],
  ['terv.docx', '', archive, 'application/vnd.openxmlformats-officedocument.wordprocessingml.document', false],
  ['app.exe.zip', '', archive, 'application/zip', false],
  ['kép.jpg', 'image/jpeg', bytes('%PDF-1.7'), 'application/pdf', false, 'kép.jpg.pdf'],
  ['fotó\u202egpj.apk', '', archive, 'application/vnd.android.package-archive', false, 'fotógpj.apk'],
  ['számla.exe', '', archive, 'application/zip', false, 'számla.exe.zip'],
  ['start.bat', 'text/plain', bytes('del *'), 'text/plain', false, 'start.bat.txt'],
  ['jegyzet.txt', 'text/html', bytes('<script>alert(1)</script>'), 'text/plain', false],
  ['rajz.svg', 'image/svg+xml', bytes('<svg onload="alert(1)"/>'), 'image/svg+xml', false],
]

// Without a sixth value the name is expected unchanged. Otherwise the ending follows the content:
// a PDF called kép.jpg becomes kép.jpg.pdf, and the sign that would show "gpj.apk" backwards is
// dropped.
test.each(accepted)('%s sent as "%s"', async (name, sent, content, mime, isInline, shown = name) => {
  const { message } = await upload(content, name, sent)
  expect(message).toMatchObject({ file_name: shown, file_mime: mime, file_size: content.length })
  expect(message.file_url).toMatch(/^\/chat\/pelorix_db\/uploads\/msg_\w{32}\.[a-z\d]+$/)
  const answer = await bence.fetch(message.file_url)
  // The part behind the semicolon, such as a charset, is left out of the comparison.
  expect(answer.headers.get('content-type')?.split(';')[0]).toBe(mime)
  expect(answer.headers.get('x-content-type-options')).toBe('nosniff')
  // What the browser may show in the page can be kept by it privately. The rest is not stored,
  // comes as a download and is sandboxed.
  expect(answer.headers.get('cache-control')).toContain(isInline ? 'private' : 'no-store')
  expect(answer.headers.has('content-disposition')).toBe(!isInline)
  // Files shown in the page may come without this header, which has to count as "no sandbox"
  // rather than undefined.
  expect(answer.headers.get('content-security-policy')?.includes('sandbox') ?? false).toBe(!isInline)
  expect(Buffer.from(await answer.arrayBuffer())).toEqual(content)
})

/**
 * Four bytes for a number: 300 gives \0\0\x01\x2c, or the reverse with isLittle. The fixed width
 * matters to heic() below.
 */
const long = (value: number, isLittle = false) => {
  const number = Buffer.alloc(4)
  if (isLittle) number.writeUInt32LE(value)
  else number.writeUInt32BE(value)
  return number.toString('latin1')
}
/**
 * The length counts itself and the name, 8 bytes together: box('mvhd', 'film') begins with 12.
 */
const box = (kind: string, ...inside: string[]) => long(8 + inside.join('').length) + kind + inside.join('')

/** Turned to the right, and taken at home. */
const turned = '\x01\x12\0\x03\0\0\0\x01\0\x06'
/**
 * Carries the turn first and the place after it. The word "otthon" stands for the place in all
 * fixtures, and the test searches for it.
 */
const notes = `MM\0*\0\0\0\x08\0\x02${turned}\0\0\x88\x25\0\x04\0\0\0\x01\0\0\0\x30\0\0\0\0 otthon, 47.4979`
/**
 * The length includes its own two bytes, and just one of them is filled here, so a text may have
 * at most 253 signs.
 */
const part = (mark: string, text: string) => `\xff${mark}\0${String.fromCharCode(2 + text.length)}${text}`
/**
 * Here the length counts the text alone; the four dots stand where the checksum belongs.
 */
const chunk = (kind: string, text: string) => `${long(text.length)}${kind}${text}....`
/**
 * A text of odd length is followed by a zero that the length does not count: "kép" is announced as
 * 3 but takes up 4 bytes.
 */
const piece = (kind: string, text: string) => kind + long(text.length, true) + text + (text.length % 2 ? '\0' : '')
const camera = box('meta', box('hdlr', '\0\0\0\0\0\0\0\0mdta'), box('ilst', 'otthon'))
/**
 * The place is in here twice, once in the udta box and once in the camera's own, so clearing one
 * of them is not enough.
 */
const shot =
  box('ftyp', 'isom\0\0\0\0') + box('moov', box('mvhd', 'film'), box('udta', box('\xa9xyz', 'otthon')), camera)
const items = box('iinf', '\0\0\0\0\0\x01', box('infe', '\x02\0\0\0\0\x07\0\0Exif\0'))
const places = (at: number) => `\0\0\0\0\x44\0\0\x01\0\x07\0\0\0\x01${long(at)}${long(notes.length)}`
/**
 * The notes lie in the last box, and an earlier one has to say where. The list below therefore
 * builds the file twice: once with 0 to find the notes, then with the position found. The number
 * is four bytes wide in both, so nothing moves.
 */
const heic = (at = 0) =>
  box('ftyp', 'heic\0\0\0\0') + box('meta', '\0\0\0\0', items, box('iloc', places(at))) + box('mdat', notes, 'kép')

/**
 * The third value says whether the turn is still there afterwards. In the HEIC file it goes with
 * the notes, the film never had one. The JPEG also has a whole film behind its picture, with the
 * place in it.
 */
const photos: [name: string, content: string, keepsTurn: boolean][] = [
  ['kép.jpg', `\xff\xd8${part('\xe1', `Exif\0\0${notes}`)}${part('\xed', 'Photoshop 3.0\0otthon')}kép${shot}`, true],
  ['kép.png', `\x89PNG\r\n\x1a\n${chunk('eXIf', notes)}${chunk('tEXt', 'hely\0otthon')}${chunk('IDAT', 'kép')}`, true],
  ['kép.webp', `RIFF....WEBP${piece('VP8 ', 'kép')}${piece('EXIF', notes)}${piece('XMP ', 'otthon')}`, true],
  ['kép.heic', heic(heic().indexOf('MM\0*')), false],
  ['film.mp4', shot + box('mdat', 'kép'), false],
]

test.each(photos)('%s does not tell where it was taken', async (name, content, keepsTurn) => {
  const { message } = await upload(bytes(content), name)
  const kept = Buffer.from(await (await bence.fetch(message.file_url)).arrayBuffer()).toString('latin1')
  expect(kept).not.toContain('otthon')
  // The same length as before: the notes are overwritten where they stand, not cut out, so
  // positions given inside the file stay right.
  expect(kept).toHaveLength(content.length)
  expect(kept).toContain('kép')
  expect(kept.includes(turned)).toBe(keepsTurn)

  // Whoever looks at it again leaves it alone, or the next backup would have it twice.
  const path = join(site.dataFolder, 'uploads', basename(message.file_url))
  const { mtimeMs } = statSync(path)
  forgetCameraNotes(path)
  // An unchanged time proves that a second look does not write the file again.
  expect(statSync(path).mtimeMs).toBe(mtimeMs)
})

test('photos that were there before lose their notes, too, and are shown no more when they are costly to show', async () => {
  const [, content] = photos[0]!
  const { message } = await upload(bytes(content), 'régi.jpg')
  const file = message.file_url.split('/').at(-1)
  const path = join(site.dataFolder, 'uploads', file)
  // Each of these folders gets a file named after itself, such as avatars/avatars.jpg.
  const others = ['avatars', 'video_thumbs', 'link_previews'].map((folder) =>
    join(site.dataFolder, folder, `${folder}.jpg`),
  )
  // The same four bytes a hundred times over, followed by a whole photo with its notes. One file
  // thus tests both: the notes and the costly picture.
  const costly = bytes(`\xff\xd8${'\xff\xda\0\x02'.repeat(100)}${content}`)
  // Puts the site into a state as if such files had been there before: contents on the disk, an
  // avatar that points to one of them, and all four names in the table of files to look at.
  await site.restart(() => {
    writeFileSync(path, costly)
    for (const other of others) writeFileSync(other, costly)
    const db = new Libsql(join(site.dataFolder, 'chat.db'))
    db.exec(`UPDATE members SET avatar = 'avatars.jpg' WHERE name = 'Anna'`)
    const names = [file, ...others.map((other) => basename(other))]
    for (const name of names) db.prepare('INSERT INTO files_to_look_at VALUES (?)').run(name)
    db.close()
  })
  // The sent photo keeps its file and loses the notes; the three others are removed altogether.
  await until(() => !readFileSync(path, 'latin1').includes('otthon'))
  await until(() => !others.some(existsSync))
  expect((await bence.api('state')).profiles.Anna.avatar).toBeFalsy()
  const { messages } = await bence.api('messages', { conversation_id: cid })
  // The message stays in the conversation, but its type is no longer one of a picture to show.
  expect(messages.find(({ id }: Answer) => id === message.id).file_mime).toBe('application/x-large-picture')
})

test('a message tells the ratio of its picture as it is shown, so that nothing moves when it has loaded', async () => {
  // The ratio is width by height, rounded to three places: 400 by 300 gives 1.333. With the turn
  // noted before it, the same frame is shown as 300 by 400, hence 0.75.
  const frame = '\xff\xc0\0\x11\x08\x01\x2c\x01\x90'
  const onItsSide = part('\xe1', `Exif\0\0${notes}`)
  for (const [content, ratio] of [
    [`\xff\xd8${frame}`, 1.333],
    [`\xff\xd8${onItsSide}${frame}`, 0.75],
    ['\xff\xd8\xff\xd9', undefined],
  ] as const) {
    const { message } = await upload(bytes(`${content}${'.'.repeat(40)}`), 'kép.jpg')
    expect(message.file_ratio).toBe(ratio)
  }
})

test('refuses what nobody should open, and what is too big only after taking all of it', async () => {
  const before = stored()
  const refused: [Buffer, string, string][] = [
    [bytes('MZ\x90\0\x03'), 'kép.jpg', 'image/jpeg'],
    [bytes('<html>'), 'oldal.html', 'text/html'],
    [bytes('#!/bin/sh'), 'start.sh', 'application/x-sh'],
  ]
  // The first one calls itself a picture by name and type and is refused for its content all the
  // same.
  for (const [content, name, type] of refused) {
    expect(await upload(content, name, type), name).toEqual({ ok: false, err: 'bad_type' })
  }
  // The nine bytes of the film come on top of the 50 MiB, so the file is just above that size and
  // still begins like a film.
  const tooBig = Buffer.concat([film, Buffer.alloc(50 * 1024 * 1024)])
  expect(await upload(tooBig, 'film.webm', 'video/webm')).toEqual({ ok: false, err: 'file_too_big' })
  expect(stored()).toEqual(before)
  // The part that was already received must not stay behind, either.
  expect(readdirSync(join(site.dataFolder, 'temporary'))).toEqual([])
})

test('an album from each of two devices comes in as a whole', async () => {
  // Forty files of 100,000 bytes, sent at the same time. The filling repeats over the whole buffer
  // and contains the number, so each begins as a GIF and differs from the others.
  const photos = Array.from({ length: 40 }, (_, at) => upload(Buffer.alloc(100_000, `GIF89a${at}`), `${at}.gif`))
  expect((await Promise.all(photos)).every(({ ok }) => ok)).toBe(true)
})

test('while the disk is nearly full, texts go on and files are refused', async () => {
  const sign = join(site.dataFolder, 'nearly-full')
  // The replaced statfs looks for this file at each call, so the disk fills up and empties again
  // without a restart.
  writeFileSync(sign, '')
  const before = stored()
  expect(await upload(film, 'film.webm')).toMatchObject({ ok: false, err: 'disk_full' })
  expect([stored(), readdirSync(join(site.dataFolder, 'temporary'))]).toEqual([before, []])
  expect(await anna.api('send', { conversation_id: cid, body: 'Szöveg' })).toMatchObject({ ok: true })
  // The tests that follow upload to the same site and would be refused if the sign stayed.
  rmSync(sign)
  expect(await upload(film, 'film.webm')).toMatchObject({ ok: true })
})

test('a voice message keeps its length and plays from anywhere', async () => {
  // Sent as a film, but the length given with it makes it a sound.
  const { message } = await upload(film, 'hang.webm', 'video/webm', { audio_duration: 7 })
  expect(message).toMatchObject({ audio_duration: 7, file_mime: 'audio/webm' })
  // Both ends of a range are included: bytes 4 to 6 of the nine are a space, "w" and "e".
  const part = await bence.fetch(message.file_url, { headers: { Range: 'bytes=4-6' } })
  expect([part.status, part.headers.get('content-range')]).toEqual([206, `bytes 4-6/${film.length}`])
  expect(await part.text()).toBe(' we')
  // The last byte has the number 8, so a range from 9 on has nothing to give.
  const beyond = await bence.fetch(message.file_url, { headers: { Range: `bytes=${film.length}-` } })
  expect(beyond.status).toBe(416)
})

test("a film's still is for those who see the film, and goes with it", async () => {
  const still = bytes('\xff\xd8\xff\xe0')
  const withStill = (content: Buffer) => upload(film, 'film.webm', 'video/webm', {}, content)
  const { message } = await withStill(still)
  // The still is named after the whole file name of the film, ending included: msg_….webm becomes
  // msg_….webm.jpg in the other folder.
  const address = `${message.file_url.replace('uploads', 'video_thumbs')}.jpg`
  const answer = await bence.fetch(address)
  expect([answer.headers.get('content-type'), Buffer.from(await answer.arrayBuffer())]).toEqual(['image/jpeg', still])
  expect((await reka.fetch(address)).status).toBe(403)
  await anna.api('delete_message', { message_id: message.id, marker_delete: 0 })
  // Expects the whole folder to be empty, so a test before this one may not leave a still there.
  await until(() => readdirSync(join(site.dataFolder, 'video_thumbs')).length === 0)

  // What is no picture is left out as a still, while the film itself is accepted.
  const plain = await withStill(bytes('<svg onload="alert(1)"/>'))
  expect((await bence.fetch(`${plain.message.file_url.replace('uploads', 'video_thumbs')}.jpg`)).status).toBe(404)
})

test('a file that cannot be removed keeps nobody from the site', async () => {
  const { message } = await upload(film, 'film.webm')
  const path = join(site.dataFolder, 'uploads', message.file_url.split('/').at(-1))
  rmSync(path)
  // A folder in the file's place makes the removal fail, as a folder can't be deleted like a file.
  mkdirSync(path)
  expect(await anna.api('delete_message', { message_id: message.id })).toMatchObject({ ok: true })
  // The failure has to be noted in the output, and the request after it shows that the server is
  // still running.
  await until(() => site.output().includes('files'))
  expect(await anna.api('state')).toMatchObject({ ok: true })
  rmSync(path, { recursive: true })
})

test('a file is for those who have its message', async () => {
  // "%25" is part of the name here and must not be decoded to "%" on the way.
  const { message } = await upload(film, '100%25 "film".webm')
  expect(message.file_name).toBe('100%25 "film".webm')
  const name = message.file_url.split('/').at(-1)
  // Quotes, brackets and the apostrophe have to be encoded in the header. The line break, which
  // would otherwise end the header, becomes a single space.
  const download = `/chat/?api=download_upload&file=${name}&name=${encodeURIComponent(`A "film" (1)'\r\n.webm`)}`
  const answer = await bence.fetch(download)
  expect(answer.headers.get('content-disposition')).toBe(
    `attachment; filename*=UTF-8''A%20%22film%22%20%281%29%27%20.webm`,
  )
  expect(answer.headers.get('content-length')).toBe(String(film.length))

  expect((await reka.fetch(message.file_url)).status).toBe(403)
  expect(await (await reka.fetch(download)).json()).toMatchObject({ ok: false, err: 'forbidden' })
  expect(await (await fetch(site.address + download)).json()).toEqual({ ok: false, err: 'login_required' })
  // Ways out of the folder, a name that is not one of an upload, and no name at all. They are
  // tried through the download and through the direct address.
  for (const file of ['../chat.db', 'chat.db', 'msg_x.webm/../../chat.db', '']) {
    const refused = await anna.fetch(`/chat/?api=download_upload&file=${encodeURIComponent(file)}`)
    expect(await refused.json(), file).toEqual({ ok: false, err: 'bad_request' })
    expect((await anna.fetch(`/chat/pelorix_db/uploads/${encodeURIComponent(file)}`)).ok).toBe(false)
  }

  // Bence removes the message for himself alone: he loses the file, Anna keeps it.
  await bence.api('delete_self', { message_id: message.id, marker_delete: 0 })
  expect((await bence.fetch(message.file_url)).status).toBe(403)
  expect((await anna.fetch(message.file_url)).status).toBe(200)
  // Now it is deleted for all. Access ends at once, while the file may leave the disk a little
  // later.
  await anna.api('delete_message', { message_id: message.id, marker_delete: 0 })
  expect((await anna.fetch(message.file_url)).status).toBe(403)
  await until(() => !stored().includes(name))
})

test('the list of sent pictures and links shows what the member still has', async () => {
  // Clears away what the earlier tests have sent, so that Anna's list holds just the one picture.
  await anna.api('clear_conversation_for_me', { conversation_id: cid })
  const picture = await upload(bytes('GIF89a'), 'mozgó.gif')
  await upload(film, 'film.webm')
  const link = await bence.api('send', {
    conversation_id: cid,
    body: 'Nézd: https://pelda.hu/a?b=c, ugye? https://mas.hu/',
  })
  const list = (kind: string, member = anna) =>
    member.api('conversation_media_list', { conversation_id: cid, kind, limit: 1000 })
  expect(await list('images')).toMatchObject({
    conversation_id: cid,
    images: [{ id: picture.message.id, sender: 'Anna', can_delete: 1, file_name: 'mozgó.gif', file_mime: 'image/gif' }],
  })
  expect((await list('images')).images).toHaveLength(1)
  // Two links from one message are two entries with the same id, and the comma behind the first
  // address is not part of it.
  expect((await list('links')).links).toMatchObject([
    { id: link.message.id, sender: 'Bence', can_delete: 0, url: 'https://pelda.hu/a?b=c' },
    { id: link.message.id, sender: 'Bence', can_delete: 0, url: 'https://mas.hu/' },
  ])

  const remove = (id: number, member = anna) =>
    member.api('conversation_media_delete_own', { conversation_id: cid, message_id: id })
  expect(await remove(link.message.id)).toEqual({ ok: false, err: 'not_yours' })
  expect(await remove(picture.message.id)).toMatchObject({ ok: true })
  // Removing it again is no error, so a repeated request does no harm.
  expect(await remove(picture.message.id)).toMatchObject({ ok: true })
  expect((await list('images', bence)).images.map(({ id }: Answer) => id)).not.toContain(picture.message.id)
})
