/**
 * Gifts that members send each other: those that the site adds to the chat's own ones, who may send which, and whether
 * one tap on the empty message box sends one. A gift is stored and delivered like any other text.
 */
import { createHash } from 'node:crypto'
import {
  isGrantedTo,
  KVD_QXCHAT_GIFTS,
  kvdQxParseGift,
  kvdQxServerGiftsV1,
} from '../../../src/appearance/gift-messages.ts'
import type { Database } from '../ground/database.ts'
import { flag, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { allMembers, memberIdByName, requireOwner, setOwn } from '../members/members.ts'

/** Their files lie in `art/gifts`. A changed picture or sound needs a new name: clients keep the old one. */
const ownGifts = {
  virag: {
    name: 'Virág',
    acc: 'virágot',
    icon: '🌸',
    preview: 'virag.png',
    sound: { file: 'virag.wav', at: 0.24 },
    sprite: { file: 'virag_sheet.png', size: 120, columns: 3, rows: 2, frame_ends: [0.08, 0.15, 0.22, 0.3, 0.4] },
  },
  langos: {
    name: 'Lángos',
    acc: 'lángost',
    icon: '🧀',
    preview: 'langos.png',
    sound: { file: 'langos.wav', at: 0.37 },
    sprite: { file: 'langos_sheet.png', size: 120, columns: 3, rows: 2, frame_ends: [0.12, 0.2, 0.28, 0.37, 0.46] },
  },
}

const version = createHash('sha256').update(JSON.stringify(ownGifts)).digest('hex').slice(0, 16)

/** In the order in which they are shown. */
const names = (): Record<string, string> =>
  Object.fromEntries([...KVD_QXCHAT_GIFTS.values(), ...kvdQxServerGiftsV1.values()].map(({ id, name }) => [id, name]))

export const gifts: Subject = {
  migrations: [
    // Only where somebody has decided: for all others the gift's own rule holds.
    `CREATE TABLE gift_permissions (
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      gift_id TEXT NOT NULL,
      allowed INTEGER NOT NULL,
      PRIMARY KEY (member_id, gift_id)
    ) WITHOUT ROWID`,
    'ALTER TABLE members ADD COLUMN quick_gift INTEGER NOT NULL DEFAULT 1',
  ],

  reads: {
    gift_catalog: ({ db }, { caller }) => giftFields(db, caller),
    gift_permissions_get({ db }, { caller }) {
      requireOwner(caller)
      const others = allMembers(db).filter(({ id }) => id !== caller.id)
      return {
        members: others.map((member) => ({
          name: member.name,
          label: member.display_name,
          allowed_ids: allowedGifts(db, member),
        })),
        gifts: names(),
      }
    },
  },

  actions: {
    gift_permissions_set: setPermission,
    quick_gift_set(site, { caller, fields }) {
      const enabled = flag(fields, 'enabled')
      setOwn(site, caller.id, 'quick_gift', enabled)
      return { quick_gift_enabled: enabled }
    },
  },

  state: ({ db }, member, caller) => ({ quick_gift_enabled: member.quick_gift, ...giftFields(db, caller) }),

  start() {
    for (const [id, gift] of Object.entries(ownGifts)) {
      kvdQxServerGiftsV1.set(id, { id, token: `[[gift:${id}]]`, name: gift.name, acc: gift.acc, icon: gift.icon })
    }
  },
}

type Sender = Pick<Caller, 'id' | 'name'>

/** What a member's client must know of gifts. `known` is the version of the catalogue that it has. */
export const giftFields = (db: Database, member: Sender, known = ''): Answer => ({
  gift_allowed_ids: allowedGifts(db, member),
  gift_catalog_version: version,
  gift_catalog: known === version ? undefined : ownGifts,
})

/** For small answers: whoever has another catalogue asks for this one. */
export const giftRights = (db: Database, member: Sender): Answer => giftFields(db, member, version)

function allowedGifts(db: Database, { id: memberId, name }: Sender): string[] {
  const decided = new Map<string, number>(
    db
      .all('SELECT gift_id, allowed FROM gift_permissions WHERE member_id = ?', memberId)
      .map(({ gift_id, allowed }) => [gift_id, allowed]),
  )
  return Object.keys(names()).filter((id) => decided.get(id) ?? isGrantedTo(name, id))
}

/** A gift that was typed by hand is one, too. */
export function requireGift({ db }: Site, caller: Caller, body: string): void {
  const gift = kvdQxParseGift(body)
  if (gift && !allowedGifts(db, caller).includes(gift.id)) throw new Refusal('forbidden_gift', giftFields(db, caller))
}

function setPermission({ db, hub }: Site, { caller, fields }: Request): Answer {
  requireOwner(caller)
  const name = text(fields, 'target')
  const id = memberIdByName(db, name)
  const gift = text(fields, 'gift_id')
  if (id <= 0 || id === caller.id || !Object.hasOwn(names(), gift)) throw new Refusal('bad_request')
  db.write(() => {
    db.run('INSERT OR REPLACE INTO gift_permissions VALUES (?, ?, ?)', id, gift, flag(fields, 'allowed'))
    hub.announce({ kind: 'state' }, [id])
  })
  return { gift_allowed_ids: allowedGifts(db, { id, name }) }
}
