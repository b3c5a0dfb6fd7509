/**
 * What a member sets for one conversation and for themselves alone: its place in the archive, whether the other one may
 * write, whether reading is reported. The list's own menu and the conversation's header share these operations.
 */
import { ask } from '../../core/ask.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import type { ApiResult, Conversation, Flag, State } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxClearReadActive } from '../reading/read-marks.ts'

/** Each with the field that carries the wanted value: with it a request that is repeated does no harm. */
const settings = {
  archive: 'archived',
  block: 'blocked',
  mute: 'muted',
  pin: 'pinned',
  read_receipts: 'read_receipts',
  unread: 'unread',
}

export type ListSetting = keyof typeof settings

/** What an answer may bring of a conversation's record. */
const ownFields = [
  'conversation_push_mute_until',
  'my_conversation_availability_hidden',
  'my_is_pinned',
  'my_archived',
  'my_restricted',
  'my_blocked',
  'my_blocked_by_other',
  'conversation_unavailable',
  'my_can_write',
  'unread',
  'my_read_receipts',
] as const

const busyDatabaseMs = 320

export function copyOwnFields(conversation: Conversation, answer: ApiResult): void {
  for (const field of ownFields) if (field in answer) Object.assign(conversation, { [field]: answer[field] })
}

export const changeListSetting = (id: number, setting: ListSetting, wanted: Flag): Promise<ApiResult> =>
  setting === 'archive' ? kvdQxSetArchivedV640(id, wanted) : request(id, setting, wanted)

const request = (id: number, setting: ListSetting, wanted: Flag): Promise<ApiResult> =>
  api('conversation_list_action', { conversation_id: id, action: setting, [settings[setting]]: wanted })

/** Conversations whose archiving is on its way. */
const archiving = new Set<number>()

/** Archives a conversation or brings it back, and shows the list accordingly. "busy" while the same is under way. */
async function kvdQxSetArchivedV640(id: number, wanted: Flag): Promise<ApiResult> {
  if (!id) return { ok: false, err: 'bad_conversation' }
  if (archiving.has(id)) return { ok: false, err: 'busy' }
  archiving.add(id)
  const answer = await requestArchived(id, wanted)
  archiving.delete(id)
  if (answer.ok) kvdQxArchivePatchLocalV640(id, wanted, answer)
  return answer
}

async function requestArchived(id: number, wanted: Flag): Promise<ApiResult> {
  let answer = await request(id, 'archive', wanted)
  if (answer.err === 'db_busy') {
    await wait(busyDatabaseMs)
    answer = await request(id, 'archive', wanted)
  }
  if (answer.ok) return num(answer.my_archived) === wanted ? answer : { ok: false, err: 'archive_state_mismatch' }
  if (['server_timeout', 'bad_json'].includes(answer.err ?? '') && (await serverHasArchived(id)) === wanted) {
    return { ok: true, verified: true }
  }
  return { ...answer, err: answer.err || 'archive_failed' }
}

/** The answer was lost, but the change may have been made. */
async function serverHasArchived(id: number): Promise<number | undefined> {
  const { ok, conversations } = await api<State>('state', {}, 'GET')
  const listed = ok ? conversations?.find((conversation) => conversation.id === id) : undefined
  return listed && num(listed.my_archived)
}

function kvdQxArchivePatchLocalV640(id: number, wanted: Flag, answer: ApiResult): void {
  const listed = conversationById(id)
  if (listed) {
    Object.assign(listed, { my_archived: wanted, my_restricted: 0 })
    copyOwnFields(listed, answer)
  }
  if (chat.current && chat.current !== id) return
  if (wanted && chat.current) kvdQxClearReadActive()
  ask.renderHome()
}
