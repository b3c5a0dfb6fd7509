/**
 * Where the messages come from that the log has let go of below the view: the archive, as long as it has them without a
 * hole, else the server.
 */
import { chat } from '../../core/chat.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { trustedFloor } from '../../store/archive-holes.ts'
import { kvdQxArchivePutManyV741 } from '../../store/archive-put.ts'
import { kvdQxArchiveFetchPageV741, messagesOf } from '../../store/archive-sync.ts'
import { kvdQxArchiveReadPageV2, readArchiveAfter } from '../../store/archive.ts'
import { kvdQxThreadHistoryVersionV1 } from '../../store/history-record.ts'
import { kvdQxThreadHistoryPositionV1 } from './confirmed-position.ts'
import { serverIsAway } from './older-page-source.ts'

/** The server is asked less often than the archive. */
const serverPage = 96

/**
 * The messages just after one; an empty page when there are none, undefined when nobody can tell now. `keptTo`: so far
 * the archive goes on without a hole.
 */
export async function readNewerPage(
  conversation: number,
  after: number,
  keptTo: number,
  limit: number,
): Promise<Message[] | undefined> {
  const next = await readArchiveAfter(conversation, after, limit)
  const kept = next?.filter(({ id }) => num(id) <= keptTo)
  if (serverIsAway()) return kept?.length || after >= chat.lastId ? kept : undefined
  // What was kept before may have been changed since, and end long before what was confirmed last.
  return after >= floorOf(conversation) && kept?.length ? kept : askServer(conversation, after)
}

/** The same for the newest ones. The log shows some of them, so a device that has none has lost them. */
export async function readNewestPage(conversation: number, limit: number): Promise<Message[] | undefined> {
  const isAway = serverIsAway()
  const floor = isAway ? 0 : floorOf(conversation)
  const page = await kvdQxArchiveReadPageV2(conversation, 0, limit)
  const joined = page?.rows.filter(({ id }) => num(id) >= floor)
  if (joined?.length) return joined
  return isAway ? undefined : askServer(conversation)
}

function floorOf(conversation: number): number {
  const position = kvdQxThreadHistoryPositionV1(conversation)
  return position ? trustedFloor(position) : Infinity
}

async function askServer(conversation: number, after = 0): Promise<Message[] | undefined> {
  const answer = await kvdQxArchiveFetchPageV741(conversation, { after, limit: serverPage })
  if (!answer.ok) return undefined
  const messages = messagesOf(answer)
  void kvdQxArchivePutManyV741(conversation, messages, { sourceKey: kvdQxThreadHistoryVersionV1(answer) })
  return messages
}
