/** The member's Google Calendar in the reminders' panel: linking it, what of it comes next, and unlinking it. */
import { newestOnly } from '../core/newest-only.ts'
import { $ } from '../core/page.ts'
import type { ApiResult, Flag } from '../core/records.ts'
import { fill, html, num, type Markup } from '../core/text.ts'
import { webAddress } from '../core/web-address.ts'
import { api } from '../core/wire/transport.ts'
import { dayAndTime } from './reminders.ts'

interface CalendarStatus {
  /** The server can link accounts at all. */
  configured?: Flag
  connected?: Flag
  google_email?: string
  push_minutes?: number
}

interface CalendarEvent {
  summary?: string
  start_at?: number
  htmlLink?: string
}

const days = 7
const mostEvents = 30

const failures: Record<string, string> = {
  gcal_module_missing: 'Google modul nincs feltöltve.',
  gcal_not_configured: 'Google naptár központi bekötése még nincs kész.',
  not_connected: 'Google nincs összekötve.',
  refresh_failed: 'Google token frissítés hiba.',
  events_failed: 'Google eseménylista hiba.',
}

const button = (id: string): HTMLButtonElement | null => $(id) as HTMLButtonElement | null
const tickBox = (): HTMLInputElement | null => $('kvdPelorixReminderGcalSync') as HTMLInputElement | null

const eventLoads = newestOnly()
let areEventsOpen = false

export function installReminderCalendar(): void {
  $('kvdPelorixGcalConnect')?.addEventListener('click', connect)
  $('kvdPelorixGcalDisconnect')?.addEventListener('click', disconnect)
  $('kvdPelorixGcalEventsBtn')?.addEventListener('click', () =>
    areEventsOpen ? closeEvents() : void kvdGcalLoadEvents(),
  )
}

/** The member wants new reminders in their calendar, too. */
export function wantsCalendar(): boolean {
  const box = tickBox()
  return Boolean(box?.checked && !box.disabled)
}

export async function loadCalendarStatus(): Promise<void> {
  const answer = await api<CalendarStatus>('gcal_status')
  if (answer.ok) return kvdGcalApplyStatus(answer)
  kvdGcalSetInline(false)
  kvdGcalSetStatus(isUnreachable(answer) ? 'Google státusz nem elérhető.' : kvdGcalErrText(answer), 'warn')
  const box = tickBox()
  if (box) Object.assign(box, { disabled: true, checked: false })
}

/** The site itself has not answered: its codes say nothing about the calendar. */
const isUnreachable = ({ err = '' }: ApiResult): boolean => ['fetch_failed', 'server_timeout', 'bad_json'].includes(err)

function kvdGcalErrText(answer?: Partial<ApiResult> | null): string {
  const code = answer?.err
  if (!code) return 'Google hiba.'
  return Object.hasOwn(failures, code) ? failures[code]! : `Google hiba: ${code}`
}

function kvdGcalApplyStatus({ configured, connected, google_email, push_minutes }: CalendarStatus): void {
  const isConfigured = num(configured) !== 0
  const isConnected = num(connected) !== 0
  const isReady = isConfigured && isConnected
  kvdGcalSetInline(isConnected)
  const box = tickBox()
  if (box) Object.assign(box, { disabled: !isReady, checked: isConnected })

  const link = button('kvdPelorixGcalConnect')
  if (link) {
    link.textContent = isConnected ? 'Google újra összekötés' : 'Google összekötés'
    link.disabled = !isConfigured
    link.title = isConfigured
      ? 'Saját Google-fiók összekötése'
      : 'Előbb a szerveren egyszer be kell kötni a Google OAuth klienst. Utána mindenki saját Google-fiókkal lép be.'
  }
  const unlink = button('kvdPelorixGcalDisconnect')
  if (unlink) Object.assign(unlink, { hidden: !isConnected, disabled: !isReady })
  const events = button('kvdPelorixGcalEventsBtn')
  if (events) events.disabled = !isReady

  if (!isConfigured) return kvdGcalSetStatus(failures.gcal_not_configured!, 'warn')
  if (!isConnected) return kvdGcalSetStatus(failures.not_connected!, 'warn')
  const account = google_email ? ` · ${google_email}` : ''
  kvdGcalSetStatus(`✅ Google aktív${account} · push ${num(push_minutes) || 10} perc előtt`, 'ok')
}

function kvdGcalSetStatus(text: string, kind: 'ok' | 'warn' | '' = ''): void {
  const line = $('kvdPelorixGcalStatus')
  if (!line) return
  line.className = `kvdPelorixGcalStatus ${kind}`
  line.textContent = text
}

function kvdGcalSetInline(isConnected: boolean): void {
  const state = $('kvdPelorixGcalInlineState')
  if (!state) return
  state.className = `kvdPelorixGcalInlineState ${isConnected ? 'is-on' : 'is-off'}`
  state.textContent = isConnected ? '✅ Kapcsolódva' : '❌ Leválasztva'
}

/** The whole page leaves for the calendar's own login, which sends it back. */
async function connect(): Promise<void> {
  kvdGcalSetStatus('Google összekötés indítása...')
  const answer = await api<{ url: string }>('gcal_auth_url')
  const address = webAddress(answer.url)
  if (answer.ok && address) location.assign(address)
  else kvdGcalSetStatus(kvdGcalErrText(answer), 'warn')
}

async function disconnect(): Promise<void> {
  if (!window.confirm('Leválasztod a Google-fiókot erről az Pelorix felhasználóról?')) return
  const unlink = button('kvdPelorixGcalDisconnect')!
  unlink.disabled = true
  kvdGcalSetStatus('Google leválasztás...')
  const answer = await api('gcal_disconnect')
  if (!answer.ok) {
    unlink.disabled = false
    return kvdGcalSetStatus(isUnreachable(answer) ? 'Google leválasztás hiba.' : kvdGcalErrText(answer), 'warn')
  }
  closeEvents()
  kvdGcalApplyStatus({ configured: 1, connected: 0 })
  kvdGcalSetStatus('Google fiók leválasztva.', 'warn')
  // The button that was pressed is no longer there.
  if (document.activeElement === document.body) $('kvdPelorixGcalConnect')?.focus({ preventScroll: true })
}

function closeEvents(): void {
  areEventsOpen = false
  eventLoads.end()
  const list = $('kvdPelorixGcalEvents')
  if (!list) return
  list.hidden = true
  list.replaceChildren()
}

/** A reminder has come or gone, and with it perhaps its event. */
export async function refreshEvents(): Promise<void> {
  if (areEventsOpen) await kvdGcalLoadEvents()
}

async function kvdGcalLoadEvents(): Promise<void> {
  const list = $('kvdPelorixGcalEvents')
  if (!list) return
  const isNewest = eventLoads.begin()
  areEventsOpen = true
  list.hidden = false
  fill(list, line('Google események betöltése...'))
  const answer = await api<{ events: CalendarEvent[] }>('gcal_events', { days, max: mostEvents })
  if (!isNewest()) return
  if (!answer.ok) return fill(list, line(isUnreachable(answer) ? failures.events_failed! : kvdGcalErrText(answer)))
  const events = (answer.events ?? []).slice(0, mostEvents)
  fill(list, events.length ? html`${events.map(row)}` : line('Nincs közelgő Google esemény.'))
  list.scrollIntoView({ block: 'nearest' })
}

const line = (text: string): Markup => html`<div class="kvdPelorixGcalEmpty">${text}</div>`

const row = ({ summary, start_at, htmlLink }: CalendarEvent): Markup =>
  html`<div class="kvdPelorixGcalEvent">
    <b>${summary || '(névtelen esemény)'}</b>${num(start_at) > 0 && html`<em>${dayAndTime(num(start_at))}</em>`}${
      webAddress(htmlLink) && html`<a href="${htmlLink}" target="_blank" rel="noopener">Megnyitás</a>`
    }
  </div>`
