/** Title, artist and cover from MP4 files. The boxes are walked by their heads: the music itself is never read. */
import { bytesOf, numberOf, textOf, type MusicFileTags } from './music-file.ts'

/**
 * Counts for the whole file, not for each folder, as all walks share one counter.
 */
const mostBoxes = 1024
/**
 * Enough for moov, udta, meta, ilst and one item; the data box inside the item is read, not
 * entered.
 */
const deepest = 5
const longestText = 4096
const folders = ['moov', 'udta', 'meta', 'ilst']
const items = ['©nam', '©ART', 'aART', 'covr']
const pictureTypes: Record<number, string> = { 13: 'image/jpeg', 14: 'image/png' }

export async function readMp4(file: Blob, tags: MusicFileTags): Promise<void> {
  let boxes = 0
  await walk(0, file.size, [])

  // Goes through the boxes between two offsets and into the folders among them, one read at a
  // time. `path` names the folders around them.
  async function walk(start: number, end: number, path: string[]): Promise<void> {
    let at = start
    while (at + 8 <= end && boxes < mostBoxes) {
      boxes++
      const head = await bytesOf(file, at, Math.min(at + 16, end))
      const type = textOf(head.subarray(4, 8))
      const size = numberOf(head.subarray(0, 4))
      const isLarge = size === 1
      if (isLarge && head.length < 16) return
      const content = at + (isLarge ? 16 : 8)
      // A size of 1 means that the real one follows in eight bytes, and 0 that the box reaches to
      // the end of its surroundings.
      const boxEnd = size === 0 ? end : at + (isLarge ? numberOf(head.subarray(8, 16)) : size)
      // A box that ends before its content would send the walk backwards or keep it in place.
      if (!Number.isSafeInteger(boxEnd) || boxEnd < content || boxEnd > end) return
      const isItem = path.at(-1) === 'ilst' && items.includes(type)
      if (path.length < deepest && (isItem || folders.includes(type)))
        await walk(type === 'meta' ? content + 4 : content, boxEnd, [...path, type])
      else if (type === 'data' && path.at(-2) === 'ilst' && boxEnd - content > 8)
        await readItem(path.at(-1)!, content, boxEnd)
      at = boxEnd
    }
  }

  async function readItem(item: string, content: number, end: number): Promise<void> {
    if (item === 'covr') {
      const type = pictureTypes[numberOf(await bytesOf(file, content, content + 4))]
      // The eight bytes skipped are the type and the locale. The slice only refers to the file.
      if (type && !tags.cover) tags.cover = file.slice(content + 8, end, type)
      return
    }
    const bytes = await bytesOf(file, content + 8, Math.min(end, content + 8 + longestText))
    const text = textOf(bytes, 'utf-8').trim()
    if (!text) return
    if (item === '©nam') tags.name = text
    else if (item === '©ART' || !tags.artist) tags.artist = text
  }
}
