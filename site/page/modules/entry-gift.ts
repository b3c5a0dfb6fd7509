/**
 * Lets each received gift through once for each member of this device: the client offers the newest unread one whenever
 * a conversation's messages load.
 */
import { publish } from '../../../src/core/page.ts'
import { isRecord, parseJson } from '../../../src/core/text.ts'

interface Received<Message> {
  conversationId: number
  messageId: string
  unread: boolean
  message: Message
}

interface Options {
  /** Null where the browser keeps nothing: then the page remembers as long as it lives. */
  storage: Storage | null
  storageKey: string
  /** The member who looks. */
  scope(): string
  maxSeen: number
}

function createGate<Message>(
  letThrough: (gift: { message: Message; key: string }) => void,
  { storage, storageKey, scope, maxSeen }: Options,
) {
  let known: Record<string, string[]> = {}

  function read(): void {
    const stored = parseJson(storage?.getItem(storageKey) ?? '')
    if (isRecord(stored)) known = stored as typeof known
  }

  function write(): void {
    try {
      storage?.setItem(storageKey, JSON.stringify(known))
    } catch {
      // A full store: the gift may fly again after the next start.
    }
  }

  return {
    consider({ conversationId, messageId, unread, message }: Received<Message>): boolean {
      const key = `${conversationId}:${messageId}`
      read()
      const member = `@${scope()}`
      const seen = Array.isArray(known[member]) ? known[member] : []
      if (!unread || seen.includes(key)) return false
      known = { ...known, [member]: [...seen, key].slice(-maxSeen) }
      write()
      letThrough({ message, key })
      return true
    },
  }
}

export function installEntryGift(): void {
  publish('KVDConversationEntryGift', { createGate })
}
