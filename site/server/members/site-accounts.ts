/** The accounts under which the site itself speaks. Nobody can sign in with them. */
import type { Database } from '../ground/database.ts'

/** Below every member's id, so that none counts as one who joined later. */
export const siteIds = { Pelorix: -1, Weboldal: -2 }

/** Made when it first speaks. No name that somebody types has capitals as a key, and no password fits an empty hash. */
export function openSiteAccount(db: Database, name: keyof typeof siteIds): number {
  db.run(
    `INSERT OR IGNORE INTO members (id, name, name_key, password, display_name, created_at) VALUES (?, ?, ?, '', ?, 0)`,
    siteIds[name],
    name,
    name,
    name,
  )
  return siteIds[name]
}
