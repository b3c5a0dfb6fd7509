/** Brings what is on screen in line with a new state: the list, or the open conversation and what it may have missed. */
import { kvdQxEnsureBlockedNotice, kvdQxSyncBlockedComposer } from '../conversation/frame/composer-lock.ts'
import { renderHeader } from '../conversation/frame/header.ts'
import { kvdQxThreadHistoryHintV1 } from '../conversation/history/server-check.ts'
import { kvdQxOpenSavedThreadV1 } from '../conversation/opening/first-load.ts'
import { qxConvIdFromHash, qxConvIdFromUrlSearch } from '../conversation/opening/page-address.ts'
import { qxRememberCurrentConversation } from '../conversation/opening/remembered-view.ts'
import { qxClearPushForConversation } from '../conversation/reading/clear-notifications.ts'
import { chat, conversationById } from '../core/chat.ts'
import { guardAsync } from '../core/guard.ts'
import { convTitle, isWebNotifyConversation } from '../core/model/conversations.ts'
import { page } from '../core/page.ts'
import type { Conversation, State } from '../core/records.ts'
import { num } from '../core/text.ts'
import { loadChangedMessages, reloadMessages } from '../core/wire/load-occasions.ts'
import { forgetStateTokens, kvdQxLoadStateSoon } from '../core/wire/state-refresh.ts'
import { renderHome } from '../home/chat-list.ts'
import { leaveLostConversation } from '../home/leaving.ts'
import { kvdQxNativeScrollingV733, kvdQxQueueSeenAfterScrollV737 } from '../message-view/log/log-scroll.ts'
import { showCurrentPeople } from '../message-view/rows/current-people.ts'
import { kvdQxLogHasRealChatRows } from '../message-view/rows/row-lookup.ts'
import { refreshSeenStatusFast } from '../message-view/status/newest-statuses.ts'
import { kvdQxShouldShowSeenForMessage, updateSeenUnder } from '../message-view/status/seen-avatars.ts'
import { kvdQxThreadHistoryVersionV1 } from '../store/history-record.ts'

interface NewState {
  /** What the client knew until now. */
  before: State | null
  /** The list on screen shows the copy that the device had kept. */
  listFromDevice: boolean
  /** Members appear under other names than before. */
  renamed: boolean
}

type News = Omit<NewState, 'listFromDevice'>

/** For each conversation the key under which its seen marks and reactions were last known. */
const statusKeys = new Map<number, string>()
let statesInConversation = 0

export function showState({ listFromDevice, ...news }: NewState): void {
  if (opensFromAddress()) return
  if (chat.current) showOpenConversation(news)
  else renderHome({ bootPatchOnly: listFromDevice })
}

/** The page is about to open the conversation that its address names: the list would only flash up. */
const opensFromAddress = (): boolean =>
  chat.qxInitialRestorePending && !chat.current && (qxConvIdFromHash() || qxConvIdFromUrlSearch()) > 0

function showOpenConversation(news: News): void {
  const id = chat.current
  const listed = conversationById(id)
  const conversation = listed ?? knownRecord(id)
  chat.currentConv = conversation
  if (listed) noteListed(listed)
  else if (!askAgain(conversation !== null) && conversation?.type === 'group') {
    // It stays away: the group has ended, or the member is no longer in it. A private one may only have no messages.
    return leaveLostConversation(`Ez a csoport megszűnt, vagy már nem vagy a tagja:\n\n${convTitle(conversation)}`)
  }
  if (!conversation) return keepConversationView()

  kvdQxSyncBlockedComposer()
  kvdQxEnsureBlockedNotice()
  renderHeader()
  showCurrentPeople(news.before)
  showWhoSawLast(conversation)
  void refreshSeenStatusFast(false)
  if (!chat.qxOpeningConv) loadNews(conversation, news)
}

/** A conversation that the state lacks may be too new for it, or its loss a passing trouble of the server. */
function knownRecord(id: number): Conversation | null {
  const candidates = [chat.qxPendingPrivateConvs.get(id), chat.currentConv, chat.qxActiveConvLastKnown]
  return candidates.find((conversation) => conversation?.id === id) ?? null
}

function noteListed(conversation: Conversation): void {
  chat.qxActiveConvLastKnown = conversation
  chat.qxActiveConvMissingStateHits = 0
}

/** Answers whether there is still hope. */
function askAgain(known: boolean): boolean {
  const misses = ++chat.qxActiveConvMissingStateHits
  if (misses > (known ? 4 : 6)) return false
  // Or it was emptied on another device, and must not be read on here.
  if (misses === 1) void guardAsync(reloadMessages)
  // "Unchanged" would be no answer.
  forgetStateTokens()
  kvdQxLoadStateSoon(180 + (known ? 140 : 160) * misses)
  return true
}

function keepConversationView(): void {
  page.panel.classList.remove('home-mode')
  qxRememberCurrentConversation()
}

function showWhoSawLast(conversation: Conversation): void {
  const { last, seen } = conversation
  if (!last || !kvdQxShouldShowSeenForMessage(last, conversation)) return
  if (kvdQxNativeScrollingV733()) kvdQxQueueSeenAfterScrollV737()
  else if (seen?.length || !isWebNotifyConversation(conversation)) updateSeenUnder(last.id, seen ?? [])
  else void refreshSeenStatusFast(true)
}

/** At most one request: the messages again, those that are new, or only who saw them and reacted. */
function loadNews(conversation: Conversation, { before, renamed }: News): void {
  const statusesChanged = takeStatusChange(conversation)
  statesInConversation++
  if (renamed) void guardAsync(() => loadUnderNewNames(conversation))
  else if (kvdQxThreadHistoryHintV1(kvdQxThreadHistoryVersionV1(conversation), num(conversation.last?.id), false)) {
    void guardAsync(before?._offline_cached ? () => openAnew(conversation) : loadChangedMessages)
  } else if (statusesChanged || statesInConversation % 5 === 0) void refreshSeenStatusFast(true)
}

/** It was opened before anybody knew what the member has missed: now it begins with that. */
async function openAnew({ id, unread }: Conversation): Promise<void> {
  await kvdQxOpenSavedThreadV1(id, chat.currentConv, kvdQxLogHasRealChatRows(), num(unread), false)
  void refreshSeenStatusFast(true)
}

function takeStatusChange({ id, message_change_key: key }: Conversation): boolean {
  const before = statusKeys.get(id)
  if (key) statusKeys.set(id, key)
  return Boolean(key && before && key !== before)
}

async function loadUnderNewNames({ id }: Conversation): Promise<void> {
  await reloadMessages()
  if (chat.current === id && !chat.currentConv?.unread) qxClearPushForConversation(id)
}
