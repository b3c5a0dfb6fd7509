import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { migrate, openDatabase } from '../../site/server/ground/database.ts'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'database-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('a full disk is named as such, and writing goes on once there is room', () => {
  const db = openDatabase(folder)
  db.run('CREATE TABLE words (word TEXT)')
  const write = () => db.write(() => db.run('INSERT INTO words VALUES (?)', 'a'.repeat(100_000)))
  db.get('PRAGMA max_page_count = 10')
  expect(write).toThrow('full')
  db.get('PRAGMA max_page_count = 1000')
  write()
  expect(db.all('SELECT 1 FROM words')).toHaveLength(1)
  db.close()
})

test('ids go on from the clock with the first write that a full disk lets through', () => {
  const subjects = { words: { migrations: ['CREATE TABLE words (id INTEGER PRIMARY KEY AUTOINCREMENT, word TEXT)'] } }
  const open = () => {
    const db = openDatabase(folder)
    migrate(db, subjects)
    return { db, add: (word: string) => db.run('INSERT INTO words (word) VALUES (?)', word).id }
  }
  const first = open()
  expect([first.add('a'), first.add('b')]).toEqual([1, 2])
  first.db.close()

  const { db, add } = open()
  db.get('PRAGMA max_page_count = 1')
  expect(() => add('a'.repeat(100_000))).toThrow('full')
  expect(add('c')).toBeGreaterThanOrEqual(db.openedAt)
  db.close()
})

test('whoever upgrades a site with much in it reads why it is not there yet', () => {
  const tell = vi.spyOn(console, 'log').mockImplementation(() => {})
  const first = 'CREATE TABLE words (id INTEGER PRIMARY KEY AUTOINCREMENT, word TEXT)'
  const told = [[first], [first], [first, 'CREATE INDEX words_in_order ON words (word)']].map((migrations) => {
    const db = openDatabase(folder)
    migrate(db, { words: { migrations } })
    db.close()
    return tell.mock.calls.splice(0).map(([, text]) => text)
  })
  tell.mockRestore()
  expect(told).toEqual([[], [], [expect.stringContaining('új kiadás')]])
})

test('a folder belongs to one server, which leaves everything in one file', () => {
  const db = openDatabase(folder)
  expect(() => openDatabase(folder)).toThrow(folder)
  db.run('CREATE TABLE words (word TEXT)')
  db.run('INSERT INTO words VALUES (?)', 'Szia')
  db.all('SELECT * FROM words')
  db.close()

  const copy = join(folder, 'copy')
  mkdirSync(copy)
  copyFileSync(join(folder, 'chat.db'), join(copy, 'chat.db'))
  const restored = openDatabase(copy)
  expect(restored.get('SELECT word FROM words')).toEqual({ word: 'Szia' })
  restored.close()
})
