/** Files in the device's databases. Safari's private windows take none, but they do take what is in them. */

interface FileContent {
  name: string
  type: string
  bytes: ArrayBuffer
}

export type StoredContent = File | FileContent

/** More at once would take a phone's memory. */
const mostBytes = 50 * 1024 * 1024

/** Has a file stored by `store`, the second time as its content. Fails when the device refuses that, too. */
export async function storeFile(file: File, store: (content: StoredContent) => Promise<unknown>): Promise<void> {
  // Chromium takes one that is gone, and has nothing.
  if (!(await isReadable(file))) throw new Error(`"${file.name}" can't be read`)
  try {
    await store(file)
  } catch (refusal) {
    if (file.size > mostBytes) throw refusal
    await store({ name: file.name, type: file.type, bytes: await file.arrayBuffer() })
  }
}

/** A picked file is read only when it is needed, and may have been deleted, moved or changed by then. */
export async function isReadable(file: File): Promise<boolean> {
  const reader = file.stream().getReader()
  const isRead = await reader.read().then(
    () => true,
    () => false,
  )
  if (isRead) await reader.cancel()
  return isRead
}

export const fileOf = (content: StoredContent): File =>
  content instanceof File ? content : new File([content.bytes], content.name, { type: content.type })
