/**
 * The database of kept messages: its opening, and transactions over its two stores. What is written and read there
 * stands in archive-put.ts, archive.ts and archive-removal.ts.
 */
import { answerOf, endOf, sharedDatabase } from '../core/database.ts'
import type { Message } from '../core/records.ts'
import { noteLostArchive } from './archive-holes.ts'
import type { ThreadRecord } from './history-record.ts'

export const KVD_QXCHAT_ARCHIVE_DB_V741 = 'kvd_pelorix_message_archive_v1'

/** A message as it is kept: with its number as `id`. */
export interface ArchiveRow extends Message {
  owner: string
  cid: number
  id: number
}

const archive = sharedDatabase({
  name: KVD_QXCHAT_ARCHIVE_DB_V741,
  version: 1,
  // A page that holds the database up, or a damaged one, must not hold up what members see.
  openMs: 2000,
  upgrade: createStores,
})

export const kvdQxArchiveOpenV741 = archive.open

let wasUsed = false

function createStores(database: IDBDatabase): void {
  if (wasUsed) noteLostArchive()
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
  return archive.use(async (database) => {
    wasUsed = true
    return mayBegin() ? inTransaction(database.transaction(['messages', 'threads'], mode), work) : undefined
  })
}

async function inTransaction<T>(transaction: IDBTransaction, work: (stores: ArchiveStores) => Promise<T>): Promise<T> {
  const stored = endOf(transaction)
  const done = work({ messages: transaction.objectStore('messages'), threads: transaction.objectStore('threads') })
  // One that has ended by itself refuses.
  done.catch(() => transaction.abort()).catch(() => {})
  const [answer] = await Promise.all([done, stored])
  return answer
}

/** The messages of a conversation with ids from `from` to `to`, both included. */
export const rowsOf = (owner: string, cid: number, from = 0, to = Infinity): IDBKeyRange =>
  IDBKeyRange.bound([owner, cid, from], [owner, cid, to])

const emptyRecord = (owner: string, cid: number): ThreadRecord => ({
  owner,
  cid,
  minId: 0,
  maxId: 0,
  count: 0,
  complete: 0,
})

export const readRecord = (threads: IDBObjectStore, owner: string, cid: number): Promise<ThreadRecord | undefined> =>
  answerOf(threads.get([owner, cid]) as IDBRequest<ThreadRecord | undefined>)

/** An empty one where nothing is kept. */
export const recordOf = async (threads: IDBObjectStore, owner: string, cid: number): Promise<ThreadRecord> =>
  (await readRecord(threads, owner, cid)) ?? emptyRecord(owner, cid)
