/**
 * Files that wait to be sent, in a database of their own: the key-value store is too small for them. Nothing here
 * knows the queue; a record is a file, its key and when it was stored.
 */
import { sharedDatabase } from '../../core/database.ts'
import { fileOf, storeFile, type StoredContent } from '../../core/device/stored-file.ts'
import { followers } from '../../core/followers.ts'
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

const losses = followers()
/** Follows the moments at which the device may have lost the files. */
export const onFilesLost = losses.add

const database = sharedDatabase({
  name: KVD_QXCHAT_OFFLINE_MEDIA_DB,
  version: 1,
  openMs: 12_000,
  upgrade: (created) => created.createObjectStore(KVD_QXCHAT_OFFLINE_MEDIA_STORE, { keyPath: 'key' }),
  lost: losses.tell,
})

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

/**
 * What this page has queued, by key. A file that the device has not stored, or not yet, ends with the page. The others
 * are held as well: browsers throw a damaged database away, under open pages, too.
 */
const held = new Map<string, { file: File; isStored: boolean }>()

export const isOnlyHere = (key = ''): boolean => held.get(key)?.isStored === false
export const holdsFiles = (): boolean => [...held.values()].some(({ isStored }) => !isStored)
export const holdHere = (key: string, file: File): void => void held.set(key, { file, isStored: false })

/** Answers whether the device has stored the file. */
export async function kvdQxOfflineMediaPut(key: string, file: File): Promise<boolean> {
  const waiting = { file, isStored: false }
  held.set(key, waiting)
  return (waiting.isStored = await store(key, file))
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
  const known = held.get(key)
  if (known?.isStored) known.isStored = await store(key, known.file)
}

/** Another tab may have sent what this one has queued. */
export function letFilesGo(isNeeded: (key: string) => boolean): void {
  for (const [key, { isStored }] of held) if (isStored && !isNeeded(key)) held.delete(key)
}

/** The stored file, undefined when there is none; fails when the database does. */
export async function kvdQxOfflineMediaGet(key: string): Promise<File | undefined> {
  const here = held.get(key)
  if (here && !here.isStored) return here.file
  const record = await inTransaction('get', readMs, (files) => files.get(key) as IDBRequest<StoredFile | undefined>)
  if (record) return fileOf(record.file)
  void storeFileAnew(key)
  return here?.file
}

export async function kvdQxOfflineMediaDelete(key: string | undefined): Promise<void> {
  if (!key) return
  held.delete(key)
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
