/**
 * A face stands under the last message that its member has read. Every own row has the faces of all who have read it;
 * here those are marked whose member has read on, and the style sheet leaves them out.
 */
import { chat } from '../../core/chat.ts'
import { isWebNotifyConversation } from '../../core/model/conversations.ts'
import { page } from '../../core/page.ts'

/** For rows that have come or gone, and for faces that have. */
export function markLastReads(): void {
  // There everybody sees who has read each notice.
  if (isWebNotifyConversation(chat.currentConv)) return
  const readers = new Set<string>()
  for (const face of [...page.log.querySelectorAll(faces)].reverse()) {
    const reader = face.getAttribute('data-reader')!
    if (face.hasAttribute('data-read-on') !== readers.has(reader)) face.toggleAttribute('data-read-on')
    readers.add(reader)
  }
}

const faces = '.kvdPelorixMsg:not(.kvdPelorixDeletedMsg) [data-reader]'
