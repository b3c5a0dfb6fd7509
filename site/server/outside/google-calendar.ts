/**
 * Speaks with Google about members' calendars. Codes and tokens are secrets: they stand in bodies and headers, and
 * whatever goes wrong is told without them.
 */
import type { Settings } from '../ground/settings.ts'

interface CalendarEvent {
  summary: string
  /** Unix seconds. */
  start_at: number
  htmlLink: string
}

type Client = Settings['google']
// oxlint-disable-next-line typescript/no-explicit-any
type Answer = Record<string, any>

const loginPage = 'https://accounts.google.com/o/oauth2/v2/auth'
const tokens = 'https://oauth2.googleapis.com/token'
const revocation = 'https://oauth2.googleapis.com/revoke'
const events = 'https://www.googleapis.com/calendar/v3/calendars/primary/events'

const patienceMs = 5000
/** Google itself reminds the member this long before. */
export const remindMinutes = 10
const lengthMs = 15 * 60_000

/** Where the member allows it; from there the browser comes back to `returnTo` with a code. */
export function loginAddress({ id }: Client, returnTo: string, state: string): string {
  const asked = new URLSearchParams({
    client_id: id,
    redirect_uri: returnTo,
    response_type: 'code',
    scope: 'openid email https://www.googleapis.com/auth/calendar.events',
    state,
    // Without the question there is no lasting token when an account is linked again.
    access_type: 'offline',
    prompt: 'consent',
  })
  return `${loginPage}?${asked}`
}

/** The lasting token that a code is good for, once; null when Google gives none. */
export async function redeem(
  client: Client,
  code: string,
  returnTo: string,
): Promise<{ token: string; email: string } | null> {
  const asked = { code, redirect_uri: returnTo, grant_type: 'authorization_code' }
  const { refresh_token, id_token } = (await askForToken(client, asked)) ?? {}
  return refresh_token ? { token: refresh_token, email: emailIn(id_token) } : null
}

/** A token for the next hour; '' when the lasting one is good for nothing any more. */
export async function accessWith(client: Client, token: string): Promise<string> {
  const answer = await askForToken(client, { refresh_token: token, grant_type: 'refresh_token' })
  return answer?.access_token ?? ''
}

const askForToken = ({ id, secret }: Client, fields: Record<string, string>): Promise<Answer | null> =>
  ask(tokens, { method: 'POST', body: new URLSearchParams({ client_id: id, client_secret: secret, ...fields }) })

export async function revoke(token: string): Promise<void> {
  await ask(revocation, { method: 'POST', body: new URLSearchParams({ token }) })
}

/** Answers the event's id, '' when the calendar didn't take it. */
export async function addEvent(access: string, summary: string, startAt: number): Promise<string> {
  const at = (ms: number) => ({ dateTime: new Date(ms).toISOString() })
  const event = {
    summary,
    start: at(startAt * 1000),
    end: at(startAt * 1000 + lengthMs),
    reminders: { useDefault: false, overrides: [{ method: 'popup', minutes: remindMinutes }] },
  }
  const answer = await ask(events, {
    method: 'POST',
    headers: { ...bearer(access), 'Content-Type': 'application/json' },
    body: JSON.stringify(event),
  })
  return answer?.id ?? ''
}

export async function removeEvent(access: string, id: string): Promise<void> {
  await ask(`${events}/${encodeURIComponent(id)}`, { method: 'DELETE', headers: bearer(access) })
}

/** What begins within the next days, soonest first. `dayBegins` knows when a day does that an event takes whole. */
export async function eventsOfNextDays(
  access: string,
  { days, most }: { days: number; most: number },
  dayBegins: (date: string) => number,
): Promise<CalendarEvent[] | null> {
  const asked = new URLSearchParams({
    timeMin: new Date().toISOString(),
    timeMax: new Date(Date.now() + days * 86_400_000).toISOString(),
    maxResults: String(most),
    singleEvents: 'true',
    orderBy: 'startTime',
  })
  const answer = await ask(`${events}?${asked}`, { headers: bearer(access) })
  return (
    answer &&
    (answer.items ?? []).map(({ summary = '', start, htmlLink = '' }: Answer) => ({
      summary,
      start_at: start?.dateTime ? Math.floor(Date.parse(start.dateTime) / 1000) : dayBegins(start?.date ?? ''),
      htmlLink: /^https?:/i.test(htmlLink) ? htmlLink : '',
    }))
  )
}

const bearer = (access: string) => ({ Authorization: `Bearer ${access}` })

/** Null for every answer but a good one. */
async function ask(address: string, request: RequestInit): Promise<Answer | null> {
  try {
    const answer = await fetch(address, { ...request, signal: AbortSignal.timeout(patienceMs) })
    const text = await answer.text()
    return answer.ok ? JSON.parse(text || '{}') : null
  } catch {
    return null
  }
}

/** It comes from Google itself, over a line of our own, so its signature says nothing new. */
function emailIn(idToken = ''): string {
  try {
    return String(JSON.parse(Buffer.from(idToken.split('.')[1] ?? '', 'base64url').toString()).email ?? '')
  } catch {
    return ''
  }
}
