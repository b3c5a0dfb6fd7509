/** Copies of the site's data, and the way back to one while members' devices remember more than that. */
import Libsql from 'libsql'
import { spawnSync } from 'node:child_process'
import { chownSync, copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { arrive, newGroup, openSite, send, site, soon, type Member } from './members.ts'

openSite()

/** As an operator does it who knows nothing of this project: the database file, and nothing else. */
function copyDatabase(): () => void {
  const [database, copy] = ['chat.db', 'copy.db'].map((name) => join(site.dataFolder, name)) as [string, string]
  const db = new Libsql(database)
  // VACUUM INTO writes one complete database file, including what still sits in the write-ahead
  // log. It refuses a target that already has content, so this works once per data folder.
  db.prepare('VACUUM INTO ?').run(copy)
  db.close()
  return () => {
    // These belong to the newer database. Left in place, the old log would be read against the
    // restored file. The server must be down meanwhile, hence the callback of `site.restart`.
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
  const open = async (id: number) => {
    // A visit that differs in nothing but the hash would not load the page again; the blank page
    // in between forces that.
    await anna.page.goto('about:blank')
    await anna.visit(`#c=${id}`)
  }
  for (const id of [cid, quiet, lost]) {
    await open(id)
    // Wait until the last message has been seen by one reader, so that Anna's device has really
    // met what the copy lacks.
    await soon(async () => (await bence.api('messages', { conversation_id: id })).messages.at(-1).seen.length).toBe(1)
  }

  await anna.page.goto('about:blank')
  await site.restart(restore)
  const fresh = ['Új 1', 'Új 2', 'Új 3', 'Új 4', 'Új 5']
  await send(bence, cid, ...fresh)
  const other = await newGroup(bence, 'Másik', 'Semmi titok')
  // The device keeps messages by conversation id. Were the lost one's id given out again, Anna's
  // kept 'Titok' would turn up under 'Másik'.
  expect(other).not.toBe(lost)
  for (const [id, texts] of [
    [cid, ['Régi 1', 'Régi 2', ...fresh]],
    [quiet, ['Megmarad']],
  ] as const) {
    // 'Csendes' gets nothing new after the return, so its lost text has to go without a newer
    // message pushing it out.
    await open(id)
    await soon(() => anna.reads()).toEqual(texts)
    await soon(() => keptBy(anna, id)).toEqual(texts)
  }
  await anna.leaveConversation()
  await soon(() => anna.lists()).toEqual(['Másik', 'Mentés', 'Csendes'])
})

/** What the device shows of a conversation without a network. */
const keptBy = ({ page }: Member, conversation: number): Promise<string[]> =>
  page.evaluate(async (cid) => {
    const answer = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => (request.onsuccess = () => resolve(request.result)))
    const archive = await answer(indexedDB.open('kvd_pelorix_message_archive_v1'))
    const messages = await answer(archive.transaction('messages').objectStore('messages').getAll())
    archive.close()
    return messages.filter((message) => message.cid === cid).map(({ body }) => body)
  }, conversation)

/**
 * Runs the tool as a process of its own and gives both outputs as one text. The exit code is
 * dropped, so tests tell success from refusal by the words.
 */
const backup = (dataFolder: string, ...args: string[]): string => {
  const env = { ...process.env, CHAT_DATA: dataFolder }
  const { stdout, stderr } = spawnSync(process.execPath, ['tools/backup.mjs', ...args], { env, encoding: 'utf8' })
  return stdout + stderr
}

test('each night gives a copy of its own, which brings everything back', async () => {
  const backups = mkdtempSync(join(tmpdir(), 'backups-'))
  const run = (...args: string[]) => backup(site.dataFolder, ...args)
  const bence = await site.signIn('Bence')
  const cid = await newGroup(bence, 'Éjszaka', 'Első nap')
  const form = new FormData()
  form.set('conversation_id', String(cid))
  form.set('file', new Blob(['jegyzet'], { type: 'text/plain' }), 'jegyzet.txt')
  const { message } = await bence.api('send', form)
  expect(run(join(site.dataFolder, 'backups'))).toContain('másik helyet')
  // The remains of a broken-off run. It sorts first, so if it stayed, index 1 below would be the
  // first copy, which lacks 'Második nap'.
  mkdirSync(join(backups, '2020-01-01_03-15-00-unfinished'))
  expect(run(backups)).toContain(backups)
  await send(bence, cid, 'Második nap')
  // Copies are named after the second.
  await soon(() => run(backups) && readdirSync(backups).length).toBe(2)
  await send(bence, cid, 'Elveszett')
  await bence.api('delete_message', { message_id: message.id })

  const second = join(backups, readdirSync(backups).sort()[1]!)
  expect(run('--restore', second)).toContain('állítsd le')
  // Between stop and start the same command goes through. Afterwards 'Elveszett' is gone and the
  // deleted message is back; its body is the empty one, since it was sent as a mere file.
  await site.restart(() => expect(run('--restore', second)).toContain(site.dataFolder))
  const { messages } = await bence.api('messages', { conversation_id: cid })
  expect(messages.map(({ body }: { body: string }) => body)).toEqual(['Első nap', '', 'Második nap'])
  expect(await (await bence.fetch(message.file_url)).text()).toBe('jegyzet')
  rmSync(backups, { recursive: true })
})

test.runIf(process.getuid?.() === 0)('what root brings back to a new machine belongs to the site', () => {
  const folder = mkdtempSync(join(tmpdir(), 'machine-'))
  const [backups, dataFolder] = [join(folder, 'backups'), join(folder, 'data')]
  backup(site.dataFolder, backups)
  const copy = join(backups, readdirSync(backups)[0]!)
  const siteUser = 1234
  // Just the copy's folder changes hands while its files stay root's, so the restored owner has to
  // come from that folder.
  chownSync(copy, siteUser, siteUser)
  expect(backup(dataFolder, '--restore', copy)).toContain(dataFolder)
  // The empty name stands for the data folder itself, since joining it adds nothing.
  const owners = ['', ...readdirSync(dataFolder)].map((name) => [name, statSync(join(dataFolder, name)).uid])
  expect(owners).toEqual(owners.map(([name]) => [name, siteUser]))
  const [disk, copies] = [join(folder, 'disk'), join(folder, 'disk/copies')]
  backup(dataFolder, copies)
  expect([disk, copies].map((path) => statSync(path).uid)).toEqual([siteUser, siteUser])
  rmSync(folder, { recursive: true })
})
