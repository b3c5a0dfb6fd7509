/** The way of a notification to the phone app, part by part, as the menu's dialog tells it. */
import type { ApiResult } from '../core/records.ts'
import { num, trimmed } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'

export type Facts = Record<string, unknown>

/** What the app and the site tell, with the words for 0 and 1; without words the fact speaks for itself. */
const parts: readonly [fact: string, name: string, ...words: string[]][] = [
  ['perm', 'Android engedély', 'TILTVA', 'OK'],
  ['appnotify', 'App értesítés', 'TILTVA', 'OK'],
  ['channel', 'Csatorna', 'TILTVA', 'OK'],
  ['token', 'FCM token', 'HIÁNYZIK', 'OK'],
  ['battery', 'Akkukorlát', 'AKTÍV', 'FELOLDVA'],
  ['bgrestrict', 'Háttér', 'OK', 'KORLÁTOZVA'],
  ['watch', 'Vészellenőrzés'],
  ['native_count', 'Szerver tokenek'],
  ['service_account_exists', 'Service account', 'HIÁNYZIK', 'OK'],
  ['native_enabled', 'FCM motor', 'KI', 'OK'],
]

export const onlyInApp =
  'Androidon ez a rendszer kizárólag a natív Pelorix app FCM pushát használja. Nyisd meg az Pelorix Android appot, ott ez a gomb az FCM feliratkozást kezeli.'
const comeBack =
  'Ha most nyílt meg az Android értesítési beállítás, kapcsold be az értesítést, majd gyere vissza és nyomd meg újra az Admincsengőt.'
const goodToKnow =
  'A V123 kizárólag natív FCM-et használ; a Web Push az Android appban le van tiltva. A 15 perces rendszer-vészellenőrzés megmaradt. Ha az Android akkukorlát aktív, engedélyezd a most megnyíló kivételt.'

function kvdQxNativePushStatusText(facts: Facts): string {
  const said = parts.map(([fact, name, ...words]) => {
    const value = trimmed(facts[fact])
    const text = words.length ? words[Number(value || NaN)] : value.toUpperCase()
    return text && `${name}: ${text}`
  })
  return said.filter(Boolean).join(' · ')
}

export const noTokenText = (facts: Facts): string =>
  `Android push nincs kész: nem adott FCM tokent az app.\n\nÁllapot: ${kvdQxNativePushStatusText(facts)}\n\n${comeBack}`

export const notSavedText = (facts: Facts, reason: string): string =>
  `Android FCM token megvan, de a szerver nem mentette.\n\nHiba: ${reason}\n${kvdQxNativePushStatusText(facts)}`

/** `local` is what the app has said of a notification of its own. */
export function summaryText(facts: Facts, local: string, test: ApiResult): string {
  const [row, event] = [facts.rows, facts.events].map((list) => (list as Facts[] | undefined)?.[0])
  const lines = [
    `Android push beállítás:\n\n${kvdQxNativePushStatusText(facts)}`,
    `Helyi értesítés: ${local || 'nincs'}`,
    `FCM próba küldés: ${test.ok ? `sent=${num(test.sent)}` : `hiba: ${reasonOf(test)}`}`,
  ]
  if (row) {
    const { last_http_code: status, last_error: error, last_send_at: at } = row
    lines.push(`Utolsó Google küldés: HTTP ${num(status)} · ${error || 'OK'} · idő=${num(at)}`)
  }
  if (event) lines.push(`Utolsó láncesemény: ${event.event} · HTTP ${num(event.http_code)} · ${event.detail}`)
  return `${lines.join('\n')}\n\n${goodToKnow}`
}
