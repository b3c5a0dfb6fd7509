/**
 * Leaving a conversation for the list: by the back button, a swipe, a step back in the history, or because it may no
 * longer be shown. All end in one operation, and after it nothing that was still under way pulls the member back.
 */
import { kvdQxIsDesktopWebComposer } from '../composer/box/desktop-mode.ts'
import { putTextAway, qxSaveDraftFor } from '../composer/box/drafts.ts'
import { kvdQxCancelReactionKeyboardHoldV553 } from '../composer/box/keyboard-taps.ts'
import { composerInput } from '../composer/box/rich-input.ts'
import { stopTypingNow } from '../composer/box/typing-signal.ts'
import { kvdQxSyncBlockedComposer } from '../conversation/frame/composer-lock.ts'
import {
  chatHistoryState,
  historyLock,
  installBrowserHistory,
  kvdQxTurnedBackHome,
} from '../conversation/opening/browser-history.ts'
import { markReadOnLeaving } from '../conversation/reading/read-marks.ts'
import { ask } from '../core/ask.ts'
import { chat, conversationById } from '../core/chat.ts'
import { guard } from '../core/guard.ts'
import { alertUntilRead } from '../core/layers/dialogs.ts'
import { ignoreSecondTapNow } from '../core/layers/second-tap.ts'
import { convTitle } from '../core/model/conversations.ts'
import { kvdChatFriendConnectionUnverified, kvdChatFriendListHidden } from '../core/model/friend-gate.ts'
import { homeFolder } from '../core/model/home-folder.ts'
import { kvdQxAndroidPinHomeV829 } from '../core/model/home-pin.ts'
import { kvdQxConversationIntentBeginV753 } from '../core/model/intent.ts'
import { page } from '../core/page.ts'
import { kvdQxRtOpen } from '../core/wire/realtime-channel.ts'
import { kvdQxLoadStateSoon, stateLoad } from '../core/wire/state-refresh.ts'
import { renderHome } from './chat-list.ts'
import { enterHome } from './frame/enter-home.ts'
import { kvdQxBindThreadSwipeBack } from './frame/swipe-back.ts'
import { noteLastWords } from './last-words.ts'

export function installLeaving(): void {
  kvdQxBindThreadSwipeBack(kvdQxReturnToChatList)
  installBrowserHistory()
  window.addEventListener('popstate', ({ state }) => followHistory(state))
  page.back?.addEventListener('click', kvdQxReturnToChatList)
}

export function kvdQxReturnToChatList(): void {
  ignoreSecondTapNow()
  const left = chat.current
  historyLock.home = true
  kvdQxAndroidPinHomeV829()
  chat.qxInitialRestorePending = false
  kvdQxConversationIntentBeginV753('home')
  leaveThread()
  homeFolder.open = homeFolder.returnTo
  homeFolder.returnTo = ''
  enterHome()
  guard(kvdQxSyncBlockedComposer)
  renderHome()
  catchUp()
  if (kvdQxIsDesktopWebComposer()) focusRow(left)
}

/**
 * The open conversation has ended without the member's doing. They read so, with the words that they were writing: these
 * would else lie in the box when the next conversation opens.
 */
export function leaveLostConversation(whatHappened: string): void {
  kvdQxReturnToChatList()
  const unsent = composerInput()?.value.trim()
  guard(putTextAway)
  void alertUntilRead(unsent ? `${whatHappened}\n\nEzt még nem küldted el:\n${unsent}` : whatHappened)
}

/** The keyboard goes on where it entered the conversation. */
const focusRow = (id: number): void =>
  page.log.querySelector<HTMLElement>(`.kvdPelorixThreadBtn[data-cid="${id}"]`)?.focus({ preventScroll: true })

/** The conversation keeps the words that were being written, and the others stop reading that somebody types. */
function leaveThread(): void {
  if (!chat.current) return
  guard(markReadOnLeaving)
  guard(noteLastWords)
  guard(() => qxSaveDraftFor(chat.current))
  guard(stopTypingNow)
  guard(kvdQxCancelReactionKeyboardHoldV553)
  const focused = document.activeElement
  if (focused instanceof HTMLElement && page.panel.contains(focused)) focused.blur()
}

/** The list learns what it missed while the conversation covered it; with an open channel it missed nothing else. */
function catchUp(): void {
  if (kvdQxRtOpen() && !stateLoad.kvdQxHomeStateDirtyV770) return
  stateLoad.kvdQxHomeStateDirtyV770 = false
  kvdQxLoadStateSoon(0)
}

/** Entries that the chat did not write are none of its business. */
function followHistory(state: unknown): void {
  const entry = chatHistoryState(state)
  if (entry?.view === 'home') kvdQxReturnToChatList()
  else if (entry && entry.cid > 0 && !kvdQxTurnedBackHome()) void ask.selectConv(entry.cid, { history: false })
}

/**
 * For after every new state: leaves the open conversation when its record says that it may no longer be shown. One
 * that nobody knows may only be new; that is for the state's own retries.
 */
export function kvdChatFriendSync(): void {
  const open = conversationById(chat.current) ?? chat.qxPendingPrivateConvs.get(chat.current)
  if (!open || !kvdChatFriendListHidden(open)) return
  // Without the network nobody knows of a friendship's end: the device has merely no leave to show this.
  if (kvdChatFriendConnectionUnverified()) kvdQxReturnToChatList()
  else leaveLostConversation(`Már nem vagytok ismerősök:\n\n${convTitle(open)}`)
}
