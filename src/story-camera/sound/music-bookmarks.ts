/** The tracks that a member marked, by their ids. Without a member they last as long as the page. */
import { recall, tryRemember } from '../../core/device/device-store.ts'
import { parseJson } from '../../core/text.ts'

const nobodys = new Set<string>()

const keyOf = (owner: string) => `kvd.story-music.saved.${encodeURIComponent(owner)}`

export function readBookmarks(owner: string): Set<string> {
  if (!owner) return nobodys
  const ids = parseJson(recall(keyOf(owner)))
  return new Set(Array.isArray(ids) ? ids : [])
}

/** Without storage they last as long as the panel. */
export function storeBookmarks(owner: string, bookmarks: Set<string>): void {
  if (owner) tryRemember(keyOf(owner), JSON.stringify([...bookmarks]))
}
