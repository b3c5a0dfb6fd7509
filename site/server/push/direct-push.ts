/**
 * Pushes to one member that belong to no conversation: a reminder that they have set, an alarm that somebody has
 * raised. They come whatever the member has muted.
 */
import { unreadMessages } from '../conversations/read-marks.ts'
import { guarded } from '../ground/report.ts'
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
 * The tries of a push end after 95 s, when its service is slow. What nobody has taken by then goes out anew, and again
 * when it is twice as late.
 */
const pushAgainSeconds = 100
/** After an hour without a push service a call for help would else come another hour later. */
const longestPauseSeconds = 300
const lookEveryMs = 3000

/** For rows that name in `pushed_at` when push services were last asked to take them. `since`: when they were due. */
export const isDueAgain = (since: string): string =>
  `pushed_at + min(max(pushed_at - ${since}, ${pushAgainSeconds}), ${longestPauseSeconds}) <= unixepoch()`

/** Finds what is due also after the site was down. */
export function pushWhenDue(kind: string, pushDue: () => void): void {
  setInterval(guarded(kind, pushDue), lookEveryMs).unref()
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
