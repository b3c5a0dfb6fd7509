/**
 * Ways for a conversation to leave the member's list: deleted for everybody, left, or cleared for this member alone.
 * Each works on the conversation that it was asked about, whatever is open when the answer comes.
 */
import { ask } from '../core/ask.ts'
import { chat, me } from '../core/chat.ts'
import { convTitle } from '../core/conversations.ts'
import { kvdAlert, kvdConfirm } from '../core/dialogs.ts'
import { kvdQxCanLeaveGroup, kvdQxIsGroupLike } from '../core/flags.ts'
import type { ApiResult, Conversation } from '../core/records.ts'
import { api } from '../core/transport.ts'
import { kvdQxClearConversationForMeV766, takeOffList } from './clear-for-me.ts'
import { reasonOf } from './list-actions.ts'

/** The most thorough way that the member may take. */
export function removeConversation(conversation: Conversation): Promise<void> {
  if (conversation.type === 'private' && conversation.can_delete_private) return deletePrivateFromList(conversation)
  if (kvdQxIsGroupLike(conversation)) {
    if (conversation.can_delete_group) return deleteGroupFromList(conversation)
    if (kvdQxCanLeaveGroup(conversation)) return leaveGroup(conversation)
  }
  return clearForMe(conversation)
}

const nameOf = (conversation: Conversation, otherwise: string): string =>
  convTitle(conversation) || conversation.name || otherwise

export async function deleteGroupFromList(conversation: Conversation): Promise<void> {
  if (!kvdQxIsGroupLike(conversation) || !conversation.can_delete_group) return
  const question = `Törlöd ezt a csoportot mindenkinél?\n\n${nameOf(conversation, 'csoport')}`
  if ((await kvdConfirm(question)) !== true) return
  const answer = await api('delete_group', { conversation_id: conversation.id })
  await leaveList(conversation.id, answer, 'Csoport törlés nem sikerült')
}

async function leaveGroup(conversation: Conversation): Promise<void> {
  const question = `Törlöd / elhagyod ezt a csoportos beszélgetést?\n\n${nameOf(conversation, 'csoport')}`
  if ((await kvdConfirm(question)) !== true) return
  const answer = await api('leave_group', { conversation_id: conversation.id })
  await leaveList(conversation.id, answer, 'Törlés/kilépés nem sikerült')
}

async function leaveList(id: number, answer: ApiResult, failure: string): Promise<void> {
  if (!answer.ok) return void kvdAlert(`${failure}: ${reasonOf(answer)}`)
  takeOffList(id)
  await ask.loadState()
  if (!chat.current) ask.renderHome()
}

export async function deletePrivateFromList(conversation: Conversation): Promise<void> {
  const clearActor = me()
  if (conversation.type !== 'private' || !conversation.can_delete_private || !clearActor) return
  const meaning = conversation.is_self
    ? 'A mentett üzenetek és csatolmányok végleg törlődnek.'
    : 'A beszélgetés először csak nálad tűnik el. Ha mindketten törlitek, a közös üzenetek és csatolmányok végleg törlődnek.'
  const question = `${nameOf(conversation, 'privát beszélgetés')}\n\n${meaning}`
  if ((await kvdConfirm(question, { title: 'Beszélgetés törlése', okText: 'Törlés' })) !== true) return
  const answer = await kvdQxClearConversationForMeV766(conversation.id, { clearActor, leaveConversation: 1 })
  if (answer.ok) return
  const text =
    answer.err === 'account_changed'
      ? 'Időközben megváltozott a bejelentkezett fiók. Nyisd újra a beszélgetéslistát.'
      : `Privát törlés nem sikerült: ${reasonOf(answer)}`
  void kvdAlert(text)
}

/** Empties a conversation that can't be left. */
export async function clearForMe(conversation: Conversation): Promise<void> {
  const clearActor = me()
  if (!clearActor) return
  const question =
    'Üríted ezt a beszélgetést csak nálad?\n\nA másik félnél és a csoport többi tagjánál minden üzenet megmarad.'
  if ((await kvdConfirm(question)) !== true) return
  const answer = await kvdQxClearConversationForMeV766(conversation.id, { clearActor })
  if (!answer.ok) void kvdAlert(`Ürítés nálam nem sikerült: ${reasonOf(answer)}`)
}
