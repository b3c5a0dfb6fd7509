/**
 * The feeling that somebody is there: members of the demo community come and go, and whoever writes to one of them gets
 * an answer. They hear of messages as every device does, and keep still when a person plays them.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as setTimeoutAsync } from 'node:timers/promises'
import { canWrite, placeIn, type Place } from '../conversations/conversation-access.ts'
import { markRead } from '../conversations/read-marks.ts'
import { storeMessage } from '../conversations/store-message.ts'
import { nowSeconds } from '../ground/clock.ts'
import type { Event } from '../ground/hub.ts'
import { guarded, reportFailure } from '../ground/report.ts'
import type { Site } from '../ground/site.ts'

const noSession = 0
const device = 'demo'
const ownNonce = 'demo.'
const minuteMs = 60_000

/** The first that fits is taken; the last fits everything. */
const answers: [about: RegExp, lines: string[]][] = [
  [/^(szia|hell|hali|jó reggelt|jó napot|jó estét|csá)/i, ['Szia! Épp rád gondoltam', 'Szia! Na, mesélj']],
  [/kösz/i, ['Szívesen! 😊', 'Ugyan, nincs mit']],
  [/hogy vagy|mi újság|mizu/i, ['Jól! Épp kávézom, szóval most különösen', 'Megvagyok, kicsit álmosan. És te?']],
  [/mikor|hánykor|hány óra/i, ['Nekem hat után bármikor jó', 'Megnézem a naptárat, és írok!']],
  [
    /balaton|sátor|grill|kemping|strand/i,
    ['Alig várom a hétvégét!', 'Csak eső ne legyen', 'Én már bepakoltam. Fejben'],
  ],
  [/mézga|macska|cica/i, ['Mézga? Az előbb láttam. Hátat fordított', 'Macskaügyben mindig benne vagyok']],
  [/\?\s*$/, ['Igen! Várj. Igen', 'Jó kérdés, alszom rá egyet', 'Szerintem igen, de ne rám hivatkozz']],
  [/haha|😂|🤣|😄/i, ['Na ugye 😄', 'Még most is ezen nevetek']],
  [/^/, ['Ez tetszik!', 'Jó, benne vagyok', 'Ezt még beszéljük át este', 'Na, erre nem gondoltam volna']],
]

/** Some write in a way of their own. */
const manners: Record<string, (line: string, reader: string) => string> = {
  Tamás: (line, reader) => `Kedves ${reader}! ${line}${/\p{L}$/u.test(line) ? '.' : ''} Üdvözlettel: Tamás`,
  Dani: (line) => line.toLowerCase(),
}

export function startCompany(site: Site, memberIds: number[]): void {
  const latest = new Map<number, number>()
  for (const memberId of memberIds) {
    const hear = ({ kind, cid = 0, mid = 0 }: Event) => {
      if (kind !== 'message') return
      latest.set(cid, mid)
      const isLatest = () => latest.get(cid) === mid
      answer(site, memberId, cid, mid, isLatest).catch((failure) => reportFailure('demo', failure))
    }
    site.hub.connect({ memberId, sessionId: noSession, send: hear, close: () => {} })
    comeAndGo(site, memberId, Math.random() < 0.6)
  }
}

/** Reads, thinks, types, sends. Whoever writes twice gets one answer, to the second message. */
async function answer(site: Site, memberId: number, cid: number, mid: number, isLatest: () => boolean): Promise<void> {
  const message = site.db.get(
    `SELECT body, sender_id, client_nonce, display_name FROM messages m JOIN members ON members.id = m.sender_id
     WHERE m.id = ?`,
    mid,
  )
  const isOwn = message?.sender_id === memberId || message?.client_nonce?.startsWith(ownNonce)
  if (!message || isOwn || !placeForAnswer(site, memberId, cid)) return

  await pause(1500, 4000)
  const place = placeForAnswer(site, memberId, cid)
  if (!isLatest() || !place) return
  site.presence.seen(memberId, device, 0)
  markRead(site, { id: memberId, name: '', sessionId: noSession, deviceId: 0 }, place)
  site.typing.set(cid, memberId, true)

  await pause(2000, 5500)
  if (!isLatest() || !placeForAnswer(site, memberId, cid)) return
  const { name } = site.db.get('SELECT name FROM members WHERE id = ?', memberId) ?? {}
  const lines = answers.find(([about]) => about.test(message.body))?.[1] ?? []
  const line = lines[Math.floor(Math.random() * lines.length)] ?? ''
  storeMessage(site, {
    conversationId: cid,
    senderId: memberId,
    body: manners[name]?.(line, message.display_name) ?? line,
    sourceDevice: 'mobile',
    clientNonce: ownNonce + randomUUID(),
  })
}

/** The member's place in a private conversation in which they can answer; null for a person. */
function placeForAnswer(site: Site, memberId: number, cid: number): Place | null {
  const place = placeIn(site.db, memberId, cid)
  return !isPerson(site, memberId) && place?.type === 'private' && canWrite(place) ? place : null
}

/** Somebody has signed in as this member and been there today: their phone may only lie in a pocket. */
const isPerson = ({ db }: Site, memberId: number): boolean =>
  db.get(
    `SELECT 1 FROM sessions WHERE member_id = ? AND ended = '' AND used_at > ?`,
    memberId,
    nowSeconds() - 86_400,
  ) !== undefined

/** Some minutes here, some minutes away. */
function comeAndGo(site: Site, memberId: number, isHere: boolean): void {
  const until = Date.now() + between(2, 12) * minuteMs
  const step = guarded('demo', () => {
    if (Date.now() > until) return comeAndGo(site, memberId, !isHere)
    if (isPerson(site, memberId)) site.presence.left(memberId, device, 0)
    else if (isHere) site.presence.seen(memberId, device, 0)
    setTimeout(step, minuteMs / 2).unref()
  })
  if (!isHere) site.presence.left(memberId, device, 0)
  step()
}

const between = (least: number, most: number) => least + Math.random() * (most - least)

const pause = (leastMs: number, mostMs: number) => setTimeoutAsync(between(leastMs, mostMs), undefined, { ref: false })
