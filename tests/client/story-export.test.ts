/*
 * Follows a story from the stage to its file, and the file on to the server or the device. The
 * export tests open a real picture or video with openStage, which leaves its stage in a shared
 * variable that render reads and afterEach disposes of, so openStage has to come first and one
 * stage is in use at a time. The delivery tests need no stage: they hand a ready file to
 * deliverStory and watch what reaches fetch or IndexedDB in place of the picked one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { largestFileBytes } from '../../src/core/largest-file.ts'
import type { StoryMix } from '../../src/story-camera/sound/audio-mix.ts'
import type { StoryStage } from '../../src/story-camera/story-layer.ts'
import { makeStoryRecorder } from '../../src/story-camera/studio/record-story.ts'
import { deliverStory } from '../../src/story-camera/studio/story-delivery-182.ts'
import { exportStory, type StoryExport } from '../../src/story-camera/studio/story-export-186.ts'
import { createStoryStage } from '../../src/story-camera/studio/story-stage-186.ts'
import { picture, soundFile, surfaceOf, videoFile } from './story-media.ts'

let dialog: HTMLDialogElement
let stage: StoryStage | undefined

beforeEach(async () => {
  document.body.innerHTML = '<dialog><div style="width: 270px; height: 480px"></div><button>Megosztás</button></dialog>'
  dialog = document.querySelector('dialog')!
  dialog.show()
  // The page may only make sound after a press.
  await userEvent.click(dialog.querySelector('button')!)
})

afterEach(() => {
  // The variable is not emptied, so after a test that opened no stage the previous one is disposed
  // of again; dispose has to bear that.
  stage?.dispose()
  vi.restoreAllMocks()
})

/**
 * The stage is made only once the media has loaded, when its size is known. Adding the listener
 * after src is set is early enough, as the event cannot fire before this code gives way.
 */
async function openStage(file: Blob): Promise<HTMLImageElement | HTMLVideoElement> {
  const isVideo = file.type.startsWith('video')
  const media = document.createElement(isVideo ? 'video' : 'img')
  const frame = dialog.querySelector('div')!
  frame.append(media)
  media.src = URL.createObjectURL(file)
  await new Promise((resolve) => media.addEventListener(isVideo ? 'loadeddata' : 'load', resolve, { once: true }))
  stage = createStoryStage(frame, media, () => {})
  return media
}

/**
 * Hands back the promise without waiting for it, so that a test can call the export off or read
 * the percents while it runs. The default signal is never aborted.
 */
const render = (
  media: HTMLImageElement | HTMLVideoElement,
  mix: StoryMix = {},
  signal = new AbortController().signal,
) => {
  const percents: number[] = []
  const exported = exportStory({ media, stage: stage!, mix, signal, progress: (percent) => percents.push(percent) })
  return { exported, percents }
}

test('a still story becomes a picture with its layers where they stood', async () => {
  const media = await openStage(await picture(725, 965, '#0000ff'))
  // x and y are shares of the picture and mark the sticker's middle: a quarter from the left,
  // three quarters down.
  stage!.add({ kind: 'sticker', label: 'Piros', art: surfaceOf(10, 10, '#ff0000'), width: 0.2, x: 0.25, y: 0.75 })
  const { exported, percents } = render(media)
  const { file, poster, name } = await exported
  // A picture is not recorded, so no progress is reported for it.
  expect([file.type, name, percents]).toEqual(['image/jpeg', 'tortenet.jpg', []])

  const [image, cover] = await Promise.all([createImageBitmap(file), createImageBitmap(poster)])
  // Odd sides grow to the next even number: 725 by 965 becomes 726 by 966.
  expect([image.width, image.height]).toEqual([726, 966])
  // The cover keeps the proportions: 216 × 966 / 726 is about 287.4, and the height ends up at the
  // even 288.
  expect([cover.width, cover.height]).toEqual([216, 288])
  const surface = surfaceOf(726, 966).getContext('2d')!
  surface.drawImage(image, 0, 0)
  // JPEG shifts colours a little, so each channel is only asked whether it is above the middle.
  // The fourth answer is the alpha, true for any opaque pixel.
  const at = (x: number, y: number) => [...surface.getImageData(x * 726, y * 966, 1, 1).data].map((part) => part > 127)
  expect(at(0.25, 0.75)).toEqual([true, false, false, true])
  expect(at(0.75, 0.25)).toEqual([false, false, true, true])
})

test('a video keeps its length and gets the music that was laid under it', async () => {
  const media = await openStage(await videoFile())
  // The video has no sound and lasts some 0.8 seconds, the music 0.3. Any tone in the result is
  // therefore the music, and a length above half a second shows that the trimmed music did not
  // shorten the video.
  const { exported, percents } = render(media, {
    volume: 1,
    music: { blob: soundFile(0.3), duration: 0.3, trimmed: true },
  })
  const { file, poster, name } = await exported
  expect(file.type).toMatch(/^video\/(mp4|webm)$/)
  // Cutting six characters off the type leaves the ending: "video/webm" becomes "webm".
  expect(name).toBe(`tortenet.${file.type.slice(6)}`)
  expect(poster.type).toBe('image/jpeg')
  expect(percents.at(-1)).toBe(100)

  // Decoding takes the sound track out of the video file. The context is never rendered, so a
  // single frame is long enough for it.
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(await file.arrayBuffer())
  expect(sound.duration).toBeGreaterThan(0.5)
  expect(Math.max(...sound.getChannelData(0))).toBeGreaterThan(0.1)
})

test('an effect waits for the frame of a video that was just set back', async () => {
  const media = (await openStage(await videoFile())) as HTMLVideoElement
  // Setting the time starts a seek, and until it is over the element has no frame to show. The
  // next line makes sure that the test really begins in that state.
  media.currentTime = 0.2
  expect(media.readyState).toBeLessThan(media.HAVE_CURRENT_DATA)
  const sepia = { id: 'sepia', label: 'Sepia', kind: 'color', colors: ['#fff', '#000'], filter: 'sepia(1)' } as const
  expect(await stage!.prepareEffect(sepia)).toBeTruthy()
})

test('a recording ends with the page in the background, and at once when it is called off', async () => {
  const media = await openStage(await picture(40, 60, '#0000ff'))
  // The trimmed music would make the recording last a minute, so an export that ends sooner was
  // ended by the page or the signal.
  const mix = { music: { blob: soundFile(0.3), duration: 60, trimmed: true } }
  const closed = vi.spyOn(AudioContext.prototype, 'close')
  const stopped = vi.spyOn(MediaStreamTrack.prototype, 'stop')
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  await expect(render(media, mix).exported).rejects.toThrow('A mentés megszakadt a háttérbe lépéskor. Próbáld újra.')
  // A broken-off recording lets go of everything it opened: one audio context and two tracks.
  expect([closed.mock.calls.length, stopped.mock.calls.length]).toEqual([1, 2])

  // Otherwise the second export would end because of the background again and never get as far as
  // the signal.
  hidden.mockRestore()
  const calledOff = new AbortController()
  const { exported, percents } = render(media, mix, calledOff.signal)
  // The first percent shows that the export is under way, so the abort meets a running recording.
  await vi.waitFor(() => expect(percents).toEqual([0]))
  calledOff.abort()
  await expect(exported).rejects.toMatchObject({ name: 'AbortError', message: 'Megszakítva' })
  // Counted together with the first export, so this one has closed its own context too.
  expect(closed).toHaveBeenCalledTimes(2)
})

test('a story is no larger than what can be shared, or is refused before the upload', async () => {
  const stream = surfaceOf(2, 2).captureStream()
  // Asks the recorder for the rates it was really given, picture and sound together.
  const bitsPerSecond = (seconds: number) => {
    const { videoBitsPerSecond, audioBitsPerSecond } = makeStoryRecorder(stream, seconds)
    return videoBitsPerSecond + audioBitsPerSecond
  }
  expect(bitsPerSecond(120)).toBe(bitsPerSecond(10))
  // Up to two minutes the rate stays the same; for longer stories it falls. Bits per second
  // divided by 8, times the seconds, is the expected size in bytes, and it keeps a tenth of the
  // limit in reserve.
  for (const seconds of [180, 600]) expect((bitsPerSecond(seconds) / 8) * seconds).toBeLessThan(0.9 * largestFileBytes)
  expect(() => makeStoryRecorder(stream, 1200)).toThrow('túl hosszú')

  const media = await openStage(await picture(40, 60, '#0000ff'))
  const start = vi.spyOn(MediaRecorder.prototype, 'start')
  const { exported } = render(media, { music: { blob: soundFile(0.3), duration: 60, trimmed: true } })
  await vi.waitFor(() => expect(start).toHaveBeenCalled())
  // A single byte above the limit, passed to the running recorder as if it had been encoded,
  // spares the test from recording that much.
  const data = new Blob([new Uint8Array(largestFileBytes + 1)])
  // The recorder is made inside exportStory; the spy remembers the object on which start was
  // called.
  const recorder = start.mock.contexts[0] as MediaRecorder
  recorder.dispatchEvent(new BlobEvent('dataavailable', { data }))
  await expect(exported).rejects.toThrow('túl hosszú')
})

const source = new Blob(['picked'], { type: 'image/png' })
const encoded: StoryExport = {
  file: new Blob(['rendered'], { type: 'video/webm' }),
  poster: new Blob(['first frame'], { type: 'image/jpeg' }),
  name: 'tortenet.webm',
}

/**
 * deliverStory presses this button itself, so save runs during the delivery. An empty save leaves
 * the upload to the test.
 */
function publishButton(label: string, save: () => void): HTMLButtonElement {
  const button = document.createElement('button')
  button.ariaLabel = label
  button.addEventListener('click', save)
  return button
}

test('the one upload of the picked file carries the rendered story', async () => {
  const network = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ ok: true }))
  const accepted = vi.fn()
  // A Blob put into a form under a name becomes a new File, so the picked file does not arrive as
  // the same object.
  const upload = (file: Blob, address = '?api=story_create') => {
    const form = new FormData()
    for (const name of ['audience', 'members']) form.set(name, '[]')
    form.set('file', file, 'kép.png')
    return fetch(address, { method: 'POST', body: form })
  }
  // Reads the names from the mocked fetch, which lies beneath whatever deliverStory puts over it,
  // and so sees what would really be sent.
  const sent = () => network.mock.calls.map(([, init]) => ((init!.body as FormData).get('file') as File).name)

  const undo = deliverStory(
    publishButton('Azonnali megosztás', () => {}),
    source,
    encoded,
    accepted,
  )
  // Three uploads that must pass unchanged: another file, another api, and the right query on
  // another site.
  await upload(new Blob(['another'], { type: 'image/png' }))
  await upload(source, '?api=upload')
  await upload(source, 'https://elsewhere.example/?api=story_create')
  expect(accepted).not.toHaveBeenCalled()
  await upload(source)
  // The swap is good for one upload. The same file sent again goes out as it was picked.
  await upload(source)
  expect(sent()).toEqual(['kép.png', 'kép.png', 'kép.png', 'tortenet.webm', 'kép.png'])
  const form = network.mock.calls[3]![1]!.body as FormData
  expect((form.get('poster') as File).name).toBe('boritokep.jpg')
  // The acceptance depends on the content of the answer, which is read after the upload has gone
  // out, so it has to be waited for.
  await vi.waitFor(() => expect(accepted).toHaveBeenCalledTimes(1))
  undo()

  // A refusal is no acceptance, and after the undo nothing is swapped, even with somebody else's wrapper on top.
  network.mockImplementation(async () => Response.json({ ok: false }))
  // Here the press of the button uploads at once, and the rendered story has been sent by the time
  // deliverStory returns.
  const takeBack = deliverStory(
    publishButton('Azonnali megosztás', () => void upload(source)),
    source,
    encoded,
    accepted,
  )
  expect(sent().at(-1)).toBe('tortenet.webm')
  const undoLater = deliverStory(
    publishButton('Azonnali megosztás', () => {}),
    source,
    encoded,
    accepted,
  )
  const ours = window.fetch
  // Whoever wrapped fetch later still calls the function beneath, so an undo may not put back an
  // older fetch without removing that wrapper too.
  const onTop: typeof fetch = (...request) => ours(...request)
  window.fetch = onTop
  undoLater()
  takeBack()
  expect(window.fetch).toBe(onTop)
  await upload(source)
  // The second delivery has not sent anything yet, so only its undo keeps it from swapping this
  // upload.
  expect(sent().at(-1)).toBe('kép.png')
  expect(accepted).toHaveBeenCalledTimes(1)
})

test('without stories on the server the device keeps the rendered story', async () => {
  const opening = indexedDB.open('talvenor-android-story-preview')
  // Runs only when the database is first created, so a leftover one would lack nothing but also
  // skip this step. Entries are found by their id.
  opening.onupgradeneeded = () => opening.result.createObjectStore('storyItems', { keyPath: 'id' })
  await new Promise((resolve) => (opening.onsuccess = resolve))
  const database = opening.result
  const store = () => database.transaction('storyItems', 'readwrite').objectStore('storyItems')
  const accepted = vi.fn()
  // Kept so that, once the story is accepted, the test can see that the prototype has its own put
  // again.
  const put = IDBObjectStore.prototype.put
  deliverStory(
    publishButton('Mentés a történethez', () => {
      // An entry with a different file comes first: it must neither be changed nor use up the
      // swap.
      store().put({ id: 'other', kind: 'image', file: new Blob(['x']) })
      store().put({ id: 'edited', kind: 'image', name: 'kép.png', file: source, audience: 'all' })
    }),
    source,
    encoded,
    accepted,
  )
  await vi.waitFor(() => expect(accepted).toHaveBeenCalledTimes(1))
  expect(IDBObjectStore.prototype.put).toBe(put)
  const reading = store().getAll()
  await new Promise((resolve) => (reading.onsuccess = resolve))
  // getAll returns entries in the order of their keys, so "edited" comes before "other" although
  // it was stored second.
  const [edited, other] = reading.result
  // Kind and name follow the rendered file, and the poster is added as the thumbnail. The audience
  // that the member chose stays.
  expect(edited).toMatchObject({ kind: 'video', name: 'tortenet.webm', audience: 'all' })
  expect([await edited.file.text(), await edited.thumbnail.text()]).toEqual(['rendered', 'first frame'])
  expect(await other.file.text()).toBe('x')
  // An open connection would hold up the deletion on the next line.
  database.close()
  indexedDB.deleteDatabase('talvenor-android-story-preview')
})
