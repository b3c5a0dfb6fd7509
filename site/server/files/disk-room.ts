/** How full the disk is. Texts, sign-ins and read marks need little of it, but they fail too once files have taken all. */
import { statfs } from 'node:fs/promises'

/** Files leave so much to everything else. */
const reservedBytes = 500 * 1024 * 1024

/** `folder`: any that lies on the disk in question. */
export async function hasRoomForFiles(folder: string): Promise<boolean> {
  const { bavail, bsize, blocks } = await statfs(folder)
  // Some disks don't say how large they are.
  return blocks === 0 || bavail * bsize > reservedBytes
}
