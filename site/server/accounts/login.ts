/**
 * Name and password become a session. Wrong tries are counted for each account and address together, so that nobody
 * can lock another member out, and for each address, so that nobody can try one password on all accounts.
 */
import { isIP } from 'node:net'
import type { Site } from '../ground/site.ts'
import { nameKey } from '../members/members.ts'
import { hashPassword, isPassword, longestPassword } from '../members/passwords.ts'
import { endSessions, needsCode, openSession, sessionsOf } from '../members/sessions.ts'
import { isAccessCode, spendAccessCode } from './access-codes.ts'
import { isPutOut, letBackIn } from './devices.ts'

/** `code`: the right one for the time being, which opens the chat together with an own password. */
type LoginResult = { token: string } | { message: string; pauseSeconds?: number; code?: string }

interface Login {
  try(entry: Entry): Promise<LoginResult>
}

interface Entry {
  name: string
  password: string
  /** Chosen by somebody who has come with a code from the owner. */
  ownPassword: string
  address: string
  /** Of the browser: they tell which device it is. */
  cookies: Record<string, string | undefined>
}

const windowMs = 60_000
const triesForAccount = 10
const triesForAddress = 50

const shortestPassword = 6
const wrongEntry = 'Hibás azonosító vagy jelszó.'

export function createLogin(site: Site): Login {
  /** Times of the wrong tries within the window, oldest first. */
  const wrongTries = new Map<string, number[]>()
  // A name that there is not takes as long as a wrong password, and so does not give itself away.
  const nobody = hashPassword('')

  function forgetOldTries(): void {
    const oldest = Date.now() - windowMs
    for (const [key, times] of wrongTries) {
      const recent = times.filter((at) => at > oldest)
      if (recent.length) wrongTries.set(key, recent)
      else wrongTries.delete(key)
    }
  }

  return {
    async try(entry) {
      const { name, password, address } = entry
      forgetOldTries()
      const network = networkOf(address)
      const limits = [
        { key: `${network} ${nameKey(name)}`, tries: triesForAccount },
        { key: network, tries: triesForAddress },
      ]
      const pausedUntil = Math.max(
        ...limits.map(({ key, tries }) => (wrongTries.get(key)?.at(-tries) ?? -Infinity) + windowMs),
      )
      if (pausedUntil > Date.now()) {
        const pauseSeconds = Math.ceil((pausedUntil - Date.now()) / 1000)
        return { message: 'Túl sok sikertelen próbálkozás. Várj egy kicsit.', pauseSeconds }
      }

      // Counted before the slow comparison, else many tries at once would all come through.
      const at = Date.now()
      for (const { key } of limits) wrongTries.set(key, [...(wrongTries.get(key) ?? []), at])
      const member = site.db.get('SELECT id, password FROM members WHERE name_key = ?', nameKey(name))
      const isRight = await isPassword(password, member?.password ?? (await nobody))
      const code = password.trim()
      const hasCode = !isRight && member !== undefined && isAccessCode(site, member.id, code)
      if (!member || !(isRight || hasCode)) return { message: wrongEntry }

      for (const { key } of limits) {
        const times = wrongTries.get(key) ?? []
        const own = times.indexOf(at)
        wrongTries.set(
          key,
          times.filter((_, index) => index !== own),
        )
      }
      if (hasCode) return enterByCode(site, member.id, code, entry)
      return isPutOut(site, member.id, entry.cookies) ? { message: needsCode } : { token: openSession(site, member.id) }
    },
  }
}

/** Whoever has an address of the newer kind has all those that begin with the same four groups. */
function networkOf(address: string): string {
  if (isIP(address) !== 6 || address.includes('.')) return address
  const [head = [], tail = []] = address.split('::').map((part) => part.split(':').filter(Boolean))
  const zeros = Array<string>(8 - head.length - tail.length).fill('0')
  return [...head, ...zeros, ...tail].slice(0, 4).join(':')
}

/** Whoever has the old password may have come in with it meanwhile, and goes. */
async function enterByCode(site: Site, memberId: number, code: string, entry: Entry): Promise<LoginResult> {
  const { ownPassword: password, cookies } = entry
  if (!password) return { message: '', code }
  if (password.length < shortestPassword) return { message: 'Az új jelszó legyen legalább 6 karakter.', code }
  if (password.length > longestPassword) return { message: 'Az új jelszó túl hosszú.', code }
  const hash = await hashPassword(password)
  return site.db.write(() => {
    if (!spendAccessCode(site, memberId, code)) return { message: wrongEntry }
    site.db.run('UPDATE members SET password = ? WHERE id = ?', hash, memberId)
    endSessions(site, memberId, sessionsOf(site, memberId), 'session_revoked')
    letBackIn(site, memberId, cookies)
    return { token: openSession(site, memberId) }
  })
}
