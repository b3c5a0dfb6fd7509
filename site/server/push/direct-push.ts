/**
 * Pushes to one member that belong to no conversation: a reminder that they have set, an alarm that somebody has
 * raised. They come whatever the member has muted.
 */
import { unreadMessages } from '../conversations/read-marks.ts'
import type { Push } from '../ground/site.ts'
import type { Site } from '../ground/site.ts'
import { subscriptionsOf } from './message-push.ts'

interface Occasion {
  kind: 'reminder' | 'sos'
  /** Of the reminder or the alarm. */
  id: number
}

interface Words {
  title: string
  body: string
  url: string
}

/**
 * `compose` is asked before each try, and answers null when there is nothing to say any more. `tried` hears after each
 * whether a push service has taken it. Answers how many devices of the member take pushes.
 */
export function pushDirectly(
  { db, push }: Site,
  memberId: number,
  { kind, id }: Occasion,
  compose: () => Words | null,
  tried?: (isTaken: boolean) => void,
): number {
  const tag = `${kind}-${id}`
  const whole = (): Push | null => {
    const said = compose()
    return (
      said && {
        ...said,
        kind,
        tag,
        conversation_id: 0,
        message_id: 0,
        icon: '',
        unread: unreadMessages(db, memberId),
      }
    )
  }
  const devices = subscriptionsOf(db, memberId)
  for (const { session_id: _, ...device } of devices) push.delivery.send(device, tag, whole, tried)
  return devices.length
}
