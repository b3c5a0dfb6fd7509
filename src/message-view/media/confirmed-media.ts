/** The pictures of one send are an album from the beginning, while the server takes them one by one. */
import type { Message } from '../../core/records.ts'
import { addMessages, addMsg } from '../rows/message-row.ts'
import { findRow, type MessageRow } from '../rows/row-lookup.ts'
import { waitingPictures } from './media-grouping.ts'

/** Draws confirmed pictures of the open conversation among those of their send. Answers how many rows they are. */
export const kvdQxRenderConfirmedMediaBatchV770 = (confirmed: readonly Message[]): number =>
  addMessages(confirmed).length

/** Shows a picture that waits to be sent. */
export function showWaitingPicture(picture: Message): void {
  const nonce = picture.client_nonce!
  // One that was refused stands where it was written. Sent again, it arrives at the end.
  if (!waitingPictures.has(nonce)) rowOf(nonce)?.remove()
  waitingPictures.set(nonce, picture)
  addMsg(picture)
}

/** Takes one out that waits no longer; the others of its send close the gap. */
export function dropWaitingPicture(nonce: string): void {
  waitingPictures.delete(nonce)
  rowOf(nonce)?.remove()
  addMessages([])
}

const rowOf = (nonce: string): MessageRow | null => findRow((row) => row.getAttribute('data-mid') === nonce)
