/** The part of a recording that a story plays, in seconds, and the stretch around it that the timeline shows. */
import { clamp } from '../../core/clamp.ts'
import { wave } from './story-music-clip-186.ts'

export interface Excerpt {
  /** The recording's. */
  readonly duration: number
  /** The shortest excerpt. */
  readonly minimum: number
  start: number
  end: number
  /** The timeline's first second and its length; it may reach beyond the recording. */
  from: number
  span: number
}

export type Handle = 'start' | 'end' | 'move'

const usualLength = 10
/** Of the timeline's width. */
const excerptPart = 0.46

interface Range {
  start?: number
  end?: number
}

/** An earlier range is taken up where it fits the recording. */
export function createExcerpt(music: AudioBuffer, storyLength: number, { start, end }: Range): Excerpt {
  const { duration, sampleRate } = music
  const minimum = Math.min(1, duration)
  const excerpt: Excerpt = { duration, minimum, start: 0, end: 0, from: 0, span: 0 }
  const isEarlier = start! >= 0 && end! > start! && end! <= duration + 1 / sampleRate
  if (isEarlier) {
    excerpt.start = clamp(start!, 0, duration - minimum)
    excerpt.end = clamp(end!, excerpt.start + minimum, duration)
  } else excerpt.end = clamp(storyLength || usualLength, minimum, duration)
  centerView(excerpt)
  return excerpt
}

export const lengthOf = ({ start, end }: Excerpt): number => end - start

export function moveTo(excerpt: Excerpt, start: number, length = lengthOf(excerpt)): void {
  excerpt.start = clamp(start, 0, Math.max(0, excerpt.duration - length))
  excerpt.end = Math.min(excerpt.duration, excerpt.start + length)
}

export function editEdge(excerpt: Excerpt, handle: Handle, time: number): void {
  const { start, end, minimum, duration } = excerpt
  if (handle === 'start') excerpt.start = clamp(time, 0, end - minimum)
  else if (handle === 'end') excerpt.end = clamp(time, start + minimum, duration)
  else moveTo(excerpt, time)
}

export function centerView(excerpt: Excerpt): void {
  excerpt.span = lengthOf(excerpt) / excerptPart
  excerpt.from = (excerpt.start + excerpt.end - excerpt.span) / 2
}

const mostHighlights = 3

/** The middles of the loudest stretches of a length, well apart, in the order in which they sound. */
export function highlights(music: AudioBuffer, length: number): number[] {
  const { duration } = music
  const loudness = wave(music)
  const count = loudness.length
  const window = Math.max(1, Math.round((length / duration) * count))
  const candidates = Array.from({ length: count - window + 1 }, (_, first) => ({
    centre: clamp(((first + window / 2) / count) * duration, length / 2, duration - length / 2),
    energy: loudness.slice(first, first + window).reduce((sum, value) => sum + value ** 2, 0),
  }))
  const apart = Math.max(0.6 * length, 0.105 * duration)
  const accepted: number[] = []
  for (const { centre } of candidates.sort((a, b) => b.energy - a.energy)) {
    if (accepted.every((other) => Math.abs(other - centre) >= apart)) accepted.push(centre)
    if (accepted.length === mostHighlights) break
  }
  return accepted.sort((a, b) => a - b)
}
