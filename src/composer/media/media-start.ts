/** Everything by which files get into the chat, but for recordings. */
import { guardEach } from '../../core/guard.ts'
import { holdsFiles } from '../sending/media-files.ts'
import { installKeyboardMedia } from './keyboard-media.ts'
import { installMediaPaste } from './media-paste.ts'
import { installMediaPickers } from './media-pickers.ts'
import { installPhotoOutbox } from './photo-outbox.ts'

export function installMedia(): void {
  guardEach(installPhotoOutbox, installMediaPickers, installMediaPaste, installKeyboardMedia)
  addEventListener('beforeunload', askBeforeLoss)
}

/** What only this page has would go with it: the browser asks the member first. */
function askBeforeLoss(leaving: Event): void {
  if (holdsFiles()) leaving.preventDefault()
}
