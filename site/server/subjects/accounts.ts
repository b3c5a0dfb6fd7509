/** Members' accounts, their sessions, the devices that they sign in from, and who is whose friend. */
import { kvdQxNormalizeBubbleColorKey } from '../../../src/appearance/colour-keys.ts'
import { devicesOf, endDevice } from '../accounts/devices.ts'
import { placesOf } from '../conversations/conversation-access.ts'
import type { Row } from '../ground/database.ts'
import { flag, has, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import { type Answer, type Request, StoredFile, type Subject } from '../ground/subject.ts'
import { noteChangeForOthers } from '../members/changes-for-others.ts'
import { bubbleColours } from '../members/directory.ts'
import { avatarAddress, isOwner, setOwn } from '../members/members.ts'
import { endSessions, forgetOldSessions } from '../members/sessions.ts'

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
    // Who has blocked a member is asked for all the time, among friendships of everybody with everybody.
    `CREATE INDEX friendships_blocked ON friendships (peer_id) WHERE status = 'blocked'`,
    'ALTER TABLE devices DROP COLUMN platform',
    'CREATE INDEX friendships_of_peer ON friendships (peer_id)',
    // They have left; what was theirs is on its way out.
    'ALTER TABLE members ADD COLUMN gone INTEGER NOT NULL DEFAULT 0',
    // Where all are friends, only these few are worth a look. With all columns, or the index of all would be preferred.
    'DROP INDEX friendships_blocked',
    `CREATE INDEX blocks_of_member ON friendships (member_id, peer_id) WHERE status = 'blocked'`,
    `CREATE INDEX blocks_of_peer ON friendships (peer_id, member_id) WHERE status = 'blocked'`,
    `CREATE INDEX other_than_friends ON friendships (member_id, peer_id, status) WHERE status <> 'accepted'`,
    // From the time when a member could have any number.
    `DELETE FROM sessions WHERE id IN (SELECT id FROM (
       SELECT id, row_number() OVER (PARTITION BY member_id ORDER BY ended = '' DESC, used_at DESC, id DESC) AS place
       FROM sessions
     ) WHERE place > 200)`,
  ],

  actions: {
    logout(site, { caller, fields }) {
      site.db.write(() => {
        site.db.run(`UPDATE devices SET push_token = '' WHERE id = ?`, caller.deviceId)
        site.db.run(
          'DELETE FROM push_subscriptions WHERE member_id = ? AND (session_id = ? OR endpoint = ?)',
          caller.id,
          caller.sessionId,
          text(fields, 'web_push_endpoint'),
        )
        endSessions(site, caller.id, [caller.sessionId], 'session_expired')
      })
      return {}
    },
    my_login_devices: (site, { caller }) => ({ devices: devicesOf(site, caller) }),
    logout_login_device: logoutDevice,
    chat_font_size_set(site, { caller, fields }) {
      const size = int(fields, 'size')
      if (size < 1 || size > 3) throw new Refusal('bad_request')
      setOwn(site, caller.id, 'font_size', size)
      return { chat_font_size: size }
    },
    toggle_availability(site, { caller, fields }) {
      const member = site.db.get('SELECT availability_hidden FROM members WHERE id = ?', caller.id)
      const hidden = has(fields, 'visible') ? 1 - flag(fields, 'visible') : 1 - member?.availability_hidden
      noteChangeForOthers(caller.id)
      setOwn(site, caller.id, 'availability_hidden', hidden)
      site.presence.changed(caller.id)
      return { availability_hidden: hidden, visible: 1 - hidden }
    },
    toggle_incoming_calls(site, { caller, fields }) {
      const enabled = flag(fields, 'enabled')
      noteChangeForOthers(caller.id)
      setOwn(site, caller.id, 'incoming_calls', enabled)
      // The others' conversations with them say whether they can be called.
      for (const { id, peer_id } of placesOf(site.db, caller.id)) {
        if (peer_id) site.hub.announce({ kind: 'state', cid: id }, [peer_id])
      }
      return { incoming_calls_enabled: enabled }
    },
    set_bubble_color(site, { caller, fields }) {
      const color = text(fields, 'color')
      if (kvdQxNormalizeBubbleColorKey(color) !== color) throw new Refusal('bad_request')
      noteChangeForOthers(caller.id)
      site.db.write(() => {
        site.db.run('UPDATE members SET bubble_color = ? WHERE id = ?', color, caller.id)
        site.hub.announceToAll()
      })
      return { color, bubble_colors: bubbleColours(site) }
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

  state: (site, member, caller) => ({
    ...ownSettings(member),
    name_aliases: {},
    relationships_enabled: 1,
    friends_supported: 1,
    friends_csrf: site.keyedHash('friends', caller.sessionId),
  }),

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
  can_ban_members: isOwner(member.name) ? 1 : 0,
})

function logoutDevice(site: Site, { caller, fields }: Request): Answer {
  const deviceId = int(fields, 'logout_device_id')
  endDevice(site, caller.id, deviceId)
  return { current_revoked: deviceId === caller.deviceId ? 1 : 0, devices: devicesOf(site, caller) }
}
