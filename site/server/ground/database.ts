/**
 * The one database file. Its calls are synchronous, so a write is whole before anything else runs; `write` makes
 * several of them one, and holds back every announcement until they are stored.
 */
import Libsql from 'libsql'
import { join } from 'node:path'
import { openDataFolder } from './data-folder.ts'
import { guarded, report } from './report.ts'
import { WrongSetting } from './settings.ts'

export type Value = string | number | null
/** Its columns have the types that the tables give them. */
// oxlint-disable-next-line typescript/no-explicit-any
export type Row = Record<string, any>

export interface Database {
  /**
   * When it was opened, in ms. The site may have gone back to an older copy of its data, while devices remember what came
   * after that: so ids and revisions go on from here with every start, and none is given out twice.
   */
  openedAt: number
  /** All rows; values go in by position, never into the text. */
  all<T = Row>(sql: string, ...values: Value[]): T[]
  get<T = Row>(sql: string, ...values: Value[]): T | undefined
  /** Answers the new row's id and how many rows changed. */
  run(sql: string, ...values: Value[]): { id: number; changes: number }
  /** Of the file, in bytes. It grows by whole pages, and never shrinks: what is deleted leaves room for others. */
  size(): number
  /** All or nothing. Inside another write it joins that one. */
  write<T>(work: () => T): T
  /** Becomes part of whatever is written next. On a full disk that fails, and the step comes with the write after it. */
  beforeNextWrite(step: () => void): void
  /**
   * Runs once the surrounding write is stored, at once outside one; never when the write fails. Whatever goes wrong here
   * is only reported: what is stored is stored, and the other steps have to run.
   */
  afterWrite(step: () => void): void
  close(): void
}

const codeOf = (failure: unknown): string => (failure instanceof Error && 'code' in failure ? String(failure.code) : '')

/** Another program holds the file. */
export const isBusy = (failure: unknown): boolean => codeOf(failure).startsWith('SQLITE_BUSY')

/** The disk is full. The last one comes from a database that is opened there after it was closed by another program. */
export const isFull = (failure: unknown): boolean =>
  ['SQLITE_FULL', 'ENOSPC', 'SQLITE_IOERR_SHMSIZE'].includes(codeOf(failure))

/** For what is only noted beside a read: members can read on a full disk, too. */
export function unlessFull<T>(work: () => T, otherwise: T): T {
  try {
    return work()
  } catch (failure) {
    if (isFull(failure)) return otherwise
    throw failure
  }
}

const patience = 'busy_timeout = 4000'
const sizeOfFile = 'SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size'

export function openDatabase(folder: string): Database {
  openDataFolder(folder)
  const lock = lockFolder(folder)
  const file = new Libsql(join(folder, 'chat.db'))
  // FULL: an answered write survives a crash of the machine, not only of the program.
  for (const setting of ['journal_mode = WAL', 'synchronous = FULL', 'foreign_keys = ON', patience]) {
    file.exec(`PRAGMA ${setting}`)
  }

  const statements = new Map<string, Libsql.Statement>()
  const prepared = (sql: string) => {
    let statement = statements.get(sql)
    if (!statement) statements.set(sql, (statement = file.prepare(sql)))
    return statement
  }

  let waiting: (() => void)[] | null = null
  let before: (() => void) | null = null

  function write<T>(work: () => T): T {
    if (waiting) return work()
    // Fails when another program holds the file: then nothing has begun.
    file.exec('BEGIN IMMEDIATE')
    const steps: (() => void)[] = []
    waiting = steps
    const first = before
    let result
    try {
      result = work()
      file.exec('COMMIT')
    } catch (failure) {
      // A full disk has ended it already.
      if (file.inTransaction) file.exec('ROLLBACK')
      before = first
      throw failure
    } finally {
      waiting = null
    }
    for (const step of steps) step()
    return result
  }

  function run(sql: string, ...values: Value[]): { id: number; changes: number } {
    if (before && !waiting) return write(() => run(sql, ...values))
    const first = before
    before = null
    first?.()
    const { lastInsertRowid, changes } = prepared(sql).run(values)
    return { id: Number(lastInsertRowid), changes }
  }

  return {
    openedAt: Date.now(),
    run,
    write,
    all: <T>(sql: string, ...values: Value[]) => prepared(sql).all(values) as T[],
    get<T>(sql: string, ...values: Value[]) {
      const row = prepared(sql).get(values) as Row | undefined
      // The driver's own note on how long it took.
      if (row) delete row._metadata
      return row as T | undefined
    },
    size: () => (prepared(sizeOfFile).get([]) as Row).bytes,
    beforeNextWrite(step) {
      before = step
    },
    afterWrite(step) {
      const guardedStep = guarded('after a write', step)
      if (waiting) waiting.push(guardedStep)
      else guardedStep()
    },
    close() {
      // Whoever copies the one file now has everything.
      file.exec('PRAGMA wal_checkpoint(TRUNCATE)')
      file.close()
      lock.close()
    },
  }
}

/**
 * Two servers on one folder would not hear of each other's changes. The system takes the lock back however the process
 * ends; one that is just ending is waited for.
 */
function lockFolder(folder: string): Libsql.Database {
  const lock = new Libsql(join(folder, 'server.lock'))
  try {
    for (const step of [`PRAGMA ${patience}`, 'PRAGMA journal_mode = OFF', 'BEGIN EXCLUSIVE']) lock.exec(step)
  } catch (failure) {
    throw isBusy(failure) ? new WrongSetting(`Ezzel az adatmappával már fut egy szerver: ${folder}`) : failure
  }
  return lock
}

/** Runs the statements that this data folder has not seen yet, subject by subject. */
export function migrate(db: Database, subjects: Record<string, { migrations?: string[] }>): void {
  db.run('CREATE TABLE IF NOT EXISTS migrations (subject TEXT, number INTEGER, PRIMARY KEY (subject, number))')
  const steps = Object.entries(subjects).flatMap(([subject, { migrations = [] }]) => {
    const done = new Set(db.all('SELECT number FROM migrations WHERE subject = ?', subject).map((row) => row.number))
    return migrations
      .map((statement, number) => ({ subject, number, statement }))
      .filter(({ number }) => !done.has(number))
  })
  // A new site counts from 1. On a full disk nothing can be written, but the site still has to start for its readers.
  if (db.get('SELECT 1 FROM migrations')) {
    db.beforeNextWrite(() => skipIds(db))
    if (steps.length) report('A régi adatok átállnak az új kiadásra. Több millió üzenetnél ez eltarthat egy percig.')
  }
  for (const { subject, number, statement } of steps) {
    db.write(() => {
      db.run(statement)
      db.run('INSERT INTO migrations VALUES (?, ?)', subject, number)
    })
  }
}

/** New rows of all tables that never use an id again get higher ones than those of any earlier run. */
function skipIds(db: Database): void {
  db.run('UPDATE sqlite_sequence SET seq = max(seq, CAST(? AS INTEGER))', db.openedAt)
  db.run(
    `INSERT INTO sqlite_sequence SELECT name, CAST(? AS INTEGER) FROM sqlite_schema
     WHERE type = 'table' AND sql LIKE '%AUTOINCREMENT%' AND name NOT IN (SELECT name FROM sqlite_sequence)`,
    db.openedAt,
  )
}
