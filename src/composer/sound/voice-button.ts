/**
 * The record button. A finger or a pen holds it for as long as it records; with a mouse or a keyboard one press begins
 * and the next one ends.
 */
import { sinceMs, stretch } from '../../core/clock.ts'
import { page } from '../../core/page.ts'
import { kvdQxVoiceRecorderOpenSheet } from './voice-preview.ts'
import {
  kvdQxCancelVoiceRecording,
  kvdQxStartVoiceRecording,
  kvdQxStopVoiceRecording,
  kvdQxVoiceRecorderState as recorder,
} from './voice-recorder.ts'

/** Less would hold no sound at all. */
const shortestMs = 360
/** The browser makes a click of each touch, some time after it. */
const clickOfTouchMs = 900

let heldPointer: number | undefined
/** After a touch, whose click is none. */
const touched = stretch()

export function installVoiceButton(): void {
  const button = page.voiceRecBtn
  if (!button) return
  button.addEventListener('pointerdown', kvdQxVoiceHoldStart)
  // A pen that has left the button is lifted elsewhere.
  document.addEventListener('pointerup', (release) => kvdQxVoiceHoldStop(release, false))
  button.addEventListener('lostpointercapture', (release) => kvdQxVoiceHoldStop(release, false))
  button.addEventListener('pointercancel', (release) => kvdQxVoiceHoldStop(release, true))
  // The browser's own menu for a held finger would end the hold.
  button.addEventListener('contextmenu', (menu) => heldPointer !== undefined && menu.preventDefault())
  button.addEventListener('click', () => {
    if (touched.runs()) return
    if (recorder.mediaRecorder) kvdQxStopVoiceRecording()
    else if (recorder.file) kvdQxVoiceRecorderOpenSheet()
    else void kvdQxStartVoiceRecording()
  })
}

function kvdQxVoiceHoldStart(press: PointerEvent): void {
  if (press.pointerType === 'mouse' || press.button > 0) return
  press.preventDefault()
  heldPointer = press.pointerId
  touched.begin(clickOfTouchMs)
  if (!recorder.file) void kvdQxStartVoiceRecording()
}

/** A finger that goes before the microphone is allowed changes nothing: the next press ends the recording. */
function kvdQxVoiceHoldStop({ pointerId }: PointerEvent, isCancelled: boolean): void {
  if (heldPointer !== pointerId) return
  heldPointer = undefined
  touched.begin(clickOfTouchMs)
  const { mediaRecorder, startedAt, file } = recorder
  if (isCancelled) {
    // A finished recording is none of this press's business.
    if (!file) kvdQxCancelVoiceRecording()
  } else if (mediaRecorder) {
    const stop = () => recorder.mediaRecorder === mediaRecorder && kvdQxStopVoiceRecording()
    setTimeout(stop, shortestMs - sinceMs(startedAt))
  }
}
