/**
 * The member's whole view of the site, put together from what each subject adds. Clients ask for it all the time, so they
 * get what they lack: a few bytes while nothing has changed, which the probe tells, a mere count of changes. Clients that
 * say `state_changes` put the rest together themselves. They get
 *
 * - only the conversations that have changed, when nothing else has: `changed` names them, and those of them that the
 *   answer lacks are no longer listed;
 * - else everything but the directory of all members, as long as they have that.
 *
 * The fingerprint is the directory's version and a hash of all the rest, which is missing after an answer of changes.
 *
 * Clients that say `brief_last` know that a long last message comes without most of it, and that it is no message to show.
 */
import { createHash } from 'node:crypto'
import { makeBrief } from '../conversations/brief-message.ts'
import { conversationsFor } from '../conversations/conversation-records.ts'
import type { MessageRecord } from '../conversations/message-records.ts'
import { typingFor } from '../conversations/typing.ts'
import { nowSeconds } from '../ground/clock.ts'
import { flag, text } from '../ground/fields.ts'
import { oneEachRound } from '../ground/one-each-round.ts'
import type { Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { directoryFor } from '../members/directory.ts'

export function stateSubject(subjects: Subject[]): Subject {
  const nextOwnRound = oneEachRound()

  /** Only a client that names a fingerprint holds a state: the others get the full one, whatever else they send. */
  async function answerState(site: Site, { caller, fields }: Request): Promise<Answer> {
    const held = text(fields, 'state_fingerprint')
    const heldProbe = text(fields, 'state_probe')
    const state_probe = `${caller.sessionId}.${site.hub.version(caller.id)}`
    const server = nowSeconds()
    const isBrief = flag(fields, 'brief_last') === 1
    if (held && heldProbe === state_probe) return { unchanged: 1, state_fingerprint: held, state_probe, server }

    const [heldDirectory] = held.split('.')
    const takesChanges = held !== '' && flag(fields, 'state_changes') === 1
    const [, session, version = ''] = /^(\d+)\.(.+)$/.exec(heldProbe) ?? []
    const changed =
      takesChanges && session === String(caller.sessionId) ? site.hub.changedSince(caller.id, version) : null
    if (changed) {
      const changes = { ...conversationsFor(site, caller.id, changed), typing: typingFor(site, caller.id) }
      if (isBrief) makeListBrief(changes)
      return { partial: 1, changed, ...changes, state_fingerprint: `${heldDirectory}.`, state_probe, server }
    }

    // After a start, and after a change for everybody, all ask at once for all that there is.
    await nextOwnRound(caller.id)
    const member = site.db.get('SELECT * FROM members WHERE id = ?', caller.id) ?? {}
    const state: Answer = Object.assign({}, ...subjects.map((subject) => subject.state?.(site, member, caller)))
    if (isBrief) makeListBrief(state)
    const directory = directoryFor(site, caller.id)
    const state_fingerprint = `${directory.version}.${fingerprintOf(state)}`
    if (held === state_fingerprint) return { unchanged: 1, state_fingerprint, state_probe, server }

    for (const subject of subjects) subject.passing?.(site, caller, state)
    const isKnown = takesChanges && heldDirectory === directory.version
    return Object.assign(state, isKnown ? { partial: 1 } : directory.fields(), {
      state_fingerprint,
      state_probe,
      server,
    })
  }

  return { reads: { state: answerState } }
}

function makeListBrief({ conversations }: Answer): void {
  makeBrief((conversations as { last?: MessageRecord }[]).flatMap(({ last }) => last ?? []))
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
