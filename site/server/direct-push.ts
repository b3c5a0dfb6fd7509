/**
 * Pushes to one member that belong to no conversation: a reminder that they have set, an alarm that somebody has
 * raised. They come whatever the member has muted.
 */
import type { Push } from './push-delivery.ts'
import { subscriptionsOf, unreadMessages } from './push.ts'
import type { Site } from './subject.ts'

export interface DirectPush {
  kind: 'reminder' | 'sos'
  /** Of the reminder or the alarm. */
  id: number
  title: string
  body: string
  url: string
}

/**
 * `compose` is asked before each try, and answers null when there is nothing to say any more. Answers false when no
 * device of the member takes pushes.
 */
export function pushDirectly(
  { db, push }: Site,
  memberId: number,
  { kind, id }: Pick<DirectPush, 'kind' | 'id'>,
  compose: () => Omit<DirectPush, 'kind' | 'id'> | null,
): boolean {
  // Conversations wait in the same queue under their ids, and a newer push of one replaces the older.
  const place = -2 * id - (kind === 'sos' ? 1 : 0)
  const whole = (): Push | null => {
    const said = compose()
    return (
      said && {
        ...said,
        kind,
        tag: `${kind}-${id}`,
        conversation_id: 0,
        message_id: 0,
        icon: '',
        unread: unreadMessages(db, memberId),
      }
    )
  }
  const devices = subscriptionsOf(db, memberId)
  for (const { session_id: _, ...device } of devices) push.delivery.send(device, place, whole)
  return devices.length > 0
}
