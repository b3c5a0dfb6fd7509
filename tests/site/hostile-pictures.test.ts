/**
 * Pictures and films that are cheap to send and costly to show: each once held the pages of all who came upon it, for
 * seconds or for as long as it was on the screen. To members they are files; ordinary ones that look alike are shown.
 */
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { anna, bence, shareSite, site, type Answer } from './server.ts'

shareSite()

/** Of Anna and Bence. */
let conversation_id: number

// Runs before the tests but after the tables of cases are built, which hold only contents. The id
// is put into the form first in `send`, when it is known.
beforeAll(async () => {
  conversation_id = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})

/**
 * `set` turns a number such as `conversation_id` into text and leaves a File a file, so one form
 * can carry both.
 */
const formOf = (fields: Answer): FormData => {
  const form = new FormData()
  for (const [key, value] of Object.entries(fields)) form.set(key, value)
  return form
}
/**
 * Latin-1 makes one byte of each character, so `\xff` is a single byte and the length of a string
 * is the length of its file. The lengths written below rest on that. The file is given neither a
 * type nor an ending, so only its bytes tell what it is.
 */
const fileOf = (content: string) => new File([new Uint8Array(Buffer.from(content, 'latin1'))], 'kép')

async function send(content: string): Promise<Answer> {
  const { message } = await anna.api('send', formOf({ conversation_id, file: fileOf(content) }))
  return message
}

/**
 * Highest byte first: `number(2, 64)` is `\0\x40`. A value that does not fit throws, and
 * `writeUIntBE` takes six bytes at most, which is why lengths of eight bytes are put together from
 * pieces further down.
 */
const number = (bytes: number, value: number) => {
  const written = Buffer.alloc(bytes)
  written.writeUIntBE(value, 0, bytes)
  return written.toString('latin1')
}
/**
 * Lowest byte first: `little(2, 64)` is `\x40\0`. Reversing the characters is enough, as each is
 * one byte.
 */
const little = (bytes: number, value: number) => [...number(bytes, value)].reverse().join('')

/** `body`: what lies between the beginning of the picture and its end. */
const jpeg = (body: string, side = 64) =>
  `\xff\xd8\xff\xc2\0\x0b\x08${number(2, side)}${number(2, side)}\x01\x01\x11\0${body}\xff\xd9`
/**
 * The length, 8, counts its own two bytes and the six after it. `data` lies outside it, so whoever
 * looks for the next mark has to search on from there.
 */
const pass = '\xff\xda\0\x08\x01\x01\0\x01\x3f\0data'
/**
 * The length counts its own two bytes, so an empty text gives 2. What is inside belongs to no
 * other segment: marks for an end or a pass in `text` must not be taken for real ones.
 */
const comment = (text: string) => `\xff\xfe${number(2, 2 + text.length)}${text}`

/** Leads to a picture behind the end, which browsers decode, too. */
const list = `\xff\xe2\0\x10MPF\0MM\0*......`

/**
 * Here the length counts the data alone: `chunk('IDAT', 'data')` says 4 and takes 16 bytes. The
 * four dots lie where the checksum belongs and do not match the content, so these cases work only
 * as long as no checksum is compared.
 */
const chunk = (kind: string, data = '') => `${number(4, data.length)}${kind}${data}....`
/**
 * Two edges of four bytes and five dots make 13 bytes of `IHDR`, hence the `\0\0\0\rIHDR` that the
 * case with `CgBI` looks for to put its chunk in front. Whoever changes this head must change that
 * case too.
 */
const png = (body: string, side = 64) =>
  `\x89PNG\r\n\x1a\n${chunk('IHDR', `${number(4, side)}${number(4, side)}.....`)}${body}${chunk('IEND')}`
const pngFrame = chunk('fcTL', '.'.repeat(26)) + chunk('fdAT', 'data')

const gif = (body: string, side = 64) => `GIF89a${little(2, side).repeat(2)}\x80\0\0......${body};`
/**
 * A frame has a size of its own besides that of the whole GIF, and either can be the huge one: one
 * case puts a frame of 16,000 into a GIF of 1. Another is 16,000 wide and 1 high with a frame 1
 * wide and 16,000 high, which only together span a huge area.
 */
const gifFrame = (side = 64) => `!\xf9\x04....\0,\0\0\0\0${little(2, side).repeat(2)}\0\x02\x02\x44\x01\0`
const note = '!\xfe\x01x\0'

/**
 * RIFF fills up data of odd length with one more byte, which is not done here, so `data` should
 * have an even length.
 */
const part = (kind: string, data: string) => kind + little(4, data.length) + data
/**
 * WebP stores each edge less one, 63 for a side of 64, so `side` must be at least 1. The outer
 * length counts the four letters `WEBP` and the parts, but not the eight bytes before them.
 */
const webp = (body: string, side = 64) => {
  const parts = part('VP8X', `\x02...${little(3, side - 1).repeat(2)}`) + body
  return `RIFF${little(4, 4 + parts.length)}WEBP${parts}`
}
const webpFrame = part('ANMF', '.'.repeat(20))

const bmp = (side: number) => `BM....\0\0\0\0....\x28\0\0\0${little(4, side).repeat(2)}`

const costly: [what: string, content: string][] = [
  ['a photo in many passes', jpeg(pass.repeat(51))],
  ['passes behind an end that is none', jpeg(comment('\xff\xd9') + pass.repeat(51))],
  ['passes behind a mark that decoders pass over', jpeg(`${pass}\xff\x02\xff\xff${pass.repeat(50)}`)],
  ['passes behind a mark whose length only some decoders believe', jpeg(`${pass}\xff\xf0\xff\xff${pass.repeat(50)}`)],
  ['a photo that leads to another, behind many that lead nowhere', jpeg(comment(list.repeat(100)) + list + pass)],
  ['a photo of nothing but comments', jpeg(comment('').repeat(3000))],
  ['a GIF of many frames', gif(gifFrame().repeat(3001))],
  ['a GIF whose end lies in a note for some browsers', gif(`${gifFrame()}!\xf9\x01.\0;..\0${gifFrame()}`)],
  ['a GIF of notes', gif(gifFrame() + note.repeat(60_000))],
  ['a PNG of many frames', png(chunk('acTL', '........') + chunk('IDAT') + pngFrame.repeat(3001))],
  ['a PNG of notes', png(chunk('noTe').repeat(60_000) + chunk('IDAT'))],
  ['a WebP of many frames', webp(webpFrame.repeat(3001))],
  ['a WebP of notes', webp(part('NOTE', '').repeat(60_000))],
  ['a large GIF that moves', gif(gifFrame(3000).repeat(2), 3000)],
  ['a large PNG that moves', png(chunk('acTL', '........') + pngFrame.repeat(2), 3000)],
  ['a large WebP that moves', webp(webpFrame.repeat(2), 3000)],
  ['a huge photo', jpeg(pass.repeat(2), 16_000)],
  [
    'a huge photo behind a note and a byte of nothing',
    jpeg(pass, 16_000).replace('\xff\xc2', '\xff\xe1\0\x08Exif\0\0x\xff\xff\xc2'),
  ],
  ['a huge PNG', png(chunk('IDAT'), 16_000)],
  ['a PNG that only some phones read', png('').replace('\0\0\0\rIHDR', `${chunk('CgBI', '....')}\0\0\0\rIHDR`)],
  ['a huge GIF', gif(gifFrame(16_000), 1)],
  ['a GIF as huge as two edges', 'GIF89a\x80\x3e\x01\0\0\0\0,\0\0\0\0\x01\0\x80\x3e\0..........'],
  ['a huge WebP', webp(part('VP8L', 'data'), 16_000)],
  ['a huge BMP', `${bmp(16_000)}..........`],
]

// The upload is still taken, only under a type that is no image. For moving pictures the edge
// counts and not just the sum: two frames of 3000 by 3000 are 18 million pixels and make a file,
// while fifty of 1920 by 1920, some 184 million, stay a picture below.
test.each(costly)('%s is a file', async (_, content) => {
  expect(await send(content)).toMatchObject({ file_mime: 'application/x-large-picture' })
})

/**
 * The counterparts of the cases above, to keep the limits from growing too strict. Passes count
 * for each photo by itself: the one with others behind it has 1 + 5 × 20 = 101 in all, but no
 * single photo has more than 20. Likewise 60,000 pieces of `IDAT` are fine where 60,000 notes are
 * not.
 */
const ordinary: [what: string, content: string][] = [
  ['a photo that grows clearer', jpeg(pass.repeat(20), 6000)],
  ['a photo with others behind it', jpeg(list + pass) + jpeg(pass.repeat(20)).repeat(5)],
  ['a photo whose profile looks like passes', jpeg(comment('\xff\xda'.repeat(100)) + pass)],
  ['a photo that can be read from many places', jpeg(`${pass}${'\xff\xd0data\xff\xd1data'.repeat(3000)}`)],
  ['a sticker of the keyboard', gif(note + gifFrame(512).repeat(500), 512)],
  ['a film without sound', gif(gifFrame(1920).repeat(50), 1920)],
  ['a large GIF that stands still', gif(gifFrame(6000), 6000)],
  [
    'a moving PNG with something behind it',
    png(chunk('acTL', '........') + pngFrame.repeat(99)) + '\0'.repeat(900_000),
  ],
  ['a screenshot in many pieces', png(chunk('IDAT', 'data').repeat(60_000), 6000)],
  ['a moving WebP', webp(webpFrame.repeat(500), 512)],
  ['a BMP', `${bmp(6000)}..........`],
]

test.each(ordinary)('%s is a picture', async (_, content) => {
  expect(await send(content)).toMatchObject({ file_mime: expect.stringMatching(/^image/) })
})

/**
 * The length counts itself and the kind, so an empty box has 8 bytes. Boxes nest by passing them
 * as content, and the outer length grows with them.
 */
const box = (kind: string, ...content: string[]) => {
  const text = content.join('')
  return number(4, 8 + text.length) + kind + text
}
const mp4 = (...boxes: string[]) => box('ftyp', 'isom', '....') + boxes.join('') + box('mdat', 'data')
const table = (kind: string, ...numbers: number[]) => box(kind, '\0\0\0\0', ...numbers.map((value) => number(4, value)))
/**
 * One size for all frames, then their number. No list of sizes has to follow, so a box of 20 bytes
 * can claim any count that fits into four.
 */
const frames = (count: number) => table('stsz', 1, count)
const many = 150_000_000
const handler = box('hdlr', '\0\0\0\0\0\0\0\0mdta')
const song = (...notes: string[]) => box('moov', box('udta', box('meta', '\0\0\0\0', ...notes)))
const wave = (body: string) => `RIFF....WAVE${body}data\x04\0\0\0data`
/**
 * The length takes eight bytes, `\x01` included. Seven are left for the number, one more than
 * `number` can write, hence the zero in front.
 */
const webm = (tracks: string) => `\x1aE\xdf\xa3....\x16T\xaek\x01${number(1, 0)}${number(6, tracks.length)}${tracks}`

// Some counts are large only when combined: 1000 cuts of 100,000 frames make 100 million, and in
// the case of a single row the second of two chunks alone holds 150 million. Others hide the list:
// after `\0\0el`, the letters of `stsz` also spell `elst`, so a search must not go on behind the
// first name it finds.
test.each([
  ['that names more frames than there can be', mp4(box('moov', box('trak', frames(many))))],
  ['whose list seems longer than the file', mp4() + box('moov', frames(many)).replace('\0\0\0', '\x7f\0\0')],
  ['whose list lies between two looks', mp4(box('trak', box('free', '.'.repeat(65_514)), frames(many)))],
  ['that is shown again with each of its cuts', mp4(box('trak', table('elst', 1000), frames(100_000)))],
  ['of single sounds', mp4(box('trak', table('stsc', 1, 1, 2 ** 31, 1), table('stco', 75)))],
  ['of a single row', mp4(box('trak', table('stsc', 2, 1, 1, 1, 2, many, 1), table('stco', 2)))],
  ['whose rows go backwards', mp4(box('trak', table('stsc', 3, 9, 1, 1, 8, 1, 1, 76, many, 1), table('stco', 75)))],
  ['in pieces', mp4(box('moof', table('trun', many)))],
  ['of nothing but boxes', mp4(box('free').repeat(60_000))],
  ['whose last list hides behind a shorter one', mp4() + box('moov', `pssh${frames(many).slice(4)}`)],
  ['whose list hides behind letters of another', mp4(box('moov', `\0\0el${frames(many).slice(4)}`))],
  [
    'whose box has a length that only some browsers believe',
    mp4(`\0\0\0\x01moov${number(8 - 2, 0)}\0\x08${frames(many)}`),
  ],
  ['whose list has a longer head', mp4(box('trak', `\0\0\0\x01stsz${number(6, 0)}\0\x24${frames(many).slice(8)}`))],
  ['that tells more of its frames than there can be', mp4(box('moov', table('stss', many)))],
  ['that asks for more keys than there can be', mp4(box('moov', table('pssh', 0, 0, 0, 0, many)))],
  ['whose notes begin in the cover', mp4(song(box('ilst', box('covr', '.'.repeat(20), handler, table('keys', many)))))],
  ['that says it is a song', `OggSmoov${frames(many)}`],
  ['of a sound with an endless note', wave('LIST\0\0\0\x70INFO')],
  ['of nothing but tracks', webm('\xae\x80'.repeat(1001))],
])('a film %s is a file', async (_, content) => {
  const { file_name, file_mime } = await send(content)
  // The name is compared as well, since the file gets an ending that fits the type.
  expect([file_name, file_mime]).toEqual(['kép.bin', 'application/octet-stream'])
})

// Near relatives of the films above that must keep their type. Two cuts of 2,000,000 frames are 4
// million, and a list inside `mdat` or a cover is mere content, whatever it claims.
test.each([
  ['a sound with notes', wave('LIST\x04\0\0\0INFObext\x01\0\0\0.\0'), 'audio/wav'],
  ['a sound that was cut off', 'RIFF....WAVEfmt \x02\0\0\0..data\0\0\0\0sound', 'audio/wav'],
  [
    'a sound of odd length with a tag behind it',
    `${wave('')}`.replace('\x04\0\0\0data', '\x05\0\0\0sound') + 'TAGdal',
    'audio/wav',
  ],
  [
    'a song with a list on its cover',
    mp4(song(box('hdlr', 'mdir'), box('ilst', box('covr', frames(many))))),
    'video/mp4',
  ],
  ['a song about turkeys', mp4(song(box('hdlr', 'mdir'), box('ilst', box('aART', 'Turkeys, live')))), 'video/mp4'],
  ['a film in several languages', webm('\xae\x81.'.repeat(20)), 'video/webm'],
  [
    'a long film, whatever its frames look like,',
    mp4(box('moov', table('elst', 2), frames(2_000_000)), box('mdat', frames(many))),
    'video/mp4',
  ],
])('%s is what it is', async (_, content, file_mime) => expect(await send(content)).toMatchObject({ file_mime }))

test('no other way leads a picture that is costly to show to where pages show it by themselves', async () => {
  const photo = fileOf(jpeg(pass.repeat(51)))
  const { stories_csrf } = await anna.api('state')
  // Goes through `fetch` and not `api`, because a story needs the token in a header of its own.
  const tell = async (file: File) => {
    const headers = { 'X-Chat-Story-CSRF': stories_csrf }
    return (await anna.fetch('/chat/?api=story_create', { method: 'POST', body: formOf({ file }), headers })).json()
  }
  const avif = '....ftypavif....'
  expect(await tell(photo)).toEqual({ ok: false, err: 'server_upload_limit' })
  expect(await tell(fileOf(avif))).toEqual({ ok: false, err: 'bad_type' })
  expect(await anna.api('upload_avatar', formOf({ avatar: photo }))).toMatchObject({ ok: false, err: 'file_too_big' })
  const sticker = fileOf(png(chunk('acTL', '........') + pngFrame.repeat(3001)))
  const kept = await anna.api('chat_stickers', formOf({ action: 'save', scope: 'Anna', file: sticker }))
  expect(kept).toEqual({ ok: false, err: 'bad_type' })
  // One that was kept before anybody asked.
  const { id: sticker_id } = await anna.api(
    'chat_stickers',
    formOf({ action: 'save', scope: 'Anna', file: fileOf(png(chunk('IDAT'))) }),
  )
  const folder = join(site.dataFolder, 'stickers')
  // The harmless sticker passes the check on saving and is then overwritten on the disk, so only a
  // check on sending can notice the costly one. The first file of the folder is taken, so no other
  // sticker may have been kept before it.
  writeFileSync(join(folder, readdirSync(folder)[0]!), new Uint8Array(await sticker.arrayBuffer()))
  const sent = await anna.api('send', { conversation_id, sticker_id, sticker_scope: 'Anna' })
  expect(sent.message).toMatchObject({ file_mime: 'application/x-large-picture' })
  const film = await anna.api('send', formOf({ conversation_id, file: fileOf('\x1aE\xdf\xa3 webm'), still: photo }))
  // The still would lie under the name of the film with `.jpg` behind it, in the folder beside.
  // The film itself is accepted; 404 shows that its still was not kept.
  const still = `${film.message.file_url.replace('uploads', 'video_thumbs')}.jpg`
  expect((await bence.fetch(still)).status).toBe(404)

  // Its address, sent as a link, is shown as a picture.
  for (const content of [jpeg(pass.repeat(51)), avif]) {
    const { file_url } = await send(content)
    // Only the `Accept` header differs between the two requests: one that asks for images, as a
    // page does for a picture, is refused, and a plain one still gets the file.
    expect((await bence.fetch(file_url, { headers: { Accept: 'image/avif,image/webp,*/*;q=0.8' } })).status).toBe(403)
    expect((await bence.fetch(file_url)).status).toBe(200)
  }
})
