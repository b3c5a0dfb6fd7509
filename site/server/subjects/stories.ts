/**
 * Stories: pictures and films that a member shows to an audience of their choice for a day, and keeps in an archive
 * afterwards. What others answer is an ordinary message (`story-answers.ts`).
 */
import { randomBytes } from 'node:crypto'
import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { costlyPicture, isPictureType } from '../../../src/core/model/message-kinds.ts'
import { fileTypeOf, type FileType } from '../files/file-types.ts'
import { discardUploads, keepStill } from '../files/member-files.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Database, Row } from '../ground/database.ts'
import { flag, has, int, list, text, texts } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import { type Action, type Answer, type Request, StoredFile, type Subject } from '../ground/subject.ts'
import { memberIdByName, memberNames, nameKey, strangersTo } from '../members/members.ts'
import { lastExpiry, ownStory, requireRoomForStories, storiesFor, storyFor } from '../stories/story-access.ts'
import { noteView, reactionsAfter, viewersOf } from '../stories/story-answers.ts'
import { layerIn } from '../stories/story-layers.ts'
import { asDownload } from './uploads.ts'

/** The newest of them: nobody scrolls through more. */
const mostArchived = 1000

export const stories: Subject = {
  migrations: [
    // kind: "image" or "video". overlays: the texts and emojis over the picture, as a JSON list.
    // acknowledged: of how many views the owner knows, null while they have never looked. reaction_cursor: the last row
    // of story_reactions; it stays when the member behind that row has gone.
    `CREATE TABLE stories (
      number INTEGER PRIMARY KEY AUTOINCREMENT,
      id TEXT NOT NULL UNIQUE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      kind TEXT NOT NULL,
      file TEXT NOT NULL,
      file_mime TEXT NOT NULL,
      overlays TEXT NOT NULL,
      audience TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      acknowledged INTEGER,
      reaction_cursor INTEGER NOT NULL DEFAULT 0
    )`,
    `CREATE INDEX stories_by_time ON stories (created_at)`,
    `CREATE INDEX stories_of_member ON stories (member_id)`,
    // Whom the owner has chosen, or left out.
    `CREATE TABLE story_members (
      story_id TEXT NOT NULL REFERENCES stories (id) ON DELETE CASCADE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      PRIMARY KEY (story_id, member_id)
    )`,
    `CREATE TABLE story_views (
      story_id TEXT NOT NULL REFERENCES stories (id) ON DELETE CASCADE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      PRIMARY KEY (story_id, member_id)
    )`,
    // One row a message; codes: one digit for each tap.
    `CREATE TABLE story_reactions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      story_id TEXT NOT NULL REFERENCES stories (id) ON DELETE CASCADE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      codes TEXT NOT NULL
    )`,
    `CREATE INDEX reactions_of_story ON story_reactions (story_id)`,
    'CREATE INDEX story_views_of_member ON story_views (member_id)',
    `INSERT OR IGNORE INTO files_to_look_at SELECT file FROM stories WHERE file <> ''`,
    // The name that its maker's device gives it.
    `ALTER TABLE stories ADD COLUMN client_nonce TEXT NOT NULL DEFAULT ''`,
    // Each story may name everybody, and whoever goes is looked for in all of them.
    'CREATE INDEX story_members_of_member ON story_members (member_id)',
    'CREATE INDEX story_reactions_of_member ON story_reactions (member_id)',
  ],

  actions: {
    story_create: fromOurPage(create),
    story_set_audience: fromOurPage((site, { caller, fields }) => {
      const { id } = ownStory(site.db, caller.id, text(fields, 'id'))
      site.db.write(() => setAudience(site.db, caller, id, fields))
      return { story: recordOf(site.db, caller, ownStory(site.db, caller.id, id)) }
    }),
    story_delete: fromOurPage(remove),
    story_mark_viewed: fromOurPage(markViewed),
  },

  reads: {
    story_list: listOf,
    story_archive: ({ db }, { caller }) => ({
      stories: records(
        db,
        caller,
        db
          .all(
            'SELECT * FROM stories WHERE member_id = ? AND created_at <= ? ORDER BY created_at DESC, number DESC LIMIT ?',
            caller.id,
            lastExpiry(),
            mostArchived,
          )
          // Whoever else could see them can't any more.
          .map((story) => ({ ...story, audience: 'private' })),
      ),
    }),
    story_viewers: ({ db }, { caller, fields }) => ({
      viewers: viewersOf(db, ownStory(db, caller.id, text(fields, 'id'))),
    }),
    story_reactions({ db }, { caller, fields }) {
      const story = ownStory(db, caller.id, text(fields, 'id'))
      const cursor = story.reaction_cursor
      // Whoever asks for the first time wants to hear only what comes, unless they say otherwise.
      const after = has(fields, 'after') ? int(fields, 'after') : flag(fields, 'replay') ? 0 : cursor
      return { cursor, reactions: reactionsAfter(db, story, after) }
    },
    story_media: (site, { caller, fields }) => media(site, storyFor(site.db, caller.id, text(fields, 'id')), fields),
    story_archive_media: (site, { caller, fields }) =>
      media(site, ownStory(site.db, caller.id, text(fields, 'id')), fields),
  },

  state: (site, _, caller) => ({
    stories_supported: 1,
    story_replies_supported: 1,
    story_reactions_supported: 1,
    story_reaction_batch_supported: 1,
    story_editor_supported: 1,
    stories_csrf: tokenOf(site, caller),
  }),
}

const tokenOf = ({ keyedHash }: Site, { sessionId }: Caller): string => keyedHash('stories', sessionId)

function fromOurPage(action: Action): Action {
  return (site, request) => {
    if (request.header('X-Chat-Story-CSRF') !== tokenOf(site, request.caller)) throw new Refusal('forbidden')
    return action(site, request)
  }
}

function create(site: Site, { caller, fields, files }: Request): Answer {
  const { db, settings } = site
  const upload = files.find(({ field }) => field === 'file')
  if (!upload) throw new Refusal('bad_request')
  // A photo with music arrives as a film: only the content tells.
  const type = fileTypeOf({ path: upload.path, name: '', mime: '' })
  const kind = type && kindOf(type)
  if (!type || !kind) throw new Refusal(type?.mime === costlyPicture ? 'server_upload_limit' : 'bad_type')
  const overlays = overlaysIn(fields)
  const file = `story_${randomBytes(16).toString('hex')}.${type.extension}`
  const poster = files.find(({ field }) => field === 'poster')
  const story = {
    memberId: caller.id,
    kind,
    file,
    mime: type.mime,
    overlays,
    clientNonce: text(fields, 'client_nonce'),
  }
  const id = db.write(() => {
    const storyId = storeAgain(site, story) || storeStory(db, story)
    requireRoomForStories(db, caller.id)
    setAudience(db, caller, storyId, fields)
    renameSync(upload.path, join(settings.uploadFolder, file))
    if (poster) keepStill(site, poster, file)
    return storyId
  })
  return { story: recordOf(db, caller, ownStory(db, caller.id, id)) }
}

/**
 * Browsers send a form again by themselves when the line breaks before the answer, and members do when they read that it
 * failed, perhaps with changes: it is the same story, as it came last. Answers its id, '' when it is new.
 */
function storeAgain(site: Site, draft: Required<Omit<StoryDraft, 'audience' | 'createdAt'>>): string {
  const { db } = site
  const before = db.get(
    `SELECT id, file FROM stories WHERE member_id = ? AND client_nonce = ? AND client_nonce <> '' AND created_at > ?`,
    draft.memberId,
    draft.clientNonce,
    lastExpiry(),
  )
  if (!before) return ''
  db.run(
    'UPDATE stories SET kind = ?, file = ?, file_mime = ?, overlays = ? WHERE id = ?',
    draft.kind,
    draft.file,
    draft.mime,
    draft.overlays,
    before.id,
  )
  discardUploads(site, [before.file])
  return before.id
}

/** '' for what is no story, and for pictures that pages don't show. */
const kindOf = ({ mime }: FileType): 'image' | 'video' | '' =>
  mime.startsWith('video/') ? 'video' : isPictureType(mime) ? 'image' : ''

const mostOverlays = 16

function overlaysIn(fields: Request['fields']): string {
  const sent = has(fields, 'overlays') ? list(fields, 'overlays') : []
  const layers = sent.slice(0, mostOverlays).map(layerIn)
  if (sent.length > mostOverlays || layers.includes(null)) throw new Refusal('bad_request')
  return JSON.stringify(layers)
}

interface StoryDraft {
  memberId: number
  kind: 'image' | 'video'
  /** Name in the upload folder. */
  file: string
  mime: string
  /** JSON text. */
  overlays?: string
  audience?: string
  /** Unix seconds; now, when absent. */
  createdAt?: number
  clientNonce?: string
}

/** Answers the id. Only the owner sees it until it has an audience. */
export function storeStory(db: Database, draft: StoryDraft): string {
  const id = randomBytes(16).toString('hex')
  db.run(
    `INSERT INTO stories (id, member_id, kind, file, file_mime, overlays, audience, created_at, client_nonce)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    id,
    draft.memberId,
    draft.kind,
    draft.file,
    draft.mime,
    draft.overlays ?? '[]',
    draft.audience ?? 'private',
    draft.createdAt ?? nowSeconds(),
    draft.clientNonce ?? '',
  )
  return id
}

const audiences = ['all', 'friends', 'only', 'except', 'private']
/** Those that need a list of members. */
const choosing = ['only', 'except']
const mostMembers = 100_000

function setAudience(db: Database, caller: Caller, storyId: string, fields: Request['fields']): void {
  const asked = text(fields, 'audience')
  const audience = audiences.includes(asked) ? asked : 'private'
  const members = choosing.includes(audience) ? texts(fields, 'members', mostMembers) : []
  // "All but nobody" would be everybody.
  if (choosing.includes(audience) && !members.length) throw new Refusal('invalid_audience_members')
  const strangers = strangersTo(db, caller.id)
  db.run('UPDATE stories SET audience = ? WHERE id = ?', audience, storyId)
  db.run('DELETE FROM story_members WHERE story_id = ?', storyId)
  for (const name of new Set(members.map(nameKey))) {
    const id = memberIdByName(db, name)
    if (id <= 0 || id === caller.id || strangers.has(id)) throw new Refusal('invalid_audience_members')
    db.run('INSERT OR IGNORE INTO story_members (story_id, member_id) VALUES (?, ?)', storyId, id)
  }
}

/** A repeat finds nothing any more, which is what it asks for. */
function remove(site: Site, { caller, fields }: Request): Answer {
  const { db } = site
  const id = text(fields, 'id')
  db.write(() => {
    const story = db.get('SELECT member_id, file FROM stories WHERE id = ?', id)
    if (!story) return
    if (story.member_id !== caller.id) throw new Refusal('forbidden')
    db.run('DELETE FROM stories WHERE id = ?', id)
    discardUploads(site, [story.file])
  })
  return {}
}

/** The owner tells how many views they know of, everybody else that they have watched it. */
function markViewed({ db }: Site, { caller, fields }: Request): Answer {
  const story = storyFor(db, caller.id, text(fields, 'id'))
  if (story.member_id !== caller.id) {
    noteView(db, caller.id, story.id)
  } else if (has(fields, 'acknowledge_view_count')) {
    db.run(
      `UPDATE stories SET acknowledged = max(ifnull(acknowledged, 0),
         min(?, (SELECT count(*) FROM story_views WHERE story_id = stories.id))) WHERE id = ?`,
      int(fields, 'acknowledge_view_count'),
      story.id,
    )
  }
  return {}
}

function media({ settings }: Site, story: Row, fields: Request['fields']): StoredFile {
  // Whoever may see it now may not do so later.
  const asked = { 'Cache-Control': 'private, no-cache' }
  const still = `${story.file}.jpg`
  // A photo without one stands for itself.
  if (flag(fields, 'poster') && (story.kind === 'video' || existsSync(join(settings.thumbFolder, still)))) {
    return new StoredFile(settings.thumbFolder, still, { 'Content-Type': 'image/jpeg', ...asked })
  }
  const shownName = `tortenet${story.file.slice(story.file.lastIndexOf('.'))}`
  return new StoredFile(settings.uploadFolder, story.file, {
    ...(flag(fields, 'download') ? asDownload(story, shownName) : { 'Content-Type': story.file_mime }),
    ...asked,
  })
}

/** Every open page asks four times a minute: whoever names the list that they have hears only whether it is another one. */
function listOf({ db, keyedHash }: Site, { caller, fields }: Request): Answer {
  const stories = records(db, caller, storiesFor(db, caller.id))
  const story_fingerprint = keyedHash('story list', JSON.stringify(stories))
  if (text(fields, 'story_fingerprint') === story_fingerprint) return { unchanged: 1, story_fingerprint }
  return { stories, story_fingerprint }
}

const recordOf = (db: Database, caller: Caller, story: Row): Answer => records(db, caller, [story])[0]!

/** Who else sees a story, and how many have, is for its owner alone. */
function records(db: Database, caller: Caller, found: Row[]): Answer[] {
  const names = memberNames(db)
  return found.map((story) => ({
    id: story.id,
    owner: names.get(story.member_id) ?? '',
    kind: story.kind,
    file_mime: story.file_mime,
    created_at: story.created_at,
    overlays: JSON.parse(story.overlays),
    ...(story.member_id === caller.id ? ownSide(db, story, names) : { seen: story.seen === 1 }),
  }))
}

const ownSide = (db: Database, { id, audience, acknowledged }: Row, names: Map<number, string>): Answer => ({
  seen: acknowledged !== null,
  view_count: db.get('SELECT count(*) AS count FROM story_views WHERE story_id = ?', id)?.count,
  owner_ack_count: acknowledged ?? undefined,
  audience,
  members: choosing.includes(audience) ? chosenFor(db, id).map((memberId) => names.get(memberId)) : [],
})

/** One JSON text, since the driver hands it over fastest: each story may name everybody. */
const chosenFor = (db: Database, storyId: string): number[] =>
  JSON.parse(
    db.get(
      `SELECT json_group_array(member_id) AS list FROM (
         SELECT member_id FROM story_members WHERE story_id = ? ORDER BY rowid)`,
      storyId,
    )!.list,
  )
