/**
 * Channel tokens: by them a client says which conversations it speaks about on its socket. A token belongs to one
 * member and one conversation, and means nothing once the member is no longer in it.
 */
import type { Site } from '../ground/site.ts'

type Hashing = Pick<Site, 'keyedHash'>

export const channelToken = ({ keyedHash }: Hashing, memberId: number, conversationId: number): string =>
  `${conversationId}-${keyedHash('channel', memberId, conversationId)}`

/** The conversation that a token names, 0 when it was not made for this member. */
export function conversationOfToken(site: Hashing, memberId: number, token: unknown): number {
  const id = typeof token === 'string' ? Number(/^(\d{1,15})-[\w-]{43}$/.exec(token)?.[1] ?? 0) : 0
  return id > 0 && token === channelToken(site, memberId, id) ? id : 0
}
