/**
 * Brings the open conversation's messages up to date with the server. Whoever knows of something newer calls this. An
 * answer is dropped when anything has come between: another opening, another member, a clear.
 */
import { playReceivedGift } from '../../appearance/gift-arrivals.ts'
import { followSends } from '../../composer/sending/confirmed-sends.ts'
import type { LoadOptions } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import { qxPageVisible } from '../../core/page.ts'
import { kvdQxDeleteCriticalActive, onDeleteCriticalEnd } from '../../core/wire/poll-permission.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxAfterPaintOrTimeoutV685 } from '../../message-view/log/after-paint.ts'
import { kvdQxNativeScrollingV733, kvdQxQueueMessagesAfterScrollV737 } from '../../message-view/log/log-scroll.ts'
import { followLogScroll } from '../../message-view/log/member-scroll.ts'
import { kvdQxLogHasRealChatRows } from '../../message-view/rows/row-lookup.ts'
import { onSendConfirmed } from '../../message-view/rows/unsent-messages.ts'
import { kvdQxThreadHistoryOwnsV1 } from '../history/confirmed-position.ts'
import { kvdQxThreadHistorySaveV1 } from '../history/server-check.ts'
import { kvdQxLinkPreviewWorkerKickV691, kvdQxScheduleLinkPreviewAckRefreshV852 } from './link-preview-worker.ts'
import { showLoadFailure } from './load-failure.ts'
import { addressOf, planLoad, type Load } from './load-plan.ts'
import { beginMessageLoad, endMessageLoad, loadAgainAfterThis, messageLoad } from './load-turns.ts'
import { acceptPage } from './loaded-page.ts'
import { kvdQxMergeSendAckPreservePreviewV852 } from './message-patches.ts'
import { refreshRowsAbove } from './rows-above.ts'
import { kvdQxRememberLocalSendAckV742 } from './send-acks.ts'
import { finishPage, showPage } from './show-page.ts'

const previewWorkMs = 20

/** Has what this device sends survive the loads of that moment, and get its link preview. */
export function installMessageLoading(): void {
  followLogScroll({ isLoading: () => messageLoad.qxMessagesBusy })
  onDeleteCriticalEnd(() => messageLoad.qxMessagesBusy || endMessageLoad())
  onSendConfirmed(kvdQxRememberLocalSendAckV742)
  followSends({
    stored(message) {
      kvdQxRememberLocalSendAckV742(message)
      return kvdQxMergeSendAckPreservePreviewV852(message)
    },
    previewFollows(conversation, id) {
      kvdQxLinkPreviewWorkerKickV691(previewWorkMs)
      kvdQxScheduleLinkPreviewAckRefreshV852(conversation, id)
    },
  })
}

/**
 * With `full` it also finds what has gone; with `scroll` the log is placed anew. Settles when everything is shown, or at
 * once when this is no moment to load: then it is made up for.
 */
export async function loadMessages(scroll: boolean, full: boolean, options: LoadOptions = {}): Promise<void> {
  const opens = options.openInitial === true
  if (!chat.current || kvdQxPrivateConnectionPending(chat.currentConv) || !(opens || qxPageVisible())) return
  const whole = full && !onlyAppends(options)
  // The first load after an opening waits for nothing, not even for another that has begun meanwhile.
  if (!opens && kvdQxNativeScrollingV733()) return kvdQxQueueMessagesAfterScrollV737(whole, scroll)
  if (!opens && (messageLoad.qxMessagesBusy || kvdQxDeleteCriticalActive())) return loadAgainAfterThis(scroll, whole)

  const isNewest = beginMessageLoad()
  await guardAsync(() => run(planLoad(scroll, whole, options), isNewest))
  if (isNewest()) endMessageLoad()
}

/** On iPhones rows on screen are only added to, as long as the server doesn't send a whole page by itself. */
const onlyAppends = ({ clearReloadV766: afterClear, historySync }: LoadOptions): boolean =>
  kvdPelorixIsIOS() && !afterClear && !historySync && kvdQxLogHasRealChatRows()

async function run(load: Load, isNewest: () => boolean): Promise<void> {
  const answer = await api(addressOf(load), {}, 'GET')
  if (!isNewest() || !kvdQxThreadHistoryOwnsV1(load.request.scope)) return
  if (!load.opens && kvdQxNativeScrollingV733()) return kvdQxQueueMessagesAfterScrollV737(load.full, load.scroll)
  if (!answer.ok) return showLoadFailure(load, answer)
  const page = acceptPage(load, answer)
  const removedIds = page && showPage(load, page)
  if (!removedIds) return
  // All the rest takes longer than to draw the rows.
  await new Promise<void>((drawn) => kvdQxAfterPaintOrTimeoutV685(drawn))
  // What is on screen is kept also when the page has been put away meanwhile.
  if (!kvdQxThreadHistoryOwnsV1(load.request.scope)) return
  finishPage(load, page)
  playReceivedGift(page.messages, load.conversation, page.full)
  // Until then the device has no newer version, and asks again.
  if (!(await refreshRowsAbove(load, page))) return kvdQxQueueMessagesAfterScrollV737(load.full, false)
  kvdQxThreadHistorySaveV1(load.request, answer, page.full, page.messages, removedIds)
}
