/** What becomes of the site when its disk is full. */
import Libsql from 'libsql'
import { spawnSync } from 'node:child_process'
import { closeSync, mkdirSync, mkdtempSync, openSync, readdirSync, rmSync, symlinkSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { startSite } from './server.ts'

const folder = mkdtempSync(join(tmpdir(), 'full-disk-'))
const disk = join(folder, 'disk')
const filler = join(disk, 'filler')
mkdirSync(disk)
// Only root may have a small disk of its own, and not in every container.
const hasDisk = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=12m', 'tmpfs', disk]).status === 0

afterAll(() => {
  if (hasDisk) spawnSync('umount', ['-l', disk])
  rmSync(folder, { recursive: true })
})

function fillDisk(): void {
  const file = openSync(filler, 'a')
  for (const size of [1024 * 1024, 4096, 1]) {
    try {
      while (writeSync(file, Buffer.alloc(size)));
    } catch {}
  }
  closeSync(file)
}

const backup = (...args: string[]) =>
  spawnSync(process.execPath, ['tools/backup.mjs', ...args], {
    env: { ...process.env, CHAT_DATA: join(disk, 'data') },
    encoding: 'utf8',
  })

test.runIf(hasDisk)('a part of the data folder on another disk is named at the start', async () => {
  const site = await startSite()
  const uploads = join(site.dataFolder, 'uploads')
  await site.restart(() => {
    rmSync(uploads, { recursive: true })
    symlinkSync(disk, uploads)
  })
  expect(site.output()).toContain(`Ide nem kerülhet fájl: ${uploads}`)
  await site.stop()
})

test.runIf(hasDisk)('the site starts, members read on, and write as soon as there is room', async () => {
  const site = await startSite({ env: { CHAT_DATA: join(disk, 'data') } })
  const [anna, bence] = await Promise.all([site.signIn('Anna'), site.signIn('Bence')])
  const { conversation_id } = await anna.api('create_private', { target: 'Bence' })
  const send = (body: string) => anna.api('send', { conversation_id, body })
  const { message } = await send('Szia!')
  const db = new Libsql(join(disk, 'data/chat.db'))
  // The next use will be noted.
  db.exec('UPDATE sessions SET used_at = used_at - 7200')
  db.close()
  await site.restart(fillDisk)

  const device = { device_id: 'dev:new' }
  expect(await bence.api('state', device)).toMatchObject({ ok: true, conversations: [{ unread: 1 }] })
  const read = await bence.api('messages', { ...device, conversation_id, mark_read: 1 })
  expect(read.messages).toMatchObject([{ body: 'Szia!' }])
  expect(await send('Tele')).toMatchObject({ ok: false, retry: 1 })
  const form = new FormData()
  form.set('file', new Blob(['jegyzet']), 'jegyzet.txt')
  expect(await bence.api('send', form)).toMatchObject({ err: 'disk_full' })
  expect(site.output().match(/Kevés a hely/g)).toHaveLength(2)

  rmSync(filler)
  const later = await send('Van hely')
  expect(later.message.id).toBeGreaterThan(message.id + 1_000_000)

  const backups = join(folder, 'backups')
  expect(backup(backups).status).toBe(0)
  await site.restart(() => {
    fillDisk()
    expect(backup('--restore', join(backups, readdirSync(backups)[0]!)).status).toBe(1)
    expect(readdirSync(join(disk, 'data'))).not.toContain('restoring')
  })
  expect((await bence.api('messages', { conversation_id })).messages).toHaveLength(2)
  await site.stop()
})
