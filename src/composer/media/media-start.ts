/** Everything by which files get into the chat. */
import { guardEach } from '../../core/guard.ts'
import { installKeyboardMedia } from './keyboard-media.ts'
import { holdsFiles } from '../sending/media-files.ts'
import { installMediaPaste } from './media-paste.ts'
import { installMediaPickers } from './media-pickers.ts'
import { installPhotoOutbox } from './photo-outbox.ts'
import { installVoiceButton } from '../sound/voice-button.ts'
import { installVoicePreview } from '../sound/voice-preview.ts'
import { kvdQxVoiceRecorderState as recorder } from '../sound/voice-recorder.ts'

export function installMedia(): void {
  guardEach(
    installPhotoOutbox,
    installMediaPickers,
    installMediaPaste,
    installKeyboardMedia,
    installVoicePreview,
    installVoiceButton,
  )
  addEventListener('beforeunload', askBeforeLoss)
}

/** What only this page has would go with it: the browser asks the member first. */
function askBeforeLoss(leaving: Event): void {
  if (holdsFiles() || recorder.file || recorder.mediaRecorder) leaving.preventDefault()
}
