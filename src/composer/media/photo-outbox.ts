/**
 * The client's side of the page's photo outbox: photos are handed over as soon as they are picked, and the outbox asks
 * from here for everything that concerns the chat. It holds them beyond the life of the page.
 */
import { chat, me } from '../../core/chat.ts'
import { sinceMs, siteTime } from '../../core/clock.ts'
import { kvdQxMessageSourceDevice } from '../../core/device/source-device.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { kvdQxStateCacheOwns } from '../../core/model/friend-gate.ts'
import { onNewIntent } from '../../core/model/intent.ts'
import { onStatePublished } from '../../core/model/publish-state.ts'
import { same } from '../../core/names.ts'
import { isMediaGroup, type DisplayItem, type Message } from '../../core/records.ts'
import { build, html, num } from '../../core/text.ts'
import { accountChanged } from '../../core/wire/api-failures.ts'
import { accountMark } from '../../core/wire/api-request.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { kvdQxMayRecoverWhileHiddenV621 } from '../../core/wire/network.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { apiForm } from '../../core/wire/transport.ts'
import { forceLogBottom, showLogEnd } from '../../message-view/log/log-end.ts'
import { isChatView } from '../../message-view/log/log-scroll.ts'
import { dropWaitingPicture, showWaitingPicture } from '../../message-view/media/confirmed-media.ts'
import { waitingPictures } from '../../message-view/media/media-grouping.ts'
import { addMsg } from '../../message-view/rows/message-row.ts'
import { rowsOnScreen, type MessageRow } from '../../message-view/rows/row-lookup.ts'
import { kvdQxHistoryOwnerAllowedV1 } from '../../store/local-owner.ts'
import { kvdQxMarkNonGiftSendV1 } from '../box/composer-guards.ts'
import { clearReply } from '../box/reply-bar.ts'
import { updateMobileSendIcon } from '../box/send-button.ts'
import { rememberConfirmed, rememberRefused } from '../sending/confirmed-nonces.ts'
import { followSends, takeOverSend } from '../sending/confirmed-sends.ts'
import { mustWait } from '../sending/queue-order.ts'
import { noteUnder, paintWithQueue } from '../sending/queued-rows.ts'
import { verdictOf } from '../sending/send-answer.ts'
import { ownQueue, writtenAt } from '../sending/send-queue.ts'
import { tellOfRefusal } from '../sending/send-refusals.ts'
import { kvdQxChatSoundsV1 } from '../sound/sound-cues.ts'
import { imageRuntime, type PhotoOutbox, type PhotoOutboxHooks, type PhotoOutboxJob } from './image-runtime.ts'
import { kvdPhotoIsImage, kvdQxUploadExt } from './media-kinds.ts'
import { pickedMedia } from './picked-media.ts'

let kvdPhotoOutbox: PhotoOutbox | undefined

export function installPhotoOutbox(): void {
  onStatePublished(() => kvdPhotoQueue()?.wake())
  followSends({ stored: () => wakePhotoOutbox() })
  paintWithQueue((conversation) => kvdPhotoQueue()?.paint(conversation))
  onNewIntent(() => void (pickedMedia.files = []))
}

export const wakePhotoOutbox = (): void => kvdPhotoOutbox?.wake()

/** The member is back: perhaps from another tab, which has left photos when it was closed. */
export function takeOverPhotos(): void {
  wakePhotoOutbox()
  void guardAsync(() => kvdPhotoOutbox?.restore())
}

/** The outbox of the member whom the page was made for; none when another one is signed in, or the page has none. */
function kvdPhotoQueue(): PhotoOutbox | undefined {
  const scope = accountMark().photo_outbox_scope
  const runtime = imageRuntime()
  if (!scope || !runtime?.createPhotoOutbox || !kvdQxStateCacheOwns(chat.state)) return undefined
  if (!kvdPhotoOutbox) {
    kvdPhotoOutbox = runtime.createPhotoOutbox(scope, hooks)
    void guardAsync(() => kvdPhotoOutbox?.restore())
  }
  return kvdPhotoOutbox
}

/** The member leaves. */
export function stopPhotoOutbox(): void {
  waitingPictures.clear()
  kvdPhotoOutbox?.stop()
  kvdPhotoOutbox = undefined
}

/** The server has these messages. */
export function settlePhotos(messages: readonly DisplayItem[]): void {
  if (!kvdPhotoOutbox) return
  for (const message of messages) {
    const isGroup = isMediaGroup(message)
    for (const item of isGroup ? message.items : [message]) {
      if (num(item.id) > 0) waitingPictures.delete(item.client_nonce ?? '')
      kvdPhotoOutbox.settle(item, isGroup)
    }
  }
}

/** The member doesn't want it to be sent any more. */
export const dropPhoto = (nonce: string): void => kvdPhotoOutbox?.dismiss(nonce)

/** Hands photos over. False when there is no outbox, or not all are photos: then they go another way. */
export function kvdPhotoQueuePicked(files: readonly File[], conversation: number, replyTo?: number): boolean {
  const outbox = files.every(kvdPhotoIsImage) && kvdPhotoQueue()
  if (!outbox) return false
  const isOpen = conversation === chat.current
  kvdQxMarkNonGiftSendV1(conversation)
  const isTaken = outbox.enqueue(files, {
    cid: conversation,
    reply: replyTo ?? (isOpen ? chat.replyTo : 0),
    sender: me(),
    source: kvdQxMessageSourceDevice(),
    soundIntent: kvdQxChatSoundsV1.intent(),
    written: writtenAt(conversation),
  })
  pickedMedia.files = isTaken || !isOpen ? [] : files
  updateMobileSendIcon()
  if (!isTaken) void kvdAlert('Túl sok kép vár küldésre. Próbáld újra, amikor néhány már elment.')
  else if (isOpen) {
    clearReply()
    showLogEnd()
  }
  return true
}

const mayAct = (): boolean => kvdQxStateCacheOwns(chat.state) && kvdQxHistoryOwnerAllowedV1(me())

const hooks: PhotoOutboxHooks = {
  owns: (job) => mayAct() && same(job.sender, me()),
  canRun: () => mayAct() && kvdQxMayRecoverWhileHiddenV621() && navigator.onLine,
  next(waiting) {
    const queue = ownQueue()
    return waiting.find(
      ({ cid, written = 0 }) => !mustWait({ kind: 'photo', conversation_id: cid, created_at: written }, queue),
    )
  },
  paint: (job) => guard(() => paintPhoto(job)),
  send(job, file) {
    const form = new FormData()
    form.set('conversation_id', String(job.cid))
    form.set('reply_to', String(job.reply))
    form.set('source_device', job.source)
    form.set('client_nonce', job.id)
    form.set('file', file, file.name || 'kép.jpg')
    return apiForm('send', form)
  },
  confirmed: (job) => kvdQxChatSoundsV1.sent(job.soundIntent),
  confirm(job, message) {
    waitingPictures.delete(job.id)
    rememberConfirmed([job.id])
    takeOverSend({ ok: true, message }, job.cid, job.id)
    kvdQxHomeStateChangedV770(30)
  },
  temporary: (answer) => !answer || answer.ok || (verdictOf(answer) !== 'refused' && answer.err !== accountChanged),
  error: (answer) => reasons.get(answer?.err ?? '') ?? reasonOf(answer ?? {}, 'a szerver nem fogadta el a képet'),
  refused(job, answer = { ok: false }) {
    rememberRefused(job.id)
    // Who is no longer in the conversation would never see its row again.
    if (answer.err === 'forbidden') dropPhoto(job.id)
    if (rowsOnScreen().some(({ dataset }) => dataset.clientNonce === job.id)) return
    tellOfRefusal(answer, [{ kind: 'media', conversation_id: job.cid, body: '', file_name: job.file.name }])
  },
  remove: (job) => dropWaitingPicture(job.id),
}

const reasons = new Map([
  ['file_too_big', 'túl nagy a fájl'],
  ['too_big', 'túl nagy a fájl'],
  ['bad_type', 'nem támogatott fájltípus'],
  ['server_upload_limit', 'a fájl túllépi a feltöltési határt'],
  ['disk_full', 'a szerveren most nincs hely új fájlnak'],
  ['forbidden', 'ide már nem küldhetsz képet'],
  ['blocked', 'a beszélgetés nem elérhető'],
  ['photo_account_changed', 'megváltozott a bejelentkezés'],
])

const justPickedMs = 3000

function paintPhoto(job: PhotoOutboxJob): void {
  if (!hooks.owns(job) || job.cid !== chat.current || !isChatView()) return
  if (sinceMs(job.at) < justPickedMs) forceLogBottom(false, true)
  const message = photoMessage(job)
  if (!job.error && !job.storageUnavailable) return showWaitingPicture(message)
  // Alone, with the reason under it.
  dropWaitingPicture(job.id)
  tellProblem(addMsg(message), job)
}

const photoMessage = (job: PhotoOutboxJob): Message => ({
  id: job.id,
  client_nonce: job.id,
  conversation_id: job.cid,
  sender: job.sender,
  body: job.preview ? '' : 'Kép előkészítése…',
  created_at: job.written ?? Math.floor(siteTime(job.at) / 1000),
  edited_at: 0,
  deleted_at: 0,
  file_url: job.preview,
  file_name: job.file.name,
  file_mime: pictureType(job.file),
  file_size: job.file.size,
  reply_to: job.reply,
  source_device: job.source,
  seen: [],
  reactions: {},
  _send_pending: job.error ? 0 : 1,
  _slow: 1,
  _suppress_auto_bottom: 1,
})

/** As it will be sent: AVIF becomes a photo on its way. */
function pictureType({ type, name }: File): string {
  const kind = type.startsWith('image/') ? type.slice(6) : kvdQxUploadExt(name)
  return kind && `image/${kind.replace(/^(jpg|avif)$/, 'jpeg')}`
}

function tellProblem(row: MessageRow, job: PhotoOutboxJob): void {
  const lost = job.storageUnavailable ? ' Bezáráskor elveszik.' : ''
  const text = job.error ? `Nem ment el: ${job.error}${lost}` : 'A kép csak ebben a megnyitott chatben vár küldésre.'
  if (!job.error) return noteUnder(row, text)
  noteUnder(
    row,
    text,
    choice('Újrapróbálás', () => kvdPhotoOutbox?.retry(job.id)),
    choice('Eltávolítás', () => kvdPhotoOutbox?.dismiss(job.id)),
  )
}

function choice(label: string, step: () => void): HTMLElement {
  const button = build(html`<button type="button">${label}</button>`)
  button.addEventListener('click', (click) => {
    click.stopPropagation()
    step()
  })
  return button
}
