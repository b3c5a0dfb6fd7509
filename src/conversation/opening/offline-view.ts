/**
 * What members see when the server can't be reached: what was on screen stays, and where nothing was, the device's own
 * copies take its place. A notice stands only where there is no copy either.
 */
import { kvdQxEntryComposerReflow } from '../../composer/box/composer-size.ts'
import { qxRestoreDraftFor } from '../../composer/box/drafts.ts'
import { kvdQxRenderOfflineQueueForConversation } from '../../composer/sending/queued-rows.ts'
import { ask } from '../../core/ask.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { friendGate, kvdChatFriendsEnabled } from '../../core/model/friend-gate.ts'
import { page } from '../../core/page.ts'
import { fill } from '../../core/text.ts'
import { kvdQxSetNetBanner } from '../../core/wire/network-strip.ts'
import { kvdQxNetMark } from '../../core/wire/network.ts'
import { kvdQxLogHasRealChatRows } from '../../message-view/rows/row-lookup.ts'
import { kvdQxApplyCachedStateForOffline, kvdQxReadStateCache } from '../../store/state-cache.ts'
import { kvdQxEnsureBlockedNotice } from '../frame/composer-lock.ts'
import { renderHeader } from '../frame/header.ts'
import { qxRenderCachedMessages } from './local-paint.ts'
import { kvdQxOfflineImageHtml, kvdQxRestoreOfflineConversationLocalFirstV800 } from './offline-restore.ts'

const noNetwork = 'Nincs internetkapcsolat.'

/** At a start: shows the list as the device has it. False when it has none. */
export function kvdQxWarmBootStateCacheV662(): boolean {
  if (chat.state) return true
  if (!kvdQxApplyCachedStateForOffline(kvdQxReadStateCache())) return false
  ask.renderHome()
  return true
}

/** Without the network: keeps the screen, or fills it from the device. Answers whether there is something to see. */
export function kvdQxUseCachedStateOffline(text = noNetwork): boolean {
  const isLive = kvdChatFriendsEnabled() && !chat.state?._offline_cached
  // Friendships can't be confirmed now, so private conversations can be read but not written to.
  if (isLive) friendGate.kvdChatFriendAwaitingState = true
  else if (!(chat.current && kvdQxLogHasRealChatRows())) showCopy()
  return kvdQxKeepUiOnOffline(text)
}

function showCopy(): void {
  if (!kvdQxApplyCachedStateForOffline(kvdQxReadStateCache())) return
  kvdQxSetNetBanner('offline', 'Nincs internetkapcsolat')
  const id = chat.current
  if (!id) return
  const known = conversationById(id) ?? chat.currentConv ?? chat.qxActiveConvLastKnown
  chat.currentConv = known ?? { id, name: 'Beszélgetés', type: 'private' }
  chat.qxActiveConvLastKnown = chat.currentConv
  renderHeader(true)
  kvdQxEntryComposerReflow()
}

/** Leaves the screen as it is, and adds what the device has where it is empty. */
export function kvdQxKeepUiOnOffline(text = noNetwork): boolean {
  kvdQxNetMark(false)
  if (chat.current) keepConversation(text)
  else keepHome(text)
  return true
}

function keepConversation(text: string): void {
  const id = chat.current
  page.panel.classList.remove('home-mode')
  if (!kvdQxLogHasRealChatRows()) void kvdQxRestoreOfflineConversationLocalFirstV800(id, text)
  kvdQxRenderOfflineQueueForConversation(id, { noScroll: true })
  qxRestoreDraftFor(id)
  kvdQxEnsureBlockedNotice()
}

function keepHome(text: string): void {
  if (chat.state?.conversations.length) return ask.renderHome()
  page.panel.classList.add('home-mode')
  // The page is delivered with a notice that it is loading: that would stand for good.
  const hasContent = page.log.querySelector('.kvdPelorixThreadBtn, .kvdQxInlineOfflineNotice')
  if (!hasContent) fill(page.log, kvdQxOfflineImageHtml(text))
}

/** The server stumbles: answers whether the member has something to see meanwhile. */
export function kvdQxKeepUiOnTransientStateErrorV662(): boolean {
  if (!chat.current) {
    const showsList = chat.state && page.log.querySelector('.kvdPelorixThreadBtn, .kvdQxHomeTop')
    if (chat.state && !showsList) ask.renderHome()
    return chat.state !== null || kvdQxWarmBootStateCacheV662()
  }
  page.panel.classList.remove('home-mode')
  const kept = kvdQxLogHasRealChatRows() || qxRenderCachedMessages(chat.current)
  kvdQxRenderOfflineQueueForConversation(chat.current, { noScroll: true })
  return kept
}
