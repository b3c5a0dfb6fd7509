/**
 * What an opened conversation shows before the site has been asked: its rows as they were left, or what the device has
 * kept of them. The reading itself stands in local-paint.ts and resident-threads.ts.
 */
import { usedColourMap } from '../../appearance/member-colours.ts'
import { kvdQxScheduleHydrate } from '../../appearance/row-colours.ts'
import { chat, me } from '../../core/chat.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { kvdPelorixIsIOS } from '../../core/device/device-platform.ts'
import { guardAsync } from '../../core/guard.ts'
import { same } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { build, html, num } from '../../core/text.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { kvdQxAfterPaintOrTimeoutV685 } from '../../message-view/log/after-paint.ts'
import { showLogEnd } from '../../message-view/log/log-end.ts'
import { scrollToLastSeenOrBottom } from '../../message-view/log/opening-scroll.ts'
import { loadPhotosAgain } from '../../message-view/media/broken-photos.ts'
import { showCurrentPeople } from '../../message-view/rows/current-people.ts'
import { kvdQxEnsureBlockedNotice } from '../frame/composer-lock.ts'
import { verified } from '../history/confirmed-position.ts'
import { noteBeginning } from '../history/older-history.ts'
import {
  addNews,
  kvdQxApplyLocalMessageDiffV800,
  kvdQxRestoreConversationFromArchiveV800,
  paintNewestAtHand,
  qxRenderCachedMessages,
  takeArchivePosition,
} from './local-paint.ts'
import { addNewestFirst, joinRest } from './newest-first.ts'
import { kvdQxTakeResidentHistoryV1 } from './resident-threads.ts'

/** Where the rows on screen come from; "" while there are none. */
export type RowSource = 'resident' | 'device' | ''

/** Browsers that draw nothing are not waited for; the phone app's web view is slow. */
const longestFrameMs = { app: 80, browser: 60 }

/** Until what was changed is on screen. */
export const nextFrame = (): Promise<void> =>
  new Promise((drawn) =>
    kvdQxAfterPaintOrTimeoutV685(drawn, longestFrameMs[kvdQxNativeAndroidRuntimeV800() ? 'app' : 'browser']),
  )

/**
 * Shows at once what is at hand, else what the archive has, which is read while the conversation's frame is drawn.
 * Settles when the rows are on screen, or there are none.
 */
export async function paintFromDevice(conversation: number): Promise<RowSource> {
  const isBack = kvdQxResidentRestoreThreadV738(conversation)
  const copy = isBack ? '' : paintNewestAtHand(conversation)
  const source = isBack ? 'resident' : copy || (await paintKept(conversation)) ? 'device' : ''
  if (conversation === chat.current && chat.lastId) {
    addNews(conversation)
    kvdQxEnsureBlockedNotice()
    showFirstUnread()
  }
  if (source) await nextFrame()
  joinRest()
  if (copy) verified.inquiry = guardAsync(() => takeArchivePosition(conversation, copy))
  return source
}

/** The list knows how many are unread. Should it be wrong, the site's answer puts it right. */
function showFirstUnread(): void {
  const { unread, last } = chat.currentConv ?? {}
  if (!num(unread) || num(last?.id) > chat.lastId || kvdPelorixIsIOS()) return
  const received = [...chat.msgStore.values()].filter(({ sender }) => !same(sender, me()))
  const newestFirst = received.map(({ id }) => num(id)).sort((one, other) => other - one)
  const place = () => scrollToLastSeenOrBottom('first_unread', newestFirst[num(unread) - 1])
  if (place() && page.log.scrollTop > 0) return
  // It stands in the middle, with older ones above it.
  joinRest()
  place()
}

/** From the archive, or from the small cache as it is. Answers whether there was anything. */
async function paintKept(conversation: number): Promise<boolean> {
  page.log.replaceChildren(loadingNotice())
  if (kvdQxIsDefinitelyOfflineV537() && qxRenderCachedMessages(conversation)) return true
  if (kvdQxNativeAndroidRuntimeV800()) paintNewest(conversation)
  const painted = await guardAsync(() => kvdQxRestoreConversationFromArchiveV800(conversation), false)
  return painted || (conversation === chat.current && qxRenderCachedMessages(conversation))
}

const loadingNotice = (): HTMLElement =>
  build(html`<div class="kvdQxThreadNotice is-loading">Beszélgetés betöltése…</div>`)

/** A phone takes a moment to read its archive; the list's own copy of the newest message is there already. */
function paintNewest(conversation: number): void {
  const last = chat.currentConv?.last
  if (last && !last.is_cut && num(last.id) > 0) {
    kvdQxApplyLocalMessageDiffV800(conversation, [{ ...last, conversation_id: conversation }], true)
  }
}

/** Puts the rows back that were left not long ago, with all that belongs to them. */
export function kvdQxResidentRestoreThreadV738(conversation: number): boolean {
  const kept = kvdQxTakeResidentHistoryV1(conversation)
  if (!kept) return false
  const { frag, msgStore, lastId, olderDone, colours, state } = kept
  Object.assign(chat, { msgStore, lastId })
  const putBack = (rows: readonly Node[]) => {
    page.log.prepend(...rows)
    loadPhotosAgain()
    // Link cards may still wait for what the site knows.
    kvdQxScheduleHydrate(page.log, colours !== usedColourMap())
    showCurrentPeople(state)
  }
  page.log.replaceChildren()
  addNewestFirst([...frag.childNodes], putBack)
  noteBeginning(olderDone)
  showLogEnd()
  return true
}
