/**
 * The one way into the archive. A batch is noted in the journal before anything else waits, and its messages, what the
 * server no longer has of their range, and the version that this confirms are then stored together or not at all.
 */
import { whenIdle } from '../core/clock.ts'
import { answerOf } from '../core/database.ts'
import { guardAsync } from '../core/guard.ts'
import {
  kvdQxConversationClearAcceptsV766,
  kvdQxConversationClearCaptureV766,
  kvdQxFilterMessagesForClearV766,
} from '../core/model/clear-cutoffs.ts'
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { inArchive, recordOf, rowsOf, type ArchiveRow, type ArchiveStores } from './archive-database.ts'
import { noteMissing, noteStored, trustedFloor } from './archive-holes.ts'
import { kvdQxThreadHistoryKeyV1, type HistoryPosition, type ThreadRecord } from './history-record.ts'
import { kvdQxArchiveOwnerV741, kvdQxHistoryOwnerAllowedV1 } from './local-owner.ts'
import {
  kvdQxHistoryCompleteWriteV1,
  kvdQxHistoryFilterWriteV1,
  kvdQxHistoryForgetV1,
  kvdQxHistoryTrackWriteV1,
  kvdQxHistoryWriteCurrentV1,
  type HistoryWrite,
} from './write-journal.ts'

export interface PutOptions {
  /** The version that these messages, with what is kept already, are known to complete. */
  position?: HistoryPosition
  /** The version of the answer that the messages came with. */
  sourceKey?: string
  /** The messages are all that the server has from the one id to the other. */
  range?: { from: number; to: number }
  removedIds?: readonly number[]
  /** Entries of the journal that are made up for, by message. */
  replayTokens?: ReadonlyMap<number, string>
  /** Somebody waits for it; else it takes its turn when the page has nothing better to do. */
  now?: boolean
}

const idleMs = 400

/** Begins of writes that wait for an idle moment, in their order. */
let waiting: (() => void)[] = []
const underWay = new Set<Promise<number>>()

/** Answers how many messages were stored. */
export function kvdQxArchivePutManyV741(
  conversation: number,
  messages: readonly Message[],
  options: PutOptions = {},
): Promise<number> {
  const stored = put(num(conversation), messages, options)
  underWay.add(stored)
  void stored.finally(() => underWay.delete(stored))
  return stored
}

/** Settles when the archive has everything that was given to it until now, or has refused it. */
export async function archiveIsUpToDate(): Promise<void> {
  beginAll()
  await Promise.all(underWay)
}

/** A write that can't wait takes those before it along: versions must be confirmed in their order. */
const turnOf = ({ now }: PutOptions): Promise<void> =>
  new Promise((begin) => {
    waiting.push(begin)
    if (now) beginAll()
    else if (waiting.length === 1) whenIdle(beginAll, idleMs)
  })

function beginAll(): void {
  const due = waiting
  waiting = []
  for (const begin of due) begin()
}

async function put(cid: number, messages: readonly Message[], options: PutOptions): Promise<number> {
  const owner = kvdQxArchiveOwnerV741()
  if (!owner || cid <= 0) return 0
  const clear = kvdQxConversationClearCaptureV766(cid)
  const visible = kvdQxFilterMessagesForClearV766(cid, [...messages]).filter(({ id }) => num(id) > 0)
  if (!visible.length && !options.position && !options.removedIds?.length) return 0
  const write = visible.length ? kvdQxHistoryTrackWriteV1(owner, cid, visible) : undefined
  if (visible.length && !write) return 0
  await turnOf(options)

  const mayStore = () =>
    kvdQxHistoryOwnerAllowedV1(owner) &&
    kvdQxConversationClearAcceptsV766(clear) &&
    (!write || kvdQxHistoryWriteCurrentV1(write))
  const stored = await guardAsync(() =>
    inArchive('readwrite', mayStore, (stores) => {
      const rows = write ? stillWanted(write) : []
      return store(stores, { ...options, owner, cid, rows, isTracked: Boolean(write) })
    }),
  )
  if (stored === undefined) noteMissing({ owner, cid }, visible)
  else if (write) kvdQxHistoryCompleteWriteV1(write, options.replayTokens)
  return stored ?? 0
}

interface Put extends PutOptions {
  owner: string
  cid: number
  rows: Message[]
  isTracked: boolean
}

const stillWanted = (write: HistoryWrite): Message[] =>
  kvdQxHistoryFilterWriteV1(write, kvdQxFilterMessagesForClearV766(write.cid, write.rows))

/** Answers how many messages it stored; 0 also when the archive knows a newer version. */
async function store(stores: ArchiveStores, put: Put): Promise<number> {
  const { owner, cid, rows, position, range } = put
  const record = await recordOf(stores.threads, owner, cid)
  if (isOutdated(record, put)) return 0
  const isEmptied = put.isTracked && !rows.length
  removeRows(stores, put, put.removedIds ?? [])
  if (range && !isEmptied) await removeMissing(stores, put, range)
  await writeRows(stores, put, put.replayTokens ? record : undefined)
  if (rows.length) widen(record, rows, range)
  const isOurs = position?.owner === owner && position.cid === cid
  if (position && isOurs && !(isEmptied && position.lastId > 0)) confirm(record, position, range)
  stores.threads.put(record)
  return rows.length
}

/** An older version never replaces what a newer one has confirmed, nor does a view of other messages. */
function isOutdated({ contentVerified, contentChangeKey }: ThreadRecord, { sourceKey, position }: Put): boolean {
  const stored = kvdQxThreadHistoryKeyV1(contentChangeKey)
  const incoming = kvdQxThreadHistoryKeyV1(sourceKey || position?.key)
  if (!contentVerified || !stored || !incoming) return false
  const sameView = stored.cutoff === incoming.cutoff && stored.visibility === incoming.visibility
  return sameView ? stored.revision > incoming.revision : Boolean(sourceKey)
}

function removeRows({ messages }: ArchiveStores, { owner, cid }: Put, ids: readonly number[]): void {
  if (!ids.length) return
  kvdQxHistoryForgetV1(owner, cid, ids)
  for (const id of ids) messages.delete([owner, cid, id])
}

/** What the device has within the range and the server has not: deleted since. */
async function removeMissing(
  stores: ArchiveStores,
  put: Put,
  { from, to }: { from: number; to: number },
): Promise<void> {
  if (from > to) return
  const kept = (await answerOf(stores.messages.getAllKeys(rowsOf(put.owner, put.cid, from, to)))) as number[][]
  const incoming = new Set(put.rows.map(({ id }) => num(id)))
  const ids = kept.map((key) => key[2]!)
  removeRows(
    stores,
    put,
    ids.filter((id) => !incoming.has(id)),
  )
}

/** `replayedInto`: the messages were left over in the journal, and this is what has been confirmed meanwhile. */
async function writeRows({ messages }: ArchiveStores, put: Put, replayedInto?: ThreadRecord): Promise<void> {
  const { owner, cid, rows } = put
  const kept = await Promise.all(
    rows.map(({ id }) => answerOf(messages.get([owner, cid, num(id)]) as IDBRequest<ArchiveRow | undefined>)),
  )
  for (const [at, message] of rows.entries()) {
    const row = kept[at]
    const id = num(message.id)
    if (!row && replayedInto && wasConfirmedWithout(replayedInto, id)) continue
    if (row && isNewer(row, message)) continue
    messages.put({ ...row, ...message, owner, cid, id })
  }
}

const wasConfirmedWithout = (record: ThreadRecord, id: number): boolean =>
  record.contentVerified === 1 && id >= num(record.trustedHistoryFloor) && id <= num(record.stateLastId)

/** A deletion comes after every edit, and takes the time of the edit with it. */
function isNewer(row: Message, message: Message): boolean {
  const since = num(row.deleted_at) - num(message.deleted_at)
  return (since || num(row.edited_at) - num(message.edited_at)) > 0
}

function widen(record: ThreadRecord, rows: readonly Message[], range: PutOptions['range']): void {
  const ids = rows.map(({ id }) => num(id))
  // After a long absence the newest page lies beyond all that is kept: what is missing between them has yet to come.
  if (record.maxId && range && range.from > record.maxId) Object.assign(record, { minId: 0, complete: 0 })
  record.minId = Math.min(record.minId || Infinity, ...ids)
  record.maxId = Math.max(record.maxId, ...ids)
  record.syncedAt = Date.now()
}

function confirm(record: ThreadRecord, position: HistoryPosition, range: PutOptions['range']): void {
  if (range) noteStored(position, range.to)
  record.contentChangeKey = position.key
  record.stateLastId = position.lastId
  record.clearedLastId = position.cutoff
  record.trustedHistoryFloor = trustedFloor(position)
  record.historyPrivacyFloor = position.privacyFloor
  record.contentVerified = 1
}
