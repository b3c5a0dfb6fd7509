/**
 * Reading the archive of kept messages. What earlier pages could not finish writing is made up for first, so that a
 * read never misses what the device has. Whoever gets undefined knows nothing of what is there: the device could not be
 * read, or the member has left.
 */
import { answerOf } from '../core/database.ts'
import { guardAsync } from '../core/guard.ts'
import { kvdQxFilterMessagesForClearV766 } from '../core/model/clear-cutoffs.ts'
import { kvdQxApplyDeleteTombstonesToMessages } from '../core/model/delete-tombstones.ts'
import { kvdAliasMsg } from '../core/names.ts'
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { inArchive, recordOf, rowsOf, type ArchiveRow, type ArchiveStores } from './archive-database.ts'
import { archiveIsUpToDate, kvdQxArchivePutManyV741 } from './archive-put.ts'
import type { ThreadRecord } from './history-record.ts'
import { kvdQxArchiveOwnerV741, kvdQxHistoryOwnerAllowedV1 } from './local-owner.ts'
import {
  journalledConversations,
  kvdQxHistoryForgetV1,
  kvdQxHistoryReadJournalV1,
  kvdQxHistorySaveJournalV1,
} from './write-journal.ts'

const smallestPage = 8
const KVD_QXCHAT_CACHE_DRAIN_BATCH_V763 = 160

export interface ArchivePage {
  /** Oldest first. */
  rows: Message[]
  meta: ThreadRecord
}

/** An empty record stands for a conversation of which nothing is kept. */
export async function kvdQxArchiveGetMetaV741(conversation: number): Promise<ThreadRecord | undefined> {
  const owner = kvdQxArchiveOwnerV741()
  return read(owner, ({ threads }) => recordOf(threads, owner, num(conversation)))
}

/** One transaction for its owner, and for nobody who has come meanwhile. */
async function read<T>(owner: string, work: (stores: ArchiveStores) => Promise<T>): Promise<T | undefined> {
  const isAllowed = () => kvdQxHistoryOwnerAllowedV1(owner)
  const answer = isAllowed() ? await guardAsync(() => inArchive('readonly', isAllowed, work)) : undefined
  return isAllowed() ? answer : undefined
}

/**
 * The newest messages below an id, or the newest of all for none. Whoever knows with which message the page probably
 * begins has it sooner; 1 stands for a conversation that is probably short.
 */
export async function kvdQxArchiveReadPageV2(
  conversation: number,
  before = 0,
  limit = KVD_QXCHAT_CACHE_DRAIN_BATCH_V763,
  probablyFrom = 0,
): Promise<ArchivePage | undefined> {
  const owner = kvdQxArchiveOwnerV741()
  const cid = num(conversation)
  await kvdQxHistoryReplayPendingV1()
  const size = Math.min(KVD_QXCHAT_CACHE_DRAIN_BATCH_V763, Math.max(smallestPage, limit))
  const page = await read(owner, async ({ messages, threads }) => {
    const rangeFrom = (first: number) => rowsOf(owner, cid, first, before > 1 ? before - 1 : Infinity)
    const readRows = async () =>
      (probablyFrom && (await readFrom(messages, rangeFrom(probablyFrom), size, probablyFrom === 1))) ||
      readNewest(messages, rangeFrom(0), size)
    const [rows, meta] = await Promise.all([readRows(), recordOf(threads, owner, cid)])
    return { rows, meta }
  })
  return page && { ...page, rows: asMessages(page.rows) }
}

/** The last rows of a range, if it has a page of them, or is all there is; undefined when there are far more. */
async function readFrom(
  messages: IDBObjectStore,
  range: IDBKeyRange,
  size: number,
  isAll: boolean,
): Promise<ArchiveRow[] | undefined> {
  const most = 2 * size
  const rows = await answerOf<ArchiveRow[]>(messages.getAll(range, most))
  return rows.length < most && (isAll || rows.length >= size) ? rows.slice(-size) : undefined
}

/** A walk back over keys finds where the page begins; its rows then come in one answer. */
async function readNewest(messages: IDBObjectStore, range: IDBKeyRange, size: number): Promise<ArchiveRow[]> {
  const walk = messages.openKeyCursor(range, 'prev')
  const newest = (await answerOf(walk))?.key
  if (!newest) return []
  walk.result!.advance(size - 1)
  const oldest = size > 1 ? (await answerOf(walk))?.key : newest
  return answerOf(messages.getAll(IDBKeyRange.bound(oldest ?? range.lower, newest)))
}

const asMessages = (rows: readonly ArchiveRow[]): Message[] =>
  kvdQxApplyDeleteTombstonesToMessages(rows.map(({ owner: _owner, cid: _cid, ...message }) => kvdAliasMsg(message)))

export const kvdQxArchiveGetBeforePageV742 = async (
  conversation: number,
  before: number,
  limit: number,
): Promise<Message[] | undefined> => (await kvdQxArchiveReadPageV2(conversation, before, limit))?.rows

/** The messages just after one. */
export async function readArchiveAfter(
  conversation: number,
  after: number,
  limit: number,
): Promise<Message[] | undefined> {
  const owner = kvdQxArchiveOwnerV741()
  await kvdQxHistoryReplayPendingV1()
  const rows = await read(owner, ({ messages }) =>
    answerOf<ArchiveRow[]>(messages.getAll(rowsOf(owner, conversation, after + 1), limit)),
  )
  return rows && asMessages(rows)
}

let replay: { owner: string; done: Promise<boolean> } | undefined

/** Writes what the journal still holds. Answers whether all of it could be taken up. */
function kvdQxHistoryReplayPendingV1(): Promise<boolean> {
  const owner = kvdQxArchiveOwnerV741()
  if (!kvdQxHistoryOwnerAllowedV1(owner)) return Promise.resolve(false)
  if (replay?.owner === owner) return replay.done
  const current = { owner, done: replayAll(owner) }
  replay = current
  void current.done.finally(() => {
    if (replay === current) replay = undefined
  })
  return current.done
}

async function replayAll(owner: string): Promise<boolean> {
  await archiveIsUpToDate()
  for (const cid of journalledConversations(owner)) {
    if (!kvdQxHistoryOwnerAllowedV1(owner)) return false
    await replayConversation(owner, cid)
  }
  return true
}

async function replayConversation(owner: string, cid: number): Promise<void> {
  const journal = kvdQxHistoryReadJournalV1(owner, cid)
  // An unreadable one is given up.
  if (!journal.size) return void kvdQxHistorySaveJournalV1(owner, cid, journal)
  const left = kvdQxApplyDeleteTombstonesToMessages([...journal.values()].map(({ message }) => message))
  const messages = kvdQxFilterMessagesForClearV766(cid, left)
  if (!messages.length) return kvdQxHistoryForgetV1(owner, cid)
  const replayTokens = new Map([...journal].map(([id, { token }]) => [id, token]))
  await kvdQxArchivePutManyV741(cid, messages, { replayTokens, now: true })
}
