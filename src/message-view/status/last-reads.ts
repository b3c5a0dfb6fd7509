/**
 * A face stands under the last message that its member has read. Every own row has the faces of all who have read it;
 * here those are marked whose member has read on, and the style sheet leaves them out.
 */
import { chat } from '../../core/chat.ts'
import { isWebNotifyConversation } from '../../core/model/conversations.ts'
import { page } from '../../core/page.ts'
import { findRow, messageRows } from '../rows/row-lookup.ts'

const faces = '.kvdPelorixMsg:not(.kvdPelorixDeletedMsg) [data-reader]'
const room = 'data-face-room'

/**
 * For faces that have come or gone, and with `moves` when the rows move anyway. No message moves because one was read:
 * the last own one has room for a face before, and the one that a face has left keeps its room until the next comes.
 */
export function markLastReads(moves = false): void {
  // There everybody sees who has read each notice.
  if (isWebNotifyConversation(chat.currentConv)) return
  const readers = new Set<string>()
  const withFace = new Set<Element | null>([findRow((row) => row.matches('.mine:not(.kvdPelorixDeletedMsg)'))])
  for (const face of [...page.log.querySelectorAll(faces)].reverse()) {
    const reader = face.getAttribute('data-reader')!
    const hasReadOn = readers.has(reader)
    if (face.hasAttribute('data-read-on') !== hasReadOn) face.toggleAttribute('data-read-on')
    if (!hasReadOn) withFace.add(face.closest('.kvdPelorixMsg'))
    readers.add(reader)
  }
  for (const row of messageRows()) {
    const hadRoom = row.hasAttribute(room)
    if (hadRoom !== (withFace.has(row) || (hadRoom && !moves))) row.toggleAttribute(room)
  }
}
