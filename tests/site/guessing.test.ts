/** How far somebody comes who guesses, and what the others notice of it. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isAccessCode, keepAccessCode } from '../../site/server/accounts/access-codes.ts'
import { migrate, openDatabase } from '../../site/server/ground/database.ts'
import { fewAtOnce } from '../../site/server/ground/few-at-once.ts'
import { openKeyedHash } from '../../site/server/ground/keyed-hash.ts'
import { createMember } from '../../site/server/members/members.ts'
import { subjects } from '../../site/server/subjects.ts'

test('who guesses a login code spoils it for their own network, and 200 guesses of all networks end it', () => {
  const folder = mkdtempSync(join(tmpdir(), 'guessing-'))
  const db = openDatabase(folder)
  migrate(db, subjects)
  const site = { db, keyedHash: openKeyedHash(folder) }
  const anna = createMember(db, { name: 'Anna', passwordHash: '' })
  const isRight = (network: string) => isAccessCode(site, anna, '55555', network)
  const guess = (network: string, times: number) => {
    for (let code = 10_000; code < 10_000 + times; code++) isAccessCode(site, anna, String(code), network)
  }

  keepAccessCode(site, anna, '55555')
  guess('a', 9)
  expect(isRight('a')).toBe(true)
  guess('a', 500)
  expect([isRight('a'), isRight('b')]).toEqual([false, true])
  for (let network = 1; network < 19; network++) guess(String(network), 20)
  guess('last', 9)
  expect(isRight('b')).toBe(true)
  guess('last', 1)
  expect(isRight('b')).toBe(false)

  keepAccessCode(site, anna, '55555')
  expect(isRight('a')).toBe(true)
  db.close()
  rmSync(folder, { recursive: true })
})

test('a crowd that waits makes room for whoever comes alone', async () => {
  const inTurn = fewAtOnce({ atOnce: 2, ofOne: 1, waitingOfOne: 3, waiting: 5 })
  const done: string[] = []
  let begin = () => {}
  const begun = new Promise<void>((resolve) => (begin = resolve))
  const ask = (who: string) =>
    inTurn(who, async () => {
      await begun
      done.push(who)
    }).then(
      () => true,
      () => false,
    )
  const asked = [...'aaaaabbbbb', 'member'].map(ask)
  begin()
  const answers = await Promise.all(asked)
  expect(answers.at(-1)).toBe(true)
  expect(done.toSorted()).toEqual([...'aaabbb', 'member'].toSorted())
})
