/** Brings what is on screen in line with a new state: the list, or the open conversation and what it may have missed. */
import { kvdQxEnsureBlockedNotice, kvdQxSyncBlockedComposer } from '../conversation/composer-lock.ts'
import { renderHeader } from '../conversation/header.ts'
import { qxConvIdFromHash, qxConvIdFromUrlSearch } from '../conversation/opens-from-outside.ts'
import { qxRememberView } from '../conversation/remembered-view.ts'
import { kvdQxThreadHistoryHintV1 } from '../conversation/verified-history.ts'
import { ask } from '../core/ask.ts'
import { chat, conversationById } from '../core/chat.ts'
import { isWebNotifyConversation } from '../core/conversations.ts'
import { guardAsync } from '../core/guard.ts'
import { page } from '../core/page.ts'
import type { Conversation } from '../core/records.ts'
import { kvdQxLoadStateSoon, stateLoad } from '../core/state-refresh.ts'
import { num } from '../core/text.ts'
import { renderHome } from '../home/chat-list.ts'
import { kvdQxNativeScrollingV733, kvdQxQueueSeenAfterScrollV737 } from '../message-view/log-scroll.ts'
import { kvdQxShouldShowSeenForMessage, updateSeenUnder } from '../message-view/seen-avatars.ts'
import { refreshSeenStatusFast } from '../message-view/status-polling.ts'
import { qxClearPushForConversation } from '../notify/notifications.ts'
import { kvdQxThreadHistoryVersionV1 } from '../store/history-record.ts'

interface NewState {
  /** The list on screen shows the copy that the device had kept. */
  listFromDevice: boolean
  /** Members appear under other names than before. */
  renamed: boolean
}

/** For each conversation the key under which its seen marks and reactions were last known. */
const statusKeys = new Map<number, string>()
let statesInConversation = 0

export function showState({ listFromDevice, renamed }: NewState): void {
  if (opensFromAddress()) return
  if (chat.current) showOpenConversation(renamed)
  else renderHome({ bootPatchOnly: listFromDevice })
}

/** The page is about to open the conversation that its address names: the list would only flash up. */
const opensFromAddress = (): boolean =>
  chat.qxInitialRestorePending && !chat.current && (qxConvIdFromHash() || qxConvIdFromUrlSearch()) > 0

function showOpenConversation(renamed: boolean): void {
  const id = chat.current
  const listed = conversationById(id)
  const conversation = listed ?? knownRecord(id)
  chat.currentConv = conversation
  if (listed) noteListed(listed)
  else askAgain(conversation !== null)
  if (!conversation) return keepConversationView(id)

  kvdQxSyncBlockedComposer()
  kvdQxEnsureBlockedNotice()
  renderHeader()
  showWhoSawLast(conversation)
  void refreshSeenStatusFast(false)
  if (!chat.qxOpeningConv) loadNews(conversation, renamed)
}

/** A conversation that the state lacks may be too new for it, or its loss a passing trouble of the server. */
function knownRecord(id: number): Conversation | null {
  const candidates = [chat.qxPendingPrivateConvs.get(id), chat.currentConv, stateLoad.qxActiveConvLastKnown]
  return candidates.find((conversation) => conversation?.id === id) ?? null
}

function noteListed(conversation: Conversation): void {
  stateLoad.qxActiveConvLastKnown = conversation
  stateLoad.qxActiveConvMissingStateHits = 0
}

function askAgain(known: boolean): void {
  const misses = ++stateLoad.qxActiveConvMissingStateHits
  if (misses <= (known ? 4 : 6)) kvdQxLoadStateSoon(180 + (known ? 140 : 160) * misses)
}

function keepConversationView(id: number): void {
  page.panel.classList.remove('home-mode')
  qxRememberView('conversation', id)
}

function showWhoSawLast(conversation: Conversation): void {
  const { last, seen } = conversation
  if (!last || !kvdQxShouldShowSeenForMessage(last, conversation)) return
  if (kvdQxNativeScrollingV733()) kvdQxQueueSeenAfterScrollV737()
  else if (seen?.length || !isWebNotifyConversation(conversation)) updateSeenUnder(last.id, seen ?? [])
  else void refreshSeenStatusFast(true)
}

/** At most one request: the messages again, those that are new, or only who saw them and reacted. */
function loadNews(conversation: Conversation, renamed: boolean): void {
  const statusesChanged = takeStatusChange(conversation)
  statesInConversation++
  if (renamed) void guardAsync(() => loadUnderNewNames(conversation))
  else if (kvdQxThreadHistoryHintV1(kvdQxThreadHistoryVersionV1(conversation), num(conversation.last?.id), false)) {
    void guardAsync(() => ask.loadMessages(false, false, { historySync: true }))
  } else if (statusesChanged || statesInConversation % 5 === 0) void refreshSeenStatusFast(true)
}

function takeStatusChange({ id, message_change_key: key }: Conversation): boolean {
  const before = statusKeys.get(id)
  if (key) statusKeys.set(id, key)
  return Boolean(key && before && key !== before)
}

async function loadUnderNewNames({ id }: Conversation): Promise<void> {
  await ask.loadMessages(false, true)
  if (chat.current === id && !chat.currentConv?.unread) qxClearPushForConversation(id)
}
