/** The site goes back to an older copy of its data, while members' devices remember more than that. */
import { copyFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import Libsql from 'libsql'
import { expect, test } from 'vitest'
import { arrive, newGroup, openSite, send, site, soon } from './members.ts'

openSite()

/** As an operator does it who knows nothing of this project: the database file, and nothing else. */
function copyDatabase(): () => void {
  const [database, copy] = ['chat.db', 'copy.db'].map((name) => join(site.dataFolder, name)) as [string, string]
  const db = new Libsql(database)
  db.prepare('VACUUM INTO ?').run(copy)
  db.close()
  return () => {
    for (const rest of ['-wal', '-shm']) rmSync(database + rest, { force: true })
    copyFileSync(copy, database)
  }
}

test('devices forget what the copy lacks, and show everything that comes after it', async () => {
  const bence = await site.signIn('Bence')
  const cid = await newGroup(bence, 'Mentés', 'Régi 1', 'Régi 2')
  const quiet = await newGroup(bence, 'Csendes', 'Megmarad')
  const anna = await arrive('Anna')
  const restore = copyDatabase()
  await send(bence, cid, 'Elveszett 1', 'Elveszett 2', 'Elveszett 3')
  await send(bence, quiet, 'Elveszett 4')
  const { conversation_id: lost } = await bence.api('create_group', { name: 'Elveszett', members: ['Anna', 'Réka'] })
  await send(bence, lost, 'Titok')
  for (const title of ['Mentés', 'Csendes', 'Elveszett']) {
    await anna.openConversation(title)
    await soon(async () => (await anna.reads()).length).toBeGreaterThan(0)
    await anna.leaveConversation()
  }

  await anna.page.goto('about:blank')
  await site.restart(restore)
  const fresh = ['Új 1', 'Új 2', 'Új 3', 'Új 4', 'Új 5']
  await send(bence, cid, ...fresh)
  const other = await newGroup(bence, 'Másik', 'Semmi titok')
  expect(other).not.toBe(lost)
  await anna.visit()
  await soon(() => anna.lists()).toEqual(['Másik', 'Mentés', 'Csendes'])
  await anna.openConversation('Mentés')
  await soon(() => anna.reads()).toEqual(['Régi 1', 'Régi 2', ...fresh])
  await anna.leaveConversation()
  await anna.openConversation('Csendes')
  await soon(() => anna.reads()).toEqual(['Megmarad'])

  // What the device keeps has followed.
  await anna.goOffline()
  await anna.page.reload()
  await soon(() => anna.reads()).toEqual(['Megmarad'])
  await anna.leaveConversation()
  await anna.openConversation('Mentés')
  await soon(() => anna.reads()).toEqual(['Régi 1', 'Régi 2', ...fresh])
})
