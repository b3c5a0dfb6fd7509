/**
 * What the page may bring along for pictures: it makes them fit for the way, and keeps photos that wait to be sent
 * beyond its own life. Here is what the two sides rely on; the client's part of the photos stands in photo-outbox.ts.
 */
import { guardAsync } from '../../core/guard.ts'
import { pageGlobal } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import type { SendAnswer } from '../sending/send-answer.ts'
import type { SoundIntent } from '../sound/sounds.ts'

export const photoDatabase = 'kvd_qxchat_photo_outbox_v1'

export interface ImageUploadRuntime {
  /** Counts from 2 on. */
  version: number
  /** The file to send in place of a given one; nothing when that one is fine. */
  prepareImageFile?(file: File): Promise<File | undefined>
  createPhotoOutbox?(scope: string, hooks: PhotoOutboxHooks): PhotoOutbox
}

interface PhotoOutboxMeta {
  cid: number
  reply: number
  sender: string
  source: 'mobile' | 'web'
  soundIntent: SoundIntent
  /** Its place among the texts of the conversation, in seconds as theirs. Photos stored by earlier releases have none. */
  written?: number
}

export interface PhotoOutboxJob extends Omit<PhotoOutboxMeta, 'soundIntent'> {
  /** The message's nonce and its row's id. */
  id: string
  /** In ms. */
  at: number
  file: File
  /** Address of the picture, '' when it can't be shown. */
  preview: string
  /** None when the page has begun anew since. */
  soundIntent?: SoundIntent
  /** Why it was refused, '' while it waits. */
  error: string
  /** The device has refused it: only this page holds it. */
  storageUnavailable: boolean
}

export interface PhotoOutbox {
  /** Takes up what earlier pages have left. */
  restore(): void | Promise<void>
  /** False when too many wait. */
  enqueue(files: readonly File[], meta: PhotoOutboxMeta): boolean
  /** For every message before it is drawn: the server has it. */
  settle(message: Message, inGroup?: boolean): void
  /** The network or the member may be back. */
  wake(): void
  /** Has all that waits in a conversation painted. */
  paint(conversation: number): void
  stop(): void
  retry(id: string): void
  dismiss(id: string): void
}

/** What the outbox asks of the client. */
export interface PhotoOutboxHooks {
  owns(job: PhotoOutboxJob): boolean
  canRun(): boolean
  /** The first of them that need not wait for what was written before it. */
  next<Job extends PhotoOutboxJob>(waiting: readonly Job[]): Job | undefined
  paint(job: PhotoOutboxJob): void
  send(job: PhotoOutboxJob, file: File): Promise<SendAnswer>
  confirmed(job: PhotoOutboxJob): void
  confirm(job: PhotoOutboxJob, message: Message): void
  /** Worth another attempt. */
  temporary(answer?: SendAnswer): boolean
  error(answer?: SendAnswer): string
  /** It stands there with its error: the member may be elsewhere. */
  refused(job: PhotoOutboxJob, answer?: SendAnswer): void
  remove(job: PhotoOutboxJob): void
}

export function imageRuntime(): ImageUploadRuntime | undefined {
  const runtime = pageGlobal<ImageUploadRuntime>('KVDPelorixImageUploadRuntime')
  return runtime && runtime.version >= 2 ? runtime : undefined
}

/** The file as it is sent: as it was picked, when the page has no better one. */
export async function kvdQxMaybeCompressImageFile(file: File): Promise<File> {
  return (await guardAsync(() => imageRuntime()?.prepareImageFile?.(file))) ?? file
}
