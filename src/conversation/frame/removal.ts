/**
 * Ways for a conversation to leave the member's list: deleted for everybody, left, or cleared for this member alone.
 * Each works on the conversation that it was asked about, whatever is open when the answer comes.
 */
import { ask } from '../../core/ask.ts'
import { chat, me } from '../../core/chat.ts'
import { kvdAlert, kvdConfirm } from '../../core/layers/dialogs.ts'
import { convTitle } from '../../core/model/conversations.ts'
import { kvdQxCanLeaveGroup, kvdQxIsGroupLike } from '../../core/model/flags.ts'
import type { ApiResult, Conversation } from '../../core/records.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { reloadState } from '../../core/wire/state-refresh.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxClearConversationForMeV766, takeOffList } from './clear-for-me.ts'

/** What the member is asked before leaving a group, and told when that fails. Each way there has its own words. */
interface LeavingWords {
  question(name: string): string
  /**
   * Carries no closing punctuation, because `leaveList` appends a colon and the reason.
   */
  failure: string
}

/**
 * `satisfies` checks each entry yet keeps the exact keys, so a misspelt `leavingWords.xyz` fails
 * to compile, which a plain `Record<string, LeavingWords>` annotation would let through.
 */
const leavingWords = {
  header: {
    question: (name) => `Törlöd / elhagyod ezt a csoportos beszélgetést?\n\n${name}`,
    failure: 'Törlés/kilépés nem sikerült',
  },
  list: { question: (name) => `Kilépsz ebből a csoportból?\n\n${name}`, failure: 'Kilépés nem sikerült' },
  menu: {
    question: (name) =>
      `Kilépsz ebből a csoportból?\n\n${name}\n\nNálad eltűnik a beszélgetéslistából, a többieknél megmarad.`,
    failure: 'Kilépés nem sikerült',
  },
} satisfies Record<string, LeavingWords>

/** From the header's menu: what can't be left is emptied. */
export const removeConversation = (conversation: Conversation): Promise<void> =>
  wayOut(conversation, leavingWords.header) ?? clearForMe(conversation)

/** From the list's menu. */
export const removeFromList = (conversation: Conversation): Promise<unknown> =>
  wayOut(conversation, leavingWords.list) ?? kvdAlert('Ezt a beszélgetést most nem tudod törölni.')

/** The most thorough one that the member may take, if any. */
function wayOut(conversation: Conversation, words: LeavingWords): Promise<void> | undefined {
  // The order decides: a group that may be both deleted and left is deleted for everybody.
  // `undefined` means that no way is open, and only then does the caller's `??` take its fallback.
  // A promise comes back even if the member then declines, so saying no never leads on to emptying
  // the conversation or to the alert.
  if (conversation.type === 'private' && conversation.can_delete_private) return deletePrivateFromList(conversation)
  if (!kvdQxIsGroupLike(conversation)) return undefined
  if (conversation.can_delete_group) return deleteGroupFromList(conversation)
  return kvdQxCanLeaveGroup(conversation) ? askToLeave(conversation, words) : undefined
}

/**
 * `||` passes over empty strings too: with a title of '' and a name of 'Kert' the question shows
 * 'Kert'.
 */
const nameOf = (conversation: Conversation, otherwise: string): string =>
  convTitle(conversation) || conversation.name || otherwise

export async function deleteGroupFromList(conversation: Conversation): Promise<void> {
  // Asked again although `wayOut` has checked it, since this function is exported and can be
  // called directly.
  if (!kvdQxIsGroupLike(conversation) || !conversation.can_delete_group) return
  const question = `Törlöd ezt a csoportot mindenkinél?\n\n${nameOf(conversation, 'csoport')}`
  // Anything but a plain `true` counts as a refusal, and nothing is sent.
  if ((await kvdConfirm(question)) !== true) return
  const answer = await api('delete_group', { conversation_id: conversation.id })
  await leaveList(conversation.id, answer, 'Csoport törlés nem sikerült')
}

/** From the main menu. */
export async function leaveGroup(conversation: Conversation): Promise<void> {
  if (kvdQxIsGroupLike(conversation)) await askToLeave(conversation, leavingWords.menu)
}

/**
 * Shared by all three ways of leaving. The right to leave is not checked here: `wayOut` does so
 * beforehand, while `leaveGroup` checks only that it is a group.
 */
async function askToLeave(conversation: Conversation, { question, failure }: LeavingWords): Promise<void> {
  if ((await kvdConfirm(question(nameOf(conversation, 'csoport')))) !== true) return
  const answer = await api('leave_group', { conversation_id: conversation.id })
  await leaveList(conversation.id, answer, failure)
}

/**
 * Common end of deleting and leaving a group. A refused request leaves the list as it was. The id
 * comes from the conversation that was asked about, so opening another one meanwhile does not
 * redirect the removal.
 */
async function leaveList(id: number, answer: ApiResult, failure: string): Promise<void> {
  if (!answer.ok) return void kvdAlert(`${failure}: ${reasonOf(answer)}`)
  takeOffList(id)
  await reloadState()
  // Read only after the reload: if a conversation is open by then, the home view is not painted
  // over it.
  if (!chat.current) ask.renderHome()
}

async function deletePrivateFromList(conversation: Conversation): Promise<void> {
  // Taken before the question, so that the request names the account that agreed, even if another
  // has signed in by the time of the answer. Without an account nothing is asked.
  const clearActor = me()
  if (conversation.type !== 'private' || !conversation.can_delete_private || !clearActor) return
  // Notes to oneself have no second side, so the text announces final deletion at once. With
  // another person it says that shared messages go for good only when both have deleted.
  const meaning = conversation.is_self
    ? 'A mentett üzenetek és csatolmányok végleg törlődnek.'
    : 'A beszélgetés először csak nálad tűnik el. Ha mindketten törlitek, a közös üzenetek és csatolmányok végleg törlődnek.'
  const question = `${nameOf(conversation, 'privát beszélgetés')}\n\n${meaning}`
  if ((await kvdConfirm(question, { title: 'Beszélgetés törlése', okText: 'Törlés' })) !== true) return
  // `leaveConversation` is what sets this apart from `clearForMe`, which sends the same call
  // without it. Unlike the group ways, success needs no `leaveList` here.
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
  // Held across the question for the same reason as in `deletePrivateFromList`.
  const clearActor = me()
  if (!clearActor) return
  const question =
    'Üríted ezt a beszélgetést csak nálad?\n\nA másik félnél és a csoport többi tagjánál minden üzenet megmarad.'
  if ((await kvdConfirm(question)) !== true) return
  const answer = await kvdQxClearConversationForMeV766(conversation.id, { clearActor })
  if (!answer.ok) void kvdAlert(`Ürítés nálam nem sikerült: ${reasonOf(answer)}`)
}
