/*
 * Checks the sound of a story twice over: as numbers, and through the panel where a member sets
 * it. The first tests render mixes offline from sounds of a known level, so a single sample shows
 * which gains were applied and which moment of a track was playing. The later ones open the panel
 * in a real page, press its buttons by their Hungarian names, and read the result from onDone,
 * onCancel and the status line.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '../../src/styles.css'
import { createStoryAudioMix, storyStillDuration, type StoryMix } from '../../src/story-camera/sound/story-mix-186.ts'
import { soundFile, videoFile, wavOf } from './story-media.ts'
import { button, dialog, mixer, onCancel, onDone, openPanel, slider, status, useSoundPanel } from './story-sounds.ts'

useSoundPanel()

/**
 * Sounds and rendering share this rate, so nothing is resampled and a time maps straight to a
 * sample.
 */
const rate = 8000
/**
 * A constant level instead of a tone: any sample then reads as the level times its gain.
 */
const level = (amount: number, seconds: number) => wavOf(new Float32Array(seconds * rate).fill(amount), rate)

/** What a listener hears of a mix that starts after 0.1 s. `sound` is the video's own. */
async function listen(mix: StoryMix, { sound = 0, offset = 0, gain = NaN } = {}): Promise<(time: number) => number> {
  // One channel and as many frames as the rate: exactly one second is rendered.
  const context = new OfflineAudioContext(1, rate, rate)
  const original = sound ? context.createConstantSource() : null
  if (original) original.offset.value = sound
  original?.start()
  const playing = await createStoryAudioMix(context, mix, original)
  // NaN stands for "not set", because 0 would be a real gain.
  if (!Number.isNaN(gain)) playing.setGain('original', gain)
  playing.start(0.1, offset)
  // A second start must change nothing. If it counted, the sound would be there from the beginning
  // and the samples at 0.05 would not be silent.
  playing.start(0)
  const heard = (await context.startRendering()).getChannelData(0)
  return (time) => heard[Math.round(time * rate)]!
}

test('a lone sound stays as it is, several together are kept from breaking', async () => {
  const alone = await listen({ volume: 0.5 }, { sound: 1.6 })
  // 1.6 at a volume of 0.5 gives 0.8, with nothing else done to it. Before 0.1 s even the video's
  // own sound is silent.
  expect([alone(0.05), alone(0.5)]).toEqual([0, expect.closeTo(0.8)])
  const music = { blob: level(0.9, 0.9), gain: 0.5 }
  const both = await listen({ music }, { sound: 0.4 })
  // 0.9 × 0.5 from the music and 0.4 from the video make 0.85, which is still left nearly
  // untouched.
  expect([both(0.05), both(0.5)]).toEqual([0, expect.closeTo(0.85, 2)])
  const loud = await listen({ music: { ...music, gain: 1.4 } }, { sound: 1.5 })
  // The sum would be 0.9 × 1.4 + 1.5 = 2.76; it is held at 1.
  expect(loud(0.5)).toBeCloseTo(1, 3)
  const softened = await listen({}, { sound: 1, gain: 0.25 })
  expect(softened(0.5)).toBeCloseTo(0.25)
})

test('music loops from any moment of the story, the voice-over is heard once', async () => {
  // Two steps of 0.2 s, quiet and then loud, so the level tells which half of the track is
  // playing.
  const steps = Float32Array.from({ length: 0.4 * rate }, (_, at) => (at < 0.2 * rate ? 0.2 : 0.6))
  const music = await listen({ music: { blob: wavOf(steps, rate) } }, { offset: 1 })
  // At 0.2 the story stands at 1 + 0.1 = 1.1 s. Two rounds of 0.4 s are over by then and 0.3 s of
  // the third have passed, which is the loud half.
  expect([0.2, 0.4, 0.6, 0.8].map((time) => music(time).toFixed(1))).toEqual(['0.6', '0.2', '0.6', '0.2'])
  const voice = { blob: wavOf(steps, rate) }
  const once = await listen({ voice }, { offset: 0.1 })
  // The story stands at the same time as the context here, as offset and start are both 0.1. At
  // 0.5 the voice of 0.4 s is over and does not come again.
  expect([0.05, 0.15, 0.3, 0.5].map((time) => once(time).toFixed(1))).toEqual(['0.0', '0.2', '0.6', '0.0'])
  // The story begins after the end of the voice, so none of it is heard.
  const late = await listen({ voice }, { offset: 0.5 })
  expect(late(0.2)).toBe(0)
})

test('a still story lasts as long as its sound', () => {
  // Ten seconds is the rule. Only trimmed music may shorten that; a longer voice then wins with
  // its 7 seconds, and a short voice alone leaves the ten.
  const lengths: [StoryMix, number][] = [
    [{}, 10],
    [{ music: { duration: 5 } }, 10],
    [{ music: { duration: 5, trimmed: true } }, 5],
    [{ music: { duration: 5, trimmed: true }, voice: { duration: 7 } }, 7],
    [{ voice: { duration: 4 } }, 10],
  ]
  for (const [mix, seconds] of lengths) expect(storyStillDuration(mix)).toBe(seconds)
})

test('levels and tracks change in the panel first, and reach the story with "Kész"', async () => {
  const value: StoryMix = {
    volume: 0.4,
    music: { blob: soundFile(1), name: 'Napkelte', gain: 0.7 },
    voice: { blob: soundFile(1), name: 'Saját szinkron' },
  }
  const video = document.createElement('video')
  video.src = URL.createObjectURL(await videoFile())
  openPanel({ media: video, value })
  await button('Eredeti hangerő').click()
  await expect.element(slider('Eredeti hangerő')).toHaveValue('40')
  await slider('Zene hangereje').fill('25')
  await expect.element(slider('Zene hangereje')).toHaveAttribute('aria-valuetext', '25%')

  await button('Zene meghallgatása').click()
  await button('Szinkron meghallgatása').click()
  // Listening to the voice has stopped the music, so its button offers to play it again.
  await expect.element(button('Zene meghallgatása')).toBeVisible()
  await button('Szinkron eltávolítása').click()
  await expect.element(button('Szinkron hozzáadása')).toBeVisible()
  // The panel works on a copy: the voice is gone there, but the story's own mix still has it.
  expect(value.voice).toBeDefined()

  // A failed save leaves the panel open with its changes, and the next press goes through.
  onDone.mockRejectedValueOnce(new Error('no sticker'))
  await button('Kész').click()
  await vi.waitFor(() => expect(status()).toBe('A keverés mentése nem sikerült.'))
  await button('Kész').click()
  await vi.waitFor(() => expect(dialog.querySelector('#kvdStorySoundMixer')).toBeNull())
  // The slider's 25 arrives as a gain of 0.25, and the removed voice is missing altogether.
  expect(onDone).toHaveBeenLastCalledWith({ volume: 0.4, music: { ...value.music, gain: 0.25 } })
  expect([video.paused, video.muted, mixer!.back()]).toEqual([true, false, false])
  expect(onCancel).not.toHaveBeenCalled()
})

test('Escape goes back one page at a time, and Tab stays in the panel', async () => {
  openPanel()
  // From the first button Shift and Tab lead round to the last, and Tab leads back again.
  await userEvent.tab({ shift: true })
  await expect.element(button('Szinkron hozzáadása')).toHaveFocus()
  await userEvent.tab()
  await expect.element(button('Mégsem')).toHaveFocus()
  await button('Szinkron hozzáadása').click()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('heading', { name: 'Hangkeverés' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  // The second Escape cancels once and removes the panel, while the dialog around it stays open.
  expect([onCancel.mock.calls.length, dialog.open, dialog.children.length]).toEqual([1, true, 1])
})

test('a member speaks over the story', async () => {
  const stopped = vi.spyOn(MediaStreamTrack.prototype, 'stop')
  openPanel({ value: { voice: { blob: soundFile(1), gain: 0.5 } } })
  await button('Szinkron cseréje').click()
  await expect.element(button('Felvétel használata')).toBeDisabled()
  await button('Felvétel indítása').click()
  // Waits for a full second, so that the length checked at the end is that of a real take.
  await vi.waitFor(() => expect(dialog.querySelector('.mx-time')!.textContent).toBe('0:01'))
  await button('Felvétel leállítása').click()
  await button('Felvétel meghallgatása').click()
  await button('Felvétel használata').click()
  // The tracks of the microphone are stopped once the take is done.
  expect(stopped).toHaveBeenCalled()
  await button('Kész').click()
  await vi.waitFor(() => expect(onDone).toHaveBeenCalled())
  const { voice } = onDone.mock.calls[0]![0]
  // The new take inherits the gain of the voice it replaces.
  expect(voice).toMatchObject({ name: 'Saját szinkron', gain: 0.5 })
  expect(voice!.duration).toBeGreaterThan(0.8)
})

test('a voice-over ends with the video, and not with half a take', async () => {
  openPanel({ durationMs: 300 })
  await button('Szinkron hozzáadása').click()
  await button('Felvétel indítása').click()
  // Nobody presses stop: the take ends by itself when the 300 ms of the video are over.
  await expect.element(button('Felvétel meghallgatása')).toBeVisible()

  await button('Mégsem').click()
  await button('Szinkron hozzáadása').click()
  // Leaving the page without using the take throws it away, so there is nothing to use on return.
  await expect.element(button('Felvétel használata')).toBeDisabled()
  mixer!.close()
  openPanel()
  await button('Szinkron hozzáadása').click()
  await button('Felvétel indítása').click()
  await expect.element(button('Felvétel leállítása')).toBeVisible()
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  // The getter alone tells nobody; the event is what makes the panel look at it.
  document.dispatchEvent(new Event('visibilitychange'))
  expect(status()).toBe('A felvétel megszakadt a háttérbe lépéskor.')
  await expect.element(button('Felvétel használata')).toBeDisabled()

  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('', 'NotAllowedError'))
  await button('Felvétel indítása').click()
  await vi.waitFor(() => expect(status()).toBe('A felvételhez engedélyezd a mikrofon használatát.'))
  // A refused microphone does not lock the panel, so the member can allow it and try again.
  await expect.element(button('Felvétel indítása')).toBeEnabled()
})
