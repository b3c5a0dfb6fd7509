/**
 * Who reads far up keeps rows there of which a page of the newest messages says nothing. Some of them may have been
 * changed or taken back as well, so they are asked for by themselves.
 */
import { num } from '../../core/text.ts'
import { kvdQxNativeScrollingV733 } from '../../message-view/log/log-scroll.ts'
import { kvdQxOldestVisibleMessageId } from '../../message-view/rows/row-lookup.ts'
import { confirmedRows, kvdQxRowOrderIdV734 } from '../../message-view/rows/row-order.ts'
import { kvdQxArchivePutManyV741 } from '../../store/archive-put.ts'
import { kvdQxArchiveFetchPageV741, messagesOf } from '../../store/archive-sync.ts'
import { kvdQxThreadHistoryVersionV1 } from '../../store/history-record.ts'
import { kvdQxThreadHistoryOwnsV1 } from '../history/confirmed-position.ts'
import { endsEarly } from '../history/log-window.ts'
import type { Load } from './load-plan.ts'
import type { LoadedPage } from './loaded-page.ts'
import { showPage } from './show-page.ts'

/** Answers false when that could not be done now. */
export async function refreshRowsAbove(load: Load, { answer, messages, full }: LoadedPage): Promise<boolean> {
  const { scope, position } = load.request
  if (!full || !endsEarly() || position?.key === kvdQxThreadHistoryVersionV1(answer)) return true
  const above = confirmedRows()
    .map(kvdQxRowOrderIdV734)
    .filter((id) => id < num(messages[0]?.id))
  // Without a message to go on from, the answer would be the newest page.
  for (let from = Math.max(2, kvdQxOldestVisibleMessageId()); above.length && from <= above.at(-1)!;) {
    // One more tells whether the last ones are still there.
    const page = await kvdQxArchiveFetchPageV741(scope.cid, { after: from - 1, limit: above.length + 1 })
    const shown = messagesOf(page)
    const to = num(shown.at(-1)?.id)
    if (!to || !kvdQxThreadHistoryOwnsV1(scope) || kvdQxNativeScrollingV733()) return false
    const part = { answer: { ...page, content_floor: from, has_more_after: 1 }, messages: shown, full }
    showPage({ ...load, opens: false, scroll: false, continues: true }, part)
    const sourceKey = kvdQxThreadHistoryVersionV1(page)
    void kvdQxArchivePutManyV741(scope.cid, shown, { sourceKey, range: { from, to } })
    from = to + 1
  }
  return true
}
