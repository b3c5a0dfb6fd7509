/** Fills an empty site with a community to look at: a dozen friends, their conversations of some weeks, and pictures. */
import { createHash, randomBytes, randomInt } from 'node:crypto'
import { copyFileSync, existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { forEver } from '../conversations/conversation-access.ts'
import { openGroup, openPrivate } from '../conversations/conversation-lifecycle.ts'
import { admitToNotices, openNoticeRoom } from '../conversations/notice-room.ts'
import { storeMessage, type MessageDraft } from '../conversations/store-message.ts'
import { pictureRatio } from '../files/picture-size.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Database } from '../ground/database.ts'
import type { Site } from '../ground/site.ts'
import { befriend, createMember } from '../members/members.ts'
import { hashPassword } from '../members/passwords.ts'
import { openSiteAccount } from '../members/site-accounts.ts'
import { noteReactions, noteView } from '../stories/story-answers.ts'
import { storeStory } from '../subjects/stories.ts'
import { readScript, type Line } from './script.ts'
import { stories, type DemoStory } from './stories.ts'
import { conversations, people, previews, type Conversation } from './talk.ts'

interface Community {
  /** All demo members have the same. */
  password: string
  memberIds: number[]
}

/** The community of this site, made at the first start; null when the site is a real one. */
export async function openCommunity(site: Site): Promise<Community | null> {
  // The file is also the mark of a demo site: members without it mean a real one, and null is
  // answered even with the demo setting on.
  const passwordFile = join(site.settings.dataFolder, 'demo-password.txt')
  const isEmpty = !site.db.get('SELECT 1 FROM members')
  if (!site.settings.demo || (!isEmpty && !existsSync(passwordFile))) return null
  if (isEmpty) {
    const password = newPassword()
    writeFileSync(passwordFile, `${password}\n`, { mode: 0o600 })
    // Hashed before the write, because `fill` runs from start to end without awaiting anything.
    // One hash serves all members.
    const passwordHash = await hashPassword(password)
    site.db.write(() => fill(site, passwordHash))
  }
  // Asked of the database each time rather than taken from `fill`, so a later start finds the same
  // members. The site account "Weboldal" is not in `people` and therefore not among them.
  const names = JSON.stringify(Object.keys(people))
  return {
    password: readFileSync(passwordFile, 'utf8').trim(),
    memberIds: site.db
      .all('SELECT id FROM members WHERE name IN (SELECT value FROM json_each(?))', names)
      .map(({ id }) => id),
  }
}

/** Easy to read aloud and to type on a phone. */
function newPassword(): string {
  // Without i, l, o, 0 and 1, which are easily mistaken for one another. Three parts of four are
  // drawn from these 26 characters.
  const letters = 'abcdefghkmnprstuvz23456789'
  const part = () => Array.from({ length: 4 }, () => letters[randomInt(letters.length)]).join('')
  return `${part()}-${part()}-${part()}`
}

/**
 * The order counts: conversations need the ids of members, answers need the ids of earlier
 * messages, and read marks need every message in place. One `now` serves all scripts, so that
 * their times agree.
 */
function fill(site: Site, passwordHash: string): void {
  const now = new Date()
  const ids = makeMembers(site, passwordHash)
  const made = conversations.map((conversation) => {
    const lines = readScript(conversation.script, now)
    return { conversation, lines, id: makeConversation(site.db, conversation, lines, ids) }
  })

  // Ids rise with time over the whole site, so the conversations are stored side by side.
  const spoken = made.flatMap(({ id, lines }) => lines.map((line) => ({ id, line, lines })))
  const messageIds = new Map<Line, number>()
  for (const { id, line, lines } of spoken.sort((a, b) => a.line.at - b.line.at)) {
    // An answered line stands earlier in the same script and has a smaller time, so its id is
    // already in the map. For -1 there is no such line, and 0 is passed.
    const answered = lines[line.answers]
    messageIds.set(line, speak(site, id, line, ids, (answered && messageIds.get(answered)) ?? 0))
  }

  // Taken from the messages, so it has to wait until they are all stored.
  site.db.run('UPDATE members SET last_seen = (SELECT max(created_at) FROM messages WHERE sender_id = members.id)')
  for (const { id, conversation } of made) {
    for (const name of conversation.members) {
      markRead(site.db, id, ids.get(name)!, conversation.unread?.[name] ?? 0)
    }
  }
  for (const story of stories) show(site, story, ids)
}

function makeMembers(site: Site, passwordHash: string): Map<string, number> {
  const ids = new Map<string, number>()
  for (const [name, { portrait, color }] of Object.entries(people)) {
    const avatar = `${portrait}.webp`
    copyDemoFile(site, `portraits/${avatar}`, site.settings.avatarFolder, avatar)
    const id = createMember(site.db, { name, passwordHash, avatar })
    const hasOwnNotes = conversations.some(({ members }) => members.length === 1 && members[0] === name)
    site.db.run('UPDATE members SET bubble_color = ?, show_self = ? WHERE id = ?', color, hasOwnNotes ? 1 : 0, id)
    // `ids` holds only those made before, so each pair is befriended once and nobody with
    // themselves: Anna with none, Réka with Anna, Bence with both. The member's own id must be
    // added after this.
    befriend(site.db, id, ids.values())
    ids.set(name, id)
  }
  // Added after the loop, so that nobody is befriended with it. The script of the notices names it
  // as the sender.
  ids.set('Weboldal', openSiteAccount(site.db, 'Weboldal'))
  return ids
}

function makeConversation(db: Database, made: Conversation, lines: Line[], ids: Map<string, number>): number {
  const members = made.members.map((name) => ids.get(name)!)
  const id = made.isNotices ? openNotices(db, members) : openAmong(db, members, made.name)
  db.run('UPDATE conversations SET created_at = ? WHERE id = ?', lines[0]?.at ?? 0, id)
  // The column goes into the SQL text as it is, since a placeholder cannot stand for a name: pass
  // literals only. A missing list of names changes nothing.
  const own = (column: string, value: number, names: string[] = []) => {
    for (const name of names) {
      const place = [value, id, ids.get(name)!]
      db.run(`UPDATE participants SET ${column} = ? WHERE conversation_id = ? AND member_id = ?`, ...place)
    }
  }
  own('pinned', 1, made.pinned)
  own('archived', 1, made.archived)
  own('mute_until', forEver, made.muted)
  return id
}

/**
 * One member alone is taken for both sides: [4] opens a private conversation of 4 with 4, their
 * own notes.
 */
function openAmong(db: Database, [first = 0, second = first, ...more]: number[], name?: string): number {
  return name ? openGroup(db, first, name, [second, ...more]) : openPrivate(db, first, second).id
}

function openNotices(db: Database, members: number[]): number {
  const room = openNoticeRoom(db)
  for (const id of members) admitToNotices(db, room, id, false)
  return room
}

/** Stores a line as one message, or as one for each picture; answers the id of the first. */
function speak(site: Site, conversationId: number, line: Line, ids: Map<string, number>, replyTo: number): number {
  const draft = { conversationId, senderId: ids.get(line.sender)!, replyTo }
  // Pictures lie a second apart, which keeps their order in time. The next line comes at least 15
  // seconds later, since `readScript` moves its clock on by that much.
  const messages = line.pictures.length
    ? line.pictures.map((picture, index) =>
        storeMessage(site, { ...draft, createdAt: line.at + index, ...keepPicture(site, picture) }),
      )
    : [storeMessage(site, { ...draft, createdAt: line.at, body: line.body })]
  // Stands for the whole line from here on: reactions and later answers hang on the first picture.
  const id: number = messages[0]?.id
  // Found only when the whole text is the link; a link inside a sentence gets no preview here.
  const preview = previews[line.body]
  if (preview) {
    site.db.run(
      'UPDATE messages SET link_url = ?, link_title = ?, link_description = ?, link_site = ?, link_image = ? WHERE id = ?',
      line.body,
      preview.title,
      preview.description,
      preview.site,
      keepPreviewPicture(site, preview.picture),
      id,
    )
    site.db.run('UPDATE links SET next_try_at = 0 WHERE message_id = ?', id)
  }
  for (const [name, reaction] of Object.entries(line.reactions)) {
    // No columns are named, so the values have to follow the order of the table: message, member,
    // reaction.
    site.db.run('INSERT INTO reactions VALUES (?, ?, ?)', id, ids.get(name)!, reaction)
  }
  return id
}

function show(site: Site, story: DemoStory, ids: Map<string, number>): void {
  const { file = '', fileMime: mime = '' } = keepPicture(site, story.picture)
  // Spread first, so whatever the story gives wins: a `rotation` of -3 replaces the 0, while an
  // absent `scale` stays 1.
  const look = { x: 0.5, scale: 1, rotation: 0, font: 'classic', color: '#ffffff', style: 'plain', align: 'center' }
  const id = storeStory(site.db, {
    memberId: ids.get(story.owner)!,
    kind: 'image',
    file,
    mime,
    overlays: JSON.stringify((story.overlays ?? []).map((overlay) => ({ ...look, ...overlay }))),
    audience: 'all',
    createdAt: nowSeconds() - story.minutesAgo * 60,
  })
  for (const name of story.watched ?? []) noteView(site.db, ids.get(name)!, id)
  for (const [name, codes] of Object.entries(story.reactions ?? {})) {
    noteReactions(site.db, ids.get(name)!, id, codes)
  }
}

function keepPicture(site: Site, picture: string): Partial<MessageDraft> {
  // A new name for each use: the same picture in a message and in a story becomes two files.
  const file = `msg_${randomBytes(16).toString('hex')}.jpg`
  const path = copyDemoFile(site, `pictures/${picture}.jpg`, site.settings.uploadFolder, file)
  return {
    file,
    fileName: `${picture}.jpg`,
    fileMime: 'image/jpeg',
    fileSize: statSync(path).size,
    fileRatio: pictureRatio('jpg', path),
  }
}

function keepPreviewPicture(site: Site, picture: string): string {
  // Named after the picture, so the same one lands in the same file again, and copying overwrites
  // it.
  const file = `${createHash('sha1').update(picture).digest('hex')}.jpg`
  copyDemoFile(site, `pictures/${picture}.jpg`, site.settings.previewFolder, file)
  return `/chat/pelorix_db/link_previews/${file}`
}

function copyDemoFile({ settings }: Site, from: string, folder: string, name: string): string {
  const path = join(folder, name)
  copyFileSync(join(settings.buildFolder, 'demo', from), path)
  return path
}

/**
 * Everything has arrived, and all but the last `unread` messages of others has been read. Who has written since has read
 * these, too.
 */
function markRead(db: Database, conversationId: number, memberId: number, unread: number): void {
  const others = db
    .all('SELECT id FROM messages WHERE conversation_id = ? AND sender_id <> ? ORDER BY id', conversationId, memberId)
    .map(({ id }) => id)
  const { last } = db.get(
    'SELECT max(id) AS last FROM messages WHERE conversation_id = ? AND sender_id = ?',
    conversationId,
    memberId,
  )!
  // Counted from the end, unless the member wrote later. Dani has 9 unread in the Balaton group,
  // but his line about the 11 "cövek" comes after all but one of them, so only Bence's last
  // message stays unread.
  const read = others.filter((id, at) => at < others.length - unread || id < (last ?? 0))
  db.run('INSERT INTO deliveries SELECT value, ? FROM json_each(?)', memberId, JSON.stringify(others))
  db.run(
    `INSERT INTO reads SELECT id, ?, created_at + 40, 1 FROM messages WHERE id IN (SELECT value FROM json_each(?))`,
    memberId,
    JSON.stringify(read),
  )
  // Only the rows of read messages go; those left are what the member still has to read.
  db.run(
    'DELETE FROM unread WHERE member_id = ? AND message_id IN (SELECT value FROM json_each(?))',
    memberId,
    JSON.stringify(read),
  )
}
