/**
 * From a chosen track or file to what the excerpt editor needs: the whole recording, decoded. An excerpt remembers where
 * its recording is; when that is out of reach, the excerpt itself is cut further.
 */
import type { StoryMusicTrack } from './audio-mix.ts'
import { builtInCover } from './music-list.ts'
import { readMusic, readOriginal } from './story-music-clip-186.ts'
import { localMusicTags, type MusicListEntry } from './story-music-library-186.ts'

/** Times are those of the decoded recording. */
export interface MusicEditSource extends StoryMusicTrack {
  buffer: AudioBuffer
  original: Blob
  /** The excerpt is to be kept on the device. */
  saveLocal: boolean
}

/** A track of the library, or of the story that is being edited. */
export type ChosenTrack = StoryMusicTrack & Pick<Partial<MusicListEntry>, 'url'>

/** What an excerpt was cut from, as long as the page remembers the excerpt. */
export const originalForExcerpt = new WeakMap<Blob, Blob>()

export async function sourceOf(pick: ChosenTrack | File, owner: string, signal: AbortSignal): Promise<MusicEditSource> {
  if (!(pick instanceof File)) return sourceOfTrack(pick, owner, signal)
  const tags = await localMusicTags(pick)
  return { ...tags, start: 0, sourceOffset: 0, original: pick, saveLocal: true, buffer: await decode(pick, signal) }
}

async function sourceOfTrack(track: ChosenTrack, owner: string, signal: AbortSignal): Promise<MusicEditSource> {
  const { name, artist, style, blob, trimmed } = track
  const address = track.sourceUrl || track.url
  const whole = await originalOf(track, address, owner, signal)
  const original = whole ?? blob!
  const sourceOffset = whole ? (track.sourceOffset ?? 0) : (track.start ?? 0)
  const [buffer, cover] = await Promise.all([decode(original, signal), loadedCover(track, signal)])
  return {
    name,
    artist,
    style,
    cover,
    start: trimmed ? track.start! - sourceOffset : 0,
    end: trimmed ? track.end! - sourceOffset : undefined,
    buffer,
    original,
    sourceOffset,
    sourceKey: whole && track.sourceKey,
    sourceUrl: whole && address,
    sourceId: track.sourceId ?? track.id,
    saveLocal: Boolean(track.owner),
  }
}

async function originalOf(
  { blob, sourceKey }: ChosenTrack,
  address: string | undefined,
  owner: string,
  signal: AbortSignal,
): Promise<Blob | undefined> {
  const known = blob && originalForExcerpt.get(blob)
  const kept = known ?? (sourceKey && (await readOriginal(owner, sourceKey).catch(() => undefined)))
  if (kept || !address) return kept || undefined
  try {
    return await download(address, signal)
  } catch (failure) {
    if (blob) return undefined
    throw failure
  }
}

async function download(address: string, signal: AbortSignal): Promise<Blob> {
  const response = await fetch(address, { signal })
  if (!response.ok) throw new Error(`${address}: ${response.status}`)
  return response.blob()
}

async function decode(music: Blob, signal: AbortSignal): Promise<AudioBuffer> {
  signal.throwIfAborted()
  const buffer = await readMusic(music)
  if (!(buffer.duration > 0)) throw new Error('The recording is empty')
  return buffer
}

async function loadedCover({ id, cover }: ChosenTrack, signal: AbortSignal) {
  const address = typeof cover === 'string' ? cover : ''
  if (cover && !address) return cover
  const source = address || builtInCover(id)
  return source ? download(source, signal).catch(() => null) : undefined
}
