/** Members record voice messages with the browser's own, simulated microphone. */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { mediaSend } from '../../src/composer/media-send.ts'
import { installMedia } from '../../src/composer/media-start.ts'
import { kvdQxCancelVoiceRecording, kvdQxVoiceRecorderState as recorder } from '../../src/composer/voice-recorder.ts'
import { chat } from '../../src/core/chat.ts'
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
  installMedia()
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
    touch('pointerup')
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
