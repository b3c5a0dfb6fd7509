/**
 * What is on its way to the archive. The database answers later, and a phone may end a page at any moment; so every
 * batch first goes into the key-value store, which writes at once, and leaves it when the archive has it. What was
 * left there is made up for before the archive is read.
 *
 * Whoever deletes something while a write of it waits must win: every forgetting raises a count, and a write that
 * finds a count higher than at its beginning leaves that part out.
 */
import { forget, recall, storedKeys, tryRemember } from '../core/device/device-store.ts'
import type { Message } from '../core/records.ts'
import { isRecord, num, parseJson } from '../core/text.ts'
import { closeHistoryOf, kvdQxArchiveOwnerV741, kvdQxHistoryOwnerAllowedV1 } from './local-owner.ts'

export const kvdQxHistoryJournalPrefixV1 = 'kvd_qxchat_history_pending_v1:'

/** All that unfinished writes know of a message, and the token of the write that touched it last. */
interface JournalEntry {
  token: string
  message: Message
}

type Entries = Map<number, JournalEntry>

/** A batch from its first moment until the archive has it. */
export interface HistoryWrite {
  owner: string
  cid: number
  token: string
  /** The messages with everything that earlier unfinished writes knew of them. */
  rows: Message[]
  /** How often each message, and the conversation as a whole, had been forgotten at the beginning. */
  versions: Map<number, number>
  epoch: number
}

/** Unfinished writes of this page, by scope: the key-value store may have refused them. */
const unfinished = new Map<string, Entries>()

/** How often an owner, a conversation or a message was forgotten. */
const epochs = new Map<string, number>()

let writeSequence = 0

const ownerPart = (owner: string): string => `${encodeURIComponent(owner)}:`
const scopeOf = (owner: string, cid: number): string => ownerPart(owner) + cid
const epochOf = (key: string): number => epochs.get(key) ?? 0
const raise = (key: string): void => void epochs.set(key, epochOf(key) + 1)

/** Both counts only grow, so their sum tells whether either has. */
const conversationEpoch = (owner: string, cid: number): number =>
  epochOf(ownerPart(owner)) + epochOf(scopeOf(owner, cid))

export function kvdQxHistoryReadJournalV1(owner: string, cid: number): Entries {
  const record = parseJson(recall(kvdQxHistoryJournalPrefixV1 + scopeOf(owner, cid)))
  const isOurs = isRecord(record) && record.owner === owner && record.cid === cid && Array.isArray(record.entries)
  const entries = isOurs ? (record.entries as Partial<JournalEntry>[]) : []
  const whole = entries.filter(
    (entry): entry is JournalEntry => num(entry?.message?.id) > 0 && typeof entry.token === 'string',
  )
  return new Map(whole.map((entry) => [num(entry.message.id), entry]))
}

export function kvdQxHistorySaveJournalV1(owner: string, cid: number, entries: Entries): boolean {
  const key = kvdQxHistoryJournalPrefixV1 + scopeOf(owner, cid)
  if (entries.size) return tryRemember(key, JSON.stringify({ v: 1, owner, cid, entries: [...entries.values()] }))
  forget(key)
  return true
}

/** Begins a write; undefined when nothing may be kept for this owner. */
export function kvdQxHistoryTrackWriteV1(
  owner: string,
  cid: number,
  messages: readonly Message[],
): HistoryWrite | undefined {
  if (!kvdQxHistoryOwnerAllowedV1(owner)) return undefined
  const scope = scopeOf(owner, cid)
  const token = newToken()
  const waiting = unfinished.get(scope) ?? new Map<number, JournalEntry>()
  const journal = kvdQxHistoryReadJournalV1(owner, cid)
  const versions = new Map<number, number>()
  const rows = messages.map((message) => {
    const id = num(message.id)
    const known = (waiting.get(id) ?? journal.get(id))?.message
    const entry = { token, message: { ...known, ...knownFields(message) } as Message }
    waiting.set(id, entry)
    journal.set(id, entry)
    versions.set(id, epochOf(`${scope}:${id}`))
    return entry.message
  })
  unfinished.set(scope, waiting)
  kvdQxHistorySaveJournalV1(owner, cid, journal)
  return { owner, cid, token, rows, versions, epoch: conversationEpoch(owner, cid) }
}

function newToken(): string {
  const random = Math.random().toString(36).slice(2)
  return `${Date.now().toString(36)}-${random}-${++writeSequence}`
}

/** A field that a copy lacks says nothing about the message. The client's own marks are for the screen alone. */
const knownFields = (message: Message): Partial<Message> =>
  Object.fromEntries(Object.entries(message).filter(([field, value]) => value !== undefined && !field.startsWith('_')))

/** The write still counts: nobody logged out or forgot the conversation since it began. */
export const kvdQxHistoryWriteCurrentV1 = ({ owner, cid, epoch }: HistoryWrite): boolean =>
  kvdQxHistoryOwnerAllowedV1(owner) && epoch === conversationEpoch(owner, cid)

/** Leaves out what was forgotten since the write began. */
export function kvdQxHistoryFilterWriteV1(write: HistoryWrite, messages: readonly Message[]): Message[] {
  if (!kvdQxHistoryWriteCurrentV1(write)) return []
  const scope = scopeOf(write.owner, write.cid)
  return messages.filter(({ id }) => write.versions.get(num(id)) === epochOf(`${scope}:${num(id)}`))
}

/** The archive has the batch. `replayed` names the tokens of entries that it has taken up, by message. */
export function kvdQxHistoryCompleteWriteV1(write: HistoryWrite, replayed?: ReadonlyMap<number, string>): void {
  const { owner, cid, token, rows } = write
  const ids = new Set(rows.map(({ id }) => num(id)))
  dropUnfinished(owner, cid, (id, entry) => ids.has(id) && entry.token === token)
  dropFromJournal(owner, cid, (id, entry) => entry.token === token || entry.token === replayed?.get(id))
}

type Test = (id: number, entry: JournalEntry) => boolean

function dropUnfinished(owner: string, cid: number, isDone: Test): void {
  const scope = scopeOf(owner, cid)
  const waiting = unfinished.get(scope)
  if (waiting && drop(waiting, isDone) && !waiting.size) unfinished.delete(scope)
}

function dropFromJournal(owner: string, cid: number, isDone: Test): void {
  const journal = kvdQxHistoryReadJournalV1(owner, cid)
  if (!drop(journal, isDone) || kvdQxHistorySaveJournalV1(owner, cid, journal)) return
  // What is forgotten must not come back, even if the rest goes with it.
  forget(kvdQxHistoryJournalPrefixV1 + scopeOf(owner, cid))
}

function drop(entries: Entries, isDone: Test): boolean {
  const { size } = entries
  for (const [id, entry] of entries) if (isDone(id, entry)) entries.delete(id)
  return entries.size < size
}

/** Forgets some messages, those up to a cutoff, or without either the whole conversation. */
export function kvdQxHistoryForgetV1(owner: string, cid: number, ids?: readonly number[], cutoff = 0): void {
  const scope = scopeOf(owner, cid)
  if (ids) for (const id of ids) raise(`${scope}:${id}`)
  else if (!(cutoff > 0)) raise(scope)
  const isForgotten = (id: number) => (ids ? ids.includes(id) : !(cutoff > 0) || id <= cutoff)
  dropUnfinished(owner, cid, isForgotten)
  dropFromJournal(owner, cid, isForgotten)
}

/** The member has logged out: nothing of theirs is written or read any more until the page is loaded again. */
export function kvdQxHistoryLogoutOwnerV1(owner = kvdQxArchiveOwnerV741()): void {
  if (!owner) return
  closeHistoryOf(owner)
  raise(ownerPart(owner))
  for (const scope of unfinished.keys()) if (scope.startsWith(ownerPart(owner))) unfinished.delete(scope)
  for (const cid of journalledConversations(owner)) forget(kvdQxHistoryJournalPrefixV1 + scopeOf(owner, cid))
}

/** The conversations of which something waits in the key-value store. */
export function journalledConversations(owner: string): number[] {
  const prefix = kvdQxHistoryJournalPrefixV1 + ownerPart(owner)
  return storedKeys()
    .filter((key) => key.startsWith(prefix))
    .map((key) => num(key.slice(prefix.length)))
    .filter((cid) => cid > 0)
}

/** Writes down once more what the key-value store may have refused: the page is about to end. */
export function kvdQxHistoryJournalPendingV1(): void {
  const owner = kvdQxArchiveOwnerV741()
  if (!kvdQxHistoryOwnerAllowedV1(owner)) return
  for (const [scope, waiting] of unfinished) {
    if (!scope.startsWith(ownerPart(owner))) continue
    const cid = num(scope.slice(ownerPart(owner).length))
    kvdQxHistorySaveJournalV1(owner, cid, new Map([...kvdQxHistoryReadJournalV1(owner, cid), ...waiting]))
  }
}
