/** Files that reach the chat without a picker: pasted, dropped, or put into the message box by a keyboard. */
import { chat } from '../../core/chat.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { page } from '../../core/page.ts'
import { kvdQxCurrentConvBlocked } from '../box/composer-guards.ts'
import { refreshComposer } from '../box/composer-size.ts'
import { composerInput, kvdQxComposerText } from '../box/rich-input.ts'
import { kvdQxFileFromDataOrBlobUrl } from './keyboard-media.ts'
import { kvdQxSendPickedMediaNow } from './media-send.ts'

const embedded = 'img, video, source'

export function installMediaPaste(): void {
  // The browser would leave the chat to show a dropped file.
  page.panel.addEventListener('dragover', (drag) => drag.dataTransfer?.types.includes('Files') && drag.preventDefault())
  page.panel.addEventListener('drop', kvdQxHandleRichMediaPasteOrDrop)
  for (const edit of ['input', 'compositionend']) {
    page.inp?.addEventListener(edit, () => page.inp?.querySelector(embedded) && kvdQxHandleComposerEmbeddedMediaSoon())
  }
}

/** Sends the files of a paste or drop. False when it brings none: then it is text. */
export function kvdQxHandleRichMediaPasteOrDrop(event: ClipboardEvent | DragEvent): boolean {
  const data = 'clipboardData' in event ? event.clipboardData : (event as DragEvent).dataTransfer
  const files = [...(data?.files ?? [])]
  // Tables and documents bring a picture of themselves along.
  const isText = event.type === 'paste' && data?.getData('text/plain') && data.getData('text/html')
  if (!files.length || isText) return false
  event.preventDefault()
  // As for the attach buttons, the lock of the composer decides.
  if (composerInput()?.readOnly) void kvdAlert('Ide most nem küldhetsz fájlt.')
  else void kvdQxSendPickedMediaNow(files)
  return true
}

/** Pictures can't stand in the box: they are sent, and the words stay. Waits until the keyboard is done with the edit. */
function kvdQxHandleComposerEmbeddedMediaSoon(): void {
  setTimeout(() => void guardAsync(sendEmbeddedMedia))
}

async function sendEmbeddedMedia(): Promise<void> {
  const box = composerInput()
  if (!box || !chat.current || kvdQxCurrentConvBlocked()) return
  const media = takeEmbeddedMedia()
  const files = await Promise.all(media.map(({ address, name }) => kvdQxFileFromDataOrBlobUrl(address, name)))
  const made = files.filter((file) => file !== undefined)
  if (made.length) return kvdQxSendPickedMediaNow(made)
  const link = media.find(({ address }) => /^https?:/i.test(address))
  if (!link || kvdQxComposerText()) return
  box.value = link.address
  refreshComposer()
}

/** Takes them out of the box. */
function takeEmbeddedMedia(): { address: string; name: string }[] {
  const elements = [...page.inp!.querySelectorAll<HTMLImageElement>(embedded)]
  const media = elements.map((element) => ({
    address: element.currentSrc || element.src,
    name: element.alt || element.title || 'keyboard-gif.gif',
  }))
  for (const element of elements) element.remove()
  refreshComposer()
  return media.filter(({ address }) => address)
}
