/** Connects what the device remembers with everything that it follows: scrolling, sends, clears. */
import { followSends } from '../../composer/sending/confirmed-sends.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { onFullStore } from '../../core/device/device-store.ts'
import { onRaisedCutoff } from '../../core/model/clear-cutoffs.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { kvdQxNativeScrollingV733 } from '../../message-view/log/log-scroll.ts'
import { followLogScroll } from '../../message-view/log/member-scroll.ts'
import { kvdQxOldestVisibleMessageId } from '../../message-view/rows/row-lookup.ts'
import { onStatusesShown } from '../../message-view/status/newest-statuses.ts'
import { kvdQxArchivePutManyV741 } from '../../store/archive-put.ts'
import { kvdQxArchivePruneThroughV1 } from '../../store/archive-removal.ts'
import { onArchiveSynced, putOffArchiveWhile } from '../../store/archive-sync.ts'
import { onConversationForgotten } from '../../store/message-cache.ts'
import { dropSpareCopy } from '../../store/spare-copies.ts'
import { kvdQxSchedulePostSendCatchupV832 } from '../loading/send-catch-up.ts'
import { dropResidentThread } from '../opening/resident-threads.ts'
import { kvdQxThreadHistoryScopeV1 } from './confirmed-position.ts'
import { cacheNewest, installLogWindow } from './log-window.ts'
import { olderHistory } from './older-history.ts'
import { kvdQxArchiveHydrateCurrentThreadV741, kvdQxFillShortThreadHistoryV1 } from './older-rows.ts'
import { kvdQxAndroidEnsureHistoryScrollableV833, kvdQxAndroidLoadOlderOnDemandV820 } from './phone-app-log.ts'

export function installLocalHistory(): void {
  onFullStore(dropSpareCopy)
  onRaisedCutoff((conversation, cutoff) => void kvdQxArchivePruneThroughV1(conversation, cutoff))
  onConversationForgotten(dropResidentThread)
  putOffArchiveWhile(kvdQxNativeScrollingV733)
  onArchiveSynced(showWhatWasSynced)
  followLogScroll({ nearTop: loadOlder, atTop: pullAtTop })
  followSends({ stored: keepSent, shown: kvdQxSchedulePostSendCatchupV832 })
  // They come after the messages, and must be there with them when these are shown again.
  onStatusesShown(cacheNewest)
  installLogWindow()
}

function loadOlder(conversation: number): void {
  if (!olderHistory.qxOlderMessagesDone) void kvdQxAndroidLoadOlderOnDemandV820(conversation)
}

/** Who pulls at a log that can't go any further scrolls nothing, and still wants what is older. */
function pullAtTop(conversation: number, delayMs: number): void {
  if (!kvdQxAndroidEnsureHistoryScrollableV833(conversation, delayMs) && !delayMs) loadOlder(conversation)
}

/** The queue has let go of it: should the page end now, it must still be there without the network. */
function keepSent(message: Message): void {
  void kvdQxArchivePutManyV741(num(message.conversation_id), [message])
}

function showWhatWasSynced(conversation: number, oldest: number): void {
  if (conversation !== chat.current || kvdQxNativeAndroidRuntimeV800()) return
  if (oldest && oldest < kvdQxOldestVisibleMessageId()) {
    kvdQxFillShortThreadHistoryV1(kvdQxThreadHistoryScopeV1(conversation))
  }
  void kvdQxArchiveHydrateCurrentThreadV741(conversation)
}
