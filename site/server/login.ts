/**
 * Name and password become a session. Wrong tries are counted for each account and address together, so that nobody
 * can lock another member out, and for each address, so that nobody can try one password on all accounts.
 */
import { nameKey } from './members.ts'
import { hashPassword, isPassword } from './passwords.ts'
import { openSession } from './sessions.ts'
import type { Site } from './subject.ts'

export type LoginResult = { token: string } | { message: string; pauseSeconds?: number }

export interface Login {
  try(name: string, password: string, address: string): Promise<LoginResult>
}

const windowMs = 60_000
const triesForAccount = 10
const triesForAddress = 50

export function createLogin(site: Pick<Site, 'db'>): Login {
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
    async try(name, password, address) {
      forgetOldTries()
      const limits = [
        { key: `${address} ${nameKey(name)}`, tries: triesForAccount },
        { key: address, tries: triesForAddress },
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
      if (!member || !isRight) return { message: 'Hibás azonosító vagy jelszó.' }

      for (const { key } of limits) {
        const times = wrongTries.get(key) ?? []
        const own = times.indexOf(at)
        wrongTries.set(
          key,
          times.filter((_, index) => index !== own),
        )
      }
      return { token: openSession(site, member.id) }
    },
  }
}
