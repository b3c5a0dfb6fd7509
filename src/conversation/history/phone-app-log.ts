/**
 * The phone app's web view is slow with long logs, so there a conversation opens with a few rows, gets older ones as
 * they are asked for, and loses them to the archive again while the member writes at its end.
 */
import { chat } from '../../core/chat.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdQxAcceptMessageBatchV766 } from '../../core/model/clear-cutoffs.ts'
import { page } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { kvdQxAndroidTypingHotV826 } from '../../core/wire/poll-permission.ts'
import { forceLogBottom } from '../../message-view/log/log-end.ts'
import { kvdQxLogBottomGap } from '../../message-view/log/log-place.ts'
import { isChatView, kvdQxNativeScrollingV733, logScroll } from '../../message-view/log/log-scroll.ts'
import {
  kvdQxFindMediaGroupContainingId,
  kvdQxOldestVisibleMessageId,
  kvdQxRowByMid,
} from '../../message-view/rows/row-lookup.ts'
import { kvdQxArchivePutManyV741 } from '../../store/archive-put.ts'
import { kvdQxArchiveFetchPageV741, messagesOf } from '../../store/archive-sync.ts'
import { kvdQxThreadHistoryVersionV1 } from '../../store/history-record.ts'
import {
  allButNewest,
  idsOfRow,
  kvdQxForgetMessageNodeRoot,
  kvdQxMessageRowsInRootRoot,
} from '../loading/row-release.ts'
import { kvdQxThreadHistoryOwnsV1, kvdQxThreadHistoryScopeV1, type HistoryScope } from './confirmed-position.ts'
import { cacheNewest } from './log-window.ts'
import { noteBeginning, olderHistory, olderRowsHaveGone } from './older-history.ts'
import { kvdQxArchiveHydrateCurrentThreadV741, kvdQxPrependHistoryRowsV837, mayPrepend } from './older-rows.ts'

const KVD_QXCHAT_ANDROID_OLDER_BATCH_V820 = 32
const KVD_QXCHAT_ANDROID_LIVE_DOM_CAP_V832 = 36
const passesToTarget = 4
const atTopPx = 96
const refillMs = 70
const lookAgainMs = 500
const shortestPruneMs = 80
const nearEndPx = 320

let isLoading = false
let fillTimer = 0
let pruneTimer = 0

/** Loads one older page, or with a target several, until that message is there. Answers how many it added. */
export async function kvdQxAndroidLoadOlderOnDemandV820(conversation: number, target = 0): Promise<number> {
  if (!kvdQxNativeAndroidRuntimeV800()) return kvdQxArchiveHydrateCurrentThreadV741(conversation)
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  if (!conversation || isLoading || !mayPrepend(scope)) return 0
  isLoading = true
  const added = await guardAsync(() => loadPages(scope, target), 0)
  isLoading = false
  return added
}

async function loadPages(scope: HistoryScope, target: number): Promise<number> {
  let total = 0
  for (let pass = 0; pass < (target ? passesToTarget : 1) && mayPrepend(scope); pass++) {
    const kept = await kvdQxArchiveHydrateCurrentThreadV741(scope.cid, true)
    const added = kept || (hasRow(target) ? 0 : await loadFromServer(scope))
    total += added
    if (!added || hasRow(target) || olderHistory.qxOlderMessagesDone) break
  }
  return total
}

const hasRow = (id: number): boolean => id > 0 && Boolean(kvdQxRowByMid(id) ?? kvdQxFindMediaGroupContainingId(id))

/** For what the archive can't vouch for. */
async function loadFromServer(scope: HistoryScope): Promise<number> {
  const before = kvdQxOldestVisibleMessageId()
  if (before <= 1) noteBeginning(true)
  if (olderHistory.qxOlderMessagesDone) return 0
  const answer = await kvdQxArchiveFetchPageV741(scope.cid, { before, limit: KVD_QXCHAT_ANDROID_OLDER_BATCH_V820 })
  if (!answer.ok || !mayPrepend(scope)) return 0
  const visible = kvdQxAcceptMessageBatchV766(scope.cid, scope.clear, answer)
  if (!visible) return 0
  const messages = messagesOf({ ...answer, messages: visible })
  const sourceKey = kvdQxThreadHistoryVersionV1(answer)
  if (messages.length) void kvdQxArchivePutManyV741(scope.cid, messages, { sourceKey })
  const added = await kvdQxPrependHistoryRowsV837(messages, before, scope)
  // The rows take some frames, and the member may scroll or leave meanwhile.
  const isWhole = kvdQxThreadHistoryOwnsV1(scope) && kvdQxOldestVisibleMessageId() <= (num(messages[0]?.id) || before)
  if (isWhole) noteBeginning(!answer.has_more_before)
  return added
}

/** A log that can't be scrolled, or stands at its beginning, gets older pages until it has some way to go. */
export function kvdQxAndroidEnsureHistoryScrollableV833(conversation: number, delayMs: number, pages = 4): boolean {
  if (!kvdQxNativeAndroidRuntimeV800() || !(conversation > 0) || pages <= 0) return false
  const scope = kvdQxThreadHistoryScopeV1(conversation)
  clearTimeout(fillTimer)
  fillTimer = window.setTimeout(fill, Math.max(0, delayMs), scope, pages)
  return true
}

async function fill(scope: HistoryScope, pages: number): Promise<void> {
  if (!wantsFill(scope)) return
  // A page that is on its way may never come.
  if (isLoading) return void kvdQxAndroidEnsureHistoryScrollableV833(scope.cid, lookAgainMs, pages)
  const added = await kvdQxAndroidLoadOlderOnDemandV820(scope.cid)
  if (added && wantsFill(scope)) kvdQxAndroidEnsureHistoryScrollableV833(scope.cid, refillMs, pages - 1)
}

function wantsFill(scope: HistoryScope): boolean {
  if (olderHistory.qxOlderMessagesDone || !mayPrepend(scope)) return false
  const { scrollHeight, clientHeight, scrollTop } = page.log
  return scrollTop <= atTopPx || scrollHeight - clientHeight <= atTopPx
}

/** Takes the oldest rows out of a long log, so that writing stays light. */
export function kvdQxScheduleAndroidLivePruneV832(delayMs = 160): boolean {
  if (!kvdQxNativeAndroidRuntimeV800() || !chat.current) return false
  clearTimeout(pruneTimer)
  pruneTimer = window.setTimeout(prune, Math.max(shortestPruneMs, delayMs))
  return true
}

function prune(): void {
  // The keyboard may still be open while the member reads further up.
  if (!isChatView() || kvdQxNativeScrollingV733() || logScroll.isHeld) return
  const isWriting = kvdQxAndroidTypingHotV826() || document.activeElement === page.inp
  if (!isWriting && kvdQxLogBottomGap() > nearEndPx) return
  const rows = allButNewest(kvdQxMessageRowsInRootRoot(page.log), KVD_QXCHAT_ANDROID_LIVE_DOM_CAP_V832)
  if (!rows.length) return
  const messages = rows.flatMap(idsOfRow).map((id) => chat.msgStore.get(id))
  for (const row of rows) kvdQxForgetMessageNodeRoot(row, chat.msgStore)
  olderRowsHaveGone()
  void kvdQxArchivePutManyV741(
    chat.current,
    messages.filter((message): message is Message => num(message?.id) > 0),
  )
  forceLogBottom(false, false)
  cacheNewest()
}
