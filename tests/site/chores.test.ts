/** What would hold the server for long is done at once for members, and bit by bit in the tables. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { removeMember } from '../../site/server/accounts/member-removal.ts'
import { placeOf } from '../../site/server/conversations/conversation-access.ts'
import { openGroup, openPrivate, takeOut, addMembers } from '../../site/server/conversations/conversation-lifecycle.ts'
import { conversationsFor } from '../../site/server/conversations/conversation-records.ts'
import { noteLink } from '../../site/server/conversations/message-links.ts'
import {
  firstUnreadId,
  markRead,
  unreadAmong,
  unreadCount,
  unreadMessages,
} from '../../site/server/conversations/read-marks.ts'
import { createChores } from '../../site/server/ground/chores.ts'
import { migrate, openDatabase, type Database } from '../../site/server/ground/database.ts'
import { createHub } from '../../site/server/ground/hub.ts'
import type { Site } from '../../site/server/ground/site.ts'
import type { Answer, Request } from '../../site/server/ground/subject.ts'
import { allMembers, createMember, hiddenBy } from '../../site/server/members/members.ts'
import { openSiteAccount } from '../../site/server/members/site-accounts.ts'
import { subjects } from '../../site/server/subjects.ts'
import { messageChanges } from '../../site/server/subjects/message-changes.ts'
import { stateSubject } from '../../site/server/web/state.ts'

let folder: string
let db: Database
let site: Site
let [anna, bence, reka] = [0, 0, 0]

beforeEach(() => {
  vi.useFakeTimers({ now: 1_800_000_000_000 })
  folder = mkdtempSync(join(tmpdir(), 'chores-'))
  db = openDatabase(folder)
  migrate(db, subjects)
  ;[anna = 0, bence = 0, reka = 0] = ['Anna', 'Bence', 'Réka'].map((name) =>
    createMember(db, { name, passwordHash: '' }),
  )
  const stickerFolder = join(folder, 'stickers')
  mkdirSync(stickerFolder)
  const settings = { stickerFolder, uploadFolder: folder, thumbFolder: folder, avatarFolder: folder }
  const others = { presence: { left() {} }, push: { signedOut() {} } }
  site = { db, hub: createHub(db), chores: createChores(db), settings, ...others } as unknown as Site
})

afterEach(() => {
  vi.useRealTimers()
  db.close()
  rmSync(folder, { recursive: true })
})

const caller = (id: number) => ({ id, name: '', sessionId: 1, deviceId: 0 })

function say(conversationId: number, senderId: number, count = 1): number[] {
  return Array.from({ length: count }, () => {
    const { id } = db.run(
      `INSERT INTO messages (conversation_id, sender_id, body, created_at) VALUES (?, ?, 'Szia', 1)`,
      conversationId,
      senderId,
    )
    db.run(
      `INSERT INTO unread SELECT member_id, conversation_id, ? FROM participants WHERE conversation_id = ? AND member_id <> ?`,
      id,
      conversationId,
      senderId,
    )
    return id
  })
}

const rows = (table: string, memberId: number): number =>
  db.get(`SELECT count(*) AS count FROM ${table} WHERE member_id = ?`, memberId)!.count

test('a chore that fails is taken up again', () => {
  const reported = vi.spyOn(console, 'error').mockImplementation(() => {})
  const steps = vi.fn<() => number | undefined>()
  steps.mockReturnValueOnce(0).mockImplementationOnce(() => {
    throw new Error('The disk is full')
  })
  site.chores.begin('test', steps)
  site.chores.begin('test', steps)
  vi.advanceTimersByTime(1000)
  expect(steps).toHaveBeenCalledTimes(2)
  vi.advanceTimersByTime(60_000)
  expect(steps).toHaveBeenCalledTimes(3)
  expect(reported).toHaveBeenCalledOnce()
  reported.mockRestore()
})

test('when everybody asks at once for all that there is, others have their turn in between', async () => {
  const { state } = stateSubject([]).reads!
  const answered: unknown[] = []
  for (const id of [anna, bence, reka]) {
    void Promise.resolve(state!(site, { caller: caller(id), fields: {} } as Request)).then((state) =>
      answered.push(state),
    )
  }
  const after = new Set<number>()
  while (answered.length < 3) {
    after.add(answered.length)
    await nextRound()
  }
  expect([...after]).toEqual([0, 1, 2])
})

test('a thousand messages are read with one tap, and noted afterwards', () => {
  const cid = openGroup(db, anna, 'Nagy', [bence, reka])
  const ids = say(cid, anna, 1000)
  const openedAt = Date.now() / 1000
  const place = () => placeOf(site, caller(bence), cid)
  expect(unreadCount(db, place())).toBe(301)
  expect(markRead(site, caller(bence), place())).toBe(1000)
  expect(unreadCount(db, place())).toBe(0)
  expect(rows('unread', bence)).toBeGreaterThan(0)

  // The opening asks once more, and meanwhile somebody writes.
  const [late = 0] = say(cid, anna)
  expect(firstUnreadId(db, place(), openedAt)).toBe(ids[0])
  expect(unreadAmong(db, place(), [ids[0]!, ids[999]!], openedAt)).toEqual(new Set([ids[0], ids[999]]))
  expect(unreadCount(db, place())).toBe(1)
  expect(markRead(site, caller(bence), place(), [ids[0]!])).toBe(0)

  vi.advanceTimersByTime(20_000)
  expect([rows('unread', bence), rows('reads', bence), rows('readings', bence)]).toEqual([1, 1000, 0])
  expect(firstUnreadId(db, place(), openedAt)).toBe(late)
  expect(db.get('SELECT min(at) AS first, max(at) AS last FROM reads')).toEqual({ first: openedAt, last: openedAt })
})

test('who has missed thousands of messages begins with the newest, and has them counted to three hundred', () => {
  const cid = openGroup(db, anna, 'Nagy', [bence, reka])
  const ids = say(cid, anna, 2500)
  const other = openPrivate(db, anna, bence).id
  say(other, anna, 2)
  const { conversations } = conversationsFor({ ...site, keyedHash: () => '' }, bence)
  expect(conversations.map(({ id, unread }) => [id, unread])).toEqual([
    [other, 2],
    [cid, 301],
  ])
  expect([unreadCount(db, placeOf(site, caller(bence), cid)), unreadMessages(db, bence)]).toEqual([301, 1000])
  const openedAt = Date.now() / 1000
  const first = () => firstUnreadId(db, placeOf(site, caller(bence), cid), openedAt)
  const before = first()
  expect(ids.indexOf(before)).toBeGreaterThan(2000)
  // All answers of an opening say the same.
  markRead(site, caller(bence), placeOf(site, caller(bence), cid))
  expect(first()).toBe(before)
})

test('who is put out of a group and comes back finds nothing unread from before', () => {
  const cid = openGroup(db, anna, 'Nagy', [bence, reka])
  say(cid, anna, 10)
  takeOut(site, cid, bence)
  say(cid, anna)
  addMembers(db, cid, [bence])
  const place = () => placeOf(site, caller(bence), cid)
  expect(unreadCount(db, place())).toBe(0)
  say(cid, anna)
  vi.runOnlyPendingTimers()
  expect([unreadCount(db, place()), rows('unread', bence), rows('reads', bence)]).toEqual([1, 1, 0])
})

test('who is put out of a group has read what they had read', () => {
  const cid = openGroup(db, anna, 'Nagy', [bence, reka])
  say(cid, anna, 1000)
  markRead(site, caller(bence), placeOf(site, caller(bence), cid))
  say(cid, anna)
  takeOut(site, cid, bence)
  vi.advanceTimersByTime(20_000)
  expect([rows('unread', bence), rows('reads', bence), rows('readings', bence)]).toEqual([0, 1000, 0])
})

test('who leaves the site is on no list at once, and in no table soon', () => {
  const shared = openGroup(db, bence, 'Közös', [anna, reka])
  const pair = openPrivate(db, anna, bence).id
  const own = openPrivate(db, bence, bence).id
  const mine = say(pair, anna, 3)
  for (const id of [shared, pair, own]) say(id, bence, 20)
  say(shared, anna, 20)
  markRead(site, caller(bence), placeOf(site, caller(bence), shared))
  db.run('INSERT INTO friendships VALUES (?1, ?2, 1), (?2, ?1, 1)', anna, bence)
  db.run('INSERT INTO member_access VALUES (?, ?, 0, 0, 0)', reka, bence)

  // They may be thousands, which the account would take along in one step.
  db.run(`CREATE TRIGGER none_left BEFORE DELETE ON members
    WHEN EXISTS (SELECT 1 FROM friendships WHERE old.id IN (member_id, peer_id))
      OR EXISTS (SELECT 1 FROM member_access WHERE old.id IN (member_id, peer_id))
    BEGIN SELECT raise(ABORT, 'There is still something'); END`)

  removeMember(site, bence)
  expect(allMembers(db).map(({ name }) => name)).toEqual(['Anna', 'Réka'])
  expect(hiddenBy(db, reka)).toEqual([])
  // Somebody of that name may come before the work is done.
  const namesake = createMember(db, { name: 'Bence', passwordHash: '' })
  vi.advanceTimersByTime(2000)

  const tables = db.all(`SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%member_id%'`)
  for (const { name } of tables) expect([name, rows(name, bence)]).toEqual([name, 0])
  expect(db.all('SELECT id FROM members ORDER BY id').map(({ id }) => id)).toEqual([anna, reka, namesake])
  expect(db.all('SELECT id FROM messages WHERE conversation_id = ?', pair).map(({ id }) => id)).toEqual(mine)
  expect(db.all('SELECT id, created_by FROM conversations')).toMatchObject([
    { id: shared, created_by: anna },
    { id: pair },
  ])
})

test('a group in which only its maker has written goes with them', () => {
  const own = (name: string) => openGroup(db, bence, name, [anna, reka])
  const [silent, loud, answered, left] = ['Üres', 'Hangos', 'Közös', 'Elhagyott'].map(own) as [
    number,
    number,
    number,
    number,
  ]
  const notices = openSiteAccount(db, 'Pelorix')
  say(silent, notices)
  for (const id of [loud, answered, left]) say(id, bence, 1200)
  // Of somebody who is no longer there.
  const kept = [...say(answered, reka), ...say(left, anna)]
  takeOut(site, left, anna)
  db.run('UPDATE participants SET cleared_last_id = ? WHERE member_id = ?', kept.at(-1)!, bence)

  const told = vi.spyOn(site.hub, 'announce')
  removeMember(site, bence)
  vi.advanceTimersByTime(5000)
  expect(db.all('SELECT id, created_by FROM conversations')).toEqual([
    { id: answered, created_by: anna },
    { id: left, created_by: reka },
  ])
  expect(db.all('SELECT id FROM messages ORDER BY id').map(({ id }) => id)).toEqual(kept)
  for (const cid of [silent, loud]) {
    expect(told).toHaveBeenCalledWith({ kind: 'state', cid }, expect.arrayContaining([anna, reka]))
  }
})

test('what a member deletes for themselves has an end, and room again with a whole conversation', () => {
  const [one, other] = [openPrivate(db, anna, bence).id, openPrivate(db, anna, reka).id]
  const request = (fields: Answer) => ({ caller: caller(anna), fields }) as unknown as Request
  const hide = (id: number) => messageChanges.actions!.delete_self!(site, request({ message_id: id }))
  const [first, last] = [say(one, bence), say(other, reka)].flat() as [number, number]
  db.write(() => say(one, bence, 9999))
  hide(last)
  db.run('INSERT OR IGNORE INTO hidden_messages SELECT ?, id FROM messages WHERE id > ?', anna, last)
  expect(() => hide(first)).toThrow('forbidden')
  // A repeat, whose first answer was lost.
  hide(last)
  messageChanges.actions!.clear_conversation_for_me!(site, request({ conversation_id: one }))
  expect(rows('hidden_messages', anna)).toBe(1)
  hide(first)
})

test('of the links that wait for a preview the newest stay', () => {
  const cid = openPrivate(db, anna, bence).id
  const ids = say(cid, anna, 600)
  for (const id of ids) noteLink(db, id, cid, 'https://pelda.hu/')
  const waiting = db.all('SELECT message_id AS id FROM links WHERE next_try_at > 0').map(({ id }) => id)
  expect(waiting).toEqual(ids.slice(-500))
})
