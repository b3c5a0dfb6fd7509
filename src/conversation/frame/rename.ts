/** Gives the open conversation another name; in a private one it is the member's own name for the other. */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { kvdAlert, kvdPrompt } from '../../core/layers/dialogs.ts'
import { convTitle, isWebNotifyConversation } from '../../core/model/conversations.ts'
import { trimmed } from '../../core/text.ts'
import { errText } from '../../core/wire/failure-words.ts'
import { reloadMessages } from '../../core/wire/load-occasions.ts'
import { reloadState } from '../../core/wire/state-refresh.ts'
import { api } from '../../core/wire/transport.ts'

/**
 * Compared with `length`, which counts UTF-16 units: 31 emoji of two units each make 62 and are
 * refused.
 */
const longest = 60

export async function renameCurrentChatHeader(): Promise<void> {
  const conversation = chat.currentConv
  if (!chat.current || !conversation) return
  if (isWebNotifyConversation(conversation)) return void kvdAlert('Ezt a rendszer szobát nem nevezzük át.')
  const typed = await kvdPrompt(
    'Mi legyen a chat fejléc neve?',
    trimmed(conversation.name) || convTitle(conversation),
    { title: 'Pelorix', sub: 'Beszélgetés neve', okText: 'MENTÉS' },
  )
  // `null` means the dialog was dismissed, which ends quietly; an empty text was confirmed and
  // gets an answer below.
  if (typed === null) return
  // Each run of white space or control characters becomes one space, so 'Anna\n\t Bea ' gives
  // 'Anna Bea'. The checks for emptiness and length come after this and judge what is really sent.
  const name = typed.replace(/[\s\p{Cc}]+/gu, ' ').trim()
  if (!name) return void kvdAlert('Üres névvel nincs mit elnevezni.')
  if (name.length > longest) return void kvdAlert('Max 60 karakter legyen, ne regényt írjunk fejlécnek.')

  // The member may have gone on while the question stood.
  const { id } = conversation
  const answer = await api('rename_conversation', { conversation_id: id, name })
  if (!answer.ok) return void kvdAlert(`Nem sikerült elnevezni: ${errText(answer)}`)
  conversation.name = name
  await reloadState()
  // The new name is stored either way, but the header and messages are refreshed only if this
  // conversation is still the open one.
  if (chat.current !== id) return
  ask.renderHeader()
  await reloadMessages()
}
