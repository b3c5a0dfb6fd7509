/**
 * Whose messages the device may keep and show. Everything kept is filed under its owner, so that several members can
 * share a device without seeing anything of each other.
 */
import { me } from '../core/chat.ts'
import { trimmed } from '../core/text.ts'

const loggedOut = new Set<string>()

/** The signed-in member; "" while the client doesn't know them. */
export const kvdQxArchiveOwnerV741 = (): string => trimmed(me())

/** Ask after every wait: the member may have changed. */
export const kvdQxHistoryOwnerAllowedV1 = (owner: string): boolean =>
  owner !== '' && owner === kvdQxArchiveOwnerV741() && !loggedOut.has(owner)

/** Until the page is loaded anew nothing more of this member is kept or read. */
export function closeHistoryOf(owner: string): void {
  loggedOut.add(owner)
}
