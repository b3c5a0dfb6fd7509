/** Members' accounts, their sessions, the devices that they sign in from, and who is whose friend. */
import type { Row } from '../database.ts'
import { devicesOf } from '../devices.ts'
import { flag, has, int } from '../fields.ts'
import { allMembers, hiddenBy, unseenBy, type Member } from '../members.ts'
import { endSessions, forgetOldSessions } from '../sessions.ts'
import { Refusal } from '../refusal.ts'
import { type Answer, type Caller, type Request, type Site, StoredFile, type Subject } from '../subject.ts'

const avatarAddress = '/chat/pelorix_avatars/'

export const accounts: Subject = {
  migrations: [
    // The name is the login id and never changes; members read the display name. name_key is the name for comparing.
    `CREATE TABLE members (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT NOT NULL,
      name_key TEXT NOT NULL UNIQUE,
      password TEXT NOT NULL,
      display_name TEXT NOT NULL,
      email TEXT NOT NULL DEFAULT '',
      avatar TEXT NOT NULL DEFAULT '',
      bubble_color TEXT NOT NULL DEFAULT '',
      font_size INTEGER NOT NULL DEFAULT 0,
      availability_hidden INTEGER NOT NULL DEFAULT 0,
      incoming_calls INTEGER NOT NULL DEFAULT 1,
      push_mute_until INTEGER NOT NULL DEFAULT 0,
      web_notify_mute_until INTEGER NOT NULL DEFAULT 0,
      show_self INTEGER NOT NULL DEFAULT 0,
      created_at INTEGER NOT NULL,
      last_seen INTEGER NOT NULL DEFAULT 0
    )`,
    // What the browser holds is only a random token; stored is its hash. ended: the code that tells why it ended.
    `CREATE TABLE sessions (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      token_hash TEXT NOT NULL UNIQUE,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      device_id INTEGER REFERENCES devices ON DELETE SET NULL,
      created_at INTEGER NOT NULL,
      used_at INTEGER NOT NULL,
      ended TEXT NOT NULL DEFAULT ''
    )`,
    `CREATE INDEX sessions_of_device ON sessions (device_id)`,
    `CREATE TABLE devices (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      device_key TEXT NOT NULL,
      label TEXT NOT NULL DEFAULT '',
      kind TEXT NOT NULL DEFAULT '',
      browser TEXT NOT NULL DEFAULT '',
      platform TEXT NOT NULL DEFAULT '',
      android_version TEXT NOT NULL DEFAULT '',
      brand TEXT NOT NULL DEFAULT '',
      model TEXT NOT NULL DEFAULT '',
      push_token TEXT NOT NULL DEFAULT '',
      ip TEXT NOT NULL DEFAULT '',
      place TEXT NOT NULL DEFAULT '',
      first_seen INTEGER NOT NULL,
      last_seen INTEGER NOT NULL,
      UNIQUE (member_id, device_key)
    )`,
    // One row for each side, as that side sees it: outgoing, incoming, accepted, blocked.
    `CREATE TABLE friendships (
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      peer_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      status TEXT NOT NULL,
      PRIMARY KEY (member_id, peer_id)
    )`,
  ],

  actions: {
    logout(site, { caller }) {
      site.db.write(() => {
        site.db.run(`UPDATE devices SET push_token = '' WHERE id = ?`, caller.deviceId)
        endSessions(site, [caller.sessionId], 'session_expired')
      })
      site.presence.left(caller.id, String(caller.sessionId), 0)
      return {}
    },
    my_login_devices: (site, { caller }) => ({ devices: devicesOf(site, caller) }),
    logout_login_device: logoutDevice,
    chat_font_size_set(site, { caller, fields }) {
      const size = int(fields, 'size')
      if (size < 1 || size > 3) throw new Refusal('bad_request')
      setOwn(site, caller, 'font_size', size)
      return { chat_font_size: size }
    },
    toggle_availability(site, { caller, fields }) {
      const member = site.db.get('SELECT availability_hidden FROM members WHERE id = ?', caller.id)
      const hidden = has(fields, 'visible') ? 1 - flag(fields, 'visible') : 1 - member?.availability_hidden
      setOwn(site, caller, 'availability_hidden', hidden)
      site.presence.changed()
      return { availability_hidden: hidden, visible: 1 - hidden }
    },
    toggle_incoming_calls(site, { caller, fields }) {
      const enabled = flag(fields, 'enabled')
      setOwn(site, caller, 'incoming_calls', enabled)
      // Their friends' conversations with them say whether they can be called.
      site.hub.announce({ kind: 'state' }, friendIds(site, caller.id))
      return { incoming_calls_enabled: enabled }
    },
  },

  files: {
    [avatarAddress]: ({ settings }, _, name) =>
      new StoredFile(settings.avatarFolder, name, {
        // A new picture has a new name.
        'Cache-Control': 'private, max-age=31536000, immutable',
        'Content-Security-Policy': `default-src 'none'; style-src 'unsafe-inline'; sandbox`,
      }),
  },

  state(site, member, caller) {
    const members = allMembers(site.db).sort((a, b) => hungarian.compare(a.display_name, b.display_name))
    const unseen = unseenBy(site.db, member.id)
    const hidden = hiddenBy(site.db, member.id)
    const hiddenIds = new Set(hidden.map(({ id }) => id))
    const seen = members.filter(({ id }) => !unseen.has(id))
    const friendships = friendshipsOf(site, member.id)
    return {
      ...ownSettings(member),
      display_names: byName(members, ({ display_name }) => display_name),
      name_aliases: {},
      admins: seen.map(({ name }) => name),
      people_directory: seen.filter(({ id }) => id !== member.id && !hiddenIds.has(id)).map(({ name }) => name),
      my_hidden_members: hidden.map(({ name, updated_at }) => ({ name, updated_at })),
      profiles: byName(members, ({ avatar, name, display_name }) => ({
        avatar: avatar && avatarAddress + avatar,
        display_name,
        name,
      })),
      bubble_colors: byName(
        members.filter(({ bubble_color }) => bubble_color),
        ({ bubble_color }) => bubble_color,
      ),
      relationships_enabled: 1,
      friends_supported: 1,
      friendships: byName(
        members.filter(({ id }) => friendships.has(id)),
        ({ id }) => friendships.get(id),
      ),
      friends_csrf: site.keyedHash('friends', caller.sessionId),
    }
  },

  start(site) {
    forgetOldSessions(site)
  },
}

const ownSettings = (member: Row): Answer => ({
  me: member.name,
  me_display_name: member.display_name,
  my_email: member.email,
  chat_font_size: member.font_size,
  my_availability_hidden: member.availability_hidden,
  my_incoming_calls_enabled: member.incoming_calls,
  push_mute_until: member.push_mute_until,
  web_notify_mute_until: member.web_notify_mute_until,
  show_self_in_chat_list: member.show_self,
})

const hungarian = new Intl.Collator('hu')

const byName = <T>(members: Member[], value: (member: Member) => T): Record<string, T> =>
  Object.fromEntries(members.map((member) => [member.name, value(member)]))

/** How the member stands to others, by their ids. */
const friendshipsOf = ({ db }: Site, memberId: number): Map<number, string> =>
  new Map(
    db
      .all('SELECT peer_id, status FROM friendships WHERE member_id = ?', memberId)
      .map((row) => [row.peer_id, row.status]),
  )

const friendIds = ({ db }: Site, memberId: number): number[] =>
  db
    .all(`SELECT peer_id FROM friendships WHERE member_id = ? AND status = 'accepted'`, memberId)
    .map((row) => row.peer_id)

/** Changes one of the member's own settings and lets their other devices know. */
function setOwn(
  { db, hub }: Site,
  caller: Caller,
  column: 'font_size' | 'availability_hidden' | 'incoming_calls',
  value: number,
): void {
  db.write(() => {
    db.run(`UPDATE members SET ${column} = ? WHERE id = ?`, value, caller.id)
    hub.announce({ kind: 'state' }, [caller.id])
  })
}

function logoutDevice(site: Site, { caller, fields }: Request): Answer {
  const deviceId = int(fields, 'logout_device_id')
  const device = site.db.get('SELECT id FROM devices WHERE id = ? AND member_id = ?', deviceId, caller.id)
  if (!device) throw new Refusal('not_found')
  const sessions = site.db.all(`SELECT id FROM sessions WHERE device_id = ? AND ended = ''`, deviceId)
  site.db.write(() => {
    site.db.run(`UPDATE devices SET push_token = '' WHERE id = ?`, deviceId)
    endSessions(
      site,
      sessions.map(({ id }) => id),
      'session_revoked',
    )
  })
  for (const { id } of sessions) site.presence.left(caller.id, String(id), 0)
  return { current_revoked: deviceId === caller.deviceId ? 1 : 0, devices: devicesOf(site, caller) }
}
