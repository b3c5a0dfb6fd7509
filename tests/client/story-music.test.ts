import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '../../src/styles.css'
import { createExcerpt, editEdge, highlights, moveTo } from '../../src/story-camera/sound/excerpt.ts'
import {
  clipWav,
  musicTime,
  readMusic,
  readOriginal,
  savedMusic,
  saveMusic,
} from '../../src/story-camera/sound/story-music-clip-186.ts'
import { localMusicTags, serverMusic } from '../../src/story-camera/sound/story-music-library-186.ts'
import { chooseFile } from './fixtures.ts'
import { picture, soundFile } from './story-media.ts'
import { button, dialog, onCancel, onDone, openPanel, slider, status, useSoundPanel } from './story-sounds.ts'

useSoundPanel()

const buffer = (channels: number, seconds: number, rate = 44_100) =>
  new AudioBuffer({ numberOfChannels: channels, length: seconds * rate, sampleRate: rate })

test('an excerpt is a WAV file with silent ends, in one channel or two', async () => {
  const files: [channels: number, written: number][] = [
    [1, 1],
    [2, 2],
    [6, 2],
  ]
  for (const [channels, written] of files) {
    const music = buffer(channels, 1)
    for (let channel = 0; channel < Math.min(2, channels); channel++) music.getChannelData(channel).fill(0.5)
    const { blob, duration } = await clipWav(music, 0.25, 0.75)
    const bytes = new DataView(await blob.arrayBuffer())
    expect([duration, blob.type, bytes.byteLength]).toEqual([0.5, 'audio/wav', 44 + 22_050 * written * 2])
    expect([bytes.getUint16(22, true), bytes.getUint32(28, true)]).toEqual([written, 44_100 * written * 2])
    const sample = (frame: number) => bytes.getInt16(44 + frame * written * 2, true)
    expect([0, 309, 11_000, 22_049].map(sample)).toEqual([0, 16_384, 16_384, 0])
    expect((await readMusic(blob)).duration).toBe(0.5)
  }
  expect((await clipWav(buffer(1, 1), 0.5, 0.5)).duration).toBe(1 / 44_100)
})

test('times are written in tenths', () => {
  const times = { 0: '0:00,0', 0.25: '0:00,3', 65.26: '1:05,3', 59.96: '1:00,0', 600: '10:00,0', [-3]: '0:00,0' }
  for (const [seconds, text] of Object.entries(times)) expect(musicTime(Number(seconds))).toBe(text)
})

test('the excerpt stays inside its recording and keeps a shortest length', () => {
  const range = ({ start, end }: { start: number; end: number }) => [start, end]
  const music = buffer(1, 180, 8000)
  expect(range(createExcerpt(buffer(1, 0.6, 8000), 15, {}))).toEqual([0, 0.6])
  expect(range(createExcerpt(music, NaN, {}))).toEqual([0, 10])
  expect(range(createExcerpt(music, 15, { start: 30, end: 190 }))).toEqual([0, 15])
  const excerpt = createExcerpt(music, 15, { start: 30, end: 45 })
  expect(range(excerpt)).toEqual([30, 45])
  editEdge(excerpt, 'start', 60)
  expect(range(excerpt)).toEqual([44, 45])
  editEdge(excerpt, 'end', 500)
  expect(range(excerpt)).toEqual([44, 180])
  moveTo(excerpt, 100)
  expect(range(excerpt)).toEqual([44, 180])

  music.getChannelData(0).fill(0.9, 100 * 8000, 110 * 8000)
  music.getChannelData(0).fill(0.5, 20 * 8000, 30 * 8000)
  expect(highlights(music, 10).map(Math.round)).toEqual([5, 25, 105])
  expect(highlights(music, 180)).toEqual([90])
})

test('excerpts are kept once, with their owner and their original', async () => {
  indexedDB.deleteDatabase('talvenor-story-music')
  const original = soundFile(0.5)
  const excerpt = { blob: soundFile(0.2), name: 'Tavasz', start: 1, end: 12.5 }
  const first = await saveMusic('Anna', excerpt, original)
  expect(first.id).toMatch(/^[0-9a-f]{64}:Tavasz:1:12\.5$/)
  await saveMusic('Anna', excerpt, original)
  await saveMusic('Anna', { ...excerpt, name: 'Nyár', sourceKey: first.sourceKey })
  const kept = await savedMusic('Anna')
  expect(kept.map(({ name }) => name)).toEqual(['Nyár', 'Tavasz'])
  expect((await readOriginal('Anna', first.sourceKey!))!.size).toBe(original.size)
  expect(await readOriginal('Bence', first.sourceKey!)).toBeUndefined()
  expect([await savedMusic('Bence'), await savedMusic('')]).toEqual([[], []])
  await expect(saveMusic('', excerpt)).rejects.toThrow('A saját zenék mentéséhez jelentkezz be újra.')
})

const bytes = (...parts: (string | number | Uint8Array)[]): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(
    parts.flatMap((part) =>
      typeof part === 'string'
        ? [...part].map((letter) => letter.charCodeAt(0))
        : typeof part === 'number'
          ? part
          : [...part],
    ),
  )
const size = (length: number) => bytes(0, 0, length >> 8, length & 255)
const frame = (id: string, ...content: (string | number)[]) => {
  const body = bytes(...content)
  return bytes(id, size(body.length), 0, 0, body)
}
const id3 = (flags: number, ...frames: Uint8Array[]) => {
  const body = bytes(...frames)
  return bytes('ID3', 3, 0, flags, 0, 0, body.length >> 7, body.length & 127, body, 'music')
}
const box = (type: string, ...content: (string | number | Uint8Array)[]): Uint8Array => {
  const body = bytes(...content)
  return bytes(size(body.length + 8), type, body)
}
const item = (name: string, kind: number, content: string) => box(name, box('data', 0, 0, 0, kind, 0, 0, 0, 0, content))

test('a music file tells its title, artist and cover', async () => {
  const cover = (kind: number, data: string) => frame('APIC', 0, 'image/jpg', 0, kind, 0, data)
  const mp4 = (...items: Uint8Array[]) =>
    bytes(
      box('ftyp', 'M4A '),
      box('mdat', 'x'.repeat(3000)),
      box('moov', box('udta', box('meta', 0, 0, 0, 0, box('ilst', ...items)))),
    )
  const files: [name: string, content: Uint8Array<ArrayBuffer>, tags: [string, string, string?]][] = [
    ['Előadó - Cím.mp3', bytes('music'), ['Cím', 'Előadó']],
    [' - Cím.mp3', bytes('music'), [' - Cím', '']],
    ['.mp3', bytes(), ['.mp3', '']],
    [
      'a.mp3',
      id3(0, frame('TIT2', 3, 'Dal\0'), frame('TPE1', 1, 0xfe, 0xff, 0, 'X'), cover(0, 'old'), cover(3, 'front')),
      ['Dal', 'X', 'front'],
    ],
    ['a.mp3', id3(0, cover(3, 'front'), cover(4, 'back'), frame('TIT2', 0, ' ')), ['a', '', 'front']],
    ['a.mp3', id3(0x80, frame('TIT2', 0, 0xff, 0, 'b')), ['a', '']],
    [
      'b - a.m4a',
      mp4(item('aART', 1, 'Album'), item('\xa9nam', 1, 'Dal'), item('covr', 14, 'png')),
      ['Dal', 'b', 'png'],
    ],
    ['a.m4a', mp4(item('aART', 1, 'Album'), item('\xa9ART', 1, 'Zenekar')), ['a', 'Zenekar']],
    ['a.m4a', bytes(box('ftyp'), size(3), 'moov'), ['a', '']],
  ]
  for (const [name, content, [title, artist, picture]] of files) {
    const tags = await localMusicTags(new File([content], name))
    expect([tags.name, tags.artist, await tags.cover?.text()], name).toEqual([title, artist, picture])
  }
})

const answerWith = (tracks: unknown) =>
  vi.spyOn(window, 'fetch').mockImplementation(async (address) => {
    if (String(address).endsWith('.ogg')) return new Response(soundFile(3))
    if (String(address) === '/story-music.php') return Response.json({ tracks })
    return new Response('', { status: 404 })
  })

test('the catalogue keeps to the site', async () => {
  const track = { id: 7, title: 'Első hó', url: '/assets/elso.ogg', cover: 'https://elsewhere.example/x.jpg' }
  answerWith([
    track,
    { ...track, id: 0 },
    { ...track, title: null },
    { ...track, url: 'https://elsewhere.example/a.ogg' },
  ])
  const { signal } = new AbortController()
  expect(await serverMusic(signal)).toEqual([
    { id: 'server:7', name: 'Első hó', artist: '', cover: '', url: `${location.origin}/assets/elso.ogg` },
  ])
  answerWith('none')
  await expect(serverMusic(signal)).rejects.toThrow('A zenelista nem olvasható.')
})

const names = () => [...dialog.querySelectorAll('.mx-row strong')].map((name) => name.textContent)

const give = (selector: string, file: File) => chooseFile(dialog.querySelector<HTMLInputElement>(selector)!, file)

test('a member finds a track, marks it and lays a part of it under the story', async () => {
  answerWith([{ id: 7, title: 'Első hó', url: '/assets/elso.ogg' }])
  openPanel({ openMusic: true })
  await expect.element(button('Első hó hozzáadása')).toBeVisible()
  expect(names()).toHaveLength(7)
  await page.getByRole('searchbox').fill(' KORUT')
  expect(names()).toEqual(['Éjféli körút'])
  await button('Éjféli körút mentése').click()
  await page.getByRole('searchbox').fill('')
  await button('Mentve').click()
  expect(names()).toEqual(['Éjféli körút'])
  expect(localStorage.getItem('kvd.story-music.saved.Anna')).toBe('["korut"]')

  await button('Éjféli körút hozzáadása').click()
  await expect.element(slider('Részlet vége')).toBeVisible()
  slider('Részlet vége').element().focus()
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}')
  await expect.element(slider('Részlet vége')).toHaveAttribute('aria-valuetext', '0:02,0')
  // A grip dragged over the other stops at the shortest excerpt.
  await userEvent.dragAndDrop(slider('Részlet kezdete'), slider('Részlet vége'))
  await expect.element(slider('Részlet kezdete')).toHaveAttribute('aria-valuetext', '0:01,0')
  slider('Kijelölt részlet mozgatása').element().focus()
  await userEvent.keyboard('{End}')
  await button('Kész').click()
  await vi.waitFor(() => expect(onDone).toHaveBeenCalled())
  const { music } = onDone.mock.calls[0]![0]
  expect(music).toMatchObject({ name: 'Éjféli körút', start: 2, end: 3, duration: 1, gain: 0.7, sourceId: 'korut' })
  expect(dialog.querySelector('#kvdStorySoundMixer')).toBeNull()

  // The same track again: its part is where it was, and leaving it leads back to the story.
  openPanel({ openMusic: true, value: { music: { ...music, gain: 0.2 } } })
  await expect.element(slider('Részlet kezdete')).toHaveAttribute('aria-valuenow', '2.000')
  await button('Másik zene választása').click()
  await button('Vissza').click()
  await expect.element(slider('Részlet kezdete')).toHaveAttribute('aria-valuenow', '2.000')
  await button('Mégsem').click()
  expect(onCancel).toHaveBeenCalledTimes(1)
})

test("a member's own music is cut, given a cover and kept", async () => {
  indexedDB.deleteDatabase('talvenor-story-music')
  answerWith([])
  openPanel()
  await button('Zene hozzáadása').click()
  give('.mx-file', new File([soundFile(0)], 'üres.wav'))
  await vi.waitFor(() => expect(status()).toBe('Ezt a hangfájlt nem sikerült megnyitni. Válassz másik zenét.'))
  await expect.element(button('Neked')).toBeVisible()

  give('.mx-file', new File([soundFile(2)], 'Kati - Tavasz.wav'))
  await expect.element(button('Kész')).toBeVisible()
  give('.me-cover-file', new File(['no picture'], 'x.png'))
  await vi.waitFor(() => expect(status()).toBe('Ezt a képet nem sikerült borítóként megnyitni.'))
  give('.me-cover-file', new File([await picture(40, 60, '#ff0000')], 'x.png'))
  await vi.waitFor(() => expect(status()).toBe(''))
  await button('Kész').click()
  await expect.element(slider('Zene hangereje')).toBeVisible()
  const [kept] = await savedMusic('Anna')
  expect(kept).toMatchObject({ name: 'Tavasz', artist: 'Kati', start: 0, end: 2 })
  expect((kept!.cover as Blob).type).toBe('image/webp')

  await button('Zene cseréje').click()
  await button('Saját zenék').click()
  await button('Tavasz hozzáadása').click()
  await button('Másik zene választása').click()
  await button('Tavasz hozzáadása').click()
  await button('Kész').click()
  await button('Zene cseréje').click()
  // The way back leads to the mixer, not to the excerpt that was left for this one.
  await button('Vissza').click()
  await expect.element(slider('Zene hangereje')).toBeVisible()
  await button('Zene cseréje').click()
  await button('Saját zenék').click()
  await button('Tavasz hozzáadása').click()
  await button('Zene eltávolítása').click()
  await expect.element(button('Zene hozzáadása')).toBeVisible()
})
