/**
 * Pushes to one member that belong to no conversation: a reminder that they have set, an alarm that somebody has
 * raised. They come whatever the member has muted.
 */
import { unreadMessages } from '../conversations/read-marks.ts'
import type { Push } from '../ground/site.ts'
import type { Site } from '../ground/site.ts'
import { isSignedIn, subscriptionsOf } from './message-push.ts'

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
 * whether the member is told: a push service has taken it for a device that may show it. Answers how many devices the
 * member has.
 */
export function pushDirectly(
  { db, push }: Site,
  memberId: number,
  { kind, id }: Occasion,
  compose: () => Words | null,
  tried?: (isTold: boolean) => void,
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
  for (const { endpoint, p256dh, auth, may_show } of devices) {
    // Between two tries the device may come into other hands.
    const forMember = () => (isSignedIn(db, memberId, endpoint) ? whole() : null)
    // Also to a phone that shows nothing: it may have been allowed to since its app was open.
    push.delivery.send({ endpoint, p256dh, auth }, tag, forMember, {
      tried: (isTaken) => tried?.(isTaken && may_show === 1),
      isAlarm: kind === 'sos',
    })
  }
  return devices.length
}
