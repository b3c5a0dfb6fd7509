/** Members record voice messages with the browser's own, simulated microphone. */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { mediaSend } from '../../src/composer/media/media-send.ts'
import { installVoiceMessages } from '../../src/composer/sound/voice-messages.ts'
import {
  kvdQxCancelVoiceRecording,
  kvdQxVoiceRecorderState as recorder,
} from '../../src/composer/sound/voice-recorder.ts'
import { chat } from '../../src/core/chat.ts'
import { withIndex } from '../../src/core/device/recording-index.ts'
import { $, page } from '../../src/core/page.ts'
import { group, message, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const selectConv = vi.fn(async (id: number) => void (chat.current = id))

beforeEach(() => {
  startPage()
  connectRooms({ selectConv })
  chat.state = sampleState({ conversations: [group(1, ['Bence']), group(2, ['Réka'])] })
  chat.current = 1
  page.panel.classList.remove('home-mode')
  site.answer('send', ({ body }) => ({
    ok: true,
    message: message(900, { conversation_id: Number(body.conversation_id), client_nonce: String(body.client_nonce) }),
  }))
  installVoiceMessages()
})

afterEach(() => {
  kvdQxCancelVoiceRecording()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const part = <T extends HTMLElement = HTMLButtonElement>(name: string): T => $(`kvdPelorixVoice${name}`) as T
const touch = (type: string): boolean =>
  page.voiceRecBtn!.dispatchEvent(new PointerEvent(type, { pointerType: 'touch', pointerId: 5, bubbles: true }))
const isRecording = () => part('Preview').classList.contains('is-recording')
const begins = () => vi.waitFor(() => expect(isRecording()).toBe(true))
/** Some sound has come by then. */
const lasts = () => vi.waitFor(() => expect(Date.now() - recorder.startedAt).toBeGreaterThan(400))
const ends = () => vi.waitFor(() => expect(recorder.file).not.toBeNull())
const microphone = () => vi.spyOn(navigator.mediaDevices, 'getUserMedia')

test('with a mouse one click begins, the next ends, and the third opens the sheet', async () => {
  page.voiceRecBtn!.click()
  await begins()
  await lasts()
  page.voiceRecBtn!.click()
  await ends()
  page.voiceRecBtn!.click()
  expect(part('Sheet').hidden).toBe(false)
  const player = part<HTMLAudioElement>('PreviewAudio')
  await vi.waitFor(() => expect(player.duration).toBeLessThan(60))
  await vi.waitFor(() => expect(Number(part<HTMLInputElement>('SheetRange').max)).toBeCloseTo(player.duration))
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
  expect(part('Sheet').hidden).toBe(true)

  part('SheetRestartBtn').click()
  expect(recorder.file).toBeNull()
  await begins()
  part('DeleteBtn').click()
  expect(part('Preview').hidden).toBe(true)
})

test('a recording goes where it was begun, and waits while other files are on their way', async () => {
  page.voiceRecBtn!.click()
  await begins()
  await lasts()
  chat.current = 2
  part('PlayBtn').click()
  await ends()
  mediaSend.qxSending = true
  part('SendBtn').click()
  await vi.waitFor(() => expect(part('Preview').classList.contains('is-sending')).toBe(false))
  expect([recorder.file?.size, site.asked('send').length]).toEqual([expect.any(Number), 0])
  expect(document.body.textContent).toContain('Még úton van egy fájl.')
  mediaSend.qxSending = false
  part('SendBtn').click()
  await vi.waitFor(() => expect(site.asked('send')).toHaveLength(1))
  expect(site.asked('send')[0]!.body.conversation_id).toBe('1')
  expect(selectConv).toHaveBeenCalledWith(1)
})

test('what cannot be recorded says why', async () => {
  microphone().mockRejectedValue(new DOMException('', 'NotAllowedError'))
  page.voiceRecBtn!.click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('Engedélyezd a mikrofont.'))
  vi.stubGlobal('MediaRecorder', undefined)
  page.voiceRecBtn!.click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('a hangrögzítés nem támogatott.'))
  expect(part('Preview').hidden).toBe(true)
})

/** A device that records in a way of its own. */
function stubRecorder(mimeType: string, data: Blob): void {
  class OtherRecorder extends EventTarget {
    static isTypeSupported = () => false
    mimeType = mimeType
    state = 'recording'
    constructor(readonly stream: MediaStream) {
      super()
    }
    start() {}
    stop() {
      this.state = 'inactive'
      this.dispatchEvent(new BlobEvent('dataavailable', { data }))
      this.dispatchEvent(new Event('stop'))
    }
  }
  vi.stubGlobal('MediaRecorder', OtherRecorder)
}

test.each([
  ['audio/ogg;codecs=opus', '', 2400, '2s.ogg', 'audio/ogg;codecs=opus'],
  ['audio/mp4', '', 300, '1s.m4a', 'audio/mp4'],
  ['', 'audio/aac', 61_000, '61s.aac', 'audio/aac'],
  ['', '', 1000, '1s.webm', 'audio/webm'],
])('a recorder of type "%s" with pieces of type "%s"', async (mimeType, pieceType, ms, ending, type) => {
  stubRecorder(mimeType, new Blob(['abc'], { type: pieceType }))
  page.voiceRecBtn!.click()
  await begins()
  recorder.startedAt = Date.now() - ms
  page.voiceRecBtn!.click()
  await ends()
  expect(recorder.file?.name.split('_')[2]).toBe(ending)
  expect(recorder.file?.type).toBe(type)
})

test('an empty recording is none', async () => {
  stubRecorder('audio/webm', new Blob())
  page.voiceRecBtn!.click()
  await begins()
  page.voiceRecBtn!.click()
  await vi.waitFor(() => expect(document.body.textContent).toContain('A hangfelvétel üres lett'))
  expect(part('Preview').hidden).toBe(true)
})

test('a recording without an index gets one, so that every browser can move in it', async () => {
  const begin = [0x1a, 0x45, 0xdf, 0xa3, 0x80, 0x18, 0x53, 0x80, 0x67, 0xff, 0x16, 0x54, 0xae, 0x6b, 0x80]
  const cluster = (time: number) => [0x1f, 0x43, 0xb6, 0x75, 0xff, 0xe7, 0x81, time, 0xa3, 0x84, 0x82, 0, 0, 0]
  const indexed = await withIndex(new Blob([new Uint8Array([...begin, ...cluster(7), ...cluster(90)])]))
  const bytes = new Uint8Array(await indexed.arrayBuffer())
  const entries = [0, 1].map((place) => bytes.subarray(begin.length + 12 + 27 * place).subarray(0, 27))
  // Places count from behind the head of the segment, which ends at 10.
  const found = entries.map((entry) => [entry[11], entry[16], ...bytes.subarray(10 + entry[26]!).subarray(0, 8)])
  expect(found).toEqual([7, 90].map((time) => [time, 2, ...cluster(time).slice(0, 8)]))
  expect(await withIndex(indexed)).toBe(indexed)
  const finished = new Blob([new Uint8Array([...begin.with(9, 0x80 | 33), ...cluster(7), ...cluster(90)])])
  expect(await withIndex(finished), 'it would grow beyond the length that it names').toBe(finished)
})

test('a recording that tells neither its length nor that its sound can start anywhere gets both', async () => {
  const begin = [0x18, 0x53, 0x80, 0x67, 0xff, 0x15, 0x49, 0xa9, 0x66, 0x8b, 0x44, 0x89, 0x88, 0, 0, 0, 0, 0, 0, 0, 0]
  const track = (number: number, type: number) => [0xae, 0x86, 0xd7, 0x81, number, 0x83, 0x81, type]
  const block = (number: number, time: number) => [0xa3, 0x84, 0x80 | number, 0, time, 0]
  const tracks = [0x16, 0x54, 0xae, 0x6b, 0x90, ...track(1, 1), ...track(2, 2)]
  const cluster = [0x1f, 0x43, 0xb6, 0x75, 0xff, 0xe7, 0x81, 50, ...block(2, 0), ...block(1, 9)]
  const mended = await withIndex(new Blob([new Uint8Array([...begin, ...tracks, ...cluster])]))
  const bytes = new DataView(await mended.arrayBuffer())
  expect(bytes.getFloat64(13)).toBe(59)
  expect([7, 1].map((fromEnd) => bytes.getUint8(bytes.byteLength - fromEnd))).toEqual([0x80, 0])
})

// These come last: for a moment after a touch no click counts.
describe('a finger', () => {
  test('holds the button while it records; the click that follows begins nothing', async () => {
    touch('pointerdown')
    await begins()
    expect([part('PlayBtn').ariaLabel, part('SendBtn').disabled]).toEqual(['Leállítás', true])
    touch('pointerup')
    page.voiceRecBtn!.click()
    await ends()
    page.voiceRecBtn!.click()
    expect(part('Sheet').hidden).toBe(true)
    part('SendBtn').click()
    await vi.waitFor(() => expect(site.asked('send')).toHaveLength(1))
    const { file, ...fields } = site.asked('send')[0]!.body as { file: File }
    expect(file.name).toMatch(/^hanguzenet_\d{13}_1s\.webm$/)
    expect(file.size).toBeGreaterThan(100)
    expect(fields).toMatchObject({ conversation_id: '1', audio_duration: '1' })
    expect(part('Preview').hidden).toBe(true)
  })

  test('that the browser takes away discards the recording, but not a finished one', async () => {
    touch('pointerdown')
    await begins()
    const { stream } = recorder.mediaRecorder!
    touch('pointercancel')
    expect([part('Preview').hidden, recorder.mediaRecorder]).toEqual([true, null])
    await vi.waitFor(() => expect(stream.active).toBe(false))
    touch('pointerdown')
    await begins()
    // A pen is lifted where it is by then.
    page.log.dispatchEvent(new PointerEvent('pointerup', { pointerId: 5, bubbles: true }))
    await ends()
    touch('pointerdown')
    touch('pointercancel')
    expect(recorder.file).not.toBeNull()
  })

  test.each(['pointerup', 'pointercancel'])('and a %s while the microphone is being asked for', async (event) => {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
    let allow = () => {}
    microphone().mockReturnValue(new Promise((done) => (allow = () => done(stream))))
    touch('pointerdown')
    touch(event)
    allow()
    if (event === 'pointercancel') {
      await vi.waitFor(() => expect(stream.active).toBe(false))
      return expect(isRecording()).toBe(false)
    }
    await begins()
    touch('pointerdown')
    touch('pointerup')
    await ends()
  })

  test('changes nothing where nobody can write', () => {
    const asked = microphone()
    ;(page.voiceRecBtn as HTMLButtonElement).disabled = true
    touch('pointerdown')
    expect(asked).not.toHaveBeenCalled()
  })
})
