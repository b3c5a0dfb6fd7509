/**
 * What all of the server works with: the site, whoever asks it, and what its services do for everybody. How they do it
 * stands further up; `main.ts` puts them together.
 */
import type { Database, Row } from './database.ts'
import type { Hub } from './hub.ts'
import type { KeyedHash } from './keyed-hash.ts'
import type { Settings } from './settings.ts'

export interface Site {
  settings: Settings
  db: Database
  /** Tells members' devices what changed, once it is stored. */
  hub: Hub
  chores: Chores
  presence: Presence
  typing: Typing
  /** Tells members whose chat is closed. */
  push: PushNews
  /** Makes tokens that only this installation can make. */
  keyedHash: KeyedHash
}

/** The signed-in member, the session and the device that an action comes from. */
export interface Caller {
  id: number
  name: string
  sessionId: number
  /** The device record's id, 0 while the member's browser has named no device. */
  deviceId: number
}

export interface Chores {
  /**
   * Does small steps until there is nothing more to do. Each answers after how many ms the next one may follow, 0 for at
   * once, undefined when it was the last. What is under way already goes on as it is.
   */
  begin(name: string, step: () => number | undefined): void
}

export interface Presence {
  /** A device has the chat on screen. `sentAtMs` is its own clock, 0 when it gave none. */
  seen(memberId: number, device: string, sentAtMs: number, conversationId?: number): void
  /** A device no longer shows the chat; reports that it sent earlier and that arrive later count for nothing. */
  left(memberId: number, device: string, sentAtMs: number): void
  isPresent(memberId: number): boolean
  /** The member's devices that have this conversation on screen. */
  showing(memberId: number, conversationId: number): Set<string>
  /** Last activity of whoever was here since the server started, by member id. The table has the others'. */
  lastSeen(memberId: number): number | undefined
  /** Whoever is here, and whoever was since that time, in Unix seconds. */
  activeSince(seconds: number): number[]
  /** The member looks different to others: they have hidden themselves, or show themselves again. */
  changed(memberId: number): void
  /** Counts the calls of `changed`. */
  changes(): number
  /** Writes down when everybody was last seen. */
  stop(): void
}

export interface Typing {
  set(conversationId: number, memberId: number, on: boolean): void
  /** Who writes now: conversation and member, in pairs. */
  now(): [conversationId: number, memberId: number][]
}

export interface PushNews {
  /** For the page, which subscribes with it. */
  publicKey: string
  delivery: PushDelivery
  /** A message has been stored. */
  message(conversationId: number, messageId: number): void
  /** Somebody has reacted to a message. */
  reaction(message: Row, memberId: number): void
  /** A message has other words now, or none: notifications must not keep the old ones. `message`: as it was. */
  changed(message: Row): void
  /** The caller has read a conversation: what their other devices show of it goes. */
  read(caller: Caller, conversationId: number): void
  /** Ask for it while the sessions still have their addresses: what their devices show of the member goes. */
  signedOut(memberId: number, sessionIds: number[]): void
}

/** What the service worker shows. */
export interface Push {
  /**
   * "read" shows nothing: it closes what there is of the conversation, up to this message. "signed_out" takes the place of
   * all that is private.
   */
  kind: 'msg' | 'web_notify' | 'reaction' | 'local' | 'call' | 'reminder' | 'sos' | 'read' | 'signed_out'
  /** Of one that belongs to no conversation: a newer one with the same tag replaces it on the screen. */
  tag?: string
  conversation_id: number
  message_id: number
  title: string
  body: string
  icon: string
  url: string
  unread: number
  /** Corrects what is shown of the conversation, without a sound. */
  quiet?: 1
}

export interface PushDelivery {
  /**
   * `about`: a conversation's id, 0 for all, or the tag of a push that belongs to none. `compose` is asked right before
   * each try: null when there is nothing to say any more.
   */
  send(to: Subscription, about: number | string, compose: () => Push | null, more?: PushCare): void
  /** One try at once. Answers the push service's HTTP status, 0 when it can't be reached. */
  sendNow(to: Subscription, push: Push): Promise<number>
}

interface PushCare {
  /** Hears after each try whether the push service has taken it. */
  tried?(isTaken: boolean): void
  /** It waits behind no other. */
  isAlarm?: boolean
}

/** One browser or phone that takes pushes, with the browser's keys. */
export interface Subscription {
  endpoint: string
  p256dh: string
  auth: string
}
