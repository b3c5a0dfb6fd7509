/**
 * The community that the benchmark measures with: one member with 300 conversations among 500 members, and 5,000
 * messages in one of them. It is written straight into the database, in a second or two.
 */
import { copyFileSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { openGroup, openPrivate } from '../../site/server/conversations/conversation-lifecycle.ts'
import { migrate, openDatabase, type Database } from '../../site/server/ground/database.ts'
import { readSettings } from '../../site/server/ground/settings.ts'
import { befriend, createMember } from '../../site/server/members/members.ts'
import { openSession } from '../../site/server/members/sessions.ts'
import { subjects } from '../../site/server/subjects.ts'

const memberCount = 500
const conversationCount = 300
/** So many conversations have a hundred messages or more; the others have a few. */
const talkative = 60
const longest = 5000

export interface Community {
  /** Session cookies: of the member who is measured, and of the friend who writes to them. */
  reader: string
  writer: string
  /** As they stand in the reader's list: the first one is with the writer, the second has 5,000 messages. */
  conversations: Conversation[]
}

interface Conversation {
  id: number
  /** The id of its last message. */
  newest: number
}

export function makeCommunity(dataFolder: string, buildFolder: string): Community {
  const settings = readSettings({ CHAT_DATA: dataFolder, CHAT_BUILD: buildFolder })
  const db = openDatabase(dataFolder)
  migrate(db, subjects)
  const community = db.write(() => {
    const members = makeMembers(db, takePortraits(buildFolder, settings.avatarFolder))
    const [reader = 0, writer = 0] = members
    return {
      reader: openSession({ db }, reader),
      writer: openSession({ db }, writer),
      conversations: makeConversations(db, members),
    }
  })
  db.close()
  return community
}

function takePortraits(buildFolder: string, avatarFolder: string): string[] {
  const from = join(buildFolder, 'demo/portraits')
  mkdirSync(avatarFolder, { recursive: true })
  const portraits = readdirSync(from)
  for (const name of portraits) copyFileSync(join(from, name), join(avatarFolder, name))
  return portraits
}

/** The first one knows everybody. Two of three have a picture. */
function makeMembers(db: Database, portraits: string[]): number[] {
  const ids = Array.from({ length: memberCount }, (_, at) =>
    createMember(db, {
      name: `${pick(firstNames, at)} ${pick(lastNames, Math.floor(at / firstNames.length))}`,
      passwordHash: '',
      avatar: at % 3 ? pick(portraits, at) : '',
    }),
  )
  befriend(db, ids[0]!, ids)
  db.run(`UPDATE members SET last_seen = unixepoch() - 60 * id, bubble_color = iif(id % 4, '', 'teal')`)
  return ids
}

/** The last one of the list is made first, so that ids rise with time. Every fourth is a group. */
function makeConversations(db: Database, [reader = 0, ...others]: number[]): Conversation[] {
  const now = Math.floor(Date.now() / 1000)
  const conversations: Conversation[] = []
  for (let place = conversationCount - 1; place >= 0; place--) {
    const people = [
      pick(others, place),
      pick(others, place + 1),
      pick(others, place * 7 + 2),
      pick(others, place * 3 + 5),
    ]
    const isGroup = place % 4 === 3
    const id = isGroup
      ? openGroup(db, reader, `${pick(firstNames, place)} csapata ${place}`, people)
      : openPrivate(db, reader, people[0]!).id
    const count = place === 1 ? longest : place < talkative ? 120 : 3
    const newest = speak(db, id, isGroup ? [reader, ...people] : [reader, people[0]!], {
      count,
      endsAt: now - place * 600,
    })
    conversations.unshift({ id, newest })
  }
  return conversations
}

/** A message every few minutes; all of them have arrived and have been read. Answers the last one's id. */
function speak(
  db: Database,
  id: number,
  members: number[],
  { count, endsAt }: { count: number; endsAt: number },
): number {
  const messages = Array.from({ length: count }, (_, at) => [
    pick(members, Math.floor((at * 5) / 8)),
    `${pick(beginnings, id + at)} ${pick(ends, id * 3 + at * 5)}`,
    endsAt - (count - at) * 400,
  ])
  const { id: newest } = db.run(
    `INSERT INTO messages (conversation_id, sender_id, body, created_at)
     SELECT ?, value ->> 0, value ->> 1, value ->> 2 FROM json_each(?)`,
    id,
    JSON.stringify(messages),
  )
  const ofOthers = `FROM messages m JOIN participants p ON p.conversation_id = m.conversation_id
    AND p.member_id <> m.sender_id WHERE m.conversation_id = ?`
  db.run(`INSERT INTO deliveries SELECT m.id, p.member_id ${ofOthers}`, id)
  db.run(`INSERT INTO reads SELECT m.id, p.member_id, m.created_at + 40, 1 ${ofOthers}`, id)
  db.run('UPDATE conversations SET rev = ?, created_at = ? WHERE id = ?', count, endsAt - count * 400, id)
  return newest
}

const pick = <T>(list: readonly T[], at: number): T => list[at % list.length]!

const firstNames = `Anna Bence Réka Zoltán Eszter Gergő Lilla Márton Nóra Péter Sára Tamás Vera Ádám Dóra Balázs Kinga
  Levente Orsolya Máté Júlia Kristóf Emese Botond Flóra`.split(/\s+/)
const lastNames = `Kovács Szabó Tóth Nagy Horváth Varga Kiss Molnár Németh Farkas Balogh Papp Takács Juhász Lakatos
  Mészáros Simon Rácz Fekete Szilágyi`.split(/\s+/)
const beginnings = [
  'Szia!',
  'Figyelj,',
  'Na, az jó lenne, mert',
  'Holnap reggel, ha minden jól megy,',
  'Megnéztem azt a helyet, amit múltkor mondtál, és',
  'Haha 😄',
  'Én is pont erre gondoltam:',
  'Ha ráérsz,',
  'Nem hiszem el, hogy',
]
const ends = [
  'hatkor ott vagyok.',
  'hozok kenyeret meg valami finomat.',
  'ezt még beszéljük meg a többiekkel is, mielőtt bárki lefoglal valamit, jó?',
  'köszi!',
  'tényleg olyan szép, mint a képeken, csak jóval messzebb van, mint amire számítottunk.',
  'írj, ha elindultál ❤️',
  'a vonat megint késik.',
  'szerintem menjünk gyalog, úgyis mindig ott kötünk ki.',
]
