/** Answers and reactions to a story are ordinary messages; above their words stands the story that they belong to. */
import { kvdChatStoryMediaPath } from '../../core/model/story-address.ts'
import type { Message } from '../../core/records.ts'
import { noMarkup, num, type Markup } from '../../core/text.ts'
import { rowHtml } from './row-html.ts'

/** The nonce tells the story's id; a reaction's also which one it is. */
const storyNonce = /^story\.(?:image|video)\.([0-9a-f]{32})\.(?:[0-9a-f]{32}|(r[1-7])\.[0-9a-f]{29})$/

/** Nothing for every other message. Once the story is gone, the word remains without its picture. */
export function kvdChatStoryReplyPreview(message: Pick<Message, 'client_nonce' | 'deleted_at'>): Markup {
  const [, id, reaction] = storyNonce.exec(message.client_nonce ?? '') ?? []
  if (!id || num(message.deleted_at) > 0) return noMarkup
  return rowHtml`
    <span class="kvdChatStoryReplyPreview${reaction && ' is-reaction'}">
      <img src="${kvdChatStoryMediaPath({ id })}&poster=1" alt="" loading="lazy" decoding="async">
      <span>Történet</span>
    </span>`
}
