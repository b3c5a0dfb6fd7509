import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { migrate, openDatabase } from '../../site/server/ground/database.ts'
import { createHub } from '../../site/server/ground/hub.ts'
import { createMember } from '../../site/server/members/members.ts'
import { createPresence } from '../../site/server/members/presence.ts'
import { subjects } from '../../site/server/subjects.ts'

test('whoever is blocked or hidden from hears nothing when the member comes', () => {
  const folder = mkdtempSync(join(tmpdir(), 'presence-'))
  const db = openDatabase(folder)
  migrate(db, subjects)
  const names = ['Anna', 'Bence', 'Réka', 'Zsófi']
  const [anna = 0, bence = 0, reka = 0, zsofi = 0] = names.map((name) => createMember(db, { name, passwordHash: '' }))
  db.run(`INSERT INTO friendships VALUES (?, ?, 'blocked')`, anna, bence)
  db.run('INSERT INTO member_access VALUES (?, ?, 0, 0, 1)', anna, reka)

  const hub = createHub(db)
  const told: number[] = []
  for (const memberId of [bence, reka, zsofi]) {
    hub.connect({ memberId, sessionId: memberId, send: () => told.push(memberId), close: () => {} })
  }
  const presence = createPresence(db, hub)
  presence.seen(anna, 'phone', 0)
  expect(told).toEqual([zsofi])

  presence.stop()
  db.close()
  rmSync(folder, { recursive: true })
})
