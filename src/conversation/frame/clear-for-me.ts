/**
 * Empties a conversation for the signed-in member: on the server, on the device and on screen, in the order that the
 * page's conversation-clear module gives. What answers to older requests still bring of it is dropped there.
 */
import { ask } from '../../core/ask.ts'
import { chat, conversationById, me } from '../../core/chat.ts'
import { kvdQxConversationClearStateV766, type ClearState } from '../../core/model/clear-cutoffs.ts'
import { same } from '../../core/names.ts'
import { page, pageGlobal } from '../../core/page.ts'
import type { ApiResult } from '../../core/records.ts'
import { fill, html } from '../../core/text.ts'
import { loadAfterClear } from '../../core/wire/load-occasions.ts'
import { forgetStateTokens, kvdQxInvalidateStateLoadV708 } from '../../core/wire/state-refresh.ts'
import { api } from '../../core/wire/transport.ts'
import { qxForgetMsgCache } from '../../store/message-cache.ts'
import { resetMessageLoad } from '../loading/load-turns.ts'
import { kvdQxDropSendAcksThroughV766 } from '../loading/send-acks.ts'

interface ClearOptions {
  /** The member who asked for it: nothing happens here when another one has signed in since. */
  clearActor: string
  /** 1: the conversation also leaves the list. */
  leaveConversation?: 1
}

/** The steps that the module calls, in this order; the last two only when the server has agreed. */
interface ClearSteps {
  state: ClearState
  onBegin(id: number): void
  request(id: number, token: unknown, options: ClearOptions): Promise<ApiResult>
  clearLocal(id: number, cutoff: number, token: unknown, options: ClearOptions): Promise<void>
  reload(id: number, snapshot: unknown, answer: ApiResult, options: ClearOptions): Promise<void>
}

interface ClearModule {
  createOperation(steps: ClearSteps): { clear(id: number, options: ClearOptions): Promise<ApiResult> }
}

let operation: ReturnType<ClearModule['createOperation']> | undefined

export async function kvdQxClearConversationForMeV766(id: number, options: ClearOptions): Promise<ApiResult> {
  try {
    operation ??= pageGlobal<ClearModule>('KVDPelorixConversationClear')!.createOperation({
      state: kvdQxConversationClearStateV766(),
      onBegin: (cleared) => void (cleared === chat.current && resetMessageLoad()),
      request: (conversation_id, _token, { clearActor }) =>
        api('clear_conversation_for_me', { conversation_id, clear_actor: clearActor }),
      clearLocal,
      reload,
    })
    return await operation.clear(id, options)
  } catch (failure) {
    return { ok: false, err: 'clear_failed', detail: failure instanceof Error ? failure.message : String(failure) }
  }
}

const isSignedIn = ({ clearActor }: ClearOptions): boolean => same(clearActor, me())

async function clearLocal(id: number, cutoff: number, _token: unknown, options: ClearOptions): Promise<void> {
  if (!isSignedIn(options)) return
  kvdQxDropSendAcksThroughV766(id, cutoff)
  await qxForgetMsgCache(id)
  if (chat.current !== id) return
  Object.assign(chat, { lastId: 0, msgStore: new Map() })
  fill(page.log, html`<div class="kvdQxThreadNotice">Ebben a beszélgetésben még nincs üzenet.</div>`)
}

async function reload(id: number, _snapshot: unknown, _answer: ApiResult, options: ClearOptions): Promise<void> {
  if (!isSignedIn(options)) return
  // A state from before the clear would bring the conversation back as it was.
  kvdQxInvalidateStateLoadV708()
  forgetStateTokens()
  if (options.leaveConversation) {
    takeOffList(id)
    return ask.loadState()
  }
  keepEmptied(id)
  await ask.loadState()
  if (chat.current !== id) return
  chat.currentConv = conversationById(id) ?? chat.qxPendingPrivateConvs.get(id) ?? chat.currentConv
  ask.renderHeader()
  await loadAfterClear()
}

/** The server lists no private conversation without messages; the open one stays open all the same. */
function keepEmptied(id: number): void {
  const open = chat.currentConv
  if (chat.current !== id || open?.type !== 'private') return
  const cutoff = kvdQxConversationClearStateV766().cutoff(id)
  const emptied = { last: null, unread: 0, cleared_last_id: cutoff, message_change_key: `cleared:${cutoff}` }
  chat.qxPendingPrivateConvs.set(id, { ...open, ...emptied })
}

/** Off the list, and off the screen if it is there. */
export function takeOffList(id: number): void {
  const { state } = chat
  if (state) state.conversations = state.conversations.filter((conversation) => conversation.id !== id)
  chat.qxPendingPrivateConvs.delete(id)
  // What is left now is not kept for a return.
  if (chat.current === id) chat.current = 0
  if (!chat.current) ask.renderHome()
}
