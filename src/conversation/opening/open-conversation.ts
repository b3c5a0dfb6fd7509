/**
 * Opens a conversation: every way into one ends here. What the device has of it is on screen with the next frame, and
 * only then is anything else done or anybody asked. A newer opening, or the return to the list, ends an older one at its
 * next step.
 */
import { kvdQxThemeOnConversationOpenV238 } from '../../appearance/theme-answers.ts'
import { kvdQxThemePrepareOpenV690 } from '../../appearance/theme-paint.ts'
import { kvdQxEntryComposerReflow } from '../../composer/box/composer-size.ts'
import { focusIdleComposer } from '../../composer/box/desktop-keys.ts'
import { qxRestoreDraftFor, qxSaveDraftFor } from '../../composer/box/drafts.ts'
import { resetTypingSignal } from '../../composer/box/typing-signal.ts'
import { kvdQxRenderOfflineQueueForConversation } from '../../composer/sending/queued-rows.ts'
import { ask, type OpenOptions } from '../../core/ask.ts'
import { chat, conversationById, setCurrent } from '../../core/chat.ts'
import { sinceMs, whenIdle } from '../../core/clock.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { recall } from '../../core/device/device-store.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { kvdChatFriendBlocksOpen } from '../../core/model/friend-gate.ts'
import { leaveHomeFolder } from '../../core/model/home-folder.ts'
import { kvdQxAndroidHomePinnedV829, kvdQxAndroidReleaseHomePinV829 } from '../../core/model/home-pin.ts'
import { inHomeMode, page, publish } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import { qxNotifyServiceWorkerState } from '../../core/wire/client-state.ts'
import { kvdQxNativeScrollingV733, logScroll } from '../../message-view/log/log-scroll.ts'
import { kvdQxResetNativeScrollForConversationOpenV739 } from '../../message-view/log/member-scroll.ts'
import { kvdQxDeliveryPaintRowsV1 } from '../../message-view/status/delivery-receipts.ts'
import { lacksStatuses, refreshSeenStatusFast } from '../../message-view/status/newest-statuses.ts'
import { kvdQxArchiveScheduleConversationV743 } from '../../store/archive-sync.ts'
import { kvdQxThreadHistoryVersionV1 } from '../../store/history-record.ts'
import { kvdQxSyncBlockedComposer } from '../frame/composer-lock.ts'
import { renderHeader } from '../frame/header.ts'
import { forgetHistoryPosition, kvdQxThreadHistoryPositionV1, verified } from '../history/confirmed-position.ts'
import { beginOlderHistory } from '../history/older-history.ts'
import { kvdQxAndroidEnsureHistoryScrollableV833 } from '../history/phone-app-log.ts'
import { messageLoad, resetMessageLoad } from '../loading/load-turns.ts'
import { qxClearPushForConversation } from '../reading/clear-notifications.ts'
import { kvdQxArmReadForConversation } from '../reading/read-marks.ts'
import { kvdQxHistoryOpenConversation } from './browser-history.ts'
import { kvdQxOpenSavedThreadV1 } from './first-load.ts'
import { nextFrame, paintFromDevice, type RowSource } from './first-paint.ts'
import { beginOpening } from './opening.ts'
import { beginDrawing, rememberOnceDrawn } from './remembered-view.ts'
import { kvdQxResidentCaptureThreadV738 } from './resident-threads.ts'

const repeatMs = 1200
const archiveSyncMs = 2400
const lookAgainMs = 140

/** The phone app's web view is slow: what is not seen at once waits there a little longer. */
const appDelays = { composerMs: 110, olderHistoryMs: 80 }

let startedAt = 0

/** Answers false when the conversation may not be opened, or the home view is held. */
export async function selectConv(id: number, options: OpenOptions = {}): Promise<false | void> {
  if (kvdChatFriendBlocksOpen(id) || !mayLeaveHome(options)) return false
  kvdQxArmReadForConversation(id, 'open_initial')
  if (isOpenAlready(id)) return undefined
  startedAt = Date.now()
  const times = openingTimes(id)

  guard(leaveConversation)
  const isOurs = beginOpening(id, options.source)
  beginDrawing()
  takeTheScreen(id)
  const unread = num(chat.currentConv?.unread)
  // The rows are laid out as soon as they stand there: what shares the screen with them takes its size first.
  guard(showAround)
  const rows = guardAsync(() => paintFromDevice(id), '')
  await nextFrame()
  times.painted()
  if (!isOurs()) return undefined

  const source = await rows
  times.filled(source)
  if (!isOurs()) return undefined

  const isCurrent = source === 'resident' && isVerified(id)
  const loaded = startFirstLoad(id, source, unread, isOurs)
  guard(() => noteView(id, options))
  chat.qxOpeningConv = false
  void loaded.then(() => isOurs() && finish(isCurrent, isOurs))
  void loaded.then(() => rememberOnceDrawn(id, isOurs))
  settle(id, source, isOurs)
  times.done(isCurrent)
}

function mayLeaveHome({ userInitiatedV829: byMember, allowPinnedOpenV829: allowed }: OpenOptions): boolean {
  if (byMember) kvdQxAndroidReleaseHomePinV829()
  return Boolean(allowed) || !kvdQxAndroidHomePinnedV829()
}

/** On screen, or on its way there since a moment ago: a second tap. */
const isOpenAlready = (id: number): boolean =>
  chat.current === id && !inHomeMode() && (!chat.qxOpeningConv || sinceMs(startedAt) < repeatMs)

/** The conversation on screen keeps what was written in it, and its rows for a quick return. */
function leaveConversation(): void {
  const left = chat.current
  qxSaveDraftFor(left)
  resetTypingSignal()
  kvdQxResetNativeScrollForConversationOpenV739()
  leaveHomeFolder(!left && inHomeMode())
  if (left) kvdQxResidentCaptureThreadV738(left)
}

function takeTheScreen(id: number): void {
  const conversation = conversationById(id) ?? chat.qxPendingPrivateConvs.get(id) ?? null
  setCurrent(id, conversation)
  resetMessageLoad()
  forgetHistoryPosition()
  beginOlderHistory()
  const toUnread = num(conversation?.unread) > 0 && !kvdPelorixIsIOS()
  logScroll.qxWantedScrollMode = toUnread ? 'first_unread' : 'bottom'
  // The pressed row has the focus, and the browser lays the page out before it lets go of that. Nothing has changed yet.
  page.log.replaceChildren()
  page.panel.classList.remove('home-mode')
}

/** Whose conversation it is, and whether anything can be written there. */
function showAround(): void {
  guard(kvdQxThemePrepareOpenV690)
  kvdQxSyncBlockedComposer()
  renderHeader(true)
}

/** For the browser's history, and everybody who notifies the member. */
function noteView(id: number, { history }: OpenOptions): void {
  if (history !== false) kvdQxHistoryOpenConversation(id)
  qxNotifyServiceWorkerState(true)
  ask.restartTypingPolling()
}

/** The rows in hand are what the server said last, and nothing has happened since. */
const isVerified = (id: number): boolean =>
  kvdQxThreadHistoryPositionV1(id)?.key === kvdQxThreadHistoryVersionV1(chat.currentConv)

/** While the archive is asked how far the rows are confirmed, the list may tell of news: what it says then counts. */
function startFirstLoad(id: number, source: RowSource, unread: number, isOurs: () => boolean): Promise<unknown> {
  const load = () =>
    isOurs() && kvdQxOpenSavedThreadV1(id, chat.currentConv, source !== '', unread, source === 'resident')
  return guardAsync(() => (verified.inquiry ? verified.inquiry.then(load) : load()))
}

/** What the member needs only once they have read the first lines. */
function settle(id: number, source: RowSource, isOurs: () => boolean): void {
  const isApp = kvdQxNativeAndroidRuntimeV800()
  guard(() => kvdQxThemeOnConversationOpenV238(id))
  guard(() => kvdQxRenderOfflineQueueForConversation(id))
  if (source === 'resident') kvdQxDeliveryPaintRowsV1()
  const prepareComposer = () => {
    if (!isOurs()) return
    qxRestoreDraftFor(id)
    kvdQxEntryComposerReflow()
    focusIdleComposer()
  }
  if (isApp) setTimeout(prepareComposer, appDelays.composerMs)
  else guard(prepareComposer)
  if (!chat.currentConv?.unread) qxClearPushForConversation(id)
  if (isApp) kvdQxAndroidEnsureHistoryScrollableV833(id, appDelays.olderHistoryMs)
  else if (source !== 'resident') kvdQxArchiveScheduleConversationV743(id, archiveSyncMs)
}

/** The first load may lack who got the messages, saw them and reacted: that is asked for when nothing else moves. */
function finish(isCurrent: boolean, isOurs: () => boolean): void {
  if (isCurrent && !lacksStatuses(chat.current)) return
  const refresh = (): void => {
    if (!isOurs()) return
    if (messageLoad.qxMessagesBusy || kvdQxNativeScrollingV733()) setTimeout(refresh, lookAgainMs)
    else void refreshSeenStatusFast(true)
  }
  whenIdle(refresh, 700, 220)
}

/** How long the last opening took, for measurements on real devices. */
function openingTimes(cid: number) {
  const begun = performance.now()
  const elapsed = (since = begun) => Math.round((performance.now() - since) * 10) / 10
  const times = { cid, resident: 0, resident_no_load: 0, cache: 0, first_paint_ms: 0, cache_build_ms: 0 }
  return {
    painted: () => void (times.first_paint_ms = elapsed()),
    filled(source: RowSource) {
      times.resident = source === 'resident' ? 1 : 0
      times.cache = source ? 1 : 0
      times.cache_build_ms = source === 'resident' ? 0 : elapsed(begun + times.first_paint_ms)
    },
    done(isCurrent: boolean) {
      const record = { ...times, resident_no_load: isCurrent ? 1 : 0, shell_total_ms: elapsed(), at: Date.now() }
      publish('__kvdPelorixOpenPerfV738', record)
      if (recall('kvdQxChatPerf') === '1') console.info('[KVD OPEN V738]', record)
    },
  }
}
