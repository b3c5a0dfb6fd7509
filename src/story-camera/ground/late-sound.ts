/**
 * The sound of a recording, in time with its picture. Chromium lets both tracks of an MP4 begin at nought and leaves out
 * the first moment of Opus: what is recorded as it comes is heard before it is seen.
 */
import { wait } from '../../core/clock.ts'

/** By so much; measured with flashes and beeps. */
const aheadSeconds = 0.11
const longestStartMs = 300

/** Where recordings can be MP4 they are, and with AAC where there is that. */
const isAhead = (): boolean =>
  MediaRecorder.isTypeSupported('video/mp4;codecs=opus') && !MediaRecorder.isTypeSupported('video/mp4;codecs=mp4a.40.2')

/** What a recording takes its sound from: connect to the node, and give the recorder the tracks. */
export function soundForRecording(context: AudioContext): { node: AudioNode; tracks: MediaStreamTrack[] } {
  const recording = context.createMediaStreamDestination()
  const tracks = recording.stream.getAudioTracks()
  if (!isAhead()) return { node: recording, tracks }
  const node = context.createDelay()
  node.delayTime.value = aheadSeconds
  node.connect(recording)
  return { node, tracks }
}

export interface RecordedSound {
  tracks: MediaStreamTrack[]
  end(): void
}

/** The microphone's sound for a recording that begins now. */
export async function microphoneInTime(microphone: MediaStream | null): Promise<RecordedSound> {
  const asItIs = { tracks: microphone?.getAudioTracks() ?? [], end() {} }
  if (!microphone || !isAhead()) return asItIs
  const context = new AudioContext()
  // Where the page may not make sound yet, it stands still: better early than none.
  await Promise.race([context.resume(), wait(longestStartMs)])
  if (context.state !== 'running') {
    void context.close()
    return asItIs
  }
  const { node, tracks } = soundForRecording(context)
  context.createMediaStreamSource(microphone).connect(node)
  return { tracks, end: () => void context.close() }
}
