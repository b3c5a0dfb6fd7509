/** Music as samples: decoding a file, cutting an excerpt out of it as WAV, and how loud it is where. */

const musicRate = 44_100
const fadeSeconds = 0.007
const headerBytes = 44
const largestWav = 0xffffffff - 36
const slices = 600
const readsPerSlice = 400

/** At 44,100 Hz, with the channels that the file has. */
export const readMusic = async (file: Blob): Promise<AudioBuffer> =>
  new OfflineAudioContext(1, 1, musicRate).decodeAudioData(await file.arrayBuffer())

/** The excerpt between two moments, in seconds, with silent ends so that it can loop. */
export async function clipWav(
  audio: AudioBuffer,
  start: number,
  end: number,
): Promise<{ blob: Blob; duration: number }> {
  const { sampleRate: rate, numberOfChannels } = audio
  const first = Math.round(start * rate)
  const frames = Math.max(1, Math.min(audio.length, Math.round(end * rate)) - first)
  const channels = Math.min(2, numberOfChannels)
  const dataBytes = frames * channels * 2
  if (dataBytes >= largestWav) throw new Error('Válassz rövidebb zenerészletet.')
  const isSurround = numberOfChannels > 2
  const heard = isSurround ? await mixToStereo(audio, first, frames) : audio
  const offset = isSurround ? 0 : first

  const bytes = new DataView(new ArrayBuffer(headerBytes + dataBytes))
  writeHeader(bytes, rate, channels, dataBytes)
  const samples = Array.from({ length: channels }, (_, channel) => heard.getChannelData(channel))
  const fade = Math.max(1, Math.round(rate * fadeSeconds))
  let at = headerBytes
  for (let frame = 0; frame < frames; frame++) {
    const envelope = Math.min(1, frame / fade, (frames - 1 - frame) / fade)
    for (const channel of samples) {
      const sample = (channel[offset + frame] ?? 0) * envelope
      bytes.setInt16(at, Math.round(Math.max(-1, Math.min(1, sample)) * 32_767), true)
      at += 2
    }
  }
  return { blob: new Blob([bytes], { type: 'audio/wav' }), duration: frames / rate }
}

/** The platform knows which speaker goes where. */
function mixToStereo(audio: AudioBuffer, first: number, frames: number): Promise<AudioBuffer> {
  const context = new OfflineAudioContext(2, frames, audio.sampleRate)
  const player = context.createBufferSource()
  player.buffer = audio
  player.connect(context.destination)
  player.start(0, first / audio.sampleRate)
  return context.startRendering()
}

function writeHeader(bytes: DataView, rate: number, channels: number, dataBytes: number): void {
  const letters = (at: number, text: string) =>
    [...text].forEach((letter, i) => bytes.setUint8(at + i, letter.charCodeAt(0)))
  letters(0, 'RIFF')
  bytes.setUint32(4, 36 + dataBytes, true)
  letters(8, 'WAVEfmt ')
  bytes.setUint32(16, 16, true)
  bytes.setUint16(20, 1, true)
  bytes.setUint16(22, channels, true)
  bytes.setUint32(24, rate, true)
  bytes.setUint32(28, rate * channels * 2, true)
  bytes.setUint16(32, channels * 2, true)
  bytes.setUint16(34, 16, true)
  letters(36, 'data')
  bytes.setUint32(40, dataBytes, true)
}

/** As "1:05". */
export const clock = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`

/** As "1:05,3". */
export function musicTime(seconds: number): string {
  const tenths = Math.max(0, Math.round(seconds * 10))
  return `${clock(Math.floor(tenths / 10))},${tenths % 10}`
}

/** How loud the recording is in each of equal slices of it. */
export const wave = (audio: AudioBuffer): number[] =>
  Array.from({ length: slices }, (_, slice) => {
    const from = Math.floor((slice / slices) * audio.length)
    const to = Math.max(from + 1, Math.floor(((slice + 1) / slices) * audio.length))
    return loudness(audio, from, to, readsPerSlice).mean
  })

/** Of some frames between two, evenly apart: a long recording must not hold the page. */
export function loudness(audio: AudioBuffer, from: number, to: number, reads: number): { mean: number; peak: number } {
  const stride = Math.max(1, Math.floor((to - from) / reads))
  let [sum, peak, count] = [0, 0, 0]
  for (let channel = 0; channel < audio.numberOfChannels; channel++) {
    const samples = audio.getChannelData(channel)
    for (let frame = from; frame < to; frame += stride, count++) {
      const size = Math.abs(samples[frame]!)
      sum += size * size
      peak = Math.max(peak, size)
    }
  }
  return { mean: Math.sqrt(sum / count), peak }
}
