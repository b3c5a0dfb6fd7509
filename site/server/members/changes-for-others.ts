/**
 * Changes after which others load all that they see of the site anew: of everybody's devices, or of one member's. They are
 * cheap to make, so they have an end; nobody comes near it by hand, not even who tries on colours all evening.
 */
import { atMost } from '../ground/at-most.ts'
import { Refusal } from '../ground/refusal.ts'

const mayChange = atMost(200, 3_600_000)
/** For one after the other: whoever befriends a whole community has room, whoever then begins anew has not. */
const mayChangeForOne = atMost(2000, 3_600_000)

/** Call it before the change is made. `peerId`: whom alone it concerns; `weight`: as many changes it counts for. */
export function noteChangeForOthers(memberId: number, { peerId = 0, weight = 1 } = {}): void {
  if (mayChange(`${memberId}:${peerId}`, weight) && (!peerId || mayChangeForOne(memberId))) return
  throw new Refusal('too_many_changes', {
    detail: 'Rövid idő alatt túl sokszor változtattál. Próbáld újra egy óra múlva.',
  })
}
