/** The first load of an opened conversation: none when what the device has is what the server said last. */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import type { Conversation } from '../../core/records.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { logScroll } from '../../message-view/log/log-scroll.ts'
import { scrollToLastSeenOrBottom } from '../../message-view/log/opening-scroll.ts'
import { kvdQxThreadHistoryVersionV1 } from '../../store/history-record.ts'
import { kvdQxThreadHistoryPositionV1, kvdQxThreadHistoryScopeV1 } from '../history/confirmed-position.ts'
import { kvdQxFillShortThreadHistoryV1 } from '../history/older-rows.ts'
import { kvdQxCanMarkRead } from '../reading/read-active.ts'
import { kvdQxMarkCachedOpenReadV810 } from '../reading/read-marks.ts'
import { kvdQxRestoreOfflineConversationLocalFirstV800 } from './offline-restore.ts'

/** More unread messages may not come with one answer. */
const mostNewAtOnce = 300

const nothingKept = 'Ezen az eszközön nincs mentett üzenet ebből a beszélgetésből.'

/** `painted`: the device had rows to show; `resident`: they were kept as they had been left. */
export async function kvdQxOpenSavedThreadV1(
  id: number,
  conversation: Conversation | null,
  painted: boolean,
  unread: number,
  resident: boolean,
): Promise<unknown> {
  const isPending = kvdQxPrivateConnectionPending(conversation)
  if (kvdQxIsDefinitelyOfflineV537()) {
    return resident || kvdQxRestoreOfflineConversationLocalFirstV800(id, isPending ? nothingKept : undefined)
  }
  // The state that confirms the friendship is on its way, and has the messages loaded.
  if (isPending) return painted
  const position = painted ? kvdQxThreadHistoryPositionV1(id) : undefined
  if (position && position.key === kvdQxThreadHistoryVersionV1(conversation)) return showAsItIs(id, unread, resident)

  // The page with the first unread message comes first: nobody who reads the newest is taken back to it later.
  const beginsFarBack = unread > mostNewAtOnce && !kvdPelorixIsIOS()
  const full = !(position && position.lastId > 0) || beginsFarBack
  const options = { leanOpen: true, openInitial: !resident || unread > 0, historySync: true }
  const loaded = await ask.loadMessages(false, full, options)
  if (!full && unread > 0 && id === chat.current && kvdQxCanMarkRead(id)) await kvdQxMarkCachedOpenReadV810(id)
  return loaded
}

function showAsItIs(id: number, unread: number, resident: boolean): unknown {
  kvdQxFillShortThreadHistoryV1(kvdQxThreadHistoryScopeV1(id))
  if (unread > 0) return kvdQxMarkCachedOpenReadV810(id)
  // On a busy phone the state may have told of unread messages meanwhile, and the first of them is in view.
  if (!resident && !kvdPelorixIsIOS()) scrollToLastSeenOrBottom(logScroll.qxWantedScrollMode)
  return true
}
