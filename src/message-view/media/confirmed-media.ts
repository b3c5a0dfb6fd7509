/** The pictures of one send are an album from the beginning, while the server takes them one by one. */
import { chat } from '../../core/chat.ts'
import type { Message } from '../../core/records.ts'
import { addMessages } from '../rows/message-row.ts'
import { findRow, type MessageRow } from '../rows/row-lookup.ts'
import { kvdQxIncrementalMediaDisplayV770, waitingPictures } from './media-grouping.ts'

/** Draws confirmed pictures of the open conversation among those of their send. Answers how many rows they are. */
export const kvdQxRenderConfirmedMediaBatchV770 = (confirmed: readonly Message[]): number =>
  addMessages(kvdQxIncrementalMediaDisplayV770(confirmed, chat.current)).length

/** Shows a picture that waits to be sent. */
export function showWaitingPicture(picture: Message): void {
  waitingPictures.set(picture.client_nonce!, picture)
  addMessages(kvdQxIncrementalMediaDisplayV770([picture], chat.current))
}

/** Takes one out that waits no longer; the others of its send close the gap. */
export function dropWaitingPicture(nonce: string): void {
  waitingPictures.delete(nonce)
  const shows = ({ dataset, _mediaItems: pictures }: MessageRow) =>
    dataset.mid === nonce || pictures?.some((picture) => picture.id === nonce)
  const row = findRow((candidate) => Boolean(shows(candidate)))
  row?.remove()
  const left = row?._mediaItems?.filter((picture) => picture.id !== nonce)
  if (left?.length) addMessages(kvdQxIncrementalMediaDisplayV770(left, chat.current))
}
