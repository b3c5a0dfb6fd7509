/**
 * A story's sound: the records of its mix, and the audio graph that plays it, for the ear in the mixer and for the
 * recorder in the export. Up to three channels, of which the music loops and the voice-over plays once.
 */

export interface StoryMix {
  /** Level of a video's own sound. */
  volume?: number
  music?: StoryMusicTrack
  voice?: StoryVoiceTrack
}

interface Track {
  blob?: Blob
  /** In seconds. */
  duration?: number
  /** Level in the mix. */
  gain?: number
  name?: string
}

export interface StoryVoiceTrack extends Track {}

export interface StoryMusicTrack extends Track {
  /** Set on every excerpt that the editor made. */
  trimmed?: boolean
  artist?: string
  /** The excerpt's bounds in the full recording, in seconds. */
  start?: number
  end?: number
  /** How far into the full recording the edited audio began, in seconds. */
  sourceOffset?: number
  sourceId?: string
  catalogId?: string
  sourceUrl?: string
  /** The stored original: 64 hexadecimal digits. */
  sourceKey?: string
  /** Which sticker shows it. */
  style?: string
  cover?: HTMLCanvasElement | Blob | string | null
  /** Where its sticker stood when the editor was opened. */
  placement?: { x: number; y: number; scale: number; angle: number }
  id?: string
  owner?: string
  savedAt?: number
}

export interface StoryAudioMix {
  /** At a time of the context's clock, from a moment of the story. Only the first call counts. */
  start(when?: number, offset?: number): void
  setGain(key: ChannelKey, amount: unknown): void
  stop(): void
}

export type ChannelKey = 'original' | 'music' | 'voice'

interface Channel {
  key: ChannelKey
  source: AudioNode
  level: number
  gain: GainNode
  /** Music and voice only. */
  envelope?: GainNode
  duration: number
  started?: boolean
}

const stillSeconds = 10
const attackSeconds = 0.007
const releaseSeconds = 0.012
const levelChangeSeconds = 0.008

/** A level from outside: between 0 and 1, full when it is no number. */
export const level = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.min(1, Math.max(0, value)) : 1

/** How long a still picture shows that has this sound, in seconds. */
export function storyStillDuration({ music, voice }: StoryMix = {}): number {
  const excerpt = music?.trimmed && music.duration! > 0 ? music.duration! : stillSeconds
  return Math.max(excerpt, Number(voice?.duration) || 0)
}

const decoded = new WeakMap<Blob, Promise<AudioBuffer>>()

/** Decodes a recording once in the page's life. A failure is forgotten, so that the next use tries again. */
export function audioBuffer(context: BaseAudioContext, blob: Blob): Promise<AudioBuffer> {
  const known = decoded.get(blob)
  if (known) return known
  const decoding = blob.arrayBuffer().then((bytes) => context.decodeAudioData(bytes))
  decoded.set(blob, decoding)
  decoding.catch(() => decoded.delete(blob))
  return decoding
}

export async function createStoryAudioMix(
  context: BaseAudioContext,
  mix: StoryMix | null | undefined,
  original: AudioNode | null | undefined,
  destination: AudioNode = context.destination,
): Promise<StoryAudioMix> {
  const channels: Channel[] = []
  if (original) channels.push(channel('original', original, mix?.volume, 0))
  for (const key of ['music', 'voice'] as const) {
    const track = mix?.[key]
    if (!track?.blob) continue
    const source = context.createBufferSource()
    source.buffer = await audioBuffer(context, track.blob)
    source.loop = key === 'music'
    channels.push(channel(key, source, track.gain, source.buffer.duration))
  }
  const limiter = channels.length > 1 ? createLimiter(context, destination) : null
  for (const each of channels) connect(each, limiter?.input ?? destination)
  let phase: 'ready' | 'running' | 'stopped' = 'ready'

  return {
    start(when = context.currentTime, offset = 0) {
      if (phase !== 'ready') return
      phase = 'running'
      const time = Math.max(when, context.currentTime)
      for (const each of channels) startChannel(each, time, offset)
    },
    setGain(key, amount) {
      const changed = channels.find((each) => each.key === key)
      if (!changed || phase === 'stopped') return
      changed.level = level(amount)
      if (phase === 'running') changed.gain.gain.setTargetAtTime(changed.level, context.currentTime, levelChangeSeconds)
      else if (changed.envelope) changed.gain.gain.value = changed.level
    },
    stop() {
      if (phase === 'stopped') return
      phase = 'stopped'
      for (const each of channels) stopChannel(each)
      limiter?.disconnect()
    },
  }

  function channel(key: ChannelKey, source: AudioNode, amount: unknown, duration: number): Channel {
    return { key, source, level: level(amount), gain: context.createGain(), duration }
  }

  /** The video's own sound stays silent until the mix starts: its element may play before. */
  function connect(each: Channel, output: AudioNode): void {
    each.source.connect(each.gain)
    each.gain.gain.value = each.key === 'original' ? 0 : each.level
    if (each.key === 'original') return void each.gain.connect(output)
    each.envelope = context.createGain()
    each.envelope.gain.value = 0
    each.gain.connect(each.envelope).connect(output)
  }
}

function startChannel(each: Channel, time: number, offset: number): void {
  each.gain.gain.setValueAtTime(each.level, time)
  if (!each.envelope) return
  const looping = each.key === 'music'
  const position = looping ? offset % each.duration : offset
  const remaining = each.duration - position
  if (!(remaining > 0)) return
  const { gain } = each.envelope
  gain.setValueAtTime(0, time)
  gain.linearRampToValueAtTime(1, time + Math.min(attackSeconds, remaining / 4))
  if (!looping) {
    gain.setValueAtTime(1, time + remaining - Math.min(releaseSeconds, remaining / 4))
    gain.linearRampToValueAtTime(0, time + remaining)
  }
  ;(each.source as AudioBufferSourceNode).start(time, position)
  each.started = true
}

/** A video's own sound is only unplugged: it belongs to the caller, who may use it again. */
function stopChannel(each: Channel): void {
  if (each.started) (each.source as AudioBufferSourceNode).stop()
  each.source.disconnect(each.gain)
  each.gain.disconnect()
  each.envelope?.disconnect()
}

const curvePoints = 4097
const headroom = 3
const knee = 0.85

/** Unity up to the knee, then a soft bend towards full scale. */
const peakCurve = Float32Array.from({ length: curvePoints }, (_, point) => {
  const sum = headroom * (point / ((curvePoints - 1) / 2) - 1)
  const size = Math.abs(sum)
  if (size <= knee) return sum
  return Math.sign(sum) * (knee + (1 - knee) * Math.tanh((size - knee) / (1 - knee)))
})

/** Three full channels together would be cut off hard at the output. */
function createLimiter(context: BaseAudioContext, destination: AudioNode) {
  const input = context.createGain()
  const shaper = context.createWaveShaper()
  input.gain.value = 1 / headroom
  shaper.curve = peakCurve
  input.connect(shaper).connect(destination)
  return {
    input,
    disconnect() {
      input.disconnect()
      shaper.disconnect()
    },
  }
}
