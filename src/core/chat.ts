/**
 * The shared model: what all rooms read and some write. An imported variable can't be assigned, so it is one
 * record. What belongs to one room alone stays in that room.
 */
import { siteTime } from './clock.ts'
import type { Conversation, Message, State } from './records.ts'

export const chat = {
  /** The server's last full answer, or the copy saved on the device; null before either. */
  state: null as State | null,
  /** Id of the open conversation, 0 while the home view shows. */
  current: 0,
  currentConv: null as Conversation | null,
  /** The open conversation as a state listed it last, and how many states in a row have lacked it since. */
  qxActiveConvLastKnown: null as Conversation | null,
  qxActiveConvMissingStateHits: 0,
  /** Highest message id on screen in the open conversation. */
  lastId: 0,
  /** The open conversation's messages by their id as text. */
  msgStore: new Map<string, Message>(),
  /** Id of the message that the composer answers, 0 for none. */
  replyTo: 0,
  /** The sent message that is being edited in the message box; each edit has a copy of its own. */
  kvdPelorixEditTarget: null as Message | null,
  /** True until the first state and the first opening of this page have settled. */
  qxInitialRestorePending: true,
  /** An opening is between its start and the hand-over of its first load. */
  qxOpeningConv: false,
  /** Private conversations made on this device that the state does not list yet, by id. */
  qxPendingPrivateConvs: new Map<number, Conversation>(),
}

/** From here on every room works on this conversation, with 0 on none: nothing of the one before is left. */
export function setCurrent(id: number, conversation: Conversation | null): void {
  Object.assign(chat, {
    current: id,
    currentConv: conversation,
    qxActiveConvLastKnown: conversation,
    qxActiveConvMissingStateHits: 0,
    qxOpeningConv: id > 0,
    lastId: 0,
    msgStore: new Map(),
    replyTo: 0,
  } satisfies Partial<typeof chat>)
}

export const me = (): string => chat.state?.me ?? ''

/** The server's clock where it is known, else the device's, in whole seconds. */
export const nowSeconds = (): number => Math.floor(siteTime() / 1000)

export const conversationById = (id: number): Conversation | undefined =>
  chat.state?.conversations?.find((conversation) => conversation.id === id)
