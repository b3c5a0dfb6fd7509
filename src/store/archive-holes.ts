/**
 * What the archive lacks of that which the server has confirmed: messages that could not be stored, and everything once
 * the browser has thrown a damaged database away under the page.
 */
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import type { HistoryPosition } from './history-record.ts'

type Place = Pick<HistoryPosition, 'owner' | 'cid'>

/** The newest missing message of each conversation, 0 for none. */
const missing = new Map<string, number>()
let ofOthers = 0

const placeOf = ({ owner, cid }: Place): string => `${cid}:${owner}`
const newestMissing = (place: Place): number => missing.get(placeOf(place)) ?? ofOthers
const missingUpTo = (position: HistoryPosition): number => Math.min(newestMissing(position), position.lastId)

export function noteMissing(place: Place, messages: readonly Message[]): void {
  const newest = Math.max(newestMissing(place), ...messages.map(({ id }) => num(id)))
  if (newest) missing.set(placeOf(place), newest)
}

export function noteLostArchive(): void {
  missing.clear()
  ofOthers = Infinity
}

/** All that the server has up to this message is stored now. */
export function noteStored(position: HistoryPosition, upTo: number): void {
  if (upTo >= missingUpTo(position)) missing.set(placeOf(position), 0)
}

/** From where the archive is right: not as far down as the position says when it lacks some of it. */
export const trustedFloor = (position: HistoryPosition): number => {
  const hole = missingUpTo(position)
  return hole ? Math.max(position.floor, hole + 1) : position.floor
}
