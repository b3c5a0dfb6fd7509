/**
 * How full the disk is, and how much of it one member may fill in a day. Texts, sign-ins and read marks need little, but
 * they fail too once files have taken all.
 */
import { statfs } from 'node:fs/promises'
import { atMost } from '../ground/at-most.ts'
import { Refusal } from '../ground/refusal.ts'
import { report } from '../ground/report.ts'

const megabyte = 1024 * 1024
/** Files leave so much to everything else. */
const reservedMegabytes = 500

const toldEveryMs = 3_600_000
let toldAt = -Infinity

/** `folder`: any that lies on the disk in question. Who runs the site reads in its output why members can send none. */
export async function hasRoomForFiles(folder: string): Promise<boolean> {
  const { bavail, bsize, blocks } = await statfs(folder)
  const free = Math.floor((bavail * bsize) / megabyte)
  // Some disks don't say how large they are.
  if (blocks === 0 || free >= reservedMegabytes) return true
  if (performance.now() - toldAt > toldEveryMs) {
    toldAt = performance.now()
    report(
      `Kevés a hely a lemezen (${free} MB): ${reservedMegabytes} MB alatt a tagok nem küldhetnek fájlt, se történetet.`,
    )
  }
  return false
}

const dayMs = 86_400_000

/** Of one member in a day: some hundred films. More would fill the disk for everybody within an evening. */
const mostOfMember = 5000 * megabyte

/** Disks have an entry for about so many bytes, and no file does without one. */
const leastOfFile = 16 * 1024
const mayTakeRoom = atMost(mostOfMember, dayMs)

/** Clients keep what is refused so, and send it when there is room again. */
export function takeRoom(memberId: number, bytes: number): void {
  if (!mayTakeRoom(memberId, Math.max(bytes, leastOfFile))) throw new Refusal('disk_full')
}

/**
 * Texts are short, but each leaves a mark for every member of a group, and a script sends hundreds a second. These are
 * 4,000 a day to a thousand members: nobody writes so many. It is less than files leave to everything else.
 */
const mostOfAction = 200 * megabyte

/**
 * Counts what an action has added to the database. `who`: the member and the action, since whoever has sent too much can
 * still read, delete and call for help.
 */
export const mayAdd = atMost(mostOfAction, dayMs)

/**
 * Pictures of pages that messages link to, for all members together. Whose page asks for them is chance, and a
 * script has ever new links: a card without one does no harm.
 */
const mostOfPreviews = 300 * megabyte
const keptPreviews = atMost(mostOfPreviews, dayMs)

export const mayKeepPreview = (bytes: number): boolean => keptPreviews('all', bytes)
