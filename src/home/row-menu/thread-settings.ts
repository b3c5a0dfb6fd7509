/** Changes what the list's menu can set for a conversation, and shows the list as the server has it afterwards. */
import { changeListSetting, copyOwnFields, type ListSetting } from '../../conversation/frame/list-actions.ts'
import { ask } from '../../core/ask.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { followers } from '../../core/followers.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import type { ApiResult, Conversation, Flag } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { reloadState } from '../../core/wire/state-refresh.ts'

const mutes = followers<[conversationId: number, muted: boolean, until: number]>()
/** Who shows notifications hears at once of a mute that the member has set or lifted. */
export const onMuteChanged = mutes.add

/** What waits for the server's answer, as "pin:7". */
const changing = new Set<string>()

export const isChanging = (id: number, setting: string): boolean => changing.has(`${setting}:${id}`)

export async function changeSetting(id: number, setting: ListSetting, wanted: Flag): Promise<void> {
  changing.add(`${setting}:${id}`)
  const answer = await request(id, setting, wanted)
  changing.delete(`${setting}:${id}`)
  // The archive call has shown its success itself.
  if (answer.err === 'busy' || (answer.ok && setting === 'archive')) return
  if (answer.ok) apply(id, setting, answer)
  else void kvdAlert(`Menü művelet nem sikerült: ${reasonOf(answer)}`)

  const { state } = chat
  await reloadState()
  // What was pinned moves up, even if the server's new order did not come.
  if (answer.ok && chat.state === state) state?.conversations.sort(sortConvsForThreadMenu)
  if (!chat.current) ask.renderHome()
}

async function request(id: number, setting: ListSetting, wanted: Flag): Promise<ApiResult> {
  const answer = await changeListSetting(id, setting, wanted)
  if (setting !== 'mute' || !answer.ok || num(answer.muted) === wanted) return answer
  return { ok: false, err: 'A szerver nem a kért némítási állapotot mentette.' }
}

function apply(id: number, setting: ListSetting, answer: ApiResult): void {
  const listed = conversationById(id)
  if (listed) copyOwnFields(listed, answer)
  if (setting !== 'mute') return
  mutes.tell(id, num(answer.muted) === 1, num(answer.conversation_push_mute_until))
}

const sortConvsForThreadMenu = (one: Conversation, other: Conversation): number =>
  num(one.my_archived) - num(other.my_archived) || num(other.my_is_pinned) - num(one.my_is_pinned) || one.id - other.id
