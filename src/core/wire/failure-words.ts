/**
 * How failures read. Answers name them by code; members read what the code means, and behind it the code itself, for
 * whoever helps them. A room that has words of its own for a code asks here only for the others.
 */
import type { ApiResult } from '../records.ts'
import { trimmed } from '../text.ts'
import { fileUnread, kvdQxIsOfflineApiError, sessionEndings } from './api-failures.ts'

const later = 'próbáld újra egy kicsit később'

const meanings = new Map([
  ['server_timeout', 'a szerver nem válaszolt időben'],
  ['upload_timeout', 'a feltöltés túl sokáig tartott'],
  ['bad_json', 'a szerver most nem érhető el'],
  ['server_error', `hiba történt a szerveren, ${later}`],
  ['db_busy', `a szerver most túlterhelt, ${later}`],
  ['disk_full', 'a szerveren most nincs hely új fájlnak, szövegeket továbbra is küldhetsz'],
  ['friendship_unverified', 'az ismeretség most nem ellenőrizhető'],
  ['friendship_required', 'ehhez ismerősnek kell lennetek'],
  ['account_changed', 'közben más jelentkezett be, töltsd újra az oldalt'],
  ['photo_account_changed', 'megváltozott a bejelentkezés'],
  ['bad_request', 'a szerver nem értette a kérést'],
  ['forbidden', 'ehhez nincs jogod'],
  ['not_found', 'már nem érhető el'],
  ['story_not_found', 'a történet már nem érhető el'],
  ['blocked', 'a beszélgetés nem elérhető'],
  ['readonly', 'ebben a beszélgetésben csak olvasási jogod van'],
  ['too_big', 'túl nagy'],
  ['file_too_big', 'túl nagy a fájl'],
  ['server_upload_limit', 'a fájl túllépi a feltöltési határt'],
  [fileUnread, 'a fájl nem olvasható, válaszd ki újra'],
  ['bad_type', 'ez a fájltípus nem engedélyezett'],
  ['bad_name', 'ez a név nem használható'],
  ['bad_email', 'ez nem e-mail-cím'],
  ['archive_state_mismatch', 'a szerver nem a kért állapotot mentette'],
  ...sessionEndings.map((code): [string, string] => [code, 'jelentkezz be újra']),
])

/** Their details are the browser's words, or a piece of the page that came in place of the answer. */
const foundHere = ['fetch_failed', 'server_timeout', 'upload_timeout', 'bad_json', 'clear_failed']

const longestDetail = 160

/** The part of a notice that says what went wrong. A site may say it in words of its own. */
export function reasonOf({ err = '', detail }: Partial<ApiResult>, unknown = 'ismeretlen'): string {
  const told = foundHere.includes(err) ? '' : trimmed(detail).slice(0, longestDetail).replace(/\.$/, '')
  const known = kvdQxIsOfflineApiError({ err }) ? 'nincs kapcsolat a szerverrel' : meanings.get(err)
  const isCode = /^\w+$/.test(err)
  return isCode ? `${told || known || unknown} (${err})` : told || err || unknown
}

const ownTexts = new Map([
  ['bad_login', 'Rossz ideiglenes kód.'],
  ['weak_password', 'Az új jelszó legyen legalább 6 karakter.'],
  ['write_failed', 'Nem sikerült menteni az extra_admins.json fájlt.'],
  ['turnstile_required', 'Cloudflare robot ellenőrzés kell.'],
  ['turnstile_failed', 'Cloudflare robot ellenőrzés sikertelen. Próbáld újra.'],
])

export const errText = (answer: Partial<ApiResult> | null | undefined): string =>
  ownTexts.get(answer?.err ?? '') ?? `API hiba: ${reasonOf(answer ?? {})}`
