/**
 * Members' own reminders. An open chat asks for those that are due and shows them; members whose chat is closed get a
 * push, and what no push service takes waits until they open it. Each reminder goes out once. With a linked Google
 * account new ones can stand in its calendar as well.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Database, Row } from '../ground/database.ts'
import { flag, has, int, ints, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { addEvent, eventsOfNextDays, remindMinutes, removeEvent } from '../outside/google-calendar.ts'
import { calendarAccess, canLink, linkAddress, linkedAccount, unlink } from '../outside/linked-calendars.ts'
import { isDueAgain, pushDirectly, pushWhenDue } from '../push/direct-push.ts'
import { subscriptionsOf } from '../push/message-push.ts'

const longestNote = 500
/** Still to come, of one member. */
const mostOpen = 300
/** A time that has just passed is still taken. */
const pastSeconds = 60
/** Old ones end the list. */
const mostSent = 50

/** An open chat asks within a second or two of the time. */
const pushAfterSeconds = 4
/** So long it may take until an open chat says that it has shown one. */
const showingSeconds = 30
/** So long a push service may take to answer. */
const pushingSeconds = 15

const days = 7
const mostEvents = 30

export const reminders: Subject = {
  migrations: [
    // sent_at: when the member was reminded, 0 before. event_id: in the linked calendar, '' for none.
    `CREATE TABLE reminders (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      remind_at INTEGER NOT NULL,
      note TEXT NOT NULL,
      sent_at INTEGER NOT NULL DEFAULT 0,
      event_id TEXT NOT NULL DEFAULT ''
    )`,
    'CREATE INDEX reminders_of_member ON reminders (member_id)',
    'CREATE INDEX reminders_to_come ON reminders (remind_at) WHERE sent_at = 0',
    // token: encrypted.
    `CREATE TABLE google_calendars (
      member_id INTEGER PRIMARY KEY REFERENCES members ON DELETE CASCADE,
      email TEXT NOT NULL,
      token TEXT NOT NULL
    )`,
    // Whoever looks for due ones finds whose they are without reading each.
    'DROP INDEX reminders_to_come',
    'CREATE INDEX reminders_to_come ON reminders (remind_at, member_id) WHERE sent_at = 0',
    // Until then it is on its way, to an open chat or a push service.
    'ALTER TABLE reminders ADD COLUMN held_until INTEGER NOT NULL DEFAULT 0',
    // When push services were last asked to take it.
    'ALTER TABLE reminders ADD COLUMN pushed_at INTEGER NOT NULL DEFAULT 0',
  ],

  actions: {
    reminders({ db }, { caller, fields }) {
      noteShown(db, caller, fields)
      return {
        reminders: [
          ...db.all(`${select} AND sent_at = 0 ORDER BY remind_at, id`, caller.id),
          ...db.all(`${select} AND sent_at > 0 ORDER BY remind_at DESC, id DESC LIMIT ?`, caller.id, mostSent),
        ],
      }
    },
    due_reminders: handOut,
    save_reminder: save,
    delete_reminder: remove,

    gcal_status(site, { caller }) {
      const account = linkedAccount(site, caller.id)
      return {
        configured: canLink(site) ? 1 : 0,
        connected: account ? 1 : 0,
        google_email: account?.email ?? '',
        push_minutes: remindMinutes,
      }
    },
    gcal_auth_url: (site, { caller, header }) => ({ url: linkAddress(site, caller, header('Origin')) }),
    async gcal_disconnect(site, { caller }) {
      await unlink(site, caller.id)
      return {}
    },
    async gcal_events(site, { caller, fields }) {
      const wanted = { days: Math.min(int(fields, 'days') || days, 31), most: int(fields, 'max') || mostEvents }
      const events = await eventsOfNextDays(await calendarAccess(site, caller.id), wanted, (date) =>
        siteTime(date, '00:00'),
      )
      if (!events) throw new Refusal('events_failed')
      return { events }
    },
  },

  start: (site) => pushWhenDue('reminders', () => pushDue(site)),
}

const select = 'SELECT id, remind_at, note, sent_at FROM reminders WHERE member_id = ?'

const setSent = 'UPDATE reminders SET sent_at = ? WHERE sent_at = 0 AND id IN (SELECT value FROM json_each(?))'

/** A reminder counts as sent when a page says that it has shown it: the answer that brings it may get lost. */
function noteShown(db: Database, caller: Caller, fields: Request['fields']): void {
  const ids = ints(fields, 'shown')
  if (ids.length) db.run(`${setSent} AND member_id = ?`, nowSeconds(), JSON.stringify(ids), caller.id)
}

/** A page that nobody looks at leaves them to the push, if there will be one, and gets what that has not brought. */
function handOut({ db }: Site, { caller, fields, visible }: Request): Answer {
  const isPushed = !visible && subscriptionsOf(db, caller.id).some(({ may_show }) => may_show)
  const now = nowSeconds()
  return db.write(() => {
    noteShown(db, caller, fields)
    const due = db.all(
      `${select} AND sent_at = 0 AND remind_at <= ? AND held_until <= ? AND pushed_at >= ? ORDER BY remind_at, id`,
      caller.id,
      now,
      now,
      Number(isPushed),
    )
    const ids = JSON.stringify(due.map(({ id }) => id))
    // Pages of older releases never say what they have shown.
    if (!has(fields, 'shown')) db.run(setSent, now, ids)
    else
      db.run(
        `UPDATE reminders SET held_until = ? WHERE id IN (SELECT value FROM json_each(?))`,
        now + showingSeconds,
        ids,
      )
    const next = db.get(
      `SELECT id, max(remind_at, held_until) AS remind_at, note, sent_at FROM reminders
       WHERE member_id = ? AND sent_at = 0 ORDER BY 2, id LIMIT 1`,
      caller.id,
    )
    return { due, next: next ?? null }
  })
}

/** Members without pushes hear of theirs when they open the chat: until then nobody looks at them. */
function pushDue(site: Site): void {
  const { db } = site
  const now = nowSeconds()
  const due = db.all(
    `SELECT id, member_id, note FROM reminders WHERE sent_at = 0 AND remind_at <= ? AND held_until <= ?
       AND ${isDueAgain('remind_at')}
       AND member_id IN (SELECT member_id FROM push_addresses WHERE ended = '' AND may_show)
     ORDER BY remind_at, id LIMIT ?`,
    now - pushAfterSeconds,
    now,
    mostOpen,
  )
  if (!due.length) return
  // Many are due at a full hour, and each write of its own waits for the disk.
  db.write(() => {
    for (const { id } of due)
      db.run('UPDATE reminders SET pushed_at = ?, held_until = ? WHERE id = ?', now, now + pushingSeconds, id)
  })
  for (const reminder of due) pushOne(site, reminder)
}

/** It counts as sent when a push service has taken it. The member's other devices get it all the same. */
function pushOne(site: Site, { id, member_id, note }: Row): void {
  const { db } = site
  let isPushed = false
  const compose = () =>
    // An open chat may have shown it since.
    db.get('SELECT 1 FROM reminders WHERE id = ? AND (sent_at = 0 OR ?)', id, Number(isPushed))
      ? { title: 'Pelorix emlékeztető', body: note, url: '/chat/' }
      : null
  pushDirectly(site, member_id, { kind: 'reminder', id }, compose, (isTold) => {
    isPushed ||= isTold
    if (isTold) db.run(setSent, nowSeconds(), JSON.stringify([id]))
  })
}

async function save(site: Site, { caller, fields }: Request): Promise<Answer> {
  const { db } = site
  const note = text(fields, 'note', longestNote).trim()
  // The member's clock may stand in another zone than the site's.
  const remindAt = int(fields, 'remind_at') || siteTime(text(fields, 'date'), text(fields, 'time'))
  if (!note) throw new Refusal('empty_note')
  if (remindAt < nowSeconds() - pastSeconds) throw new Refusal('past_time')
  const open = db.all('SELECT * FROM reminders WHERE member_id = ? AND sent_at = 0', caller.id)
  // The same again is a repeat, whose first answer was lost.
  const repeated = open.find((reminder) => reminder.remind_at === remindAt && reminder.note === note)
  if (!repeated && open.length >= mostOpen) throw new Refusal('too_many_reminders')
  const { id } =
    repeated ?? db.run('INSERT INTO reminders (member_id, remind_at, note) VALUES (?, ?, ?)', caller.id, remindAt, note)
  forgetUnlisted(db, caller.id)
  if (!flag(fields, 'gcal')) return { remind_at: remindAt }
  const isThere = repeated?.event_id || (await onceInCalendar(site, caller.id, { id, note, remindAt }))
  return { remind_at: remindAt, gcal: { ok: Boolean(isThere) } }
}

/** Nobody sees them any more, and the list would take longer with each. */
function forgetUnlisted(db: Database, memberId: number): void {
  const sent = 'FROM reminders WHERE member_id = ?1 AND sent_at > 0'
  db.run(
    `DELETE ${sent} AND id NOT IN (SELECT id ${sent} ORDER BY remind_at DESC, id DESC LIMIT ${mostSent})`,
    memberId,
  )
}

/** Reminders on their way into a calendar, by id. */
const onTheirWay = new Map<number, Promise<boolean>>()

/** Answers whether it stands there. A repeat that comes meanwhile gets the same answer. */
function onceInCalendar(
  site: Site,
  memberId: number,
  { id, note, remindAt }: { id: number; note: string; remindAt: number },
): Promise<boolean> {
  const add = async () => {
    const eventId = await withCalendar(site, memberId, (access) => addEvent(access, note, remindAt))
    if (eventId) site.db.run('UPDATE reminders SET event_id = ? WHERE id = ?', eventId, id)
    return Boolean(eventId)
  }
  const adding = onTheirWay.get(id) ?? add().finally(() => onTheirWay.delete(id))
  onTheirWay.set(id, adding)
  return adding
}

async function remove(site: Site, { caller, fields }: Request): Promise<Answer> {
  const id = int(fields, 'id')
  const { event_id } = site.db.get('SELECT event_id FROM reminders WHERE id = ? AND member_id = ?', id, caller.id) ?? {}
  site.db.run('DELETE FROM reminders WHERE id = ? AND member_id = ?', id, caller.id)
  if (event_id) await withCalendar(site, caller.id, (access) => removeEvent(access, event_id))
  return {}
}

/** The reminder is kept here in any case: undefined when the calendar can't be reached. */
async function withCalendar<T>(
  site: Site,
  memberId: number,
  work: (access: string) => Promise<T>,
): Promise<T | undefined> {
  try {
    return await work(await calendarAccess(site, memberId))
  } catch (failure) {
    if (failure instanceof Refusal) return undefined
    throw failure
  }
}

const siteClock = new Intl.DateTimeFormat('sv-SE', {
  timeZone: 'Europe/Budapest',
  dateStyle: 'short',
  timeStyle: 'medium',
})

/** Unix seconds of a day and time on the site's own clock; 0 for what is none. */
function siteTime(date: string, time: string): number {
  const asUtc = Date.parse(`${date}T${time}Z`)
  if (Number.isNaN(asUtc)) return 0
  const aheadAt = (ms: number) => Date.parse(`${siteClock.format(ms).replace(' ', 'T')}Z`) - ms
  return Math.floor((asUtc - aheadAt(asUtc - aheadAt(asUtc))) / 1000)
}
