/**
 * Files in the send queue: how one gets there, and the clean-up of those that no item needs any more. An item whose file
 * is gone stays: the member learns of it when its turn comes.
 */
import { wait, whenIdle } from '../../core/clock.ts'
import { forget, recall } from '../../core/device/device-store.ts'
import { guardAsync } from '../../core/guard.ts'
import { isRecord, parseJson } from '../../core/text.ts'
import { canPreview } from '../media/media-kinds.ts'
import { kvdQxOfflineMakeTempId } from './client-nonce.ts'
import {
  deleteMediaFiles,
  holdHere,
  isOnlyHere,
  KVD_QXCHAT_OFFLINE_MEDIA_DB,
  kvdQxOfflineMediaDelete,
  kvdQxOfflineMediaPut,
  letFilesGo,
  mediaDbIsOpen,
  storeFileAnew,
} from './media-files.ts'
import { kvdQxOfflineQueueAdd, repaintQueued } from './queued-rows.ts'
import { kvdQxOfflineQueueLoad, kvdQxOfflineQueueSave, type OfflineQueueItem } from './send-queue.ts'
import type { VoiceFile } from './send-request.ts'

const cleanUpEveryMs = 60_000
/** Another tab may have stored a file whose item is not to be seen here yet. */
const spareYoungerThanMs = 60_000
const earlierQueues = ['kvd_qxchat_offline_queue_v308']

/** A device that takes longer than this gets no more patience: the member sees the file before it is stored. */
const storeMs = 1000

/** Queues a file. What the device doesn't take waits in this page, and its row says so. */
export async function kvdQxOfflineQueueMediaFile(
  file: VoiceFile,
  conversationId: number,
  replyTo: number,
  body: string,
  wantedNonce: string,
): Promise<OfflineQueueItem | undefined> {
  const nonce = wantedNonce.replace(/[^A-Za-z0-9_.:-]/g, '').slice(0, 80) || kvdQxOfflineMakeTempId()
  const fileKey = `media_${nonce}`
  const storing = kvdQxOfflineMediaPut(fileKey, file)
  await Promise.race([storing, wait(storeMs)])
  askForLastingStorage()
  const isLate = isOnlyHere(fileKey)
  const fields: Partial<OfflineQueueItem> = {
    kind: 'media',
    conversation_id: conversationId,
    body,
    reply_to: replyTo,
    client_nonce: nonce,
    file_key: fileKey,
    file_name: file.name,
    file_mime: file.type,
    file_size: file.size,
    audio_duration: file._kvdVoiceDuration,
    local_url: canPreview(file) ? URL.createObjectURL(file) : '',
  }
  const item = kvdQxOfflineQueueAdd(fields)
  if (item && isLate) void storing.then((isStored) => isStored && moveToDevice(item))
  if (item) return item
  // There is no room for its record.
  holdHere(fileKey, file)
  return kvdQxOfflineQueueAdd(fields)
}

function moveToDevice({ conversation_id: conversation, client_nonce: nonce }: OfflineQueueItem): void {
  kvdQxOfflineQueueSave(kvdQxOfflineQueueLoad())
  repaintQueued(conversation, [nonce])
}

let asked = false

/** The browser may otherwise clear files away when the device runs short. */
function askForLastingStorage(): void {
  if (asked) return
  asked = true
  whenIdle(() => void guardAsync(persist), 1800, 250)
}

async function persist(): Promise<void> {
  if (navigator.storage?.persist && !(await navigator.storage.persisted())) await navigator.storage.persist()
}

let timer = 0
let cleaning = false
let lastCleanUpAt = 0

/** Cleans up after the delay; of several calls the last one counts. */
export function kvdQxScheduleOfflineMediaGc(delay: number, forced = false): void {
  clearTimeout(timer)
  timer = window.setTimeout(() => void cleanUp(forced), Math.max(0, delay))
}

async function cleanUp(forced: boolean): Promise<void> {
  const now = Date.now()
  if (cleaning || (!forced && now - lastCleanUpAt < cleanUpEveryMs)) return
  cleaning = true
  lastCleanUpAt = now
  await guardAsync(() => dropUnneeded(now))
  cleaning = false
}

const neededFiles = (): Set<string> => new Set(kvdQxOfflineQueueLoad().flatMap((item) => item.file_key || []))

/** Not those of an account that has just been deleted here. */
export function storeNeededFilesAnew(): void {
  for (const key of neededFiles()) void storeFileAnew(key)
}

async function dropUnneeded(startedAt: number): Promise<void> {
  const needed = neededFiles()
  letFilesGo((key) => needed.has(key))
  if (!(await databaseExists(needed.size > 0))) return
  await deleteMediaFiles((record) => record.at < startedAt - spareYoungerThanMs && !neededFiles().has(record.key))
}

/** Opening a database creates it, and most members never queue a file. */
async function databaseExists(needed: boolean): Promise<boolean> {
  if (!globalThis.indexedDB) return false
  const known = await indexedDB.databases?.()
  return known ? known.some(({ name }) => name === KVD_QXCHAT_OFFLINE_MEDIA_DB) : needed || mediaDbIsOpen()
}

/** Queues of earlier releases can't be sent any more. */
export function kvdQxDiscardLegacyOfflineQueuesV532(): void {
  for (const key of earlierQueues) {
    const text = recall(key)
    if (!text) continue
    const items = parseJson(text)
    for (const item of Array.isArray(items) ? items : []) {
      if (isRecord(item) && item.kind === 'media') void kvdQxOfflineMediaDelete(String(item.file_key ?? ''))
    }
    forget(key)
  }
}
