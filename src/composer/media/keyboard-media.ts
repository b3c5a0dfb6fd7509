/**
 * Pictures from the keyboard of the phone app. The app hands them over by calling the page, either with an address that
 * the page can read or with a token, for which the page then fetches them piece by piece.
 */
import { chat } from '../../core/chat.ts'
import { sinceMs, wait } from '../../core/clock.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { kvdQxConversationIntentGeneration, kvdQxConversationIntentOwnedV791 } from '../../core/model/intent.ts'
import { oneAfterAnother } from '../../core/one-after-another.ts'
import { page, pageGlobal, publish } from '../../core/page.ts'
import { isRecord, num, parseJson, trimmed } from '../../core/text.ts'
import { kvdQxCurrentConvBlocked } from '../box/composer-guards.ts'
import { focusComposer } from '../box/keyboard.ts'
import { kvdQxSendPickedMediaNow, kvdQxWaitForFreeSendSlot } from './media-send.ts'

interface KeyboardMediaBridge {
  /** JSON with `mime`, `name` and the number of `chunks`. */
  getMeta(token: string): string
  /** Base64, "" for a piece that is missing. */
  getChunk(token: string, index: number): string
  forget(token: string): void
  /** A token for an address that only the app can read. */
  putUri?(address: string, mime: string): string
}

const bridge = (): KeyboardMediaBridge | undefined =>
  pageGlobal('KVDKeyboardMediaBridge') ?? pageGlobal('__KVDKeyboardMediaBridge')

/** A keyboard may hand the same picture over twice. */
const sameWithinMs = 2500
const chunksAtOnce = 8

const addressNames = [
  '__kvdPelorixNativeKeyboardMedia',
  'kvdPelorixReceiveKeyboardMedia',
  'KVDPelorixReceiveKeyboardMedia',
  'kvdReceiveKeyboardGif',
]
const tokenNames = [
  '__kvdPelorixNativeKeyboardMediaToken',
  'kvdPelorixReceiveKeyboardMediaToken',
  'KVDPelorixReceiveKeyboardMediaToken',
]

/** Offers the functions that the app calls; they answer whether the picture will be sent. */
export function installKeyboardMedia(): void {
  const offer = (names: string[], read: (source: string, name: string, mime: string) => Promise<File | undefined>) => {
    const accept = (source: unknown, name?: unknown, mime?: unknown) =>
      guardAsync(() => accepted(() => read(trimmed(source), trimmed(name), trimmed(mime).toLowerCase())), false)
    for (const publicName of names) publish(publicName, accept)
  }
  offer(addressNames, async (address, name, mime) =>
    /^(data:image\/|blob:)/i.test(address)
      ? kvdQxFileFromDataOrBlobUrl(address, kvdQxSafeKeyboardMediaFileName(name, mime))
      : undefined,
  )
  offer(tokenNames, kvdQxFileFromKeyboardMediaToken)
}

async function accepted(read: () => Promise<File | undefined>): Promise<boolean> {
  if (!kvdQxEnsureKeyboardMediaTargetReady()) return false
  const file = await read()
  if (!file || !kvdQxQueueKeyboardMediaFile(file)) return false
  focusComposer()
  return true
}

const kvdQxEnsureKeyboardMediaTargetReady = (): boolean => chat.current > 0 && !kvdQxCurrentConvBlocked()

/** The picture behind an address; nothing when the page can't read it. */
export async function kvdQxFileFromDataOrBlobUrl(address: string, name: string): Promise<File | undefined> {
  return guardAsync(async () => {
    if (/^(data:image\/|blob:)/i.test(address)) {
      const content = await (await fetch(address)).blob()
      return new File([content], name, { type: content.type || 'image/gif' })
    }
    const token = /^content:/i.test(address) && bridge()?.putUri?.(address, 'image/gif')
    return token ? kvdQxFileFromKeyboardMediaToken(token, name, 'image/gif') : undefined
  })
}

/** Fetches a picture from the app; nothing when a piece of it is missing. */
async function kvdQxFileFromKeyboardMediaToken(token: string, name: string, mime: string): Promise<File | undefined> {
  const app = bridge()
  if (!app || !token) return undefined
  const meta = parseJson(app.getMeta(token))
  const about = isRecord(meta) ? meta : {}
  const type = (trimmed(about.mime) || mime || 'image/gif').toLowerCase()
  const parts: Uint8Array<ArrayBuffer>[] = []
  for (let index = 0; index < num(about.chunks); index++) {
    const chunk = app.getChunk(token, index)
    if (!chunk) break
    parts.push(kvdQxBase64ToUint8Array(chunk))
    // A large picture must not hold the page up.
    if (parts.length % chunksAtOnce === 0) await wait(0)
  }
  guard(() => app.forget(token))
  if (!parts.length || parts.length < num(about.chunks)) return undefined
  return new File(parts, kvdQxSafeKeyboardMediaFileName(trimmed(about.name) || name, type), { type })
}

const kvdQxBase64ToUint8Array = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))

function kvdQxSafeKeyboardMediaFileName(hint: string, mime: string): string {
  const ending = ['gif', 'webp', 'png'].find((type) => mime.includes(type)) ?? 'jpg'
  if (!hint) return ending === 'gif' ? 'keyboard-gif.gif' : `keyboard-image.${ending}`
  const name = hint.replace(/[^\w.-]+/g, '_')
  return name.includes('.') ? name : `${name}.${ending}`
}

/** What came last, with the time in ms. */
const kvdQxKeyboardMediaRecentKeys = new Map<string, number>()

/** Each waits until the one before it is sent. */
const afterLastOne = oneAfterAnother()

/** Has a picture sent to the open conversation. False when that takes none. */
function kvdQxQueueKeyboardMediaFile(file: File): boolean {
  if (!kvdQxEnsureKeyboardMediaTargetReady()) return false
  if (isRepeated([chat.current, file.name, file.type, file.size].join('|'))) return true
  const conversation = chat.current
  const intent = kvdQxConversationIntentGeneration()
  void guardAsync(() => afterLastOne(() => sendInTurn(file, conversation, intent)))
  return true
}

function isRepeated(key: string): boolean {
  for (const [known, at] of kvdQxKeyboardMediaRecentKeys) {
    if (sinceMs(at) >= sameWithinMs) kvdQxKeyboardMediaRecentKeys.delete(known)
  }
  if (kvdQxKeyboardMediaRecentKeys.has(key)) return true
  kvdQxKeyboardMediaRecentKeys.set(key, Date.now())
  return false
}

/** A member who has gone elsewhere meanwhile sends nothing more. */
async function sendInTurn(file: File, conversation: number, intent: number): Promise<void> {
  const isStillWanted = () => kvdQxConversationIntentOwnedV791(intent)
  while (isStillWanted() && !(await kvdQxWaitForFreeSendSlot()));
  if (isStillWanted()) await kvdQxSendPickedMediaNow([file], page.fileBtn, conversation)
}
