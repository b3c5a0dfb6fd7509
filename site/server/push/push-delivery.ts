/**
 * Brings pushes to browsers, by the push service of each, and to the phone app. One at a time for each device; what
 * still waits is replaced by something newer about the same conversation, as it would be on the screen.
 */
import https from 'node:https'
import { setTimeout as wait } from 'node:timers/promises'
import { keepNewest } from '../ground/keep-newest.ts'
import { oneEachRound } from '../ground/one-each-round.ts'
import { reportFailure } from '../ground/report.ts'
import type { Push, PushDelivery, Subscription } from '../ground/site.ts'
import { connectorTo, NothingThere } from '../outside/foreign-web.ts'
import { pushToApp } from './app-push.ts'
import { encryptPush } from './push-encryption.ts'
import type { PushKeys } from './push-keys.ts'

/** The endpoint of a phone app is this and its token. */
export const appMark = 'app:'

const longestAddress = 1000
const patienceMs = 10_000
const tryAgainAfterMs = [5000, 60_000]
/** How long a service keeps a push for a device that is off. */
const lifeSeconds = 7 * 86_400
/**
 * Of one device. A script makes ever new reminders, and a phone that is off takes none of them. Nobody has news of so many
 * conversations: a message that gives way is never told of, a reminder is tried again.
 */
const mostWaiting = 1000

/** Where browsers' push services are: at public addresses, behind https. */
export function isPushEndpoint(endpoint: string): boolean {
  if (endpoint.length > longestAddress || !URL.canParse(endpoint)) return false
  const { protocol, username, password } = new URL(endpoint)
  return protocol === 'https:' && !username && !password
}

interface Waiting {
  compose(): Push | null
  tried?(isTaken: boolean): void
}

/** What waits for one device, by what it is about. */
type Queue = Map<number | string, Waiting>

const first = (queue: Queue) => queue.entries().next().value

export const isTaken = (status: number): boolean => status >= 200 && status < 300

/** `forget` is called with each endpoint that there is no more. */
export function createPushDelivery(keys: PushKeys, forget: (endpoint: string) => void): PushDelivery {
  /** By device. An alarm has its own: a message that nobody takes would hold it up for a minute. */
  const queues = new Map<string, Queue>()
  /** One message may go to hundreds of browsers. */
  const nextOwnRound = oneEachRound()

  async function work(to: Subscription, queue: Queue, name: string): Promise<void> {
    // What is added meanwhile comes last. A loop over the queue would keep all that it ever held until its end.
    for (let next = first(queue); next; next = first(queue)) {
      const [about, waiting] = next
      queue.delete(about)
      await keepTrying(to, waiting, () => queue.has(about))
    }
    queues.delete(name)
  }

  async function keepTrying(to: Subscription, { compose, tried }: Waiting, isReplaced: () => boolean): Promise<void> {
    for (const pauseMs of [...tryAgainAfterMs, 0]) {
      await nextOwnRound()
      const push = isReplaced() ? null : compose()
      if (!push) return
      const status = await sendNow(to, push)
      tried?.(isTaken(status))
      if (isFinal(status)) return
      // Not a reason for the server to stay up.
      await wait(pauseMs, undefined, { ref: false })
    }
  }

  async function sendNow(to: Subscription, push: Push): Promise<number> {
    try {
      const status = await post(keys, to, push)
      if (status === 404 || status === 410) forget(to.endpoint)
      return status
    } catch (failure) {
      if (failure instanceof NothingThere) forget(to.endpoint)
      return 0
    }
  }

  return {
    send(to, about, compose, { tried, isAlarm = false } = {}) {
      const name = isAlarm ? `${to.endpoint} ${about}` : to.endpoint
      const known = queues.get(name)
      known?.delete(about)
      const queue: Queue = known ?? new Map()
      queue.set(about, { compose, tried })
      keepNewest(queue, mostWaiting)
      if (known) return
      queues.set(name, queue)
      work(to, queue, name).catch((failure) => {
        queues.delete(name)
        reportFailure('push', failure)
      })
    },
    sendNow,
  }
}

/** Whatever a service refuses it would refuse again, unless it is busy or broken. */
const isFinal = (status: number): boolean => status >= 200 && status < 500 && status !== 429

async function post(keys: PushKeys, { endpoint, p256dh, auth }: Subscription, push: Push): Promise<number> {
  if (endpoint.startsWith(appMark)) return pushToApp(endpoint.slice(appMark.length), push)
  const url = new URL(endpoint)
  const body = encryptPush(JSON.stringify(push), { p256dh, auth })
  const createConnection = await connectorTo(url)
  const headers = {
    Authorization: keys.authorizationFor(url),
    'Content-Encoding': 'aes128gcm',
    'Content-Type': 'application/octet-stream',
    'Content-Length': body.length,
    TTL: lifeSeconds,
    Urgency: 'high',
    // A device that was off gets the newest of each conversation.
    ...(push.conversation_id && { Topic: `c${push.conversation_id}` }),
  }
  const signal = AbortSignal.timeout(patienceMs)
  return new Promise((resolve, reject) => {
    const request = https.request(url, { method: 'POST', createConnection, headers, signal }, (answer) => {
      resolve(answer.statusCode ?? 0)
      answer.destroy()
    })
    request.on('error', reject).end(body)
  })
}
