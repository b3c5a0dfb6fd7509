/** Where the music library gets its tracks: the site's catalogue, and files of the device with what their tags tell. */
import { isRecord } from '../../core/text.ts'
import { webAddress } from '../../core/web-address.ts'
import type { StoryMusicTrack } from './audio-mix.ts'
import { readId3 } from './id3-tags.ts'
import { readMp4 } from './mp4-tags.ts'
import { bytesOf, textOf, type MusicFileTags } from './music-file.ts'

/** A track of a catalogue, or an excerpt that a member saved. */
export interface MusicListEntry extends StoryMusicTrack {
  id: string
  name: string
  /** Catalogues only. */
  url?: string
}

export async function serverMusic(signal: AbortSignal): Promise<MusicListEntry[]> {
  const response = await fetch('/story-music.php', { cache: 'no-cache', signal })
  if (!response.ok) throw new Error('A szerver zenetára nem érhető el.')
  const answer: unknown = await response.json()
  const tracks = isRecord(answer) ? answer.tracks : null
  if (!Array.isArray(tracks)) throw new Error('A zenelista nem olvasható.')
  return tracks.filter(isRecord).flatMap(({ id, title, artist, cover, url }) => {
    const address = sameOriginUrl(url)
    if (!address || !id || typeof title !== 'string') return []
    const by = String(artist ?? '')
    return [{ id: `server:${String(id)}`, name: title, artist: by, cover: sameOriginUrl(cover), url: address }]
  })
}

/** The whole address; "" for any that leads away from the site. */
function sameOriginUrl(value: unknown): string {
  const url = typeof value === 'string' ? webAddress(value) : null
  return url?.origin === location.origin && url.protocol !== 'blob:' ? url.href : ''
}

/** A file without readable tags is told from its name. */
export async function localMusicTags(file: File): Promise<MusicFileTags> {
  const tags = tagsOfName(file.name)
  try {
    const head = await bytesOf(file, 0, 12)
    if (textOf(head.subarray(0, 3)) === 'ID3' && head.length >= 10) await readId3(file, head, tags)
    else if (textOf(head.subarray(4, 8)) === 'ftyp') await readMp4(file, tags)
  } catch {
    // What was read so far is good.
  }
  return tags
}

function tagsOfName(fileName: string): MusicFileTags {
  const stem = fileName.replace(/(?<=.)\.[^.]*$/s, '')
  const dash = stem.indexOf(' - ')
  if (dash <= 0) return { name: stem, artist: '' }
  return { name: stem.slice(dash + 3).trim(), artist: stem.slice(0, dash).trim() }
}
