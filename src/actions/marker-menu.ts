/** The question that the marker of a deleted message asks: whether it may go as well, for this member alone. */
import { kvdQxArmMarkerDeleteGuardV604 } from '../composer/box/marker-guard.ts'
import type { Message } from '../core/records.ts'
import { rowActions } from '../message-view/rows/row-actions.ts'
import type { MessageRow } from '../message-view/rows/row-lookup.ts'
import { doDelete } from './deleting.ts'
import { closeOverlay, openOverlayQuestion, overlayPart } from './message-overlay.ts'
import { kvdQxRowIsDeleting } from './pending-deletes.ts'

export function installMarkerMenu(): void {
  const question = overlayPart('question')
  if (!question) return
  Object.assign(rowActions, { kvdQxOpenDeletedMarkerMenu })
  question.addEventListener('click', ({ target }) => {
    const answer = (target as Element).closest('button')?.dataset.deleteConfirm
    if (answer === 'ok') void doDelete('self')
    else if (answer) closeOverlay()
  })
}

function kvdQxOpenDeletedMarkerMenu(row: MessageRow, message: Message): void {
  if (kvdQxRowIsDeleting(row, message)) return
  kvdQxArmMarkerDeleteGuardV604()
  openOverlayQuestion(row, message)
  navigator.vibrate?.(18)
}
