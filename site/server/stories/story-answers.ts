/**
 * What members answer to a story: messages of their private conversation with its owner. The nonce of such a message
 * names the story. Reactions are counted here too, tap by tap, for the owner to see them again.
 */
import { canWrite, type Place } from '../conversations/conversation-access.ts'
import type { Database, Row } from '../ground/database.ts'
import { has, text, texts } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller } from '../ground/site.ts'
import type { Answer, Request } from '../ground/subject.ts'
import { memberNames, nameKey } from '../members/members.ts'
import { storyFor } from './story-access.ts'

/** The reactions by their codes "1" to "7". */
const reactionKeys = ['heart', 'like', 'laugh', 'care', 'wow', 'sad', 'angry']
const mostTaps = 64

const storyNonce = /^story\.(image|video)\.([\da-f]{32})\.(?:r([1-7])\.[\da-f]{29}|[\da-f]{32})$/

/** Call it before the message is stored, in the same write. Other messages pass. */
export function answerStory(
  db: Database,
  caller: Caller,
  place: Place,
  nonce: string,
  fields: Request['fields'],
): void {
  const [, kind, storyId = '', code = ''] = storyNonce.exec(nonce) ?? []
  if (!kind) return
  const story = storyFor(db, caller.id, storyId)
  if (story.kind !== kind) throw new Refusal('story_not_found')
  if (!place.peer_id || place.peer_id !== story.member_id) throw new Refusal('bad_target')
  if (place.friendship !== 'accepted') throw new Refusal('friendship_required')
  if (!canWrite(place)) throw new Refusal('hidden_unavailable')
  if (code) noteReactions(db, caller.id, storyId, tapsIn(caller, fields) || code)
}

/** '' when the sender names none. */
function tapsIn(caller: Caller, fields: Request['fields']): string {
  // In another tab somebody else may have signed in since.
  if (has(fields, 'story_reaction_owner') && nameKey(text(fields, 'story_reaction_owner')) !== nameKey(caller.name)) {
    throw new Refusal('account_changed')
  }
  const codes = texts(fields, 'story_reaction_codes')
  if (codes.length > mostTaps || !codes.every((code) => /^[1-7]$/.test(code))) throw new Refusal('bad_request')
  return codes.join('')
}

/** Of one member to one story: the owner's device shows them one by one. */
const mostNoted = 100

export function noteReactions(db: Database, memberId: number, storyId: string, codes: string): void {
  const { noted } = db.get(
    'SELECT count(*) AS noted FROM story_reactions WHERE story_id = ? AND member_id = ?',
    storyId,
    memberId,
  )!
  if (noted >= mostNoted) return
  const { id } = db.run(
    'INSERT INTO story_reactions (story_id, member_id, codes) VALUES (?, ?, ?)',
    storyId,
    memberId,
    codes,
  )
  db.run('UPDATE stories SET reaction_cursor = ? WHERE id = ?', id, storyId)
}

/** Each member counts once. */
export function noteView(db: Database, memberId: number, storyId: string): void {
  db.run('INSERT OR IGNORE INTO story_views (story_id, member_id) VALUES (?, ?)', storyId, memberId)
}

const keysOf = (codes: string): string[] => [...codes].map((code) => reactionKeys[Number(code) - 1] ?? '')

/** One entry for each tap, in the order in which they came. */
export const reactionsAfter = (db: Database, story: Row, cursor: number): Answer[] =>
  db
    .all('SELECT codes FROM story_reactions WHERE story_id = ? AND id > ? ORDER BY id', story.id, cursor)
    .flatMap(({ codes }) => keysOf(codes).map((key) => ({ key, count: 1 })))

/** Whoever watched last stands first; then those who have only reacted. */
export function viewersOf(db: Database, { id }: Row): Answer[] {
  const names = memberNames(db)
  const views = db.all('SELECT member_id FROM story_views WHERE story_id = ? ORDER BY rowid DESC', id)
  const watched = new Set<number>(views.map(({ member_id }) => member_id))
  const codes = new Map<number, string>()
  for (const row of db.all('SELECT member_id, codes FROM story_reactions WHERE story_id = ? ORDER BY id', id)) {
    codes.set(row.member_id, (codes.get(row.member_id) ?? '') + row.codes)
  }
  return [...new Set([...watched, ...codes.keys()])].map((memberId) => ({
    name: names.get(memberId) ?? '',
    viewed: watched.has(memberId),
    reactions: [...new Set(keysOf(codes.get(memberId) ?? ''))],
  }))
}
