/**
 * The databases that the browser keeps for the chat. Any of them can be busy, damaged or missing at any moment, and a
 * connection that nobody closes holds up every page that brings a newer layout: both are seen to here.
 */

export interface DatabaseLayout {
  name: string
  version: number
  /** So long a page waits for it at most, in ms. */
  openMs: number
  /** What the failure says when another page holds an older layout. */
  busy?: string
  /** Creates what this version needs and the device lacks. */
  upgrade(database: IDBDatabase, transaction: IDBTransaction): void
  /** An open connection has been ended from outside: the browser may have thrown the database away. */
  lost?(): void
}

/** Opens a connection. One that comes too late is closed, and only then does `over` hear that nothing is left of it. */
function open({ name, version, openMs, busy, upgrade, lost }: DatabaseLayout, over = () => {}): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    if (!globalThis.indexedDB) throw new Error('indexeddb_missing')
    const request = indexedDB.open(name, version)
    let isGivenUp = false
    const giveUp = (reason: unknown) => {
      clearTimeout(limit)
      isGivenUp = true
      reject(reason)
    }
    const limit = setTimeout(() => giveUp(new Error('indexeddb_open_timeout')), openMs)
    request.onupgradeneeded = () => upgrade(request.result, request.transaction!)
    request.onblocked = () => giveUp(new Error(busy || 'indexeddb_open_blocked'))
    request.onerror = () => {
      giveUp(request.error ?? new Error('indexeddb_open_failed'))
      over()
    }
    request.onsuccess = () => {
      clearTimeout(limit)
      const database = request.result
      const end = () => {
        database.close()
        over()
      }
      if (isGivenUp) return end()
      // Another page needs a newer version, or the browser has cleared the site's data.
      database.onversionchange = database.onclose = () => {
        end()
        lost?.()
      }
      resolve(database)
    }
  })
}

/** One connection for the whole page, opened by whoever needs it first. */
export function sharedDatabase(layout: DatabaseLayout) {
  let connection: Promise<IDBDatabase> | undefined
  const forget = (lost: typeof connection) => {
    if (connection === lost) connection = undefined
  }
  function connect(): Promise<IDBDatabase> {
    if (connection) return connection
    const opened = open(layout, () => forget(opened))
    connection = opened
    return opened
  }
  async function attempt<T>(work: (database: IDBDatabase) => Promise<T>): Promise<T> {
    const used = connect()
    const database = await used
    try {
      return await work(database)
    } catch (failure) {
      database.close()
      forget(used)
      throw failure
    }
  }
  return {
    /** While an opening that took too long still runs, everybody fails at once. */
    open: connect,
    /**
     * Works on the connection. iPhones break those of a page in the background without a word: whatever fails is done once
     * more, on a new one.
     */
    use: <T>(work: (database: IDBDatabase) => Promise<T>): Promise<T> => attempt(work).catch(() => attempt(work)),
    /** Whether this page has used the database: asking for it would create it. */
    isUsed: (): boolean => connection !== undefined,
  }
}

/** A connection for one operation, where they are few and far between. */
export async function withDatabase<T>(layout: DatabaseLayout, work: (database: IDBDatabase) => Promise<T>): Promise<T> {
  const database = await open(layout)
  try {
    return await work(database)
  } finally {
    database.close()
  }
}

/** Everything of a transaction is stored, or nothing: then it fails, where the browser gives no reason with this one. */
export const endOf = (transaction: IDBTransaction, reason = 'indexeddb_aborted'): Promise<void> =>
  new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error ?? new Error(reason))
  })

/** Waits for nothing but requests of the same transaction: it ends by itself as soon as it has none left. */
export const answerOf = <T>(request: IDBRequest<T>): Promise<T> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
