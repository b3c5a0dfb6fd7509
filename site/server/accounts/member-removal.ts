/**
 * A member leaves the site for good, and everything of theirs goes along: messages, files, devices. Others keep what they
 * wrote to them, in a conversation that has nobody at its other end.
 */
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { contentChanged, memberIdsOf, statusChanged } from '../conversations/conversation-access.ts'
import { eraseConversation, passOn } from '../conversations/conversation-lifecycle.ts'
import { discardUploads } from '../files/member-files.ts'
import type { Database } from '../ground/database.ts'
import type { Site } from '../ground/site.ts'
import { isOwner, nameKey } from '../members/members.ts'
import { rememberExpelled } from '../members/sessions.ts'

/** The accounts on which the site stands, besides its owner's. */
const core = ['jx', 'zolk']

/** What the other one reads in place of the name. */
const goneTitle = 'A tag már nem elérhető'

export const isCoreMember = (name: string): boolean => isOwner(name) || core.includes(nameKey(name))

/**
 * They are out and on no list at once, and their name is free; what they leave behind follows bit by bit. `isExpelled`:
 * they did not go by their own wish, and their devices are told so.
 */
export function removeMember(site: Site, memberId: number, isExpelled = false): void {
  const { db, hub, presence } = site
  const sessions = db.all('SELECT id FROM sessions WHERE member_id = ?', memberId).map(({ id }) => id)
  for (const session of sessions) presence.left(memberId, String(session), 0)
  db.write(() => {
    site.push.signedOut(memberId, sessions)
    if (isExpelled) rememberExpelled(site, memberId)
    db.run('DELETE FROM sessions WHERE member_id = ?', memberId)
    db.run('DELETE FROM devices WHERE member_id = ?', memberId)
    // What they had cleared is looked through like all else.
    db.run('UPDATE participants SET cleared_last_id = 0 WHERE member_id = ?', memberId)
    // No name has a key with capitals.
    db.run(
      `UPDATE members SET gone = 1, name_key = 'GONE ' || id, password = '', email = '', availability_hidden = 1
       WHERE id = ?`,
      memberId,
    )
    db.afterWrite(() => hub.endSessions(sessions))
    hub.announceToAll()
  })
  goOnRemoving(site)
}

/** Also at the start, for whom an earlier run has not finished. */
export function goOnRemoving(site: Site): void {
  site.db.afterWrite(() => site.chores.begin('removals', () => removeSome(site)))
}

/** The account itself goes last. */
function removeSome(site: Site): number | undefined {
  const { db, hub, settings } = site
  const member = db.get('SELECT id, avatar FROM members WHERE gone = 1 LIMIT 1')
  if (!member) return undefined
  const { id, avatar } = member
  if (removeStory(site, id) || removeGroup(site, id) || removePlace(site, id) || removeWords(site, id)) return 0
  if (removeMarks(db, id) || removeTies(db, id)) return 0
  db.run('DELETE FROM members WHERE id = ?', id)
  db.afterWrite(() => {
    if (avatar) rmSync(join(settings.avatarFolder, avatar), { force: true })
    for (const file of readdirSync(settings.stickerFolder)) {
      if (file.startsWith(`${id}_`)) rmSync(join(settings.stickerFolder, file), { force: true })
    }
  })
  hub.announceToAll()
  return 0
}

/** Answers, as the following do, whether there was something. */
function removeStory(site: Site, memberId: number): boolean {
  const story = site.db.get('SELECT id, file FROM stories WHERE member_id = ? LIMIT 1', memberId)
  if (!story) return false
  site.db.run('DELETE FROM stories WHERE id = ?', story.id)
  discardUploads(site, [story.file])
  return true
}

/**
 * A group in which nobody else has written goes with its maker. They may have written a million messages there, so it is
 * looked through bit by bit: their own place remembers how far.
 */
function removeGroup(site: Site, memberId: number): boolean {
  const { db, hub } = site
  const group = db.get(
    `SELECT id, cleared_last_id FROM participants JOIN conversations ON id = conversation_id
     WHERE member_id = ?1 AND created_by = ?1 AND type = 'group' LIMIT 1`,
    memberId,
  )
  if (!group) return false
  const next = db.all(
    'SELECT id, sender_id FROM messages WHERE conversation_id = ? AND id > ? ORDER BY id LIMIT 500',
    group.id,
    group.cleared_last_id,
  )
  // The site's own accounts, below 0, tell of each new name.
  if (next.some(({ sender_id }) => sender_id > 0 && sender_id !== memberId)) passOn(db, group.id, memberId)
  else if (next.length) {
    db.run(
      'UPDATE participants SET cleared_last_id = ? WHERE conversation_id = ? AND member_id = ?',
      next.at(-1)!.id,
      group.id,
      memberId,
    )
  } else {
    hub.announce({ kind: 'state', cid: group.id }, memberIdsOf(db, group.id))
    eraseConversation(site, group.id)
  }
  return true
}

function removePlace(site: Site, memberId: number): boolean {
  const { db } = site
  const place = db.get('SELECT conversation_id AS id FROM participants WHERE member_id = ? LIMIT 1', memberId)
  if (!place) return false
  db.run('DELETE FROM participants WHERE conversation_id = ? AND member_id = ?', place.id, memberId)
  db.run(`UPDATE conversations SET name = ? WHERE id = ? AND type = 'private'`, goneTitle, place.id)
  if (!memberIdsOf(db, place.id).length) eraseConversation(site, place.id)
  contentChanged(site, place.id)
  statusChanged(site, place.id)
  return true
}

/** In a large group each message has hundreds of marks. */
function removeWords(site: Site, memberId: number): boolean {
  const { db } = site
  const messages = db.all('SELECT id, conversation_id, file FROM messages WHERE sender_id = ? LIMIT 5', memberId)
  for (const { id } of messages) {
    // Nobody will send it again.
    db.run('UPDATE messages SET client_nonce = NULL WHERE id = ?', id)
    db.run('DELETE FROM messages WHERE id = ?', id)
  }
  for (const id of new Set(messages.map(({ conversation_id }) => conversation_id))) {
    contentChanged(site, id)
    statusChanged(site, id)
  }
  discardUploads(
    site,
    messages.map(({ file }) => file),
  )
  return messages.length > 0
}

/** What they have read, got and not read. */
function removeMarks(db: Database, memberId: number): boolean {
  const { ids } = db.get(
    `SELECT json_group_array(message_id) AS ids FROM (
       SELECT message_id FROM reads WHERE member_id = ?1 UNION ALL
       SELECT message_id FROM unread WHERE member_id = ?1 LIMIT 50)`,
    memberId,
  )!
  for (const table of ['deliveries', 'reads', 'unread']) {
    db.run(`DELETE FROM ${table} WHERE message_id IN (SELECT value FROM json_each(?)) AND member_id = ?`, ids, memberId)
  }
  return ids !== '[]'
}

/** Everything else of which a member can have thousands, by what tells it apart. The rest goes with the account. */
const ties = [
  ['friendships', 'member_id', 'peer_id'],
  ['friendships', 'peer_id', 'member_id'],
  ['member_access', 'member_id', 'peer_id'],
  ['member_access', 'peer_id', 'member_id'],
  ['reactions', 'member_id', 'message_id'],
  ['hidden_messages', 'member_id', 'message_id'],
  ['story_views', 'member_id', 'story_id'],
  ['story_members', 'member_id', 'story_id'],
  ['story_reactions', 'member_id', 'id'],
  ['spent_nonces', 'member_id', 'nonce'],
]

const removeTies = (db: Database, memberId: number): boolean =>
  ties.some(([table, own, other]) => {
    const some = `SELECT ${other} FROM ${table} WHERE ${own} = ?1 LIMIT 50`
    return db.run(`DELETE FROM ${table} WHERE ${own} = ?1 AND ${other} IN (${some})`, memberId).changes > 0
  })
