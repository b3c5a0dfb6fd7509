/**
 * The excerpts that members cut out of their own music, kept on the device together with the recordings they came from.
 * An excerpt belongs to its owner's name; an original to the pair of that name and "original", so that a list of the
 * owner's excerpts never meets one.
 */
import { hexOf } from '../../core/text.ts'
import type { StoryMusicTrack } from './audio-mix.ts'

export { clipWav, musicTime, readMusic, wave } from './clip-wav.ts'
import { endOf, type DatabaseLayout, withDatabase } from '../../core/database.ts'

/** Newest first. */
export async function savedMusic(owner: string): Promise<StoryMusicTrack[]> {
  if (!owner) return []
  const rows = await withClips<StoryMusicTrack[]>('readonly', (clips) => clips.index('owner').getAll(owner))
  return rows.filter(({ blob }) => blob instanceof Blob && blob.size > 0).sort((a, b) => b.savedAt! - a.savedAt!)
}

export async function readOriginal(owner: string, key: string): Promise<Blob | undefined> {
  const row = await withClips<{ blob: Blob } | undefined>('readonly', (clips) => clips.get([[owner, 'original'], key]))
  return row?.blob
}

/** Saving the same excerpt again under the same name replaces it. */
export async function saveMusic(owner: string, track: StoryMusicTrack, original?: Blob): Promise<StoryMusicTrack> {
  if (!owner) throw new Error('A saját zenék mentéséhez jelentkezz be újra.')
  const sourceKey = track.sourceKey || (original && (await digest(original)))
  const id = `${await digest(track.blob!)}:${track.name}:${track.start}:${track.end}`
  const row: StoryMusicTrack = { ...track, sourceKey, id, owner, savedAt: Date.now() }
  await withClips('readwrite', (clips) => {
    if (original && sourceKey) clips.put({ owner: [owner, 'original'], id: sourceKey, blob: original })
    return clips.put(row)
  })
  return row
}

const digest = async (blob: Blob): Promise<string> =>
  hexOf(new Uint8Array(await crypto.subtle.digest('SHA-256', await blob.arrayBuffer())))

/** One transaction, and the answer to its last request. */
function withClips<T>(mode: IDBTransactionMode, work: (clips: IDBObjectStore) => IDBRequest): Promise<T> {
  return withDatabase(layout, async (database) => {
    const transaction = database.transaction('clips', mode)
    const request = work(transaction.objectStore('clips'))
    await endOf(transaction, 'Zenerészlet mentése megszakadt.')
    return request.result
  })
}

const layout: DatabaseLayout = {
  name: 'talvenor-story-music',
  version: 1,
  openMs: 8000,
  upgrade: (database) =>
    database.createObjectStore('clips', { keyPath: ['owner', 'id'] }).createIndex('owner', 'owner'),
}
