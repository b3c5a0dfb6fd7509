/**
 * What leaves the archive: deleted messages, those that the member has cleared, a whole conversation. The journal
 * forgets them first, so that no write under way brings them back.
 */
import { answerOf } from '../core/database.ts'
import { guardAsync } from '../core/guard.ts'
import { kvdQxDeletedMarkerClone } from '../core/model/delete-tombstones.ts'
import type { Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { inArchive, readRecord, rowsOf, type ArchiveRow, type ArchiveStores } from './archive-database.ts'
import { kvdQxArchivePutManyV741 } from './archive-put.ts'
import { kvdQxArchiveOwnerV741 } from './local-owner.ts'
import { kvdQxHistoryForgetV1 } from './write-journal.ts'

const messageIds = (ids: readonly unknown[]): number[] => [...new Set(ids.map(num))].filter((id) => id > 0)

/** The conversation's record goes as well: the next opening has the server confirm what is left. */
export async function kvdQxArchiveDeleteMessageIdsV800(
  conversation: number,
  ids: readonly unknown[],
): Promise<boolean> {
  const owner = kvdQxArchiveOwnerV741()
  const cid = num(conversation)
  const deleted = messageIds(ids)
  if (!owner || cid <= 0 || !deleted.length) return false
  kvdQxHistoryForgetV1(owner, cid, deleted)
  return write(async ({ messages, threads }) => {
    for (const id of deleted) messages.delete([owner, cid, id])
    threads.delete([owner, cid])
    // Answers carry a copy of what they answer.
    const later = (await answerOf(messages.getAll(rowsOf(owner, cid, Math.min(...deleted))))) as ArchiveRow[]
    for (const { reply: _, ...answer } of later) if (deleted.includes(num(answer.reply_to))) messages.put(answer)
  })
}

/** Keeps a deletion beyond this page: in mode "marker" a marker takes the messages' place, else they are gone. */
export async function kvdQxCommitDurableDeleteV800(
  conversation: number,
  ids: readonly unknown[],
  mode: string,
  deleted?: Message,
): Promise<boolean> {
  const cid = num(conversation)
  const wanted = messageIds(ids)
  if (cid <= 0 || !wanted.length) return false
  if (mode !== 'marker' || !deleted) return kvdQxArchiveDeleteMessageIdsV800(cid, wanted)
  const markers = wanted.map((id) => ({ ...kvdQxDeletedMarkerClone(deleted), id, conversation_id: cid }))
  return (await kvdQxArchivePutManyV741(cid, markers)) > 0
}

/** The member has cleared the conversation up to this message. */
export async function kvdQxArchivePruneThroughV1(conversation: number, cutoff: number): Promise<boolean> {
  const owner = kvdQxArchiveOwnerV741()
  const cid = num(conversation)
  if (!owner || cid <= 0 || !(cutoff > 0)) return false
  kvdQxHistoryForgetV1(owner, cid, undefined, cutoff)
  return write(
    async ({ messages, threads }) => {
      messages.delete(rowsOf(owner, cid, 0, cutoff))
      const [record, oldest, count] = await Promise.all([
        readRecord(threads, owner, cid),
        answerOf(messages.getKey(rowsOf(owner, cid))),
        answerOf(messages.count(rowsOf(owner, cid))),
      ])
      if (!record) return
      record.minId = (oldest as number[] | undefined)?.[2] ?? 0
      if (!count) record.maxId = 0
      record.count = count
      record.clearedLastId = Math.max(num(record.clearedLastId), cutoff)
      threads.put(record)
    },
    () => owner === kvdQxArchiveOwnerV741(),
  )
}

/** True also when there was nothing to forget. */
export async function kvdQxArchiveForgetConversationV741(conversation: number): Promise<boolean> {
  const owner = kvdQxArchiveOwnerV741()
  const cid = num(conversation)
  if (!owner || cid <= 0) return true
  kvdQxHistoryForgetV1(owner, cid)
  return write(({ messages, threads }) => {
    messages.delete(rowsOf(owner, cid))
    threads.delete([owner, cid])
  })
}

/** Answers whether it is stored. */
const write = (work: (stores: ArchiveStores) => Promise<void> | void, mayBegin = () => true): Promise<boolean> =>
  guardAsync(async () => {
    const done = await inArchive('readwrite', mayBegin, async (stores) => {
      await work(stores)
      return true
    })
    return done ?? false
  }, false)
