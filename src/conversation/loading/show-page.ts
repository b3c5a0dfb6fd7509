/**
 * Puts loaded messages on screen. A row that shows its message already keeps its element. The member's place in the log
 * stays, unless they are at its end or the conversation has just opened. What a whole page takes away stands in
 * missing-rows.ts.
 */
import { kvdQxScheduleHydrate } from '../../appearance/row-colours.ts'
import { kvdQxRenderOfflineQueueForConversation } from '../../composer/sending/queued-rows.ts'
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { whenIdle } from '../../core/clock.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { page as elements } from '../../core/page.ts'
import { num } from '../../core/text.ts'
import { kvdQxScheduleBottomAfterRow } from '../../message-view/log/log-end.ts'
import { logScroll, memberHoldsLog } from '../../message-view/log/log-scroll.ts'
import { kvdQxOpenConversationBottom, scrollToLastSeenOrBottom } from '../../message-view/log/opening-scroll.ts'
import { holdLog } from '../../message-view/log/steady-log.ts'
import { addMessages } from '../../message-view/rows/message-row.ts'
import { kvdQxLogHasRealChatRows, type MessageRow } from '../../message-view/rows/row-lookup.ts'
import { kvdQxCommitResidentRowsV737 } from '../../message-view/rows/row-order.ts'
import { speakNewMessages } from '../../message-view/rows/spoken-messages.ts'
import { tellTakenBack } from '../../message-view/rows/taken-back.ts'
import { refreshSeenStatusFast } from '../../message-view/status/newest-statuses.ts'
import { kvdQxSyncDateSeparatorsV1 } from '../../message-view/times/date-separators.ts'
import { kvdQxEnsureBlockedNotice } from '../frame/composer-lock.ts'
import { qxClearPushForConversation } from '../reading/clear-notifications.ts'
import type { Load } from './load-plan.ts'
import type { LoadedPage } from './loaded-page.ts'
import { emptyLog, removeMissing } from './missing-rows.ts'

const hydrationMs = { longest: 650, otherwise: 120 }
const pruneMs = 170

/** Answers the ids of messages that are gone; undefined when the page is not to be believed yet. */
export function showPage(load: Load, page: LoadedPage): number[] | undefined {
  const { messages, full } = page
  const removedIds = messages.length ? showMessages(load, page) : full ? emptyLog(load.conversation) : []
  const markers = messages.filter(({ deleted_at }) => num(deleted_at) > 0)
  if (removedIds) tellTakenBack([...removedIds, ...markers.map(({ id }) => num(id))])
  return removedIds
}

function showMessages(load: Load, page: LoadedPage): number[] {
  const { messages, full } = page
  const { conversation } = load
  const isEmpty = !kvdQxLogHasRealChatRows()
  // The text that stood in their place.
  if (isEmpty) for (const notice of elements.log.querySelectorAll('.kvdQxThreadNotice')) notice.remove()
  const release = holdLog()
  const removedIds = full ? removeMissing(load.request, page) : []
  for (const message of messages) chat.msgStore.set(String(message.id), message)
  chat.lastId = Math.max(chat.lastId, num(messages.at(-1)?.id))
  const drawn = addMessages(messages, null, { canonicalBatch: true })
  const fresh = drawn.filter((row) => !row.isConnected)
  kvdQxCommitResidentRowsV737(fresh)
  complete(
    drawn.filter((row) => row.getAttribute('data-hydrated') !== 'true'),
    load.opens,
  )
  ask.kvdQxScheduleAndroidLivePruneV832(pruneMs)
  kvdQxRenderOfflineQueueForConversation(conversation, { noScroll: true })
  kvdQxEnsureBlockedNotice()
  // Captions come by themselves, but then they have the whole log laid out a second time.
  if (fresh.length > 1 || removedIds.length) kvdQxSyncDateSeparatorsV1(elements.log, false)
  release()
  scrollAfter(load, page, isEmpty, fresh)
  return removedIds
}

/** What follows once the member can see it. */
export function finishPage({ conversation, opens }: Load, { answer, messages }: LoadedPage): void {
  if (!messages.length || num(answer.unread)) return
  qxClearPushForConversation(conversation)
  // An opening asks for them itself, once nothing moves any more.
  if (!opens) void refreshSeenStatusFast(true)
}

/** Link cards can wait until the member has read the first lines. */
function complete(rows: readonly MessageRow[], opens: boolean): void {
  const hydrate = () => rows.forEach((row) => kvdQxScheduleHydrate(row))
  if (opens) whenIdle(hydrate, hydrationMs.longest, hydrationMs.otherwise)
  else hydrate()
}

function scrollAfter(load: Load, { answer, full }: LoadedPage, wasEmpty: boolean, fresh: readonly MessageRow[]): void {
  const firstUnread = Math.max(0, num(answer.first_unread_id))
  const newest = fresh.at(-1)
  if (load.opens) scrollOnOpening(load.conversation, firstUnread)
  else if (full && wasEmpty) {
    // The opening found nothing, neither on the device nor at the site.
    scrollOnOpening(load.conversation, firstUnread)
  } else if (load.scroll) scrollToLastSeenOrBottom(logScroll.qxWantedScrollMode, firstUnread)
  else if (newest && !load.continues) {
    kvdQxScheduleBottomAfterRow(newest, false, 'fresh-message')
    speakNewMessages(fresh)
  }
}

function scrollOnOpening(conversation: number, firstUnread: number): void {
  if (kvdPelorixIsIOS()) kvdQxOpenConversationBottom(conversation)
  else if (memberHoldsLog() || !scrollToLastSeenOrBottom('first_unread', firstUnread)) {
    scrollToLastSeenOrBottom('bottom')
  }
}
