/** Everything by which files get into the chat. */
import { guardEach } from '../core/guard.ts'
import { installKeyboardMedia } from './keyboard-media.ts'
import { installMediaPaste } from './media-paste.ts'
import { installMediaPickers } from './media-pickers.ts'
import { installMediaSending } from './media-send.ts'
import { installPhotoOutbox } from './photo-outbox.ts'
import { installVoiceButton } from './voice-button.ts'
import { installVoicePreview } from './voice-preview.ts'

export const installMedia = (): void =>
  guardEach(
    installPhotoOutbox,
    installMediaSending,
    installMediaPickers,
    installMediaPaste,
    installKeyboardMedia,
    installVoicePreview,
    installVoiceButton,
  )
