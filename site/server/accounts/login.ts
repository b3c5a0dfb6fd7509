/**
 * Name and password become a session. Wrong tries are counted for each account and address together, so that nobody
 * can lock another member out, and for each network, so that nobody can try one password on all accounts.
 */
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import { nameKey } from '../members/members.ts'
import { hashPassword, isPassword, longestPassword } from '../members/passwords.ts'
import { endSessions, endSurplusSessions, needsCode, openSession, sessionsOf } from '../members/sessions.ts'
import { isAccessCode, spendAccessCode } from './access-codes.ts'
import { isPutOut, letBackIn } from './devices.ts'
import { networksOf } from './networks.ts'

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
/** Of the smallest network of an address; the larger ones have twice as many, and so on. */
const triesForNetwork = 50
/** Some seconds later others will have had their turn. */
const busySeconds = 5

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

  /** Answers how to take it back. */
  function countTry(keys: string[]): () => void {
    const at = Date.now()
    for (const key of keys) wrongTries.set(key, [...(wrongTries.get(key) ?? []), at])
    return () => {
      for (const key of keys) {
        const times = wrongTries.get(key) ?? []
        const own = times.indexOf(at)
        wrongTries.set(
          key,
          times.filter((_, index) => index !== own),
        )
      }
    }
  }

  return {
    async try(entry) {
      forgetOldTries()
      const networks = networksOf(entry.address)
      const limits = [
        { key: `${networks[0]} ${nameKey(entry.name)}`, tries: triesForAccount },
        ...networks.map((key, at) => ({ key, tries: triesForNetwork * (at + 1) })),
      ]
      const pausedUntil = Math.max(
        ...limits.map(({ key, tries }) => (wrongTries.get(key)?.at(-tries) ?? -Infinity) + windowMs),
      )
      if (pausedUntil > Date.now()) {
        const pauseSeconds = Math.ceil((pausedUntil - Date.now()) / 1000)
        return { message: 'Túl sok sikertelen próbálkozás. Várj egy kicsit.', pauseSeconds }
      }

      // Counted before the slow comparison, else many tries at once would all come through.
      const takeBack = countTry(limits.map(({ key }) => key))
      try {
        const result = await enter(site, entry, networks.at(-1)!, await nobody)
        if (result) takeBack()
        return result ?? { message: wrongEntry }
      } catch (failure) {
        takeBack()
        if (!(failure instanceof Refusal)) throw failure
        return { message: 'Most túl sokan próbálnak belépni. Várj egy kicsit.', pauseSeconds: busySeconds }
      }
    },
  }
}

/** Null for a wrong password. `nobody`: the hash of whoever isn't there. */
async function enter(site: Site, entry: Entry, network: string, nobody: string): Promise<LoginResult | null> {
  const { name, password, cookies } = entry
  const member = site.db.get('SELECT id, password FROM members WHERE name_key = ?', nameKey(name))
  const isRight = await isPassword(password, member?.password ?? nobody, network)
  if (!member) return null
  if (isRight) return isPutOut(site, member.id, cookies) ? { message: needsCode } : letIn(site, member.id)
  const code = password.trim()
  return isAccessCode(site, member.id, code, network) ? enterByCode(site, member.id, code, entry, network) : null
}

/** Whoever has the old password may have come in with it meanwhile, and goes. */
async function enterByCode(
  site: Site,
  memberId: number,
  code: string,
  entry: Entry,
  network: string,
): Promise<LoginResult> {
  const { ownPassword: password, cookies } = entry
  if (!password) return { message: '', code }
  if (password.length < shortestPassword) return { message: 'Az új jelszó legyen legalább 6 karakter.', code }
  if (password.length > longestPassword) return { message: 'Az új jelszó túl hosszú.', code }
  const hash = await hashPassword(password, network)
  return site.db.write(() => {
    if (!spendAccessCode(site, memberId, code)) return { message: wrongEntry }
    site.db.run('UPDATE members SET password = ? WHERE id = ?', hash, memberId)
    endSessions(site, memberId, sessionsOf(site, memberId), 'session_revoked')
    letBackIn(site, memberId, cookies)
    return letIn(site, memberId)
  })
}

const letIn = (site: Site, memberId: number): LoginResult =>
  site.db.write(() => {
    const token = openSession(site, memberId)
    endSurplusSessions(site, memberId)
    return { token }
  })
