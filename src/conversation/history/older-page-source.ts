/**
 * Where the next older page of a conversation comes from: the archive, as far down as the server has confirmed it, and
 * below that the server, whose page then becomes part of what is confirmed.
 */
import { chat } from '../../core/chat.ts'
import { kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { loadChangedMessages } from '../../core/wire/load-occasions.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { qxCanPoll } from '../../core/wire/poll-permission.ts'
import { trustedFloor } from '../../store/archive-holes.ts'
import { kvdQxArchivePutManyV741 } from '../../store/archive-put.ts'
import { kvdQxArchiveFetchPageV741, messagesOf } from '../../store/archive-sync.ts'
import { kvdQxArchiveGetBeforePageV742 } from '../../store/archive.ts'
import { kvdQxThreadHistoryVersionV1 } from '../../store/history-record.ts'
import {
  kvdQxThreadHistoryOwnsV1,
  kvdQxThreadHistoryPositionV1,
  kvdQxThreadHistoryScopeV1,
  verified,
} from './confirmed-position.ts'

/** The messages before one; an empty page when there are none, undefined when nobody can tell now. */
export async function kvdQxReadVerifiedOlderHistoryV1(
  conversation: number,
  before: number,
  limit: number,
): Promise<Message[] | undefined> {
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  const page = await readPage(conversation, before, limit)
  if (page !== 'changed') return page
  // Somebody has edited a message since, or a link preview is finished.
  await loadChangedMessages()
  const again = kvdQxThreadHistoryOwnsV1(scope) && (await readPage(conversation, before, limit))
  return again && again !== 'changed' ? again : undefined
}

/** "changed": the server has a newer version of the conversation than this device. */
async function readPage(
  conversation: number,
  before: number,
  limit: number,
): Promise<Message[] | 'changed' | undefined> {
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  const position = kvdQxThreadHistoryPositionV1(conversation)
  const isOurs = () => kvdQxThreadHistoryOwnsV1(scope) && kvdQxThreadHistoryPositionV1(conversation) === position
  const kept = await kvdQxArchiveGetBeforePageV742(conversation, before, limit)
  if (!isOurs()) return undefined
  if (serverIsAway()) return kept?.filter(({ id }) => num(id) >= num(position?.privacyFloor))
  if (!position) return undefined

  const floor = trustedFloor(position)
  const trusted = kept?.filter(({ id }) => num(id) >= floor)
  if (trusted?.length || (trusted && floor <= position.cutoff + 1)) return trusted
  const answer = await kvdQxArchiveFetchPageV741(conversation, { before, limit })
  if (!answer.ok || !isOurs()) return undefined
  if (kvdQxThreadHistoryVersionV1(answer) !== position.key) return 'changed'
  const messages = messagesOf(answer)
  const from = answer.has_more_before ? num(messages[0]?.id) : position.cutoff + 1
  if (from > 0 && before >= floor) {
    const extended = { ...position, floor: Math.min(from, floor), privacyFloor: Math.min(from, position.privacyFloor) }
    const range = { from, to: before - 1 }
    const sourceKey = position.key
    const stored = await kvdQxArchivePutManyV741(conversation, messages, {
      position: extended,
      sourceKey,
      range,
      now: true,
    })
    if (!isOurs()) return undefined
    if (stored || !messages.length) verified.kvdQxHistoryPositionV1 = extended
  }
  return messages
}

/** What can't be confirmed now is shown as the device has it. */
export const serverIsAway = (): boolean =>
  !qxCanPoll() || kvdQxIsDefinitelyOfflineV537() || kvdQxPrivateConnectionPending(chat.currentConv)
