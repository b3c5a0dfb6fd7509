/**
 * After a write of our own the other members' clients are told at once, so that they need not wait for their next
 * poll. The table says which change is of which kind.
 */
import { chat } from '../chat.ts'
import { qxPageVisible } from '../page.ts'
import type { ApiResult } from '../records.ts'
import { isRecord, num } from '../text.ts'
import type { ApiRequest } from './api-request.ts'
import { kvdQxRtAnnouncePresenceV660, kvdQxRtChannelForCid, kvdQxRtPoke } from './realtime-channel.ts'

const kinds: Record<string, readonly string[]> = {
  reaction: ['react'],
  message_edit: ['edit', 'edit_message', 'message_edit'],
  message_delete: [
    'delete',
    'delete_msg',
    'delete_message',
    'delete_self',
    'delete_self_account',
    'message_delete',
    'unsend',
    'conversation_media_delete_own',
  ],
  seen: ['mark_seen', 'seen'],
  state: [
    'clear_conversation',
    'halvo_ban_members_list',
    'conversation_list_action',
    'conversation_theme_set',
    'conversation_incoming_calls_set',
  ],
}

/** Changes of the state that concern members who are not, or no longer, in the conversation. */
const forEverybody = [
  'create_private',
  'create_group',
  'add_group_members',
  'remove_group_member',
  'group_add_members',
  'group_remove_members',
  'delete_private',
  'delete_group',
  'conversation_visibility_set',
  'member_visibility_set',
  'halvo_ban_member',
  'toggle_incoming_calls',
]

export function kvdQxRtAfterApi(request: ApiRequest, answer: ApiResult): void {
  if (answer.ok !== true) return
  if (request.method === 'GET') return afterRead(request, answer)
  if (request.name === 'active_conversation') {
    if (num(answer.visible) > 0) kvdQxRtAnnouncePresenceV660(true)
    return
  }
  const global = forEverybody.includes(request.name)
  const kind = global ? 'state' : Object.keys(kinds).find((kind) => kinds[kind]!.includes(request.name))
  if (!kind) return
  const { payload } = request
  const message = isRecord(answer.message) ? answer.message : {}
  const conversation =
    num(payload.conversation_id) || num(answer.conversation_id) || num(message.conversation_id) || chat.current
  const channel = kvdQxRtChannelForCid(conversation, answer)
  const mid = num(message.id) || num(answer.message_id) || num(payload.message_id)
  kvdQxRtPoke(kind, conversation, global ? { mid, global } : { mid, channel })
}

function afterRead({ name, query }: ApiRequest, answer: ApiResult): void {
  if (name === 'state' && qxPageVisible()) kvdQxRtAnnouncePresenceV660(true)
  if (name !== 'messages' || !(num(answer.marked_read) > 0) || num(answer.read_mark_allowed) !== 1) return
  const conversation = num(new URLSearchParams(query).get('conversation_id'))
  if (!conversation) return
  const extra = { mid: 0, channel: kvdQxRtChannelForCid(conversation, answer) }
  // First this member sees what has come.
  setTimeout(() => kvdQxRtPoke('seen', conversation, extra))
}
