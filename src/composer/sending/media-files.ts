/**
 * Files that wait to be sent, in a database of their own: the key-value store is too small for them. Nothing here
 * knows the queue; a record is a file, its key and when it was stored.
 */
import { guardAsync } from '../../core/guard.ts'
import { fileOf, storeFile, type StoredContent } from '../../core/device/stored-file.ts'

export const KVD_QXCHAT_OFFLINE_MEDIA_DB = 'kvd_qxchat_offline_media_v315'
const KVD_QXCHAT_OFFLINE_MEDIA_STORE = 'files'

export interface StoredFile {
  key: string
  file: StoredContent
  /** In ms. */
  at: number
}

const openMs = 12_000
const readMs = 12_000
const writeMs = 20_000

let opening: Promise<IDBDatabase> | null = null

/** Whether this page has used the database: asking for it would create it. */
export const mediaDbIsOpen = (): boolean => opening !== null

/** One opening for all; a failed one is forgotten, so that the next caller tries again. */
function kvdQxOfflineMediaDb(): Promise<IDBDatabase> {
  opening ??= open().catch((failure: unknown) => {
    opening = null
    throw failure
  })
  return opening
}

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    if (!globalThis.indexedDB) return reject(new Error('indexeddb_missing'))
    const request = indexedDB.open(KVD_QXCHAT_OFFLINE_MEDIA_DB, 1)
    let late = false
    const timer = setTimeout(() => {
      late = true
      reject(new Error('indexeddb_open_timeout'))
    }, openMs)
    const fail = (reason: unknown) => {
      clearTimeout(timer)
      reject(reason)
    }
    request.onupgradeneeded = () => request.result.createObjectStore(KVD_QXCHAT_OFFLINE_MEDIA_STORE, { keyPath: 'key' })
    request.onblocked = () => fail(new Error('indexeddb_open_blocked'))
    request.onerror = () => fail(request.error ?? new Error('indexeddb_open_failed'))
    request.onsuccess = () => {
      clearTimeout(timer)
      const database = request.result
      if (late) return database.close()
      database.onversionchange = () => {
        database.close()
        opening = null
      }
      resolve(database)
    }
  })
}

/**
 * Runs one transaction and answers what `work` gave for the result, once everything is written. Fails with the
 * transaction's error, or after the time limit.
 */
async function inTransaction<T>(
  name: 'get' | 'put' | 'delete' | 'walk',
  limitMs: number,
  work: (files: IDBObjectStore) => { result?: T } | void,
): Promise<T | undefined> {
  const database = await kvdQxOfflineMediaDb()
  return new Promise((resolve, reject) => {
    const mode = name === 'get' ? 'readonly' : 'readwrite'
    const transaction = database.transaction(KVD_QXCHAT_OFFLINE_MEDIA_STORE, mode)
    const answer = work(transaction.objectStore(KVD_QXCHAT_OFFLINE_MEDIA_STORE))
    const timer = setTimeout(() => {
      reject(new Error(`indexeddb_${name}_timeout`))
      transaction.abort()
    }, limitMs)
    const fail = (code: string) => () => {
      clearTimeout(timer)
      reject(transaction.error ?? new Error(`indexeddb_${name}_${code}`))
    }
    transaction.onerror = fail('failed')
    transaction.onabort = fail('aborted')
    transaction.oncomplete = () => {
      clearTimeout(timer)
      resolve(answer?.result)
    }
  })
}

/** Files that the device has not stored, or not yet, by key: they wait in this page and end with it. */
const onlyHere = new Map<string, File>()

export const isOnlyHere = (key = ''): boolean => onlyHere.has(key)
export const holdsFiles = (): boolean => onlyHere.size > 0
export const holdHere = (key: string, file: File): void => void onlyHere.set(key, file)

/** Until the device has stored the file, the page holds it. Answers whether it has. */
export async function kvdQxOfflineMediaPut(key: string, file: File): Promise<boolean> {
  holdHere(key, file)
  const put = (content: StoredContent) =>
    inTransaction('put', writeMs, (files) => {
      files.put({ key, file: content, at: Date.now() } satisfies StoredFile)
    })
  const isStored = await guardAsync(() => storeFile(file, put).then(() => true), false)
  if (isStored) onlyHere.delete(key)
  return isStored
}

/** The stored file, undefined when there is none; fails when the database does. */
export async function kvdQxOfflineMediaGet(key: string): Promise<File | undefined> {
  const held = onlyHere.get(key)
  if (held) return held
  const record = await inTransaction('get', readMs, (files) => files.get(key) as IDBRequest<StoredFile | undefined>)
  return record && fileOf(record.file)
}

export async function kvdQxOfflineMediaDelete(key: string | undefined): Promise<void> {
  if (!key) return
  onlyHere.delete(key)
  await guardAsync(() => inTransaction('delete', writeMs, (files) => void files.delete(key)))
}

export async function deleteMediaFiles(unwanted: (record: StoredFile) => boolean): Promise<void> {
  await inTransaction('walk', writeMs, (files) => {
    const walk = files.openCursor()
    walk.onsuccess = () => {
      const cursor = walk.result
      if (!cursor) return
      if (unwanted(cursor.value as StoredFile)) cursor.delete()
      cursor.continue()
    }
  })
}
