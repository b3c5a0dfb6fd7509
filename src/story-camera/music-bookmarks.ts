/** The tracks that a member marked, by their ids. Without a member they last as long as the page. */
import { parseJson } from '../core/text.ts'

const nobodys = new Set<string>()

const keyOf = (owner: string) => `kvd.story-music.saved.${encodeURIComponent(owner)}`

export function readBookmarks(owner: string): Set<string> {
  if (!owner) return nobodys
  try {
    const ids = parseJson(localStorage.getItem(keyOf(owner)) ?? '')
    return new Set(Array.isArray(ids) ? ids : [])
  } catch {
    return new Set()
  }
}

export function storeBookmarks(owner: string, bookmarks: Set<string>): void {
  if (!owner) return
  try {
    localStorage.setItem(keyOf(owner), JSON.stringify([...bookmarks]))
  } catch {
    // Without storage they last as long as the panel.
  }
}
