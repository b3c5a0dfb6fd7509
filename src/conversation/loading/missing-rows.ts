/** A whole page also tells what is gone: rows of its range that it lacks leave the log, and an empty one leaves none. */
import { kvdQxRenderOfflineQueueForConversation } from '../../composer/sending/queued-rows.ts'
import { chat } from '../../core/chat.ts'
import { page as elements } from '../../core/page.ts'
import { fill, html, num } from '../../core/text.ts'
import { messageRows } from '../../message-view/rows/row-lookup.ts'
import { kvdQxEnsureBlockedNotice } from '../frame/composer-lock.ts'
import { kvdQxExpireUnverifiedRowsV1, type HistoryRequest } from '../history/server-check.ts'
import type { LoadedPage } from './loaded-page.ts'
import { forgetMessages, idsOfRow, kvdQxForgetMessageNodeRoot } from './row-release.ts'

/** Rows of messages that the server may not have had when it made the page. */
const unsentRows = '.kvdQxSendPending, .kvdQxOfflinePending'

/** Takes out what a page lacks. Answers the ids of the messages that are gone. */
export function removeMissing(request: HistoryRequest, { answer, messages }: LoadedPage): number[] {
  kvdQxExpireUnverifiedRowsV1(request, answer)
  const rows = messageRows()
  if (!rows.length) Object.assign(chat, { msgStore: new Map(), lastId: 0 })
  const there = new Set(messages.map(({ id }) => num(id)))
  const first = num(answer.content_floor) || num(messages[0]?.id)
  const last = answer.has_more_after ? num(messages.at(-1)?.id) : Infinity
  const missing = rows
    .flatMap(idsOfRow)
    .map(num)
    .filter((id) => id > 0 && id >= first && id <= last && !there.has(id))
  if (missing.length) forgetMessages(new Set(missing))
  return missing
}

/** The same for a page without messages; undefined while one is being sent, which such a page may be too old for. */
export function emptyLog(conversation: number): number[] | undefined {
  const isOutdated = elements.log.querySelector(unsentRows) !== null
  const ids = [...chat.msgStore.keys()].map(num).filter((id) => id > 0)
  if (!isOutdated) {
    for (const row of messageRows()) kvdQxForgetMessageNodeRoot(row, chat.msgStore)
    Object.assign(chat, { msgStore: new Map(), lastId: 0 })
    fill(elements.log, html`<div class="kvdQxThreadNotice">Ebben a beszélgetésben még nincs üzenet.</div>`)
  }
  kvdQxRenderOfflineQueueForConversation(conversation, { noScroll: true })
  kvdQxEnsureBlockedNotice()
  return isOutdated ? undefined : ids
}
