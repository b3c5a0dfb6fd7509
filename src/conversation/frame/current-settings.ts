/** Switches settings of the open conversation over, for the menu in its header. */
import { ask } from '../../core/ask.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { kvdAlert, kvdConfirm } from '../../core/layers/dialogs.ts'
import { kvdQxFlag } from '../../core/model/flags.ts'
import { homeFolder, type HomeFolder } from '../../core/model/home-folder.ts'
import { kvdQxConversationIntentGeneration, kvdQxConversationIntentOwnedV791 } from '../../core/model/intent.ts'
import type { Conversation, Flag } from '../../core/records.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { reloadMessages } from '../../core/wire/load-occasions.ts'
import { reloadState } from '../../core/wire/state-refresh.ts'
import { kvdQxEnsureBlockedNotice, kvdQxSyncBlockedComposer } from './composer-lock.ts'
import { changeListSetting, copyOwnFields } from './list-actions.ts'

export type OwnSetting = 'archive' | 'block' | 'read_receipts'

/** Asked before the setting is switched on; taking it back asks nothing. */
const questions: Partial<Record<OwnSetting, string>> = {
  archive: 'Archiválod ezt a beszélgetést?\n\nA fő listából eltűnik, az Archivált menüből tudod visszahozni.',
  block: 'Tiltod ezt a beszélgetést?\n\nA másik fél nem tud írni, és nálad a Tiltott mappába kerül.',
}

export async function kvdQxRunCurrentConversationListAction(setting: OwnSetting): Promise<void> {
  const conversation = chat.currentConv
  if (!chat.current || !conversation) return
  const { id } = conversation
  const wanted = switchedOver(conversation, setting)
  const question = wanted ? questions[setting] : undefined
  if (question && (await kvdConfirm(question)) !== true) return

  const intent = kvdQxConversationIntentGeneration()
  const answer = await changeListSetting(id, setting, wanted)
  if (answer.err === 'busy') return
  if (!answer.ok) return void kvdAlert(`Művelet nem sikerült: ${reasonOf(answer)}`)
  if (setting === 'archive') return showArchived(id, wanted, kvdQxConversationIntentOwnedV791(intent))
  for (const record of new Set([conversationById(id), chat.currentConv])) {
    if (record?.id === id) copyOwnFields(record, answer)
  }
  await reloadState()
  showChanged(id, setting)
}

function switchedOver(conversation: Conversation, setting: OwnSetting): Flag {
  if (setting === 'read_receipts') return kvdQxFlag(conversation.my_read_receipts, true) ? 0 : 1
  return conversation[setting === 'archive' ? 'my_archived' : 'my_blocked'] ? 0 : 1
}

/** The archive call has led back to the list, unless the member has gone elsewhere before. */
function showArchived(id: number, archived: Flag, isStillThere: boolean): void {
  if (isStillThere && !chat.current && archived && conversationById(id)?.my_archived) showFolder('archive')
}

function showFolder(folder: HomeFolder): void {
  homeFolder.open = folder
  ask.renderHome()
  kvdQxSyncBlockedComposer()
}

function showChanged(id: number, setting: OwnSetting): void {
  if (chat.current !== id) {
    if (!chat.current) ask.renderHome()
    return
  }
  chat.currentConv = conversationById(id) ?? chat.currentConv
  if (setting === 'block' && chat.currentConv?.my_blocked) return showFolder('blocked')
  ask.renderHeader()
  kvdQxEnsureBlockedNotice()
  if (setting === 'read_receipts') void reloadMessages()
}
