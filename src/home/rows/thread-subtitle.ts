/** The line below a conversation's title: who types, what holds it back, or what was said last. */
import { kvdQxGiftThreadSubtitle } from '../../appearance/gift-messages.ts'
import { me } from '../../core/chat.ts'
import { kvdQxSilenceCallEndUnreadV131, kvdQxThreadIsMuted, typingLabel } from '../../core/model/conversations.ts'
import { kvdQxCanWrite, kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import {
  kvdQxIsAudioFileMessage,
  kvdQxIsGifMedia,
  isPictureFile,
  kvdQxIsVideoMessage,
} from '../../core/model/message-kinds.ts'
import { displayName, same } from '../../core/names.ts'
import type { Conversation, Message } from '../../core/records.ts'
import { html, trimmed, withoutHalfSign, type Markup } from '../../core/text.ts'

export function threadSubHtml(conversation: Conversation): Markup {
  kvdQxSilenceCallEndUnreadV131(conversation)
  const typing = typingLabel(conversation)
  return typing ? typingHtml(typing) : html`${subtitleText(conversation)}`
}

export const typingHtml = (typing: string): Markup =>
  html`<span class="kvdPelorixThreadTyping"
    ><span class="kvdPelorixThreadTypingLabel">${typing.replace(/[.…]+$/, '')}</span
    ><span class="kvdPelorixThreadTypingDots" aria-hidden="true"><i></i><i></i><i></i></span
  ></span>`

/** The line of a conversation in which nobody types. */
export function subtitleText(conversation: Conversation): string {
  if (conversation.member_visibility_hidden_by_me) return 'Elrejtve előle · Láthatóság menüből visszakapcsolható'
  if (cannotBeWrittenTo(conversation)) return 'Most nem írható · láthatósági beállítás'
  const last = threadSubtitle(conversation)
  return kvdQxThreadIsMuted(conversation) ? ['Némítva', last].filter(Boolean).join(' · ') : last
}

const cannotBeWrittenTo = (conversation: Conversation): boolean =>
  conversation.type === 'private' &&
  !conversation.my_archived &&
  !kvdQxCanWrite(conversation) &&
  !kvdQxPrivateConnectionPending(conversation)

interface Kind {
  test(message: Message): boolean
  own: string
  others: string
}

const webAddress = /https?:\/\/[^\s"'<>]/i

/** The first that fits tells what was sent. A voice message in a film's container is a voice message. */
const kinds: readonly Kind[] = [
  {
    test: (message) => Boolean(message.file_url) && kvdQxIsGifMedia(message),
    own: 'GIF-et küldtél',
    others: 'GIF-et küldött',
  },
  { test: kvdQxIsAudioFileMessage, own: 'hangüzenetet küldtél', others: 'hangüzenetet küldött' },
  { test: kvdQxIsVideoMessage, own: 'videót küldtél', others: 'videót küldött' },
  { test: isPictureFile, own: 'képet küldtél', others: 'képet küldött' },
  {
    test: (message) => Boolean(trimmed(message.link_url)) || webAddress.test(message.body),
    own: 'linket küldtél',
    others: 'linket küldött',
  },
  { test: (message) => Boolean(message.file_url), own: 'fájlt küldtél', others: 'fájlt küldött' },
]

/** More than a row has room for; browsers lay out also what they cut off. */
const longestWords = 220

/** What the last message was, as plain text. */
export function threadSubtitle({ last }: Conversation): string {
  if (!last) return 'Még nincs üzenet'
  const own = same(last.sender, me())
  const gift = kvdQxGiftThreadSubtitle(last, own)
  if (gift) return gift
  const kind = kinds.find(({ test }) => test(last))
  if (!kind) return (own ? 'Te: ' : '') + withoutHalfSign(trimmed(last.body).slice(0, longestWords))
  return own ? `Te ${kind.own}` : `${displayName(last.sender) || 'Valaki'} ${kind.others}`
}
