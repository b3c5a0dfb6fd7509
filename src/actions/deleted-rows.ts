/**
 * What a deletion does to the log: the message goes or becomes a marker, and comes back when the site has refused. Older
 * answers that are still on their way don't undo it.
 */
import { kvdQxRestoreDeleteViewportV604, type DeleteViewportAnchor } from '../composer/box/marker-guard.ts'
import { kvdQxApplyMessagePatchV796 } from '../conversation/loading/message-patches.ts'
import { emptyLog } from '../conversation/loading/missing-rows.ts'
import { forgetMessages, idsOfRow } from '../conversation/loading/row-release.ts'
import { dropResidentThread } from '../conversation/opening/resident-threads.ts'
import { chat } from '../core/chat.ts'
import { kvdQxDeleteTombstones, kvdQxRememberDeleteTombstones } from '../core/model/delete-tombstones.ts'
import { page } from '../core/page.ts'
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { addMessages } from '../message-view/rows/message-row.ts'
import { rowActions } from '../message-view/rows/row-actions.ts'
import {
  kvdQxDateAdjacentMessageV1,
  kvdQxLogHasRealChatRows,
  messageRows,
  type MessageRow,
} from '../message-view/rows/row-lookup.ts'
import { tellTakenBack } from '../message-view/rows/taken-back.ts'
import { qxInvalidateMsgL1CacheV800 } from '../store/message-cache.ts'

/** A marker takes its message's place. Without one nothing is left. */
export function showDeletion(conversation: number, ids: readonly number[], marker?: Message): void {
  kvdQxRememberDeleteTombstones(ids, marker ? 'marker' : 'remove', marker)
  qxInvalidateMsgL1CacheV800(conversation)
  if (marker) kvdQxApplyMessagePatchV796(conversation, num(marker.id), marker)
  else kvdQxRemoveDeletedRowsLocal(ids)
  tellTakenBack(ids)
}

/** The rows beside what goes stay where the eye has them. */
function kvdQxRemoveDeletedRowsLocal(ids: readonly number[]): void {
  rowActions.closeMediaViewer?.()
  rowActions.closeMediaGallery?.()
  const rows = messageRows().filter((row) => idsOfRow(row).some((id) => ids.includes(num(id))))
  if (!rows[0]) return
  const place = placeBeside(rows[0])
  forgetMessages(new Set(ids))
  if (!kvdQxLogHasRealChatRows()) emptyLog(chat.current)
  kvdQxRestoreDeleteViewportV604(place)
  // The captions between the rows follow a moment later.
  requestAnimationFrame(() => kvdQxRestoreDeleteViewportV604(place))
}

/** Of the given messages those that are still there after all. Rows and copies kept for a return lack them. */
export function bringBackDeleted(conversation: number, ids: readonly number[], messages: readonly Message[]): void {
  for (const id of ids) kvdQxDeleteTombstones.delete(id)
  qxInvalidateMsgL1CacheV800(conversation)
  if (conversation === chat.current) draw(messages.filter(({ id }) => ids.includes(num(id))))
  else dropResidentThread(conversation)
}

function draw(messages: readonly Message[]): void {
  const drawn = messages.map((message): Message => ({ ...message, _suppress_auto_bottom: 1 }))
  for (const message of drawn) chat.msgStore.set(String(message.id), message)
  addMessages(drawn)
}

function placeBeside(row: MessageRow): DeleteViewportAnchor {
  const next = kvdQxDateAdjacentMessageV1(row, 1)
  const beside = next ?? kvdQxDateAdjacentMessageV1(row, -1)
  const edge = next ? 'top' : 'bottom'
  return {
    cid: chat.current,
    top: page.log.scrollTop,
    anchorMid: beside?.dataset.mid ?? '',
    edge,
    pos: beside?.getBoundingClientRect()[edge] ?? 0,
  }
}
