/** What this page does for pictures on their way to the chat. */
import type { ImageUploadRuntime } from '../../../src/composer/media/image-runtime.ts'
import { publish } from '../../../src/core/page.ts'
import { createPhotoOutbox } from './photo-outbox.ts'
import { prepareImageFile } from './photo-size.ts'

export function installImageUpload(): void {
  publish('KVDPelorixImageUploadRuntime', {
    version: 2,
    prepareImageFile,
    createPhotoOutbox,
  } satisfies ImageUploadRuntime)
}
