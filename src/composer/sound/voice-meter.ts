/** The bars beside a voice: they rise with what the microphone hears or the player plays. */
import { guardAsync } from '../../core/guard.ts'

/** In px, for a voice that rests; the pattern repeats. */
const restingHeights = [7, 12, 18, 24, 13, 9, 20, 28, 16, 11, 22, 15, 8, 19, 26, 14, 10, 23, 17, 12, 21, 9]

/** Speech has next to nothing in the lowest and in the highest part of the spectrum. */
const firstBin = 2
const usedPart = 0.82

let context: AudioContext | undefined
let frame = 0
let unplug = () => {}

/** A player is led through its analyser for good: browsers allow that once for each. */
const players = new WeakMap<HTMLMediaElement, AnalyserNode>()

export function kvdQxVoiceMeterStartFromStream(microphone: MediaStream, bars: HTMLElement[]): void {
  const audio = (context ??= new AudioContext())
  const source = audio.createMediaStreamSource(microphone)
  const analyser = analyserOf(source)
  start(analyser, bars)
  unplug = () => source.disconnect()
}

export function kvdQxVoiceMeterStartFromAudio(player: HTMLMediaElement, bars: HTMLElement[]): void {
  const audio = (context ??= new AudioContext())
  let analyser = players.get(player)
  if (!analyser) {
    analyser = analyserOf(audio.createMediaElementSource(player))
    analyser.connect(audio.destination)
    players.set(player, analyser)
  }
  start(analyser, bars)
}

function analyserOf(source: AudioNode): AnalyserNode {
  const analyser = new AnalyserNode(source.context, { fftSize: 256, smoothingTimeConstant: 0.7 })
  source.connect(analyser)
  return analyser
}

/** One at a time: whatever ran before ends. */
function start(analyser: AnalyserNode, bars: HTMLElement[]): void {
  kvdQxVoiceMeterStop(bars)
  void guardAsync(() => context?.resume())
  const spectrum = new Uint8Array(analyser.frequencyBinCount)
  const wave = new Uint8Array(analyser.fftSize)
  const loop = () => {
    analyser.getByteFrequencyData(spectrum)
    analyser.getByteTimeDomainData(wave)
    render(bars, spectrum, wave)
    frame = requestAnimationFrame(loop)
  }
  loop()
}

function render(bars: HTMLElement[], spectrum: Uint8Array, wave: Uint8Array): void {
  const loudness = Math.min(1, 5.8 * Math.sqrt(mean(wave, (byte) => ((byte - 128) / 128) ** 2)))
  const used = Math.floor(usedPart * spectrum.length) - firstBin
  for (const [at, bar] of bars.entries()) {
    const from = firstBin + Math.floor((at / bars.length) * used)
    const to = firstBin + Math.floor(((at + 1) / bars.length) * used)
    const level = mean(spectrum.subarray(from, Math.max(from + 1, to)), (byte) => byte / 255)
    const shaped = Math.min(1, 0.82 * level + 0.42 * loudness) ** 0.58
    bar.style.height = `${Math.round(5 + 28 * shaped)}px`
    bar.style.opacity = String(0.42 + Math.min(0.58, 0.75 * shaped))
  }
}

const mean = (bytes: Uint8Array, value: (byte: number) => number): number =>
  bytes.reduce((sum, byte) => sum + value(byte), 0) / bytes.length

/** The bars come to rest. */
export function kvdQxVoiceMeterStop(bars: HTMLElement[]): void {
  cancelAnimationFrame(frame)
  void guardAsync(() => context?.suspend())
  unplug()
  unplug = () => {}
  for (const [at, bar] of bars.entries()) {
    bar.style.height = `${restingHeights[at % restingHeights.length]}px`
    bar.style.opacity = ''
  }
}
