/**
 * Records a voice message: what the microphone hears becomes a file that the member listens to, throws away or sends to
 * the conversation in which it was begun. How that looks stands in voice-preview.ts.
 */
import { chat } from '../../core/chat.ts'
import { withIndex } from '../../core/device/recording-index.ts'
import { followers } from '../../core/followers.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { newestOnly } from '../../core/newest-only.ts'
import { page } from '../../core/page.ts'
import { kvdQxPauseOtherAudio } from '../../message-view/media/voice-card.ts'
import { kvdQxSendPickedMediaNow, kvdQxWaitForFreeSendSlot, tellBusy } from '../media/media-send.ts'
import type { VoiceFile } from '../sending/send-request.ts'
import { kvdQxChatSoundsV1, soundPause } from './sound-cues.ts'

const unsupported = 'Ezen az eszközön a hangrögzítés nem támogatott.'
const notStarted = 'Nem sikerült elindítani a hangfelvételt. Engedélyezd a mikrofont.'
const isEmpty = 'A hangfelvétel üres lett vagy nem sikerült rögzíteni.'

const formats = ['audio/webm;codecs=opus', 'audio/webm', 'audio/ogg;codecs=opus', 'audio/ogg', 'audio/mp4']

/** In the order in which a type is searched for them. */
const endings: [types: RegExp, ending: string][] = [
  [/ogg/i, 'ogg'],
  [/mp4|m4a/i, 'm4a'],
  [/wav/i, 'wav'],
  [/aac/i, 'aac'],
  [/mpeg|mp3/i, 'mp3'],
]

export const kvdQxVoiceRecorderState = {
  /** Only while it records. */
  mediaRecorder: null as MediaRecorder | null,
  /** In ms. */
  startedAt: 0,
  /** The finished recording. */
  file: null as VoiceFile | null,
  /** Where the recording was begun. */
  conversationId: 0,
}

const state = kvdQxVoiceRecorderState
const starts = newestOnly()
const changes = followers()
/** Called after every change of the record. */
export const onRecorderChange = changes.add

function change(fields: Partial<typeof kvdQxVoiceRecorderState>): void {
  Object.assign(state, fields)
  changes.tell()
}

/** A finished recording makes room for the new one. */
export async function kvdQxStartVoiceRecording(): Promise<void> {
  const conversation = chat.current
  const isLocked = (page.voiceRecBtn as HTMLButtonElement | null)?.disabled !== false
  if (!conversation || isLocked || state.mediaRecorder || soundPause.kvdQxSoundRecordingPendingV1) return
  if (!navigator.mediaDevices?.getUserMedia || !window.MediaRecorder) return void kvdAlert(unsupported)
  const isMine = starts.begin()
  soundPause.kvdQxSoundRecordingPendingV1 = true
  kvdQxChatSoundsV1.stop()
  kvdQxPauseOtherAudio()
  kvdQxVoiceRecorderReset()
  let microphone: MediaStream | undefined
  try {
    microphone = await navigator.mediaDevices.getUserMedia({ audio: true })
    if (isMine()) record(microphone, conversation)
    else release(microphone)
  } catch {
    release(microphone)
    if (isMine()) void kvdAlert(notStarted)
  }
  if (isMine()) soundPause.kvdQxSoundRecordingPendingV1 = false
}

function release(microphone?: MediaStream): void {
  for (const track of microphone?.getTracks() ?? []) track.stop()
}

function record(microphone: MediaStream, conversationId: number): void {
  const mimeType = formats.find((format) => MediaRecorder.isTypeSupported(format))
  const mediaRecorder = new MediaRecorder(microphone, { mimeType })
  const chunks: Blob[] = []
  mediaRecorder.addEventListener('dataavailable', ({ data }) => data.size && chunks.push(data))
  // It also stops by itself, when the microphone is pulled out.
  mediaRecorder.addEventListener('stop', () => {
    release(microphone)
    if (state.mediaRecorder === mediaRecorder) void kvdQxVoiceRecorderFinalize(mediaRecorder, chunks)
  })
  mediaRecorder.start(250)
  change({ mediaRecorder, startedAt: Date.now(), conversationId })
}

async function kvdQxVoiceRecorderFinalize(mediaRecorder: MediaRecorder, chunks: Blob[]): Promise<void> {
  const type = mediaRecorder.mimeType || chunks[0]?.type || 'audio/webm'
  const seconds = Math.max(1, Math.round((Date.now() - state.startedAt) / 1000))
  const ending = endings.find(([types]) => types.test(type))?.[1] ?? 'webm'
  const recording = await withIndex(new Blob(chunks))
  if (state.mediaRecorder !== mediaRecorder) return
  const file: VoiceFile = new File([recording], `hanguzenet_${Date.now()}_${seconds}s.${ending}`, { type })
  file._kvdVoiceDuration = seconds
  if (file.size) return change({ mediaRecorder: null, file })
  kvdQxVoiceRecorderReset()
  void kvdAlert(isEmpty)
}

export function kvdQxStopVoiceRecording(): void {
  if (state.mediaRecorder?.state === 'recording') state.mediaRecorder.stop()
}

/** Throws the recording away, whether it still waits for the microphone, runs or is finished. */
export function kvdQxCancelVoiceRecording(): void {
  starts.end()
  soundPause.kvdQxSoundRecordingPendingV1 = false
  kvdQxVoiceRecorderReset()
}

function kvdQxVoiceRecorderReset(): void {
  const { mediaRecorder } = state
  change({ mediaRecorder: null, startedAt: 0, file: null, conversationId: 0 })
  // Its data belongs to nobody any more.
  if (mediaRecorder?.state === 'recording') mediaRecorder.stop()
}

/** Other files may be on their way: if they take too long, the recording stays where it is. */
export async function kvdQxSendRecordedVoiceMessage(): Promise<void> {
  const { file, conversationId } = state
  if (!file) return
  const isFree = await kvdQxWaitForFreeSendSlot()
  if (state.file !== file) return
  if (!isFree) return tellBusy()
  kvdQxVoiceRecorderReset()
  await kvdQxSendPickedMediaNow([file], page.voiceRecBtn, conversationId)
}
