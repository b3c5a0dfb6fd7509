/**
 * Photos that were sent together. What their nonces have in common names the album, which everybody learns from the first
 * photo: so the album belongs to whoever sent that one, with the photos that are still on their way.
 */
import type { Database } from '../ground/database.ts'

/** Bounds between which the nonces of an album lie; undefined for what belongs to none. */
function albumOf(nonce: string): [from: string, to: string] | undefined {
  const [, album] = /^(media_batch_[a-z\d]+_)\d+$/i.exec(nonce) ?? []
  // ":" follows the digits.
  return album ? [album, `${album}:`] : undefined
}

export function hasOtherPhotos(db: Database, nonce: string): boolean {
  const album = albumOf(nonce)
  return (
    album !== undefined &&
    db.all('SELECT 1 FROM messages WHERE client_nonce > ? AND client_nonce < ? LIMIT 2', ...album).length > 1
  )
}

export function isOthersAlbum(db: Database, memberId: number, nonce: string): boolean {
  const album = albumOf(nonce)
  return (
    album !== undefined &&
    db.get(
      `SELECT 1 FROM messages WHERE client_nonce > ?1 AND client_nonce < ?2 AND sender_id <> ?3
       UNION ALL SELECT 1 FROM spent_nonces WHERE nonce > ?1 AND nonce < ?2 AND member_id <> ?3 LIMIT 1`,
      ...album,
      memberId,
    ) !== undefined
  )
}
