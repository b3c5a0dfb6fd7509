/**
 * The member's own reminders, which the server keeps. While the chat is open it asks for those that are due at the
 * right moment, and shows each as a notification of the system, or in a dialog where those are not allowed. The server
 * hears which were shown: what got lost on the way comes again.
 */
import { dateOf, siteTime, when } from '../core/clock.ts'
import { guard } from '../core/guard.ts'
import { alertUntilRead } from '../core/layers/dialogs.ts'
import { newestOnly } from '../core/newest-only.ts'
import { $, pageGlobal, qxPageVisible } from '../core/page.ts'
import type { ApiResult } from '../core/records.ts'
import { fill, html, type Markup } from '../core/text.ts'
import { sessionHasEnded } from '../core/wire/session-end.ts'
import { api } from '../core/wire/transport.ts'

/** Times are Unix seconds; `sent_at` is 0 until the member has been reminded. */
export interface Reminder {
  id: number
  remind_at: number
  note: string
  sent_at: number
}

const mostShown = 20

/** How long to wait when no reminder is known: another device may have set one. */
const visibleWaitMs = 300_000
const hiddenWaitMs = 600_000
const shortestWaitMs = 1000
const longestWaitMs = 60_000
/** The server's clock must have reached the second, too. */
const afterSecondMs = 250

let timer = 0
let isAsking = false
/** When the next known reminder is due, in Unix seconds; 0 for none. */
let nextAt = 0
const listLoads = newestOnly()
/** Of reminders that this page has shown, as far as the server has not heard of it. */
const shown = new Set<number>()
/** How many wait in a dialog until they are read. */
let unread = 0

async function ask<Fields>(action: string): Promise<ApiResult & Partial<Fields>> {
  const told = [...shown]
  const answer = await api<Fields>(action, { shown: told })
  if (answer.ok) for (const id of told) shown.delete(id)
  return answer
}

/** Arms the one check to come. One that is due already is asked for after `dueWaitMs`. */
export function kvdReminderSchedule(next?: Pick<Reminder, 'remind_at'> | null, dueWaitMs = shortestWaitMs): void {
  clearTimeout(timer)
  nextAt = next?.remind_at ?? 0
  const untilNextMs = nextAt * 1000 - siteTime() + afterSecondMs
  const knownWaitMs = untilNextMs > 0 ? Math.max(shortestWaitMs, untilNextMs) : dueWaitMs
  const idleWaitMs = qxPageVisible() ? visibleWaitMs : hiddenWaitMs
  const waitMs = nextAt ? Math.min(longestWaitMs, knownWaitMs) : idleWaitMs
  timer = window.setTimeout(kvdReminderCheckDue, waitMs)
}

export async function kvdReminderCheckDue(): Promise<void> {
  if (sessionHasEnded()) return
  if (isAsking) return kvdReminderSchedule({ remind_at: nextAt })
  // Nobody looks at this page: whatever it took now, the member's other devices would not get.
  if (unread) return kvdReminderSchedule({ remind_at: nextAt }, longestWaitMs)
  isAsking = true
  const answer = await ask<{ due: Reminder[]; next: Reminder | null }>('due_reminders')
  isAsking = false
  const due = ((answer.ok && answer.due) || []).filter(({ id }) => !shown.has(id))
  for (const reminder of due) void kvdReminderNotify(reminder)
  if (answer.ok) kvdReminderSchedule(answer.next)
  else kvdReminderSchedule({ remind_at: nextAt }, longestWaitMs)
  if (due.length) await kvdReminderLoadList()
}

/** When a reminder is as near as this, whoever comes back to the page is told at once. */
export const isReminderNear = (ms: number): boolean => nextAt > 0 && nextAt * 1000 - siteTime() < ms

async function kvdReminderNotify({ id, note, remind_at }: Reminder): Promise<void> {
  const body = note || 'Emlékeztető'
  if (guard(() => showNotification(body, remind_at), false)) return void shown.add(id)
  unread++
  // It may be read hours later, and on another device before.
  await alertUntilRead(`Emlékeztető: ${body}`, { sub: when(remind_at) })
  unread--
  shown.add(id)
  await kvdReminderLoadList()
}

/** Answers whether it could be shown. */
function showNotification(body: string, remindAt: number): boolean {
  const offered = pageGlobal<typeof Notification>('Notification')
  if (offered?.permission !== 'granted') return false
  const options = {
    body,
    tag: `qxchat-reminder-${remindAt || Date.now()}`,
    renotify: true,
    requireInteraction: true,
    icon: '/favicon.ico',
  }
  const notification = new offered('Pelorix emlékeztető', options)
  notification.onclick = () => {
    window.focus()
    notification.close()
  }
  return true
}

/** Also finds the next reminder to wait for. A failed load leaves the list as it is. */
export async function kvdReminderLoadList(): Promise<void> {
  const isNewest = listLoads.begin()
  const answer = await ask<{ reminders: Reminder[] }>('reminders')
  if (!answer.ok || !isNewest()) return
  const reminders = answer.reminders ?? []
  const list = $('kvdPelorixReminderList')
  if (list) fill(list, reminders.length ? html`${reminders.slice(0, mostShown).map(item)}` : nothing)
  const [next] = reminders.filter(({ sent_at }) => !sent_at).toSorted((a, b) => a.remind_at - b.remind_at)
  kvdReminderSchedule(next)
}

const nothing = html`<div class="kvdPelorixReminderItem">Nincs mentett emlékeztető.</div>`

const item = ({ id, remind_at, note, sent_at }: Reminder): Markup =>
  html`<div class="kvdPelorixReminderItem" data-reminder-id="${id}">
    <div class="kvdPelorixReminderWhen">${dayAndTime(remind_at)}${sent_at > 0 && ' · elküldve'}</div>
    <div class="kvdPelorixReminderTxt ${sent_at > 0 && 'is-sent'}">${note}</div>
    <button type="button" class="kvdPelorixReminderDelete" data-reminder-delete="${id}" aria-label="Törlés: ${note}">
      Törlés
    </button>
  </div>`

/** Day and time on this device, as the fields of a form write them: "2027-01-02", "09:30". */
export function kvdReminderLocalParts(seconds: number): { date: string; time: string } {
  const local = dateOf(seconds)
  if (!local) return { date: '', time: '' }
  const asUtc = new Date(local.getTime() - local.getTimezoneOffset() * 60_000).toISOString()
  return { date: asUtc.slice(0, 10), time: asUtc.slice(11, 16) }
}

export function dayAndTime(seconds: number): string {
  const { date, time } = kvdReminderLocalParts(seconds)
  return `${date} ${time}`.trim()
}
