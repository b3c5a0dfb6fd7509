/**
 * The database of kept messages: its opening, and transactions over its two stores. What is written and read there
 * stands in archive-put.ts, archive.ts and archive-removal.ts.
 */
import type { Message } from '../core/records.ts'
import type { ThreadRecord } from './history-record.ts'

export const KVD_QXCHAT_ARCHIVE_DB_V741 = 'kvd_pelorix_message_archive_v1'
const KVD_QXCHAT_ARCHIVE_DB_VERSION_V741 = 1

/** A page that holds the database up, or a damaged one, must not hold up what members see. */
const openMs = 2000

/** A message as it is kept: with its number as `id`. */
export interface ArchiveRow extends Message {
  owner: string
  cid: number
  id: number
}

let opening: Promise<IDBDatabase> | undefined

/** The one connection of this page. Fails when it can't be had soon; then everybody fails at once until it is there. */
export function kvdQxArchiveOpenV741(): Promise<IDBDatabase> {
  return (opening ??= open())
}

function open(): Promise<IDBDatabase> {
  const request = indexedDB.open(KVD_QXCHAT_ARCHIVE_DB_V741, KVD_QXCHAT_ARCHIVE_DB_VERSION_V741)
  return new Promise((resolve, reject) => {
    const limit = setTimeout(reject, openMs, new Error('The message archive does not open'))
    request.onupgradeneeded = () => createStores(request.result)
    request.onsuccess = () => {
      clearTimeout(limit)
      const database = request.result
      // Another page needs a newer version, or the browser has cleared the site's data.
      database.onversionchange = () => {
        database.close()
        opening = undefined
      }
      database.onclose = () => (opening = undefined)
      opening = Promise.resolve(database)
      resolve(database)
    }
    request.onerror = () => {
      clearTimeout(limit)
      opening = undefined
      reject(request.error)
    }
  })
}

function createStores(database: IDBDatabase): void {
  const known = database.objectStoreNames
  if (!known.contains('messages')) {
    const messages = database.createObjectStore('messages', { keyPath: ['owner', 'cid', 'id'] })
    messages.createIndex('owner_cid', ['owner', 'cid'])
  }
  if (!known.contains('threads')) database.createObjectStore('threads', { keyPath: ['owner', 'cid'] })
}

export interface ArchiveStores {
  messages: IDBObjectStore
  threads: IDBObjectStore
}

/**
 * Runs one transaction and answers what `work` did, once all of it is stored; when anything fails, nothing is.
 * `mayBegin` is asked when the database is there: what was true before the wait may not be any more.
 */
export async function inArchive<T>(
  mode: 'readonly' | 'readwrite',
  mayBegin: () => boolean,
  work: (stores: ArchiveStores) => Promise<T>,
): Promise<T | undefined> {
  const database = await kvdQxArchiveOpenV741()
  if (!mayBegin()) return undefined
  try {
    return await inTransaction(database.transaction(['messages', 'threads'], mode), work)
  } catch (failure) {
    // iPhones break the connections of a page in the background without a word: the next one begins afresh.
    database.close()
    opening = undefined
    throw failure
  }
}

async function inTransaction<T>(transaction: IDBTransaction, work: (stores: ArchiveStores) => Promise<T>): Promise<T> {
  let isOver = false
  const stored = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error ?? new Error('The archive gave up a transaction'))
  }).finally(() => (isOver = true))
  const done = work({ messages: transaction.objectStore('messages'), threads: transaction.objectStore('threads') })
  done.catch(() => isOver || transaction.abort())
  const [answer] = await Promise.all([done, stored])
  return answer
}

/** Waits for nothing but requests of the same transaction: it ends by itself as soon as it has none left. */
export const answerOf = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })

/** The messages of a conversation with ids from `from` to `to`, both included. */
export const rowsOf = (owner: string, cid: number, from = 0, to = Infinity): IDBKeyRange =>
  IDBKeyRange.bound([owner, cid, from], [owner, cid, to])

export const emptyRecord = (owner: string, cid: number): ThreadRecord => ({
  owner,
  cid,
  minId: 0,
  maxId: 0,
  count: 0,
  complete: 0,
})

export const readRecord = (threads: IDBObjectStore, owner: string, cid: number): Promise<ThreadRecord | undefined> =>
  answerOf(threads.get([owner, cid]) as IDBRequest<ThreadRecord | undefined>)
