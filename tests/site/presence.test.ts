/*
 * Checks on a real database, without a site, who is told of a member's coming and how the queries
 * behind that are planned. Each test gets a new folder with all migrations run. The first joins a
 * hub and a presence over that database; the second opens the same file once more to ask SQLite
 * for its plans.
 */
import Libsql from 'libsql'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { migrate, openDatabase, type Database, type Row } from '../../site/server/ground/database.ts'
import { createHub } from '../../site/server/ground/hub.ts'
import { blindTo, createMember, hiddenBy, strangersTo, unseenBy } from '../../site/server/members/members.ts'
import { createPresence } from '../../site/server/members/presence.ts'
import { subjects } from '../../site/server/subjects.ts'

let folder: string
let db: Database

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'presence-'))
  db = openDatabase(folder)
  migrate(db, subjects)
})

afterEach(() => {
  db.close()
  rmSync(folder, { recursive: true })
})

test('whoever is blocked or hidden from hears nothing when the member comes', () => {
  const names = ['Anna', 'Bence', 'Réka', 'Zsófi']
  const [anna = 0, bence = 0, reka = 0, zsofi = 0] = names.map((name) => createMember(db, { name, passwordHash: '' }))
  db.run(`INSERT INTO friendships VALUES (?, ?, 'blocked')`, anna, bence)
  db.run('INSERT INTO member_access VALUES (?, ?, 0, 0, 1)', anna, reka)

  const hub = createHub(db)
  const told: number[] = []
  for (const memberId of [bence, reka, zsofi]) {
    // Each connection notes its own member when something is sent, so `told` lists who has heard.
    hub.connect({ memberId, sessionId: memberId, send: () => told.push(memberId), close: () => {} })
  }
  const presence = createPresence(db, hub)
  presence.seen(anna, 'phone', 0)
  expect(told).toEqual([zsofi])
  presence.stop()
})

test('who is blocked is found without a look at thousands of friends', () => {
  const file = new Libsql(join(folder, 'chat.db'))
  const plan: string[] = []
  // Stands in for the database's `all`: it plans each query instead of running it, keeps the steps
  // that touch `friendships`, and answers with no rows.
  const all = (sql: string) => {
    const steps = file.prepare(`EXPLAIN QUERY PLAN ${sql}`).all([1]) as Row[]
    plan.push(...steps.map(({ detail }) => detail).filter((detail) => detail.includes('friendships')))
    return []
  }
  for (const question of [unseenBy, blindTo, strangersTo, hiddenBy]) question({ ...db, all }, 1)
  file.close()
  const [byMember, byPeer] = ['member', 'peer'].map(
    (side) => `SEARCH friendships USING COVERING INDEX blocks_of_${side} (${side}_id=?)`,
  )
  // Two steps for each of the first three questions, one for `hiddenBy`. A scan of the table, or a
  // lost index, would change the text.
  expect(plan).toEqual([byMember, byPeer, byMember, byPeer, byMember, byPeer, byMember])
})
