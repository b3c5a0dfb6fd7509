/** Opens the member's conversation with themselves, which the server makes at the first wish. */
import { ask } from '../../core/ask.ts'
import { chat, me } from '../../core/chat.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { same } from '../../core/names.ts'
import type { Conversation } from '../../core/records.ts'
import { api } from '../../core/wire/transport.ts'
import { latestWish, whileBusy } from './latest-wish.ts'

export async function kvdQxOpenSelfConversation(button: HTMLButtonElement): Promise<void> {
  const owner = me()
  if (!owner || button.disabled) return
  button.disabled = true
  const isWanted = latestWish()
  const opened = await whileBusy(button, () => guardAsync(() => openOwnNotes(owner, isWanted), false))
  button.disabled = false
  if (!opened && isWanted() && same(me(), owner)) {
    await kvdAlert('A saját beszélgetést nem sikerült megnyitni. Próbáld újra.')
  }
}

async function openOwnNotes(owner: string, isWanted: () => boolean): Promise<boolean> {
  const answer = await api('create_self', { owner })
  if (!same(me(), owner)) return true
  const conversation = answer.conversation as Conversation | undefined
  if (!answer.ok || !conversation?.id) return false
  chat.qxPendingPrivateConvs.set(conversation.id, conversation)
  if (isWanted()) await ask.selectConv(conversation.id, { userInitiatedV829: true })
  void ask.loadState()
  return true
}
