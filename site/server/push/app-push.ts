/**
 * Pushes to the phone app. A real phone gets them from the service of its system's maker, with which the site needs an
 * account: whoever has one puts a sender for it in the place of `sendToPhone`. Here simulated phones keep a socket, on
 * which each says its token.
 */
import type { WebSocket } from 'ws'
import { nowSeconds } from '../ground/clock.ts'
import { keepNewest } from '../ground/keep-newest.ts'
import type { Push } from '../ground/site.ts'

/** Answers an HTTP status, as browsers' push services do. */
type AppSender = (token: string, push: Push) => Promise<number>

interface LastPush {
  push: Push
  status: number
  /** In Unix seconds. */
  at: number
}

const phones = new Map<string, WebSocket>()
const lastPushes = new Map<string, LastPush>()
const mostKept = 1000

const sendToPhone: AppSender = async (token, push) => {
  const phone = phones.get(token)
  phone?.send(JSON.stringify(push))
  return phone ? 200 : 503
}

export const pushToApp: AppSender = async (token, push) => {
  const status = await sendToPhone(token, push)
  lastPushes.set(token, { push, status, at: nowSeconds() })
  keepNewest(lastPushes, mostKept)
  return status
}

export const lastPushTo = (token: string): LastPush | undefined => lastPushes.get(token)

/** A simulated phone's socket, on which it first says its token. */
export function connectPhone(socket: WebSocket): void {
  let token = ''
  socket.once('message', (data) => {
    token = String(data)
    phones.set(token, socket)
  })
  socket.on('close', () => phones.get(token) === socket && phones.delete(token))
  // An error is followed by the close above.
  socket.on('error', () => {})
}
