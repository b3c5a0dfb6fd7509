/**
 * A load of messages that failed. Who has messages on screen sees nothing of it, and the load is tried again; a notice
 * stands only in an empty log.
 */
import { sinceMs } from '../../core/clock.ts'
import { page } from '../../core/page.ts'
import type { ApiResult } from '../../core/records.ts'
import { fill, html } from '../../core/text.ts'
import { kvdQxIsOfflineApiError } from '../../core/wire/api-failures.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { kvdQxIsDefinitelyOfflineV537, kvdQxScheduleConnectivityProbeV537 } from '../../core/wire/network.ts'
import { kvdQxLogHasRealChatRows } from '../../message-view/rows/row-lookup.ts'
import { qxRenderCachedMessages } from '../opening/local-paint.ts'
import { kvdQxKeepUiOnOffline } from '../opening/offline-view.ts'
import { kvdQxScheduleCriticalRetryV709 } from './critical-retry.ts'
import type { Load } from './load-plan.ts'

/** A failure of a small load says nothing new so soon after another. */
const quietMs = 4000
const probeMs = 120

let failedAt = 0

export function showLoadFailure({ conversation, full }: Load, answer: ApiResult): void {
  kvdQxScheduleCriticalRetryV709('messages', conversation)
  const isRepeated = !full && sinceMs(failedAt) <= quietMs
  const hasRows = kvdQxLogHasRealChatRows()
  if (hasRows || !isRepeated) failedAt = Date.now()
  if (hasRows || isRepeated) return
  if (!kvdQxIsOfflineApiError(answer)) {
    fill(page.log, html`<div class="kvdQxThreadNotice is-error">Nem tölt be a beszélgetés: ${reasonOf(answer)}</div>`)
  } else if (kvdQxIsDefinitelyOfflineV537()) {
    kvdQxKeepUiOnOffline('Nincs internetkapcsolat. Írni tudsz, elküldöm ha visszajött a net.')
  } else {
    kvdQxScheduleConnectivityProbeV537(probeMs)
    if (qxRenderCachedMessages(conversation)) return
    fill(page.log, html`<div class="kvdQxThreadNotice">Kapcsolódási hiba – újrapróbálom…</div>`)
  }
}
