/** The story camera with the browser's fake camera: captures, what ends an opening, choosing effects, boomerang, flash. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { largestFileBytes } from '../../src/core/largest-file.ts'
import { kvdAlert } from '../../src/core/layers/dialogs.ts'
import { openStoryCamera } from '../../src/story-camera/camera/camera-185.ts'
import { makeRecorder } from '../../src/story-camera/ground/camera-recorder.ts'
import { makeSurface } from '../../src/story-camera/ground/drawing-surface.ts'

type Hook = () => unknown
/**
 * A hook on the window that the camera takes over while it is open. The tests put an earlier one
 * there to see that it is passed on to and restored.
 */
const page = window as unknown as { kvdPelorixHandleNativeBack?: Hook }
const earlierHook = vi.fn<Hook>(() => 'earlier')

/**
 * Keeps the callbacks in the order they came, because the camera has to be closed before the
 * capture is handed over.
 */
const calls: string[] = []
let captured: { file: File; poster?: Blob | null } | undefined
let catalogue: unknown[] = []
let camera: { close(): void }

const role = <T extends HTMLElement = HTMLButtonElement>(name: string): T =>
  document.querySelector<T>(`.kvd-story-camera [data-role="${name}"]`)!
const shutter = () => role('capture')
const effectButton = (id: string) =>
  role<HTMLElement>('effects').querySelector<HTMLElement>(`[data-effect-id="${id}"]`)!
const isOpen = () => document.querySelector('.kvd-story-camera') !== null
const press = (mode: string) => document.querySelector<HTMLElement>(`button[data-mode="${mode}"]`)!.click()

function open(onCapture?: () => void): void {
  camera = openStoryCamera({
    owner: 'Anna',
    onCapture(file, poster) {
      calls.push('capture')
      captured = { file, poster }
      onCapture?.()
    },
    onGallery: () => calls.push('gallery'),
    onClose: () => calls.push('close'),
  })
}

/**
 * The shutter is disabled until a capture is possible, both after opening and while an effect is
 * being prepared.
 */
const ready = () => vi.waitFor(() => expect(shutter().disabled).toBe(false))

/** Clicks as a finger does: with a count, which scripted clicks lack. */
const tap = (element: HTMLElement) => element.dispatchEvent(new PointerEvent('click', { detail: 1, bubbles: true }))

beforeEach(() => {
  localStorage.clear()
  calls.length = 0
  captured = undefined
  catalogue = []
  page.kvdPelorixHandleNativeBack = earlierHook
  // The catalogue is read at the moment of the call, so a test only has to set it before opening.
  // Each call gets a response of its own, as a body can be read just once.
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(catalogue))
})

afterEach(() => {
  // Some tests have closed the camera already; closing twice does no harm and reports nothing
  // again.
  camera.close()
  vi.restoreAllMocks()
  document.querySelectorAll('dialog').forEach((dialog) => dialog.remove())
})

async function filmOf(file: File): Promise<HTMLVideoElement> {
  const video = document.createElement('video')
  video.src = URL.createObjectURL(file)
  // Loading reports in a later task, so the listener is in time although the source is set first.
  // A film that can't be read leaves the promise open, and the test runs into its time limit.
  await new Promise((resolve) => video.addEventListener('loadedmetadata', resolve))
  return video
}

test('a photo is what the member saw, and reaches a composer that knows where it comes from', async () => {
  open(() => {
    const composer = Object.assign(document.createElement('dialog'), { className: 'kvdChatStoryComposer' })
    document.body.append(composer)
    composer.showModal()
  })
  // Kept from the time the camera is open, to be called once more after it has gone.
  const cameraHook = page.kvdPelorixHandleNativeBack!
  await ready()
  effectButton('circle-fisheye').click()
  await ready()
  tap(shutter())
  await vi.waitFor(() => expect(calls).toEqual(['close', 'capture']))
  expect(captured!.file).toMatchObject({ name: 'tortenet.jpg', type: 'image/jpeg' })
  // Only films come with a poster.
  expect(captured!.poster).toBeUndefined()
  const picture = await createImageBitmap(captured!.file)
  expect([picture.width, picture.height]).toEqual([540, 960])
  // A canvas of one pixel holds just the top left corner of the picture. The round effect leaves
  // it dark, which shows that the effect is in the file and not only on the screen. The limit of
  // 10 allows for what JPEG compression changes.
  const corner = new OffscreenCanvas(1, 1).getContext('2d')!
  corner.drawImage(picture, 0, 0)
  expect(corner.getImageData(0, 0, 1, 1).data[1]).toBeLessThan(10)
  expect(document.querySelector<HTMLElement>('.kvdChatStoryComposer')!.dataset.storyCameraSource).toBe('camera')

  camera.close()
  // The second close adds no call.
  expect(calls).toEqual(['close', 'capture'])
  expect(page.kvdPelorixHandleNativeBack).toBe(earlierHook)
  // Someone may have wrapped the camera's hook and still call it. After the end it hands over to
  // the earlier one, with the same "this".
  expect(cameraHook.call(camera)).toBe('earlier')
  expect(earlierHook.mock.contexts.at(-1)).toBe(camera)
})

test('without a camera the gallery is still there', async () => {
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockRejectedValue(new DOMException('', 'NotAllowedError'))
  open()
  const text = 'A kamera nem érhető el. A Galériából választhatsz.'
  await vi.waitFor(() => expect(role('status').textContent).toBe(text))
  expect(shutter().disabled).toBe(true)
  role('gallery').click()
  expect(calls).toEqual(['close', 'gallery'])
})

test('a camera that answers after the end is switched off', async () => {
  // A real stream, so that its track can tell whether it was stopped.
  const stream = document.createElement('canvas').captureStream()
  let answer: (stream: MediaStream) => void = () => {}
  // Holds the permission back until the camera has been closed.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(new Promise((resolve) => (answer = resolve)))
  open()
  camera.close()
  answer(stream)
  await vi.waitFor(() => expect(stream.getTracks()[0]!.readyState).toBe('ended'))
})

test('Back and Escape close the library first, and nothing while the chat says something above the camera', async () => {
  open()
  const told = kvdAlert('Emlékeztető')
  // While the alert is on top, the hook passes Back on and leaves the camera alone.
  expect([page.kvdPelorixHandleNativeBack!(), isOpen()]).toEqual(['earlier', true])
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
  await told
  // The event that a browser sends to a dialog on Escape.
  const escape = () => document.querySelector('.kvd-story-camera')!.dispatchEvent(new Event('cancel'))
  role('all').click()
  expect(document.activeElement).toBe(role('library-close'))
  escape()
  // Escape closed only the library, and the focus went back to the button that had opened it.
  expect([isOpen(), role('library').hidden, document.activeElement]).toEqual([true, true, role('all')])
  role('all').click()
  // The returned word tells the caller that Back was used up. The first call closes the library,
  // the second the camera.
  expect(page.kvdPelorixHandleNativeBack!()).toBe('thread_closed')
  expect(isOpen()).toBe(true)
  expect(page.kvdPelorixHandleNativeBack!()).toBe('thread_closed')
  expect([isOpen(), calls]).toEqual([false, ['close']])
})

test('the newest choice of an effect counts, and saved effects stand first next time', async () => {
  catalogue = ['one', 'two', 'three'].map((id) => ({ id, label: id, kind: 'color', saturate: 0 }))
  catalogue.push({ id: 'gone', label: 'gone', kind: 'face', image: 'gone.png' })
  // Skips the twelve built-in buttons in front of the catalogue's.
  const ownEffects = () => [...role('effects').children].slice(12).map((button) => (button as HTMLElement).title)
  open()
  await ready()
  await vi.waitFor(() => expect(ownEffects()).toEqual(['one', 'two', 'three', 'gone']))
  // The second click comes before the first effect has failed to load. That late failure must
  // neither replace the newer choice nor show its message.
  effectButton('gone').click()
  effectButton('three').click()
  await ready()
  expect([role('effect-label').textContent, role('status').hidden]).toEqual(['three', true])
  role('favorite').click()
  expect(role('favorite').getAttribute('aria-label')).toBe('Mentett effekt eltávolítása')

  effectButton('gone').click()
  await vi.waitFor(() => expect(role('status').textContent).toBe('Ez az effekt most nem tölthető be.'))
  // Without a newer choice the failure is told, and the camera returns to the plain effect.
  expect([shutter().dataset.effectId, role('selection').hidden]).toEqual(['natural', true])
  camera.close()
  open()
  // The saved effect moves to the front; the rest keep the order of the catalogue.
  await vi.waitFor(() => expect(ownEffects()).toEqual(['three', 'one', 'two', 'gone']))
})

test('the rail chooses what it comes to rest on, but not while a video records', async () => {
  // Taken before the spy replaces it, and later called on mediaDevices, because a browser method
  // refuses any other "this".
  const { getUserMedia } = navigator.mediaDevices
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async (wanted) => {
    // Only the request for sound is refused, so the film has to go on without it.
    if (wanted?.audio) throw new DOMException('', 'NotAllowedError')
    return getUserMedia.call(navigator.mediaDevices, wanted)
  })
  open()
  await ready()
  const rail = role<HTMLElement>('effects')
  // Before the effects are laid out the rail can't scroll, and the position set below would fall
  // back to 0.
  await vi.waitFor(() => expect(rail.scrollWidth).toBeGreaterThan(rail.clientWidth))
  // One effect takes 66 pixels, so 132 brings the third one to rest under the shutter.
  rail.scrollLeft = 2 * 66
  await vi.waitFor(() => expect(shutter().dataset.effectId).toBe('natural-look'))
  press('video')
  await ready()
  tap(shutter())
  await vi.waitFor(() => expect(role('status').textContent).toBe('Felvétel hang nélkül'))
  rail.scrollLeft = 5 * 66
  // The recording keeps its effect, so the rail slides back from the sixth place to the third.
  await vi.waitFor(() => expect(rail.scrollLeft).toBe(2 * 66))
  expect(shutter().dataset.effectId).toBe('natural-look')
  await vi.waitFor(() => expect(role('timer').textContent).toBe('00:01'))
  tap(shutter())
  await vi.waitFor(() => expect(calls).toEqual(['close', 'capture']))
  // Which of the two formats it is depends on what the browser can record.
  expect(captured!.file.name).toMatch(/^tortenet\.(mp4|webm)$/)
  expect(captured!.poster!.type).toBe('image/jpeg')
  const { videoWidth, videoHeight } = await filmOf(captured!.file)
  expect([videoWidth, videoHeight]).toEqual([540, 960])
})

test('a film that is ended before the device has begun to record is there all the same', async () => {
  open()
  await ready()
  press('video')
  await ready()
  tap(shutter())
  // The label changes as soon as a recording is wanted. The press that follows may come before the
  // recorder runs, and must still give a film.
  await vi.waitFor(() => expect(shutter().getAttribute('aria-label')).toBe('Leállítás'))
  tap(shutter())
  await vi.waitFor(() => expect(calls).toEqual(['close', 'capture']))
  expect((await filmOf(captured!.file)).videoWidth).toBe(540)
})

test('a film ends by itself while it can still be shared, and says so before', async () => {
  // The spy lets the call through and only notes the recorder it was made on, which the test then
  // feeds by hand.
  const start = vi.spyOn(MediaRecorder.prototype, 'start')
  open()
  await ready()
  press('video')
  await ready()
  tap(shutter())
  await vi.waitFor(() => expect(role('timer').textContent).toBe('00:01'))
  const recorder = start.mock.contexts[0] as MediaRecorder
  // Pretends that the recorder has delivered this many megabytes. The dispatch returns true, which
  // the loop below counts as one piece.
  const record = (megabytes = 1) => {
    const data = new Blob([new Uint8Array(megabytes * 1024 * 1024)])
    return recorder.dispatchEvent(new BlobEvent('dataavailable', { data }))
  }
  const says = () => role('status').textContent!.startsWith('Mindjárt vége')
  let pieces = 0
  // The limit of 50 ends the loop if the warning never comes. It has to come after more than 40
  // megabytes, while the recording still runs.
  while (!says() && pieces < 50) pieces += Number(record())
  expect(pieces).toBeGreaterThan(40)
  expect(recorder.state).toBe('recording')
  // The press that should have ended it comes at the same moment, and begins no other.
  recorder.addEventListener('stop', () => tap(shutter()))
  while (recorder.state === 'recording') {
    record()
    // Gives pending promise steps a turn between the pieces.
    await Promise.resolve()
  }
  // The picture has turned lively with its last seconds.
  record(2)
  // Another press while the film is being finished; the count of starts shows that it began
  // nothing.
  tap(shutter())
  await vi.waitFor(() => expect(calls).toEqual(['close', 'capture']))
  expect(start).toHaveBeenCalledTimes(1)
  // The 2 megabytes after the stop fit in as well, so the recording must end with some room to
  // spare.
  expect(captured!.file.size).toBeLessThan(largestFileBytes)
})

test('keys choose an effect, begin a film with it and end the film', async () => {
  open()
  await ready()
  press('video')
  shutter().focus()
  await userEvent.keyboard('{ArrowRight}{ArrowRight}')
  await ready()
  // Two steps to the right from the plain effect reach the third one, and the focus stays on the
  // shutter so that the space bar can start the film.
  expect([shutter().dataset.effectId, document.activeElement]).toEqual(['natural-look', shutter()])
  await userEvent.keyboard(' ')
  await vi.waitFor(() => expect(role('timer').textContent).toBe('00:01'))
  await userEvent.keyboard(' ')
  await vi.waitFor(() => expect(calls).toEqual(['close', 'capture']))
})

test('a hidden page ends the camera, but not a video that records', async () => {
  // Until a value is set the spy returns the real one; hide() then changes it and sends the event
  // that goes with it.
  const hidden = vi.spyOn(document, 'hidden', 'get')
  const hide = (value: boolean) => {
    hidden.mockReturnValue(value)
    document.dispatchEvent(new Event('visibilitychange'))
  }
  open()
  await ready()
  press('video')
  tap(shutter())
  await vi.waitFor(() => expect(shutter().getAttribute('aria-label')).toBe('Leállítás'))
  // The recording has been asked for but may not run yet, and must outlast the page being hidden
  // even then.
  hide(true)
  hide(false)
  await vi.waitFor(() => expect(role('timer').textContent).toBe('00:01'))
  camera.close()
  open()
  await ready()
  hide(true)
  // There is no "capture" among the calls: closing the camera threw the first film away.
  expect([isOpen(), calls]).toEqual([false, ['close', 'close']])
})

/**
 * The same pointer id for all events, as from one finger. Down goes to the shutter, but up and
 * cancel go to the window, since the finger may have left the button.
 */
const pointer = (type: string, target: EventTarget) =>
  target.dispatchEvent(new PointerEvent(type, { pointerId: 7, isPrimary: true, bubbles: true, cancelable: true }))

test('a recording without sound names none, or some browsers would wait for it', () => {
  // The stream of a canvas has no sound track, so the audio codec must be cut out of the offered
  // type.
  const silent = makeSurface(2, 2).canvas.captureStream()
  const { mimeType } = makeRecorder(silent, ['video/webm;codecs=vp8,opus'])
  expect(mimeType).toBe('video/webm;codecs=vp8')
})

test('a boomerang plays as long backwards as the shutter was held, and loops in the composer', async () => {
  const video = Object.assign(document.createElement('video'), { className: 'kvdChatStoryMedia', controls: true })
  const composer = Object.assign(document.createElement('dialog'), { className: 'kvdChatStoryComposer' })
  const showComposer = () => {
    video.src = URL.createObjectURL(captured!.file)
    composer.append(video)
    document.body.append(composer)
    composer.showModal()
  }
  open(showComposer)
  await ready()
  press('loop')
  let { dataset } = document.querySelector<HTMLElement>('.kvd-story-camera')!

  pointer('pointerdown', shutter())
  expect(dataset.boomerang).toBe('recording')
  // A cancelled press drops the recording without a message and without closing the camera.
  pointer('pointercancel', window)
  await vi.waitFor(() => expect(dataset.boomerang).toBeUndefined())
  expect(role('status').hidden).toBe(true)

  // A mere tap films on for a moment, whatever becomes of the finger.
  await ready()
  pointer('pointerdown', shutter())
  pointer('pointerup', window)
  pointer('pointercancel', window)
  expect(dataset.boomerang).toBe('recording')
  // Empties the log as well, so that the second boomerang is counted from zero.
  await vi.waitFor(() => expect(calls.splice(0)).toEqual(['close', 'capture']))
  // Half a second there and half back; a busy device begins late.
  expect((await filmOf(captured!.file)).duration).toBeGreaterThan(0.5)
  composer.close()
  video.remove()

  open(showComposer)
  await ready()
  press('loop')
  ;({ dataset } = document.querySelector<HTMLElement>('.kvd-story-camera')!)
  const began = performance.now()
  pointer('pointerdown', shutter())
  await new Promise((resolve) => setTimeout(resolve, 700))
  pointer('pointerup', window)
  // The time really held, which on a slow device is more than the 700 milliseconds waited for.
  const held = (performance.now() - began) / 1000
  expect(dataset.boomerang).toBe('saving')
  await vi.waitFor(() => expect(calls).toEqual(['close', 'capture']))
  expect(captured!.file.name).toMatch(/^boomerang\.(mp4|webm)$/)
  const film = await filmOf(captured!.file)
  expect([film.videoWidth, film.videoHeight]).toEqual([432, 768])
  // There and back would ideally last twice as long. With 0.7 seconds held that is 1.4, and
  // anything above 1.05 passes, which leaves room for a late start.
  expect(film.duration).toBeGreaterThan(1.5 * held)

  await vi.waitFor(() => expect(video.paused).toBe(false))
  // The loop plays by itself like a moving picture, so it has no sound and no controls.
  expect([video.loop, video.muted, video.controls]).toEqual([true, true, false])
  composer.dataset.studioPage = 'text'
  video.pause()
  // The pause event comes later than the call. Only after it can one tell that the composer did
  // not start the film again while a studio page is open.
  await new Promise((resolve) => video.addEventListener('pause', resolve, { once: true }))
  expect(video.paused).toBe(true)
  delete composer.dataset.studioPage
  composer.dispatchEvent(new Event('kvd:studio-resume'))
  expect(video.paused).toBe(false)
})

/** A back camera with a lamp, which sees a wall of the given grey. */
function cameraWithLamp(grey: string, reads = (on: boolean): boolean | undefined => on) {
  const lamp = { on: false, log: [] as boolean[], streams: 0 }
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    const wall = Object.assign(document.createElement('canvas'), { width: 90, height: 160 })
    const context = wall.getContext('2d')!
    const paint = () => {
      context.fillStyle = grey
      context.fillRect(0, 0, 90, 160)
    }
    const stream = wall.captureStream()
    const track = stream.getVideoTracks()[0]!
    // A canvas stream sends frames only when something is painted, so the wall is painted again
    // every 30 milliseconds until the track ends.
    const painting = setInterval(() => (track.readyState === 'live' ? paint() : clearInterval(painting)), 30)
    paint()
    lamp.streams++
    // Properties on the track itself hide the browser's methods of the same names.
    Object.assign(track, {
      getCapabilities: () => ({ torch: true }),
      getSettings: () => ({ facingMode: 'environment', torch: reads(lamp.on) }),
      getConstraints: () => ({}),
      applyConstraints: async ({ advanced }: { advanced: { torch: boolean }[] }) => {
        // The last entry of the advanced list decides, and this is the only place where the lamp
        // changes.
        lamp.on = advanced.at(-1)!.torch
        lamp.log.push(lamp.on)
      },
    })
    return stream
  })
  return lamp
}

/**
 * The labels name the present state first and then what the next press will do.
 */
const flashOn = 'Vaku bekapcsolva. Automatikus vaku beállítása'
const flashAutomatic = 'Automatikus vaku. Vaku kikapcsolása'

async function pressFlash(label: string): Promise<void> {
  // The button is disabled while a switch is under way, and a click in that time would be lost.
  await vi.waitFor(() => expect(role('flash').disabled).toBe(false))
  role('flash').click()
  await vi.waitFor(() => expect(role('flash').getAttribute('aria-label')).toBe(label))
}

test('the flash goes from off to on to automatic, which lights the lamp for photos in the dark only', async () => {
  const lamp = cameraWithLamp('#111')
  open()
  await ready()
  await pressFlash(flashOn)
  await pressFlash(flashAutomatic)
  // On lights the lamp, and going on to automatic puts it out again. Emptying the log leaves only
  // what the photo does.
  expect(lamp.log.splice(0)).toEqual([true, false])
  await ready()
  tap(shutter())
  await vi.waitFor(() => expect(calls).toEqual(['close', 'capture']))
  // The wall is nearly black, so the lamp is lit for the photo and put out afterwards.
  expect(lamp.log).toEqual([true, false])

  const bright = cameraWithLamp('#ddd')
  open()
  await ready()
  await pressFlash(flashOn)
  await pressFlash(flashAutomatic)
  bright.log.length = 0
  await ready()
  tap(shutter())
  // Two calls from the dark photo and two from this one.
  await vi.waitFor(() => expect(calls).toHaveLength(4))
  expect(bright.log).toEqual([])
})

test('a lamp that does not say whether it is on goes out with its stream', async () => {
  // Reports nothing while the lamp is lit, so the camera can't tell that the switch has worked.
  const lamp = cameraWithLamp('#111', (on) => (on ? undefined : false))
  open()
  await ready()
  role('flash').click()
  await vi.waitFor(() => expect(role('status').textContent).toBe('A vakut nem sikerült átkapcsolni.'))
  // The lamp was told to go out, and a second stream has taken the place of the first, with which
  // the camera gets ready again.
  await vi.waitFor(() => expect([lamp.on, lamp.streams]).toEqual([false, 2]))
  await ready()
})
