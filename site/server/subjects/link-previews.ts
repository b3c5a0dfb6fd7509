/**
 * Previews of the pages that messages link to. The clients' requests drive the work: each builds one preview that still
 * waits, for a message that its member can see.
 */
import { contentChanged, memberIdsOf } from '../conversations/conversation-access.ts'
import { stillThere } from '../conversations/message-access.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Row } from '../ground/database.ts'
import { text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import { reportFailure } from '../ground/report.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { NothingThere } from '../outside/foreign-web.ts'
import { pictureAddress, previewOf, removeUnnamed, storedPicture, type Preview } from '../outside/link-preview.ts'

export const linkPreviews: Subject = {
  migrations: [
    // next_try_at: when the preview can be built, 0 once there is nothing more to do. All links are listed by it, too.
    `CREATE TABLE links (
      message_id INTEGER PRIMARY KEY REFERENCES messages ON DELETE CASCADE,
      conversation_id INTEGER NOT NULL REFERENCES conversations ON DELETE CASCADE,
      url TEXT NOT NULL,
      tries INTEGER NOT NULL DEFAULT 0,
      next_try_at INTEGER NOT NULL
    )`,
    `CREATE INDEX links_of_conversation ON links (conversation_id, message_id)`,
    `CREATE INDEX links_without_preview ON links (next_try_at) WHERE next_try_at > 0`,
    // They were what the pages called themselves. Without one, clients name the link's own host.
    `UPDATE messages SET link_site = '' WHERE link_site <> ''`,
    // Those that wait have an end, and each new one looks for the oldest.
    `UPDATE links SET next_try_at = 0 WHERE next_try_at > 0 AND message_id NOT IN (
       SELECT message_id FROM links WHERE next_try_at > 0 ORDER BY message_id DESC LIMIT 500)`,
    'DROP INDEX links_without_preview',
    'CREATE INDEX links_that_wait ON links (message_id) WHERE next_try_at > 0',
    `CREATE INDEX messages_by_link_image ON messages (link_image) WHERE link_image <> ''`,
  ],
  actions: { link_preview_work: buildOne },
  reads: {
    async link_meta(site, { caller, fields }) {
      const preview = await previewOf(site, caller.id, text(fields, 'url')).catch(() => null)
      return preview ? { ...preview } : {}
    },
  },
  files: {
    '/chat/media.php': (site, { fields }) => storedPicture(site, text(fields, 'preview')),
    [pictureAddress]: (site, _, name) => storedPicture(site, name),
  },
  start(site) {
    removeUnnamed(site).catch((failure) => reportFailure('link previews', failure))
  },
}

/** After the first and the second failure; then the message goes without. */
const pausesSeconds = [30, 600]
/** While a member's other links have their turn. */
const busySeconds = 5
/** Longer than any building takes: a crash in the middle only delays it. */
const leaseSeconds = 30

async function buildOne(site: Site, { caller }: Request): Promise<Answer> {
  const { db } = site
  const link = nextLink(site, caller.id)
  if (!link) return {}
  const wait = link.next_try_at - nowSeconds()
  if (wait > 0) return { retry: 1, retry_after: wait }

  db.run(
    'UPDATE links SET tries = tries + 1, next_try_at = ? WHERE message_id = ?',
    nowSeconds() + leaseSeconds,
    link.message_id,
  )
  let answer: Answer = {}
  try {
    answer = keepPreview(site, link, await previewOf(site, caller.id, link.url))
  } catch (failure) {
    const pause = failure instanceof NothingThere ? undefined : pausesSeconds[link.tries]
    if (failure instanceof Refusal) leaveAsItWas(site, link)
    else settleLink(site, link, pause ? nowSeconds() + pause : 0)
  }
  return { ...answer, backfill_pending: nextLink(site, caller.id) ? 1 : undefined }
}

/** Only of messages that the member has: the answer tells what stands in them. */
const nextLink = ({ db }: Site, memberId: number): Row | undefined =>
  db.get(
    `SELECT links.* FROM links
     CROSS JOIN participants me ON me.conversation_id = links.conversation_id AND me.member_id = ?
     CROSS JOIN messages m ON m.id = links.message_id
     WHERE links.next_try_at > 0 AND m.id > me.cleared_last_id AND ${stillThere}
     ORDER BY links.next_try_at, m.id DESC LIMIT 1`,
    memberId,
    memberId,
  )

/** Nobody has asked the page: that was no try. */
const leaveAsItWas = ({ db }: Site, { message_id, url, tries }: Row) =>
  db.run(
    'UPDATE links SET tries = ?, next_try_at = ? WHERE message_id = ? AND url = ?',
    tries,
    nowSeconds() + busySeconds,
    message_id,
    url,
  )

/** Answers false when the message has another link by now, or is gone. */
const settleLink = ({ db }: Site, link: Row, nextTryAt: number): boolean =>
  db.run('UPDATE links SET next_try_at = ? WHERE message_id = ? AND url = ?', nextTryAt, link.message_id, link.url)
    .changes > 0

function keepPreview(site: Site, link: Row, { title, description, site: host, image }: Preview): Answer {
  const { db, hub } = site
  const { message_id, conversation_id } = link
  const isKept = db.write(() => {
    if (!settleLink(site, link, 0)) return false
    db.run(
      `UPDATE messages SET link_url = ?, link_title = ?, link_description = ?, link_image = ?, link_site = ?
       WHERE id = ?`,
      link.url,
      title,
      description,
      image,
      host,
      message_id,
    )
    contentChanged(site, conversation_id)
    hub.announce({ kind: 'message_edit', cid: conversation_id, mid: message_id }, memberIdsOf(db, conversation_id))
    return true
  })
  if (!isKept) return {}
  const preview = {
    link_url: link.url,
    link_title: title,
    link_description: description,
    link_image: image,
    link_site: host,
  }
  return { done: 1, conversation_id, message_id, preview }
}
