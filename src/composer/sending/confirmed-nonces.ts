/**
 * Nonces that the server has confirmed or refused. An item that still carries one is never sent again, whichever tab or
 * road learned of the answer.
 */
import { recall, remember } from '../../core/device/device-store.ts'
import { isRecord, num, parseJson } from '../../core/text.ts'
import { isClientNonce } from './client-nonce.ts'

export const KVD_QXCHAT_OFFLINE_ACK_KEY = 'kvd_qxchat_offline_ack_v613'

const longestAgeMs = 14 * 24 * 60 * 60 * 1000
const mostKept = 800

/** Confirmed while this page has been open. */
const seenHere = new Set<string>()

/** The stored map as it was read last: it is asked for with every row that is drawn. */
let readText = ''
let readMap = new Map<string, number>()

/** Each nonce with the time of its confirmation in ms; a refused one has it below zero. */
function kvdQxOfflineAckLoad(): Map<string, number> {
  const text = recall(KVD_QXCHAT_OFFLINE_ACK_KEY)
  if (text === readText) return readMap
  const stored = parseJson(text)
  const entries = isRecord(stored) ? Object.entries(stored) : []
  readText = text
  readMap = new Map(entries.map(([nonce, at]) => [nonce, num(at)]))
  return readMap
}

export function isConfirmed(nonce: string): boolean {
  if (seenHere.has(nonce)) return true
  const at = kvdQxOfflineAckLoad().get(nonce) ?? 0
  return at > 0 && Date.now() - at <= longestAgeMs
}

const isRefused = (nonce: string): boolean => (kvdQxOfflineAckLoad().get(nonce) ?? 0) < 0

export const isOver = (nonce: string): boolean => isConfirmed(nonce) || isRefused(nonce)

/** False when another tab has learned of it first, and has told the member. */
export function rememberRefused(nonce: string): boolean {
  if (isRefused(nonce)) return false
  keep(new Map(kvdQxOfflineAckLoad()).set(nonce, -Date.now()))
  return true
}

/** For a message that nothing waits for: this page will know. */
export function noteConfirmed(nonce: string): void {
  seenHere.add(nonce)
}

/** For a message that was queued: all tabs will know, for as long as its item could turn up. */
export function rememberConfirmed(nonces: readonly string[]): void {
  const now = Date.now()
  const map = new Map(kvdQxOfflineAckLoad())
  for (const nonce of nonces.filter(isClientNonce)) {
    seenHere.add(nonce)
    map.set(nonce, now)
  }
  keep(map)
}

function keep(map: ReadonlyMap<string, number>): void {
  const now = Date.now()
  const young = [...map].filter(([nonce, at]) => isClientNonce(nonce) && now - Math.abs(at) <= longestAgeMs)
  const newest = young.sort(([, one], [, other]) => Math.abs(other) - Math.abs(one)).slice(0, mostKept)
  remember(KVD_QXCHAT_OFFLINE_ACK_KEY, JSON.stringify(Object.fromEntries(newest)))
}
