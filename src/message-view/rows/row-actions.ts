/**
 * What a member can do with a row, done by rooms further up. Each joins this record when it is there; a gesture whose
 * action is missing is none, and no button promises it.
 */
import type { Message } from '../../core/records.ts'
import type { MessageRow } from './row-lookup.ts'

/** What can be shown large: a message's picture or film, or one from elsewhere. */
export type Media = Pick<Message, 'file_url' | 'file_name' | 'file_mime'> & Partial<Pick<Message, 'id'>>

interface RowActions {
  /**
   * Opens the actions on a message at a point of the window: beside the pointer with `web`, under the finger without.
   * The message may be one that the row only quotes. Keeping the phone's keyboard where it is belongs to the opener.
   */
  openOverlay(row: MessageRow, message: Message, x: number, y: number, web: boolean): void
  closeOverlay(): void
  /** Asks whether the marker of a deleted message may go too. */
  kvdQxOpenDeletedMarkerMenu(row: MessageRow, message: Message): void
  /** Gives the member's reaction to a message, or takes it back. */
  reactMsg(message: number, reaction: string, conversation: number): unknown
  /** Shows a picture among all of the conversation. */
  openConversationPhoto(card: HTMLElement, row: MessageRow): void
  /** Shows an album's pictures side by side, beginning with one of them. */
  openMediaGallery(items: readonly Message[], start?: number): void
  closeMediaGallery(): void
  /** Shows pictures and films large, beginning with one of them. */
  openMediaViewer(items: readonly Media[], index: number): void
  closeMediaViewer(): void
}

export const rowActions: Partial<RowActions> = {}
