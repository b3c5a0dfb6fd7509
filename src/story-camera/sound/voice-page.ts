/** The voice-over: a member speaks while the story plays without its sound. */
import microphoneIcon from '../../../art/icons/microphone.svg'
import stopIcon from '../../../art/icons/stop.svg'
import { icon } from '../../core/icons.ts'
import { fill, html } from '../../core/text.ts'
import { whenPageRests } from '../ground/page-rest.ts'
import { audioBuffer, level, type StoryVoiceTrack } from './audio-mix.ts'
import { clock } from './clip-wav.ts'
import type { SoundPanel, StartPage } from './sound-panel.ts'

/**
 * One attempt at recording, from the press of the button to the take or the failure. The optional
 * fields fill in step by step as the microphone opens and the recorder starts, so release and
 * abandonVoice must cope with their absence.
 */
interface Capture {
  phase: 'request' | 'recording' | 'stopping'
  chunks: Blob[]
  startedAt: number
  microphone?: MediaStream
  recorder?: MediaRecorder
  timer?: ReturnType<typeof setInterval>
}

/**
 * In order of preference: startRecorder takes the first that the browser supports. When it
 * supports none, mimeType stays undefined and the browser picks a format itself.
 */
const formats = ['audio/webm;codecs=opus', 'audio/mp4', 'audio/ogg;codecs=opus', 'audio/webm']
const chunkMs = 180
const tickMs = 100

const prompts = {
  request: 'Mikrofon megnyitása…',
  recording: 'Felvétel leállítása',
  stopping: 'Felvétel mentése…',
}

export const voicePage =
  (panel: SoundPanel): StartPage =>
  (over) => {
    const { root, preview, audition, mix, notice } = panel
    const area = root.querySelector<HTMLElement>('.mx-panel')!
    const done = root.querySelector<HTMLButtonElement>('.mx-done')!
    const frame = root.querySelector<HTMLButtonElement>('.mx-frame')!
    fill(
      area,
      html`
        <h2>Szinkron</h2>
        <output class="mx-time"></output>
        <button type="button" class="mx-record"></button>
        <div class="mx-review">${audition.button('take', 'Felvétel')}Felvétel meghallgatása</div>
      `,
    )
    const record = area.querySelector<HTMLButtonElement>('.mx-record')!
    const review = area.querySelector<HTMLElement>('.mx-review')!
    const time = area.querySelector('output')!
    // The attempt that counts now, or null. Code that waits or is called back holds its own
    // attempt as "mine" and compares it with this one; if they differ, the attempt was abandoned
    // and may no longer touch the page.
    let capture: Capture | null = null
    // The last good recording made on this page. It reaches the mix through accept alone, so
    // leaving by another way keeps the former voice.
    let take: StoryVoiceTrack | null = null

    done.ariaLabel = 'Felvétel használata'
    done.addEventListener('click', accept, { signal: over })
    area.addEventListener('click', press, { signal: over })
    panel.visual?.addEventListener('ended', finishRecording, { signal: over })
    whenPageRests(rest, over)
    // The frame button lies outside the area that this page fills, and renderVoice disables it
    // during a capture, so it has to be given back here.
    over.addEventListener('abort', () => {
      abandonVoice()
      frame.disabled = false
    })
    renderVoice()
    preview.rewind()
    return () => panel.open('mixer')

    function renderVoice(): void {
      const phase = capture?.phase
      const prompt = phase ? prompts[phase] : 'Felvétel indítása'
      // This keeps accept sound: it reads the take without a check, and the button works only when
      // there is a take and no capture is running.
      done.disabled = Boolean(capture || !take)
      frame.disabled = Boolean(capture)
      root.dataset.take = String(Boolean(take))
      review.hidden = Boolean(capture || !take)
      // Only a running recording can be stopped by the button. While the permission is asked for
      // or the take is being decoded, a press would have nothing to act on.
      record.disabled = phase === 'request' || phase === 'stopping'
      record.dataset.recording = String(phase === 'recording')
      record.ariaLabel = prompt
      fill(record, html`<span class="mx-record-sign">${icon(phase ? stopIcon : microphoneIcon)}</span>${prompt}`)
      // During a capture tick writes the time, so a render must not overwrite it with the length
      // of an older take.
      if (!capture) time.value = clock(take?.duration ?? 0)
      // A disabled button gives the focus away.
      if (!record.disabled && !root.matches(':has(:focus)')) record.focus({ preventScroll: true })
    }

    function press({ target }: Event): void {
      // The press may land on the icon inside a button. The audition button is hidden until there
      // is a take, which is why the take is used unchecked below.
      const button = (target as Element).closest('button')
      if (button?.matches('.mx-audition')) audition.listen('take', take!)
      else if (button && capture) finishRecording()
      else if (button) void recordVoice()
    }

    function accept(): void {
      mix.voice = take!
      panel.open('mixer')
    }

    async function recordVoice(): Promise<void> {
      audition.stop()
      preview.pause()
      notice('')
      if (!navigator.mediaDevices?.getUserMedia || !window.MediaRecorder)
        return notice('A mikrofonos felvétel ezen az eszközön nem érhető el.')
      // Set before the first wait, so that leaving the page or going to the background during the
      // permission prompt can replace it and be noticed afterwards.
      const mine: Capture = (capture = { phase: 'request', chunks: [], startedAt: 0 })
      time.value = clock(0)
      renderVoice()
      try {
        const microphone = await navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: true } })
        mine.microphone = microphone
        // The permission may come after the attempt was abandoned. abandonVoice had no stream to
        // stop at that time, so the one that has just arrived must be closed here or the
        // microphone would stay on.
        if (capture !== mine) return release(mine)
        startRecorder(mine, microphone)
      } catch (failure) {
        const isRefused = (failure as Error).name === 'NotAllowedError'
        fail(mine, isRefused ? 'A felvételhez engedélyezd a mikrofon használatát.' : unavailable)
      }
    }

    // Anything thrown in here lands in the catch of recordVoice, which closes the microphone
    // through fail. The handlers are set before the start so that no event is missed.
    function startRecorder(mine: Capture, microphone: MediaStream): void {
      const mimeType = formats.find((format) => MediaRecorder.isTypeSupported(format))
      const recorder = (mine.recorder = new MediaRecorder(microphone, { mimeType }))
      recorder.ondataavailable = ({ data }) => void (data.size && mine.chunks.push(data))
      recorder.onstop = () => void keepTake(mine)
      recorder.onerror = () => fail(mine, 'A mikrofonos felvétel megszakadt. Próbáld újra.')
      recorder.start(chunkMs)
      mine.phase = 'recording'
      mine.startedAt = performance.now()
      mine.timer = setInterval(() => tick(mine), tickMs)
      renderVoice()
      void preview.play(0, true)
    }

    function tick(mine: Capture): void {
      // Measured from the start rather than counted in ticks, so late ticks add no error: started
      // at 1000 ms and read at 3500 ms, it gives 2.5 s. A story of unknown length sets no limit
      // here.
      const seconds = (performance.now() - mine.startedAt) / 1000
      time.value = clock(seconds)
      if (seconds >= (preview.knownLength() ?? Infinity)) finishRecording()
    }

    // The button, the clock and the end of the visual can all ask for this, even nearly together.
    // The phase lets the first one through and turns the others into no-ops.
    function finishRecording(): void {
      if (capture?.phase !== 'recording') return
      const mine = capture
      mine.phase = 'stopping'
      preview.pause()
      renderVoice()
      try {
        // The recorder still delivers its last chunk and then its stop event, which leads to
        // keepTake. The microphone can therefore be released right below without waiting for the
        // take.
        mine.recorder!.stop()
      } catch {
        fail(mine, 'A felvétel megszakadt. Próbáld újra.')
      }
      release(mine)
    }

    // Runs whenever the recorder stops: on request, by itself when its tracks end, or after an
    // abandonment, in which case the chunks are dropped.
    async function keepTake(mine: Capture): Promise<void> {
      release(mine)
      if (capture !== mine) return
      preview.pause()
      const type = mine.recorder!.mimeType || mine.chunks[0]?.type || 'audio/webm'
      const blob = new Blob(mine.chunks, { type })
      try {
        // Decoding gives the true length and also proves that the recording can be read. A failure
        // leaves the former take as it was.
        const { duration } = await audioBuffer(panel.getContext(), blob)
        // The page may have been left during the decoding.
        if (capture !== mine) return
        // A new recording keeps the volume that was set for the voice already in the mix.
        take = { blob, name: 'Saját szinkron', gain: level(mix.voice?.gain), duration }
        notice('')
      } catch {
        if (capture !== mine) return
        notice('A felvétel túl rövid vagy nem olvasható. Próbáld újra.')
      }
      capture = null
      renderVoice()
    }

    // A late failure of an abandoned attempt just frees its devices; it must not disturb a newer
    // one or show a message.
    function fail(mine: Capture, text: string): void {
      if (capture !== mine) return release(mine)
      abandonVoice()
      preview.pause()
      renderVoice()
      notice(text)
    }

    // Without a capture nothing happens, so a finished take survives a visit to the background.
    function rest(): void {
      if (!capture) return
      abandonVoice()
      renderVoice()
      notice('A felvétel megszakadt a háttérbe lépéskor.')
    }

    /** The recorder's last words find a capture that no longer counts. */
    function abandonVoice(): void {
      const mine = capture
      capture = null
      if (!mine) return
      // While the permission is still being asked for there is no recorder, and the optional call
      // does nothing.
      if (mine.recorder?.state !== 'inactive') mine.recorder?.stop()
      release(mine)
    }
  }

const unavailable = 'A mikrofon nem érhető el. Próbáld újra.'

/**
 * May run at any stage and more than once for the same capture: clearing a missing timer and
 * stopping a stopped track have no effect.
 */
function release({ microphone, timer }: Capture): void {
  clearInterval(timer)
  for (const track of microphone?.getTracks() ?? []) track.stop()
}
