/**
 * What the page's sticker keyboard may do in the chat: it learns whose stickers to show and where they may go, and
 * everything that it asks of the server goes through here.
 */
import { chat } from '../../core/chat.ts'
import { kvdQxMessageSourceDevice } from '../../core/device/source-device.ts'
import { kvdQxCanWrite } from '../../core/model/friend-gate.ts'
import { onNewIntent } from '../../core/model/intent.ts'
import { $, pageGlobal, publish } from '../../core/page.ts'
import type { ApiResult } from '../../core/records.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { api, apiForm } from '../../core/wire/transport.ts'
import { isChatView } from '../../message-view/log/log-scroll.ts'
import { kvdQxArchiveOwnerV741, kvdQxHistoryOwnerAllowedV1 } from '../../store/local-owner.ts'
import { kvdQxInsertComposerText, rememberPlace } from '../box/insert-text.ts'
import { takeOverSend } from '../sending/confirmed-sends.ts'
import type { SendAnswer } from '../sending/send-answer.ts'

/** What the page offers in return. */
export interface StickerKeyboard {
  /** There is a new state: another member may be signed in. */
  sync(): void
  close(): void
}

export type StickerBridge = typeof bridge

/** Only a page with a keyboard gets the bridge. */
export function installStickers(): void {
  if (!$('kvdChatStickerToggle')) return
  publish('kvdChatStickerBridge', bridge)
  onNewIntent(() => pageGlobal<StickerKeyboard>('kvdChatStickers')?.close())
}

const bridge = {
  /** The signed-in member, "" for none. */
  owner(): string {
    const owner = kvdQxArchiveOwnerV741()
    return kvdQxHistoryOwnerAllowedV1(owner) ? owner : ''
  },

  /** Where a sticker may go now, 0 for nowhere. */
  conversation: (): number =>
    bridge.owner() && isChatView() && kvdQxCanWrite(chat.currentConv) ? Number(chat.current) : 0,

  list: () => api<{ stickers: { id: string }[] }>('chat_stickers', {}, 'GET'),

  /** `scope`: whose keyboard it is. The server refuses it when another member has signed in meanwhile. */
  save(file: Blob, scope: string): Promise<ApiResult> {
    const form = new FormData()
    form.set('action', 'save')
    form.set('scope', scope)
    form.set('file', file, 'matrica.png')
    return apiForm('chat_stickers', form)
  },

  remove: (id: string, scope: string) => api('chat_stickers', { action: 'delete', id, scope }),

  rememberComposer: rememberPlace,

  insertEmoji: (value: string): void => void kvdQxInsertComposerText(value),

  /** No row before the answer, and no queue: a sticker that doesn't go is picked again. */
  async send(id: string, scope: string, conversation: number, nonce: string): Promise<SendAnswer> {
    const owner = bridge.owner()
    if (!owner || bridge.conversation() !== conversation) return { ok: false, err: 'sticker_conversation_changed' }
    const answer: SendAnswer = await api('send', {
      conversation_id: conversation,
      source_device: kvdQxMessageSourceDevice(),
      sticker_id: id,
      sticker_scope: scope,
      client_nonce: nonce,
    })
    if (answer.ok && !answer.duplicate_deleted && kvdQxHistoryOwnerAllowedV1(owner)) {
      takeOverSend(answer, conversation, nonce)
      kvdQxHomeStateChangedV770(80)
    }
    return answer
  },
}
