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

/** Any photo tells whose it is: nobody adds to another's. */
export function isOthersAlbum(db: Database, memberId: number, nonce: string): boolean {
  const album = albumOf(nonce)
  if (!album) return false
  const owner =
    db.get('SELECT sender_id AS id FROM messages WHERE client_nonce > ? AND client_nonce < ? LIMIT 1', ...album) ??
    db.get('SELECT member_id AS id FROM spent_nonces WHERE nonce > ? AND nonce < ? LIMIT 1', ...album)
  return owner !== undefined && owner.id !== memberId
}
