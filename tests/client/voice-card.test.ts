/** Voice messages play one at a time, and fetch nothing before. */
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { closeMediaViewer2, installMediaViewer, openMediaViewer } from '../../src/actions/media-viewer.ts'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { kvdQxFormatAudioTime, kvdQxVoiceDurationFromName } from '../../src/message-view/media/audio-parts.ts'
import { kvdQxAudioDownloadUrl } from '../../src/message-view/media/voice-card.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { message, sampleState, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  chat.current = 1
  page.panel.classList.remove('home-mode')
})

/** Silence of some seconds. */
function recording(seconds: number): string {
  const rate = 8000
  const size = rate * seconds
  const header = new DataView(new ArrayBuffer(44))
  const text = (at: number, word: string) => [...word].forEach((sign, i) => header.setUint8(at + i, sign.charCodeAt(0)))
  const whole = (at: number, value: number) => header.setUint32(at, value, true)
  text(0, 'RIFF')
  whole(4, 36 + size)
  text(8, 'WAVEfmt ')
  whole(16, 16)
  whole(20, 0x00010001)
  whole(24, rate)
  whole(28, rate)
  whole(32, 0x00080001)
  text(36, 'data')
  whole(40, size)
  return URL.createObjectURL(new Blob([header, new Uint8Array(size).fill(128)], { type: 'audio/wav' }))
}

let cards = 0

function voice(fields: Partial<Message> = {}) {
  const row = addMsg(
    message(++cards, { file_url: recording(30), file_name: 'hang.wav', audio_duration: 30, ...fields }),
    page.log,
  )
  const part = <T extends HTMLElement>(name: string) => row.querySelector<T>(`.kvdPelorixVoiceMsg${name}`)!
  return {
    audio: row.querySelector('audio')!,
    play: part('Play'),
    range: part<HTMLInputElement>('Seek'),
    step: (by: number) => row.querySelector<HTMLElement>(`[data-seek-step="${by}"]`)!.click(),
    time: () => part('Time').textContent,
    error: () => part('Error').textContent,
  }
}

test.each([
  ['hang_7s.webm', 7],
  ['2024-dur15.ogg', 15],
  ['hang_duration_120_x.ogg', 120],
  ['17sor.mp3', 0],
  [undefined, 0],
])('the length in %o', (name, seconds) => {
  expect(kvdQxVoiceDurationFromName(name)).toBe(seconds)
})

test('lengths and addresses', () => {
  expect([65.9, -1, NaN, Infinity, 3600].map(kvdQxFormatAudioTime)).toEqual(['1:05', '0:00', '0:00', '0:00', '60:00'])
  expect(kvdQxAudioDownloadUrl('/x/msg_a1.ogg', 'Hang 1')).toBe('?api=download_upload&file=msg_a1.ogg&name=Hang%201')
  expect(kvdQxAudioDownloadUrl('/x/?file=msg_a1.ogg')).toBe('?api=download_upload&file=msg_a1.ogg&name=msg_a1.ogg')
  expect(kvdQxAudioDownloadUrl('https://a.hu/msg_a1.ogg')).toBe('https://a.hu/msg_a1.ogg')
})

test('a card moves within its length before anything is fetched, and begins there', async () => {
  const card = voice({ audio_duration: 12 })
  expect(card.time()).toBe('0:00 / 0:12')
  expect(card.audio.hasAttribute('src')).toBe(false)
  card.step(10)
  card.step(10)
  expect(card.time()).toBe('0:12 / 0:12')
  await vi.waitFor(() => expect(card.time()).toBe('0:12 / 0:30'))
  card.step(-10)
  await vi.waitFor(() => expect(card.audio.currentTime).toBeCloseTo(2))

  card.range.value = '25'
  card.range.dispatchEvent(new Event('input', { bubbles: true }))
  expect(card.range.value).toBe('25')
  card.range.dispatchEvent(new Event('change', { bubbles: true }))
  await vi.waitFor(() => expect(card.time()).toBe('0:25 / 0:30'))
})

test('a recording that knows less of its length than the message does not make it shorter', async () => {
  const card = voice({ file_url: recording(1), audio_duration: 4 })
  await userEvent.click(card.play)
  await vi.waitFor(() => expect(card.audio.currentTime).toBeGreaterThan(0))
  expect(card.time()).toBe('0:00 / 0:04')
  await vi.waitFor(() => expect(card.time()).toBe('0:04 / 0:04'))
  expect(card.range.value).toBe('4')
})

test('a song from the 1980s is as long as it is', async () => {
  const card = voice({ file_name: 'retro_1980s.wav', audio_duration: 0 })
  expect(card.time()).toBe('0:00 / 0:00')
  await userEvent.click(card.play)
  await vi.waitFor(() => expect(card.time()).toBe('0:00 / 0:30'))
  expect(voice({ file_name: 'hanguzenet_1700000000000_7s.webm', audio_duration: 0 }).time()).toBe('0:00 / 0:07')
})

test('one card plays at a time', async () => {
  const [one, two] = [voice(), voice()]
  await userEvent.click(one.play)
  await vi.waitFor(() => expect(one.audio.currentTime).toBeGreaterThan(0))
  expect(one.play.ariaLabel).toBe('Szünet')
  await userEvent.click(two.play)
  await vi.waitFor(() => expect(two.audio.currentTime).toBeGreaterThan(0))
  expect(one.audio.paused).toBe(true)
  expect(one.play.ariaLabel).toBe('Lejátszás')
  await userEvent.click(two.play)
  await vi.waitFor(() => expect(two.audio.paused).toBe(true))
})

test('a film silences a voice message, and the other way round', async () => {
  installMediaViewer()
  const { audio, play } = voice()
  await userEvent.click(play)
  await vi.waitFor(() => expect(audio.paused).toBe(false))
  const viewer = openMediaViewer([{ file_url: recording(30), file_mime: 'video/mp4' }])!
  const film = viewer.querySelector('video')!
  await vi.waitFor(() => expect([audio.paused, film.paused]).toEqual([true, false]))
  // By the keys of a headset.
  await audio.play()
  await vi.waitFor(() => expect([audio.paused, film.paused]).toEqual([false, true]))
  closeMediaViewer2()
})

test('a recording that does not load says so; a start that was taken back says nothing', async () => {
  const card = voice({ file_url: '/nincs.wav' })
  await userEvent.click(card.play)
  await vi.waitFor(() => expect(card.error()).toBe('A hang nem tölthető be. Koppints az újrapróbáláshoz.'))
  expect(card.play.ariaLabel).toBe('Lejátszás')

  const other = voice()
  let refuse: (refusal: Error) => void = () => {}
  other.audio.play = () => new Promise((_, reject) => (refuse = reject))
  other.play.click()
  expect(other.play.ariaLabel).toBe('Szünet')
  other.play.click()
  refuse(new DOMException('', 'NotAllowedError'))
  await Promise.resolve()
  expect([other.play.ariaLabel, other.error()]).toEqual(['Lejátszás', ''])
  other.play.click()
  refuse(new DOMException('', 'NotAllowedError'))
  await vi.waitFor(() => expect(other.error()).toBe('Az indításhoz koppints újra a lejátszásra.'))
})
