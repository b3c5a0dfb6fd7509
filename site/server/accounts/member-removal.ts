/**
 * A member leaves the site for good, and everything of theirs goes along: messages, files, devices. Others keep what they
 * wrote to them, in a conversation that has nobody at its other end.
 */
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { contentChanged, statusChanged } from '../conversations/conversation-access.ts'
import { eraseConversation } from '../conversations/conversation-lifecycle.ts'
import { discardUploads } from '../files/member-files.ts'
import type { Site } from '../ground/site.ts'
import { isOwner, nameKey } from '../members/members.ts'
import { rememberExpelled } from '../members/sessions.ts'

/** The accounts on which the site stands, besides its owner's. */
const core = ['jx', 'zolk']

/** What the other one reads in place of the name. */
const goneTitle = 'A tag már nem elérhető'

export const isCoreMember = (name: string): boolean => isOwner(name) || core.includes(nameKey(name))

/** `isExpelled`: they did not go by their own wish, and their devices are told so. */
export function removeMember(site: Site, memberId: number, isExpelled = false): void {
  const { db, hub, presence, settings } = site
  const idsOf = (query: string): number[] => db.all(query, memberId).map(({ id }) => id)
  const sessions = idsOf('SELECT id FROM sessions WHERE member_id = ?')
  for (const session of sessions) presence.left(memberId, String(session), 0)
  db.write(() => {
    const { avatar } = db.get('SELECT avatar FROM members WHERE id = ?', memberId) ?? {}
    const files = db.all(
      `SELECT file FROM messages WHERE sender_id = ?1 AND file <> ''
       UNION ALL SELECT file FROM stories WHERE member_id = ?1`,
      memberId,
    )
    const places = idsOf('SELECT conversation_id AS id FROM participants WHERE member_id = ?')
    // Also groups that they had left before.
    const spoken = idsOf('SELECT DISTINCT conversation_id AS id FROM messages WHERE sender_id = ?')

    db.run('DELETE FROM messages WHERE sender_id = ?', memberId)
    db.run('DELETE FROM spent_nonces WHERE member_id = ?', memberId)
    for (const id of places) handOver(site, id, memberId)
    if (isExpelled) rememberExpelled(site, memberId)
    db.run('DELETE FROM members WHERE id = ?', memberId)
    for (const id of new Set([...places, ...spoken])) {
      contentChanged(site, id)
      statusChanged(site, id)
    }

    discardUploads(
      site,
      files.map(({ file }) => file),
    )
    db.afterWrite(() => {
      if (avatar) rmSync(join(settings.avatarFolder, avatar), { force: true })
      for (const file of readdirSync(settings.stickerFolder)) {
        if (file.startsWith(`${memberId}_`)) rmSync(join(settings.stickerFolder, file), { force: true })
      }
      hub.endSessions(sessions)
    })
    hub.announceToAll()
  })
}

/** Makes a conversation do without the member; it ends when nobody else is in it. */
function handOver(site: Site, conversationId: number, memberId: number): void {
  const { db } = site
  // As when the creator leaves a group: its rights pass on to the member who has been on the site longest.
  const heir = db.get(
    'SELECT min(member_id) AS id FROM participants WHERE conversation_id = ? AND member_id <> ?',
    conversationId,
    memberId,
  )?.id
  if (!heir) return eraseConversation(site, conversationId)
  db.run(`UPDATE conversations SET name = ? WHERE id = ? AND type = 'private'`, goneTitle, conversationId)
  db.run('UPDATE conversations SET created_by = ? WHERE id = ? AND created_by = ?', heir, conversationId, memberId)
}
