/** Who may see which story at this moment: lists, pictures, views and answers all ask here, each time anew. */
import { nowSeconds } from '../ground/clock.ts'
import type { Database, Row } from '../ground/database.ts'
import { Refusal } from '../ground/refusal.ts'
import { strangersTo } from '../members/members.ts'

const lifetimeSeconds = 86_400

/** Stories made up to then have gone to their owner's archive. */
export const lastExpiry = (): number => nowSeconds() - lifetimeSeconds

/** They stand in everybody's list. */
const mostLiving = 50
/** What lies over all of them together, as it is stored: fifteen pictures full of words, or ten signs on each of fifty. */
const mostLayerBytes = 100_000

/** For after a story is stored, within the same write. */
export function requireRoomForStories(db: Database, memberId: number): void {
  const { living, layerBytes } = db.get(
    `SELECT count(*) AS living, sum(length(CAST(overlays AS BLOB))) AS layerBytes FROM stories
     WHERE member_id = ? AND created_at > ?`,
    memberId,
    lastExpiry(),
  )!
  if (living > mostLiving) throw new Refusal('too_many_stories')
  if (layerBytes > mostLayerBytes) throw new Refusal('too_many_layers')
}

/** The stories that the member may watch now, own ones included, newest first; of all of them or of one id. */
export function storiesFor(db: Database, memberId: number, storyId = ''): Row[] {
  const strangers = strangersTo(db, memberId)
  return db
    .all(
      `SELECT s.*, EXISTS (SELECT 1 FROM story_views WHERE story_id = s.id AND member_id = ?1) AS seen
       FROM stories s
       WHERE s.created_at > ?2 AND ?3 IN ('', s.id) AND (s.member_id = ?1 OR CASE s.audience
         WHEN 'all' THEN 1
         WHEN 'friends' THEN EXISTS (
           SELECT 1 FROM friendships WHERE member_id = ?1 AND peer_id = s.member_id AND status = 'accepted')
         WHEN 'only' THEN EXISTS (SELECT 1 FROM story_members WHERE story_id = s.id AND member_id = ?1)
         WHEN 'except' THEN NOT EXISTS (SELECT 1 FROM story_members WHERE story_id = s.id AND member_id = ?1)
         ELSE 0 END)
       ORDER BY s.created_at DESC, s.number DESC`,
      memberId,
      lastExpiry(),
      storyId,
    )
    .filter((story) => !strangers.has(story.member_id))
}

export function storyFor(db: Database, memberId: number, storyId: string): Row {
  const [story] = storyId ? storiesFor(db, memberId, storyId) : []
  if (!story) throw new Refusal('story_not_found')
  return story
}

/** A story of the member's own, also one of the archive. */
export function ownStory(db: Database, memberId: number, storyId: string): Row {
  const story = db.get('SELECT * FROM stories WHERE id = ? AND member_id = ?', storyId, memberId)
  if (!story) throw new Refusal('story_not_found')
  return story
}
