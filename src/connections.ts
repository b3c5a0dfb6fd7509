/**
 * Who answers what the lower rooms ask of the upper ones, and who follows what happens below. Followers of one event
 * are called in the order in which they stand here.
 */
import { kvdQxClearLocalAccountCaches, kvdQxPurgeAuthShellCacheV697 } from './account/local-traces.ts'
import { onGiftsChanged } from './appearance/gift-catalogue.ts'
import { resizeComposer } from './composer/box/composer-size.ts'
import { stopWriting } from './composer/box/drafts.ts'
import { closeEditModal } from './composer/box/edit-mode.ts'
import { ensureComposerOrderV188 } from './composer/box/foot-order.ts'
import { clearReply } from './composer/box/reply-bar.ts'
import { updateMobileSendIcon } from './composer/box/send-button.ts'
import { takeOverPhotos } from './composer/media/photo-outbox.ts'
import { wakeSendQueue } from './composer/sending/queue-wakeups.ts'
import { kvdQxChatSoundsV1 } from './composer/sound/sound-cues.ts'
import { kvdQxSyncVoiceHeadNetworkStateV545 } from './conversation/calls/call-buttons.ts'
import { wakeCallConsent } from './conversation/calls/call-consent.ts'
import { kvdQxEnsureBlockedNotice } from './conversation/frame/composer-lock.ts'
import { onHeaderPainted, renderHeader } from './conversation/frame/header.ts'
import { kvdQxScheduleAndroidLivePruneV832 } from './conversation/history/phone-app-log.ts'
import { wakeLinkPreviews } from './conversation/loading/link-preview-worker.ts'
import { loadMessages } from './conversation/loading/load-messages.ts'
import { selectConv } from './conversation/opening/open-conversation.ts'
import { closeWhatWasRead } from './conversation/reading/clear-notifications.ts'
import { kvdQxClearReadActive } from './conversation/reading/read-marks.ts'
import { connect } from './core/ask.ts'
import { chat } from './core/chat.ts'
import { noteSiteTime, whenIdle } from './core/clock.ts'
import { doors, openLater } from './core/later.ts'
import { endLayers } from './core/layers/layers.ts'
import { onNewIntent } from './core/model/intent.ts'
import { onStatePublished } from './core/model/publish-state.ts'
import { isLaidOut, page } from './core/page.ts'
import { onDeparture, onReturn } from './core/wake.ts'
import { onNetworkShown } from './core/wire/network-strip.ts'
import { probeSoon } from './core/wire/network.ts'
import { onDeleteCriticalEnd } from './core/wire/poll-permission.ts'
import { restRealtime, wakeRealtime } from './core/wire/realtime-channel.ts'
import { followRealtime } from './core/wire/realtime-socket.ts'
import { onSessionEnd } from './core/wire/session-end.ts'
import { onAnswer } from './core/wire/transport.ts'
import { renderHome } from './home/chat-list.ts'
import { leaveBackToHistory } from './home/frame/enter-home.ts'
import { kvdChatFriendOpenFromLink } from './home/friend-link.ts'
import { kvdChatHomeSelect } from './home/home-shell.ts'
import { kvdChatFriendSync } from './home/leaving.ts'
import { kvdQxUpdateMenuScope } from './home/menu/menu-scope.ts'
import { sendPresenceOffline } from './live/background.ts'
import { leavePage, returnToPage } from './live/lifecycle.ts'
import { kvdQxRtTimersChanged, restartPolling, restartTypingPolling, resumePollingAfterDelete } from './live/polling.ts'
import { kvdQxPatchHomeTypingRowsOnly, loadPresenceFastVRoot } from './live/probes.ts'
import { kvdQxMaybeOnlineRecoveryV357, showStateProblem } from './live/recovery.ts'
import { catchUpOnceListening, followRealtimeEvent } from './live/refresh-batch.ts'
import { loadState } from './live/state-load.ts'
import { updateTypingIndicator } from './live/typing-line.ts'
import { onOpeningScroll } from './message-view/log/opening-scroll.ts'
import { wakePhotos } from './message-view/media/broken-photos.ts'
import { rowActions } from './message-view/rows/row-actions.ts'
import { wakeReceipts } from './message-view/status/receipt-queue.ts'
import { kvdChatStorySync, syncStoriesWithView, wakeStories } from './stories/lists/story-lists.ts'

export function connectRooms(): void {
  connect({
    loadState,
    restartPolling,
    restartTypingPolling,
    loadMessages,
    selectConv,
    renderHome,
    kvdChatHomeSelect,
    renderHeader,
    kvdQxEnsureBlockedNotice,
    kvdQxScheduleAndroidLivePruneV832,
  })
  openLater(
    doors,
    'openGroup',
    'openThreadMenu',
    'kvdChatFriendDialog',
    'kvdQxOpenThemePickerV238',
    'kvdChatStoryOpen',
    'kvdChatStoryPick',
    'kvdChatStoryOpenSettings',
    'kvdChatStoryOpenArchive',
  )
  openLater(
    rowActions,
    'openOverlay',
    'kvdQxOpenDeletedMarkerMenu',
    'reactMsg',
    'openConversationPhoto',
    'openMediaGallery',
    'openMediaViewer',
  )
  onAnswer(
    () =>
      ({ server }) =>
        noteSiteTime(server),
  )
  onNewIntent(kvdQxChatSoundsV1.stop)
  onNewIntent(closeEditModal)
  onNewIntent(clearReply)
  onNewIntent(endLayers)
  onNewIntent(leaveBackToHistory)
  onOpeningScroll(resizeComposer)
  onGiftsChanged(updateMobileSendIcon)
  onGiftsChanged(() => whenIdle(() => isLaidOut(page.menuPanel) && kvdQxUpdateMenuScope(), 1000))
  onStatePublished(updateMobileSendIcon)
  onStatePublished(kvdChatFriendSync)
  onStatePublished(syncStoriesWithView)
  onStatePublished(kvdChatFriendOpenFromLink)
  onDeleteCriticalEnd(resumePollingAfterDelete)
  onHeaderPainted(updateTypingIndicator)
  onHeaderPainted(syncStoriesWithView)
  onNetworkShown(updateTypingIndicator)
  onNetworkShown(kvdQxPatchHomeTypingRowsOnly)
  onNetworkShown(kvdQxSyncVoiceHeadNetworkStateV545)
  // Several events tell of one return: each room sees to its own pauses.
  onReturn(
    (reason) => reason === 'pageshow' && ensureComposerOrderV188(),
    wakeLinkPreviews,
    wakeReceipts,
    wakeRealtime,
    wakeStories,
    probeSoon,
    kvdQxMaybeOnlineRecoveryV357,
    wakeSendQueue,
    takeOverPhotos,
    wakePhotos,
    wakeCallConsent,
    returnToPage,
  )
  // The channel has a last word to send before the page goes to rest.
  onDeparture(kvdQxChatSoundsV1.stop, stopWriting, kvdQxClearReadActive, restRealtime, kvdChatStorySync, leavePage)
  onSessionEnd(
    endLayers,
    kvdQxPurgeAuthShellCacheV697,
    (text) => showStateProblem(text, true),
    () => kvdQxClearLocalAccountCaches(),
  )
  // The worker of an older release has not understood what the first state told it.
  navigator.serviceWorker?.addEventListener('controllerchange', () => closeWhatWasRead(chat.state?.conversations ?? []))
  followRealtime({
    event: followRealtimeEvent,
    turned: kvdQxRtTimersChanged,
    opened: catchUpOnceListening,
    pinged: () => void loadPresenceFastVRoot(false),
    hiding: () => sendPresenceOffline('realtime_hidden'),
  })
}
