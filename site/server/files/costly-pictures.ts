/**
 * Pictures that would keep whoever comes upon them waiting: a few kilobytes may unfold to gigabytes in the memory of a
 * browser, or have it go through the same picture a hundred thousand times. Nothing is decoded here.
 */
import { readFrom, type Read } from './patched-file.ts'
import { roundsIn } from './picture-rounds.ts'
import { sizeOf } from './picture-size.ts'

/** A little more than phones make whose cameras are sold with 50 megapixels. */
const mostPixels = 52_000_000
/** Photos that grow clearer while they load do so in up to twenty steps. */
const mostPasses = 50
/** Five minutes of ten a second. Before the first is shown, browsers go through all, and for each through those before. */
const mostFrames = 3000
/** A little more than 2,560 by 1,600. Each frame is drawn in the size of the whole, for as long as it is on the screen. */
const mostMovingPixels = 4_200_000

/** `extension`: what kind of picture it is. */
export const isCostly = (extension: string, path: string): boolean =>
  readFrom(path, (read) => isCostlyToShow(extension, read))

function isCostlyToShow(extension: string, read: Read): boolean {
  const { width, height } = sizeOf(extension, read)
  const pixels = width * height
  if (pixels > mostPixels) return true
  const rounds = roundsIn(extension, read)
  if (extension === 'jpg') return rounds > mostPasses
  return rounds > mostFrames || (rounds > 1 && pixels > mostMovingPixels)
}
