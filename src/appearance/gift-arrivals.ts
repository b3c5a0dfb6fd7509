/**
 * Which received gifts fly: each once, in the open conversation, while the member looks at it. The page remembers for
 * every member which gifts they have seen, so that an old one doesn't fly again with every opening.
 */
import { chat, me, nowSeconds } from '../core/chat.ts'
import { sinceMs } from '../core/clock.ts'
import { enterLater } from '../core/later.ts'
import { nameKey, same } from '../core/names.ts'
import { inHomeMode, isPageCovered, pageGlobal } from '../core/page.ts'
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { kvdQxIsGiftBody, kvdQxParseGift } from './gift-messages.ts'

interface Received {
  conversationId: number
  messageId: string
  giftId: string
  unread: boolean
  message: Message
}

interface Gate {
  consider(gift: Received): unknown
}

interface GateMaker {
  createGate(
    letThrough: (gift: { message: Message; key: string }) => void,
    options: { storage: Storage | null; storageKey: string; scope(): string; maxSeen: number },
  ): Gate
}

const recentSeconds = 900
const rememberedMs = 600_000

let kvdQxIncomingGiftOnceGate: Gate | undefined
/** When each play began, by its key. */
const kvdQxBeerPlayedMsgKeys = new Map<string, number>()

/** Offers the gift anew that came behind a story. */
let offerAgain: (() => void) | undefined

export function installGiftArrivals(): void {
  const gates = pageGlobal<GateMaker>('KVDConversationEntryGift')
  kvdQxIncomingGiftOnceGate = gates?.createGate(({ message, key }) => play(message, key), {
    storage: pageGlobal<Storage>('localStorage') ?? null,
    storageKey: 'kvd_qxchat_seen_incoming_gifts_v1',
    scope: () => nameKey(me()),
    maxSeen: 1024,
  })
  // It doesn't bubble. From one story to the next the page stays covered.
  document.addEventListener('close', () => isPageCovered() || offerAgain?.(), true)
}

/** For messages that have just come on screen. Of several gifts only the last would be seen. */
export function playReceivedGift(messages: readonly Message[], conversation: number, onlyRecent: boolean): void {
  const isNews = (message: Message) => message.was_unread_for_me === 1 && !same(message.sender, me())
  const message = messages.findLast((one) => isNews(one) && kvdQxIsGiftBody(one.body))
  if (!message) return
  offerAgain = undefined
  if (!isPageCovered()) return kvdQxMaybePlayIncomingBeerMsg(message, conversation, onlyRecent)
  offerAgain = () => {
    offerAgain = undefined
    if (chat.current === conversation && !inHomeMode()) kvdQxMaybePlayIncomingBeerMsg(message, conversation, onlyRecent)
  }
}

function kvdQxMaybePlayIncomingBeerMsg(message: Message, conversationId: number, onlyRecent: boolean): void {
  const gift = kvdQxParseGift(message.body)
  const messageId = String(message.id || message.client_nonce || '')
  const age = message.created_at ? Math.abs(nowSeconds() - num(message.created_at)) : 0
  if (!gift || !messageId || (onlyRecent && age > recentSeconds)) return
  const received = { conversationId, messageId, giftId: gift.id, unread: message.was_unread_for_me === 1, message }
  if (kvdQxIncomingGiftOnceGate) kvdQxIncomingGiftOnceGate.consider(received)
  else play(message, `incoming:${conversationId}:${messageId}`)
}

function play(message: Message, key: string): void {
  const gift = kvdQxParseGift(message.body)
  const isOpen = chat.current > 0 && !inHomeMode() && (message.conversation_id || chat.current) === chat.current
  if (!gift || !isOpen || same(message.sender, me()) || kvdQxBeerPlayedMsgKeys.has(key)) return
  kvdQxBeerPlayedMsgKeys.set(key, Date.now())
  for (const [old, at] of kvdQxBeerPlayedMsgKeys) if (sinceMs(at) > rememberedMs) kvdQxBeerPlayedMsgKeys.delete(old)
  void enterLater('kvdQxPlayBeerGift', message.sender, key, gift.id)
}
