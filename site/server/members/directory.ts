/**
 * Everybody as one member sees them: names, faces, colours, and how the two stand to each other. It is the largest part
 * of what a device has to know, nearly the same for all, and changes a few times a day. So what all have in common is
 * made once, and a version tells whether a device has it already.
 */
import { createHash } from 'node:crypto'
import type { Database } from '../ground/database.ts'
import type { Site } from '../ground/site.ts'
import type { Answer } from '../ground/subject.ts'
import { allMembers, avatarAddress, byShownName, hiddenBy, unseenBy, type Member } from './members.ts'

interface Directory {
  version: string
  fields(): Answer
}

type Directories = Pick<Site, 'db' | 'hub'>

export function directoryFor(site: Directories, memberId: number): Directory {
  const { db } = site
  const everybody = everybodyOn(site)
  const unseen = unseenBy(db, memberId)
  const hidden = hiddenBy(db, memberId)
  const nicknames = pairsOf(db, 'SELECT peer_id, name AS value FROM nicknames WHERE member_id = ?', memberId)
  const friendships = pairsOf(
    db,
    `SELECT peer_id, 'accepted' AS value FROM friendships WHERE member_id = ?1 UNION ALL
     SELECT peer_id, status FROM friendships WHERE member_id = ?1 AND status <> 'accepted'`,
    memberId,
  )
  return {
    version: hashOf([everybody.version, memberId, [...unseen], hidden, nicknames, friendships]),
    fields() {
      const { members, names, common } = everybody
      const hiddenIds = new Set(hidden.map(({ id }) => id))
      const away = new Set([...unseen, ...hiddenIds, memberId])
      const people = members.filter(({ id }) => !away.has(id)).map(({ name }) => name)
      const friends = new Map(friendships)
      const own = nicknames.filter(([id]) => names.has(id)).map(([id, name]) => [names.get(id), name])
      return {
        ...common,
        ...(nicknames.length && { display_names: { ...common.display_names, ...Object.fromEntries(own) } }),
        admins: unseen.size ? members.filter(({ id }) => !unseen.has(id)).map(({ name }) => name) : [...names.values()],
        people_directory: people,
        stories_people: people,
        my_hidden_members: hidden.map(({ name, updated_at }) => ({ name, updated_at })),
        friendships: byName(
          members.filter(({ id }) => friends.has(id)),
          ({ id }) => friends.get(id),
        ),
      }
    },
  }
}

interface Everybody {
  /** Of the changes for everybody, when this was made. */
  madeAt: number
  version: string
  /** In the order of their shown names. */
  members: Member[]
  names: Map<number, string>
  common: { display_names: Record<string, string>; profiles: Answer; bubble_colors: Record<string, string> }
}

const known = new WeakMap<Database, Everybody>()

function everybodyOn({ db, hub }: Directories): Everybody {
  const madeAt = hub.changesForAll()
  const before = known.get(db)
  if (before?.madeAt === madeAt) return before
  const members = allMembers(db).sort(byShownName)
  const everybody = {
    madeAt,
    version: hashOf(members),
    members,
    names: new Map(members.map(({ id, name }) => [id, name])),
    common: {
      display_names: byName(members, ({ display_name }) => display_name),
      profiles: byName(members, ({ avatar, name, display_name }) => ({
        avatar: avatar && avatarAddress + avatar,
        display_name,
        name,
      })),
      bubble_colors: byName(members, colourOf),
    },
  }
  known.set(db, everybody)
  return everybody
}

/** Always in the same order: clients compare the map as text. */
export const bubbleColours = (site: Directories): Record<string, string> => everybodyOn(site).common.bubble_colors

const byName = <T>(members: Member[], value: (member: Member) => T): Record<string, T> =>
  Object.fromEntries(members.map((member) => [member.name, value(member)]))

/** For members who have chosen none: all see them in the same one, and a new community is not grey. */
const firstColours = ['blue', 'orange', 'green', 'purple', 'rose', 'cyan', 'gold', 'fuchsia', 'teal', 'indigo', 'red']

const colourOf = ({ id, bubble_color }: Member): string => bubble_color || firstColours[id % firstColours.length]!

/** Member ids with a word each. One JSON text, since the driver hands it over fastest. */
function pairsOf(db: Database, query: string, memberId: number): [number, string][] {
  const row = db.get(`SELECT json_group_array(json_array(peer_id, value)) AS list FROM (${query})`, memberId)
  return JSON.parse(row?.list ?? '[]')
}

const hashOf = (content: unknown): string =>
  createHash('sha256').update(JSON.stringify(content)).digest('base64url').slice(0, 22)
