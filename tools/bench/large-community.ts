/**
 * What a community has after five years: 3,000 members who are all friends, 15,000 conversations, 2 million messages. One
 * group has 230,000 of them, and some of its members have read none. Written by the database itself, in less than a
 * minute.
 */
import { openNoticeRoom } from '../../site/server/conversations/notice-room.ts'
import { migrate, openDatabase, type Database } from '../../site/server/ground/database.ts'
import { createMember } from '../../site/server/members/members.ts'
import { openSession } from '../../site/server/members/sessions.ts'
import { subjects } from '../../site/server/subjects.ts'

const memberCount = 3000
const messageCount = 2_000_000
const privateCount = 13_400
const smallGroupCount = 1598
const smallGroupSize = 8
/** They have the ids that follow those of the small ones. */
const largeGroups = [
  { size: 150, share: 0.115 },
  { size: 150, share: 0.015 },
]
/** The first member talks with so many others. */
const talkativeFriends = 1100
/** The last members of the large groups and the last members at all have not come for years. */
const absentCount = 6
const noticeCount = 500
const noticeReaders = 400
const onlineCount = 300

export interface LargeCommunity {
  /** Session cookies by member id. */
  sessions: Record<number, string>
  /** Of 1,200 conversations. */
  talkative: number
  /** Members of both large groups. */
  ordinary: number[]
  /** Members of the large groups who have read nothing there. */
  absent: number[]
  largeGroup: number
  tenthGroup: number
  notices: number
  /** Have never looked at the notices. */
  unaware: number[]
  /** Have the chat open. */
  online: number[]
}

export function makeLargeCommunity(dataFolder: string): void {
  const db = openDatabase(dataFolder)
  migrate(db, subjects)
  db.all('PRAGMA journal_mode = OFF')
  db.all('PRAGMA foreign_keys = OFF')
  const indexes = db.all(`SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL`)
  for (const { name } of indexes) db.run(`DROP INDEX ${name}`)
  db.write(() => {
    makeMembers(db)
    makeConversations(db)
    makeMessages(db)
    makeNotices(db)
    makeReads(db)
  })
  for (const { sql } of indexes) db.run(sql)
  db.close()
}

/** Signs in whoever is measured. An older folder is brought up to date before. */
export function openLargeCommunity(dataFolder: string): LargeCommunity {
  const db = openDatabase(dataFolder)
  migrate(db, subjects)
  const groups = db.all(`SELECT id FROM conversations WHERE type = 'group' ORDER BY id DESC LIMIT 2`)
  const [tenthGroup, largeGroup] = groups.map(({ id }) => id)
  const inGroup = db
    .all('SELECT member_id AS id FROM participants WHERE conversation_id = ? ORDER BY member_id', largeGroup)
    .map(({ id }) => id)
  const absent = inGroup.slice(-absentCount)
  const ordinary = inGroup.slice(0, 40)
  const unaware = Array.from({ length: absentCount }, (_, at) => memberCount - at)
  const online = Array.from({ length: onlineCount }, (_, at) => 2 + at * 9)
  const signedIn = new Set([1, ...ordinary, ...absent, ...unaware, ...online])
  const sessions = db.write(() => Object.fromEntries([...signedIn].map((id) => [id, openSession({ db }, id)])))
  const notices = openNoticeRoom(db)
  db.close()
  return { sessions, talkative: 1, ordinary, absent, largeGroup, tenthGroup, notices, unaware, online }
}

const upTo = (count: number) => `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})`

function makeMembers(db: Database): void {
  for (let id = 1; id <= memberCount; id++) createMember(db, { name: `Tag ${id}`, passwordHash: '' })
  db.run(`UPDATE members SET last_seen = unixepoch() - 60 * id, avatar = iif(id % 3, 'arc' || id || '.jpg', ''),
    bubble_color = iif(id % 4, '', 'teal')`)
  // Whoever came became everybody's friend: so those of one member lie far from one another.
  db.run(`INSERT INTO friendships
    SELECT iif(side, newer.id, older.id), iif(side, older.id, newer.id), 'accepted' FROM members newer
    CROSS JOIN members older ON older.id < newer.id CROSS JOIN (SELECT 1 AS side UNION ALL SELECT 0)
    WHERE older.id > 0`)
}

function makeConversations(db: Database): void {
  const year = 31_536_000
  // The talkative one with everybody near, then everybody with the next few.
  db.run(`CREATE TEMP TABLE pairs AS ${upTo(privateCount)}
    SELECT i AS id, iif(i <= ${talkativeFriends}, 1, 2 + i % ${memberCount - 6}) AS one,
      iif(i <= ${talkativeFriends}, 1 + i, 3 + i % ${memberCount - 6} + i / ${memberCount - 6}) AS other FROM n`)
  db.run(`INSERT INTO conversations (id, type, pair, created_by, created_at)
    SELECT id, 'private', one || ':' || other, one, unixepoch() - 5 * ${year} FROM pairs`)
  db.run(
    'INSERT INTO participants (conversation_id, member_id) SELECT id, one FROM pairs UNION SELECT id, other FROM pairs',
  )

  db.run(`INSERT INTO conversations (type, name, created_by, created_at) ${upTo(smallGroupCount)}
    SELECT 'group', i || '. csapat', 1 + i % ${memberCount}, unixepoch() - 4 * ${year} FROM n`)
  // Every sixteenth has the talkative one.
  db.run(
    `INSERT OR IGNORE INTO participants (conversation_id, member_id)
    SELECT c.id, 1 + (c.id * (13 + 2 * value) + value * 211) % ${memberCount}
    FROM conversations c JOIN json_each(?) WHERE c.type = 'group'`,
    JSON.stringify(Array.from({ length: smallGroupSize }, (_, at) => at)),
  )
  db.run(`INSERT OR IGNORE INTO participants (conversation_id, member_id)
    SELECT id, 1 FROM conversations WHERE type = 'group' AND id % 16 = 0`)
  for (const { size } of largeGroups) {
    const { id } = db.run(`INSERT INTO conversations (type, name, created_by, created_at)
      VALUES ('group', 'Mindenki', 2, unixepoch() - 5 * ${year})`)
    db.run(`INSERT INTO participants (conversation_id, member_id) ${upTo(size)} SELECT ?, 1 + i * 3 FROM n`, id)
  }
}

/** Spread over the years, so that the messages of one conversation lie far from one another. */
function makeMessages(db: Database): void {
  db.run(
    `CREATE TEMP TABLE seats (conversation_id, place, member_id, PRIMARY KEY (conversation_id, place)) WITHOUT ROWID`,
  )
  db.run(`INSERT INTO seats SELECT conversation_id, row_number() OVER (PARTITION BY conversation_id) - 1, member_id
    FROM participants`)
  db.run(`CREATE TEMP TABLE sizes AS SELECT conversation_id, count(*) AS size FROM seats GROUP BY 1`)
  db.run('CREATE UNIQUE INDEX temp.sizes_by_id ON sizes (conversation_id)')
  const largest = privateCount + smallGroupCount + 1
  const [large, tenth] = largeGroups.map(({ share }) => share * 1000)
  db.run(`INSERT INTO messages (id, conversation_id, sender_id, body, created_at, source_device) ${upTo(messageCount)}
    SELECT i, cid, member_id, i || '. Ha ráérsz, hozok kenyeret meg valami finomat.',
      unixepoch() - (${messageCount} - i) * 78, 'mobile'
    FROM (SELECT i, CASE WHEN i * 7919 % 1000 < ${large} THEN ${largest} WHEN i * 7919 % 1000 < ${large! + tenth!} THEN ${largest + 1}
        ELSE 1 + (i * 2654435761 % 4294967296) / 64 % ${largest - 1} END AS cid FROM n)
    CROSS JOIN sizes ON sizes.conversation_id = cid
    CROSS JOIN seats ON seats.conversation_id = cid AND place = i * 5 / 8 % size ORDER BY i`)
  db.run('UPDATE conversations SET rev = 1')
}

function makeNotices(db: Database): void {
  const room = openNoticeRoom(db)
  db.run(
    'INSERT OR IGNORE INTO participants (conversation_id, member_id, reads_only) SELECT ?, id, 1 FROM members',
    room,
  )
  db.run(
    `INSERT INTO messages (conversation_id, sender_id, body, created_at) ${upTo(noticeCount)}
    SELECT ?, 1, i || '. értesítés', unixepoch() - 60 * (${noticeCount} - i) FROM n`,
    room,
  )
}

/** All but those who are absent have read everything, of the large groups what came lately. */
function makeReads(db: Database): void {
  const largest = privateCount + smallGroupCount + 1
  const room = openNoticeRoom(db)
  const absentFrom = 1 + 3 * (largeGroups[0]!.size - absentCount)
  const others = `FROM messages m JOIN participants p ON p.conversation_id = m.conversation_id AND p.member_id <> m.sender_id`
  const has = `(m.conversation_id < ${largest}
    OR m.conversation_id = ${room} AND p.member_id <= ${noticeReaders}
    OR m.conversation_id < ${room} AND p.member_id <= ${absentFrom} AND m.id > ${messageCount * 0.985})`
  db.run(`INSERT INTO reads SELECT m.id, p.member_id, m.created_at + 40, 1 ${others} WHERE ${has}`)
  db.run(`INSERT INTO unread SELECT p.member_id, m.conversation_id, m.id ${others}
    WHERE m.conversation_id IN (${largest}, ${largest + 1}) AND p.member_id > ${absentFrom}
      OR m.conversation_id = ${room} AND p.member_id > ${memberCount - absentCount}`)
}
