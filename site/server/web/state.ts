/**
 * The member's whole view of the site in one answer, put together from what each subject adds. Clients ask for it all
 * the time, so a few bytes must do while nothing has changed.
 */
import { createHash } from 'node:crypto'
import { nowSeconds } from '../ground/clock.ts'
import { text } from '../ground/fields.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'

export function stateSubject(subjects: Subject[]): Subject {
  /**
   * The probe is a count of changes and costs nothing; the fingerprint stands for the content. Only a client that names
   * a fingerprint holds a state: the others get the full one, whatever else they send.
   */
  function answerState(site: Site, { caller, fields }: Request): Answer {
    const held = text(fields, 'state_fingerprint')
    const state_probe = `${site.hub.version(caller.id)}.${caller.sessionId}`
    const server = nowSeconds()
    if (held && text(fields, 'state_probe') === state_probe) {
      return { unchanged: 1, state_fingerprint: held, state_probe, server }
    }

    const member = site.db.get('SELECT * FROM members WHERE id = ?', caller.id) ?? {}
    const state: Answer = Object.assign({}, ...subjects.map((subject) => subject.state?.(site, member, caller)))
    const state_fingerprint = fingerprintOf(state)
    if (held === state_fingerprint) return { unchanged: 1, state_fingerprint, state_probe, server }

    for (const subject of subjects) subject.passing?.(site, caller, state)
    return Object.assign(state, { state_fingerprint, state_probe, server })
  }

  return { reads: { state: answerState } }
}

/** Piece by piece: one text of half a million letters takes several times as long. */
function fingerprintOf(state: Answer): string {
  const hash = createHash('sha256')
  for (const [field, value] of Object.entries(state)) {
    hash.update(field)
    for (const piece of Array.isArray(value) ? value : [value]) hash.update(JSON.stringify(piece) ?? '')
  }
  return hash.digest('base64url').slice(0, 22)
}
