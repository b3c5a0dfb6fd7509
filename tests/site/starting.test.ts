/** What an operator sees of the site: how it starts, what it says when it can't, and how it ends. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startSite, until } from './server.ts'

/**
 * A plain file will stand where a folder is wanted. The process number keeps runs side by side
 * from sharing it.
 */
const file = join(tmpdir(), `no-folder-${process.pid}`)

// Names that differ only in case count as the same. The second letter of the last "Bеnce" is a
// Cyrillic one, so typing the name anew would spoil that case.
test.each([
  [{ PORT: 'abc' }, 'A PORT egy szám'],
  [{ HOST: '192.0.2.1' }, 'A HOST nem ennek a gépnek a címe'],
  [{ CHAT_DATA: file }, 'Az adatmappa nem használható'],
  [{ CHAT_DOMAIN: 'https://pelda.hu' }, 'A CHAT_DOMAIN az oldal címe'],
  [{ CHAT_MEMBERS: 'Anna:titok,anna:jelszo' }, '"anna" kétszer szerepel'],
  [{ CHAT_MEMBERS: 'Anna' }, 'A CHAT_MEMBERS alakja'],
  [{ CHAT_MEMBERS: 'Bеnce:titok' }, 'nem lehet tag neve'],
])('a setting that can not be right ends in one line: %o', async (env, line) => {
  writeFileSync(file, '')
  // A site that starts after all gives no message, so the list of lines below stays empty and the
  // case fails.
  const failure = await startSite({ env }).catch((problem: Error) => problem.message)
  rmSync(file)
  // The first line of the message is dropped; what remains must be exactly one line, so a stack
  // trace would fail too.
  const [, ...said] = String(failure).trim().split('\n')
  expect(said).toEqual([expect.stringContaining(line)])
})

test('who comes later is a friend of all, and a site without an owner says so', async () => {
  const members = ['Anna', 'Bence']
  const site = await startSite({ members, env: { CHAT_DOMAIN: 'pelda.hu' } })
  expect(await (await fetch(`${site.address}/chat/`)).text()).toContain('Belépés – pelda.hu')
  expect(site.output()).toContain('nincs tulajdonosa')
  // Changes the very array that `startSite` was given, so the restart finds Réka alone in it. Anna
  // and Bence are still her friends, because they are in the data already.
  members.splice(0, 2, 'Réka')
  await site.restart()
  const { api } = await site.signIn('Réka')
  expect((await api('state')).friendships).toEqual({ Anna: 'accepted', Bence: 'accepted' })
  expect(site.output()).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d A chat leállt\.$/m)
  await site.stop()
})

test('the site ends with whoever started it, and nobody else can read its data', async () => {
  const data = mkdtempSync(join(tmpdir(), 'chat-start-'))
  const env = { ...process.env, CHAT_DATA: data, CHAT_DEMO: '0', CHAT_MEMBERS: 'Anna:titok', HOST: '', PORT: '0' }
  // SIGKILL can't be caught, so the starter has no chance to pass it on: the site itself has to
  // notice that it is alone.
  for (const signal of ['SIGKILL', 'SIGHUP'] as const) {
    const starter = spawn(process.execPath, ['tools/start.mjs'], { env })
    let output = ''
    for (const stream of [starter.stdout, starter.stderr]) stream.on('data', (text) => (output += text))
    await until(() => output.includes('http://127.0.0.1:'))
    starter.kill(signal)
    // `close` comes only when the output streams have ended as well, so the last words of the site
    // are in `output` by then.
    await once(starter, 'close')
    expect(output).toContain('A chat leállt.')
  }
  // The mask keeps the bits of group and others: 0o600 gives 0, 0o640 would give 0o040. The empty
  // name stands for the folder itself.
  for (const name of ['', 'chat.db']) expect(statSync(join(data, name)).mode & 0o077).toBe(0)
  rmSync(data, { recursive: true })
})
