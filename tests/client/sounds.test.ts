/*
 * Listens to the chat sounds in a real browser: spies on the start and stop of audio buffer
 * sources count what plays, and a replaced fetch counts what is downloaded. The sounds read their
 * circumstances from the shared `world` through a snapshot callback, so a test changes the
 * situation by writing to `world`. Before a test the cached files are deleted, the counts cleared
 * and a new sounds object built. A test that expects playback calls press() first, because nothing
 * sounds before a click has unlocked it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { kvdQxSoundSettingsV1 } from '../../src/composer/sound/sound-cues.ts'
import { createChatSounds, type ChatSounds, type SoundSnapshot } from '../../src/composer/sound/sounds.ts'
import { $, page } from '../../src/core/page.ts'
import { startPage } from './fixtures.ts'

/** Anna looks at conversation 1, and nothing else sounds. */
let world: SoundSnapshot
let sounds: ChatSounds

/**
 * Both spies call through, so real audio nodes run; vi.clearAllMocks() below only sets their
 * counts back to zero.
 */
const started = vi.spyOn(AudioBufferSourceNode.prototype, 'start')
const stopped = vi.spyOn(AudioBufferSourceNode.prototype, 'stop')
const fetched = vi.fn()

beforeEach(async () => {
  startPage()
  // The cache outlives a test. A file kept from an earlier one could answer instead of fetch, and
  // press() waits for exactly two fetches.
  await caches.delete('kvd-chat-sounds-v1')
  vi.clearAllMocks()
  window.fetch = async (address) => {
    fetched(String(address))
    return new Response(silence(1))
  }
  world = { owner: 'Anna', conversation: 1, epoch: 1, visible: true, busy: false }
  // The snapshot is a copy: a cue taken in conversation 1 keeps that number when the test later
  // writes 2 into `world`.
  sounds = createChatSounds({ snapshot: () => ({ ...world }), address: (kind) => `${location.origin}/${kind}.wav` })
})

afterEach(() => sounds.stop())

/** A sound file without a sound. */
function silence(seconds: number): ArrayBuffer {
  const samples = 8000 * seconds
  const file = new DataView(new ArrayBuffer(44 + samples))
  const write = (at: number, text: string) => [...text].forEach((sign, i) => file.setUint8(at + i, sign.charCodeAt(0)))
  write(0, 'RIFF')
  file.setUint32(4, 36 + samples, true)
  write(8, 'WAVEfmt ')
  // Five little-endian numbers from byte 16 to 36, two of them holding a pair of 16-bit fields: 1
  // + (1 << 16) is PCM with one channel, 1 + (8 << 16) is one byte per block with 8 bits per
  // sample.
  for (const [at, value] of [16, 1 + (1 << 16), 8000, 8000, 1 + (8 << 16)].entries())
    file.setUint32(16 + at * 4, value, true)
  write(36, 'data')
  file.setUint32(40, samples, true)
  // Samples of 8 bits are unsigned in a WAV file, so silence is the middle, 128; the zeros of a
  // new buffer would be the lowest value.
  for (let i = 0; i < samples; i++) file.setUint8(44 + i, 128)
  return file.buffer
}

/** Browsers allow sound only after a press of the member's own. */
async function press(): Promise<void> {
  document.body.addEventListener('click', sounds.unlock, { once: true })
  await userEvent.click(page.panel, { force: true })
  await vi.waitFor(() => expect(fetched).toHaveBeenCalledTimes(2))
}

test('a message sent is heard once, after a press, and only where it was sent', async () => {
  // A cue from before the press is lost: unlocking does not play it afterwards.
  sounds.sent(sounds.intent())
  await press()
  expect(started).not.toHaveBeenCalled()
  const cue = sounds.intent()
  sounds.sent(cue)
  sounds.sent(cue)
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(1))
  const elsewhere = sounds.intent()
  world.conversation = 2
  sounds.sent(elsewhere)
  // stop() also voids cues that were taken but not yet sent.
  const cancelled = sounds.intent()
  sounds.stop()
  sounds.sent(cancelled)
  world.visible = false
  sounds.sent(sounds.intent())
  world.visible = true
  sounds.sent(sounds.intent())
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(2))
  expect(fetched, 'each sound is fetched once').toHaveBeenCalledTimes(2)
})

test('typing is heard as long as it is reported, and ends when something else sounds', async () => {
  await press()
  // Taken before the reports below and handed back after they have ended, as an answer that
  // arrives late would be.
  const late = sounds.typingRequest()
  sounds.typing(true)
  sounds.typing(true)
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(1))
  sounds.typing(false)
  expect(stopped).toHaveBeenCalledTimes(1)
  sounds.typing(true)
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(2))
  // Nobody calls the sounds here: they notice the change in the snapshot by themselves, hence the
  // wait, whereas typing(false) stops at once.
  world.busy = true
  await vi.waitFor(() => expect(stopped).toHaveBeenCalledTimes(2))
  world.busy = false
  sounds.typing(true, late)
  const clock = vi.spyOn(Date, 'now')
  sounds.typing(true)
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(3))
  // The argument is still read from the real clock; after that the time stands 7001 ms ahead, and
  // the sound ends without a further report.
  clock.mockReturnValue(Date.now() + 7001)
  await vi.waitFor(() => expect(stopped).toHaveBeenCalledTimes(3))
  clock.mockRestore()
})

test("a guest network's own page is no sound, neither now nor from what was kept of it", async () => {
  const theirs = () => new Response('<h1>Üdvözöljük!</h1>', { headers: { 'Content-Type': 'text/html' } })
  await (await caches.open('kvd-chat-sounds-v1')).put('/send.wav', theirs())
  const own = window.fetch
  // The first fetch still counts the request, which press() needs, and then its answer gives way
  // to the HTML page.
  window.fetch = async (address) => (await own(address), theirs())
  await press()
  window.fetch = own
  // A round sends a new cue and gives it 200 ms, since the proper file has yet to be fetched and
  // decoded.
  await vi.waitFor(async () => {
    sounds.sent(sounds.intent())
    await vi.waitFor(() => expect(started).toHaveBeenCalled(), 200)
  })
})

test("a gift's sound plays only at its moment", async () => {
  expect(sounds.prepareGift('/gift.wav')).toBeNull()
  await press()
  // This element is not in the document and stays silent, the panel is and sounds: two calls, one
  // start.
  sounds.prepareGift('/gift.wav')!(document.createElement('div'))
  sounds.prepareGift('/gift.wav')!(page.panel)
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(1))
})

test('the member switches the sounds off for the account, in every window', async () => {
  await press()
  sounds.typing(true)
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(1))
  sounds.setEnabled(false)
  expect([localStorage.getItem('kvd_chat_sounds_v1:Anna'), sounds.isEnabled()]).toEqual(['0', false])
  expect(stopped).toHaveBeenCalledTimes(1)
  world.owner = 'Réka'
  expect(sounds.isEnabled()).toBe(true)
  world.owner = 'Anna'
  // Written past the sounds object, as another window would do it; the next typing(true) already
  // obeys the stored value.
  localStorage.setItem('kvd_chat_sounds_v1:Anna', '1')
  sounds.typing(true)
  await vi.waitFor(() => expect(started).toHaveBeenCalledTimes(2))
  localStorage.setItem('kvd_chat_sounds_v1:Anna', '0')
  sounds.preferenceChanged('kvd_chat_sounds_v1:Anna')
  expect(stopped).toHaveBeenCalledTimes(2)
})

test('the main menu has a switch for them', () => {
  kvdQxSoundSettingsV1()
  kvdQxSoundSettingsV1()
  const button = $('kvdQxChatSoundsBtnV1')!
  const shows = () => [button.ariaChecked, button.textContent?.trim()]
  expect(document.querySelectorAll('#kvdQxChatSoundsBtnV1')).toHaveLength(1)
  expect(shows()).toEqual(['true', 'Alkalmazáson belüli hangok: BE'])
  button.click()
  expect(shows()).toEqual(['false', 'Alkalmazáson belüli hangok: KI'])
})
