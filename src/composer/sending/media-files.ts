/**
 * Files that wait to be sent, in a database of their own: the key-value store is too small for them. Nothing here
 * knows the queue; a record is a file, its key and when it was stored.
 */
import { sharedDatabase } from '../../core/database.ts'
import { fileOf, storeFile, type StoredContent } from '../../core/device/stored-file.ts'
import { guardAsync } from '../../core/guard.ts'

export const KVD_QXCHAT_OFFLINE_MEDIA_DB = 'kvd_qxchat_offline_media_v315'
const KVD_QXCHAT_OFFLINE_MEDIA_STORE = 'files'

interface StoredFile {
  key: string
  file: StoredContent
  /** In ms. */
  at: number
}

const readMs = 12_000
const writeMs = 20_000

const database = sharedDatabase({
  name: KVD_QXCHAT_OFFLINE_MEDIA_DB,
  version: 1,
  openMs: 12_000,
  upgrade: (created) => created.createObjectStore(KVD_QXCHAT_OFFLINE_MEDIA_STORE, { keyPath: 'key' }),
  lost: () => onLost(),
})

let onLost = (): void => {}
/** `step` runs when the device may have lost the files. */
export const onFilesLost = (step: () => void): void => void (onLost = step)

export const mediaDbIsOpen = database.isUsed

/**
 * Runs one transaction and answers what `work` gave for the result, once everything is written. Fails with the
 * transaction's error, or after the time limit.
 */
async function inTransaction<T>(
  name: 'get' | 'put' | 'delete' | 'walk',
  limitMs: number,
  work: (files: IDBObjectStore) => { result?: T } | void,
): Promise<T | undefined> {
  return database.use(
    (connection) =>
      new Promise((resolve, reject) => {
        const mode = name === 'get' ? 'readonly' : 'readwrite'
        const transaction = connection.transaction(KVD_QXCHAT_OFFLINE_MEDIA_STORE, mode)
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
      }),
  )
}

/** What this page has queued, by key. Browsers throw a damaged database away, under open pages, too. */
const queuedHere = new Map<string, File>()
/** Files that the device has not stored, or not yet: they wait in this page and end with it. */
const onlyHere = new Set<string>()

export const isOnlyHere = (key = ''): boolean => onlyHere.has(key)
export const holdsFiles = (): boolean => onlyHere.size > 0
export function holdHere(key: string, file: File): void {
  queuedHere.set(key, file)
  onlyHere.add(key)
}

/** Until the device has stored the file, the page holds it. Answers whether it has. */
export async function kvdQxOfflineMediaPut(key: string, file: File): Promise<boolean> {
  holdHere(key, file)
  const isStored = await store(key, file)
  if (isStored) onlyHere.delete(key)
  return isStored
}

function store(key: string, file: File): Promise<boolean> {
  const put = (content: StoredContent) =>
    inTransaction('put', writeMs, (files) => {
      files.put({ key, file: content, at: Date.now() } satisfies StoredFile)
    })
  return guardAsync(() => storeFile(file, put).then(() => true), false)
}

/** The device has lost it. Another tab may be the one that sends it, and has nothing but what is stored. */
export async function storeFileAnew(key: string): Promise<void> {
  const file = queuedHere.get(key)
  if (file && !onlyHere.has(key) && !(await store(key, file))) onlyHere.add(key)
}

/** Another tab may have sent what this one has queued. */
export function letFilesGo(isNeeded: (key: string) => boolean): void {
  for (const key of queuedHere.keys()) if (!onlyHere.has(key) && !isNeeded(key)) queuedHere.delete(key)
}

/** The stored file, undefined when there is none; fails when the database does. */
export async function kvdQxOfflineMediaGet(key: string): Promise<File | undefined> {
  if (onlyHere.has(key)) return queuedHere.get(key)
  const record = await inTransaction('get', readMs, (files) => files.get(key) as IDBRequest<StoredFile | undefined>)
  if (record) return fileOf(record.file)
  void storeFileAnew(key)
  return queuedHere.get(key)
}

export async function kvdQxOfflineMediaDelete(key: string | undefined): Promise<void> {
  if (!key) return
  queuedHere.delete(key)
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
