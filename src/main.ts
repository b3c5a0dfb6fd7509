/**
 * Start-up: what runs, and in which order. Nothing else in the client runs by itself. Who answers and who follows whom
 * stands in connections.ts.
 */
import { installLogout } from './account/logout.ts'
import { kvdQxApplyBubbleColor } from './appearance/bubble-colours.ts'
import { installGifts } from './appearance/gifts.ts'
import { kvdQxGetBubbleColorKey } from './appearance/member-colours.ts'
import { installThemes } from './appearance/themes.ts'
import { installComposer } from './composer/box/composer-events.ts'
import { installMedia } from './composer/media/media-start.ts'
import { installStickers } from './composer/media/stickers.ts'
import { installSendQueue } from './composer/sending/queue-wakeups.ts'
import { installChatSounds } from './composer/sound/sound-cues.ts'
import { connectRooms } from './connections.ts'
import { installCalls } from './conversation/calls/calls.ts'
import { installLocalHistory } from './conversation/history/history-connections.ts'
import { installMessageLoading } from './conversation/loading/load-messages.ts'
import { kvdQxWarmBootStateCacheV662 } from './conversation/opening/offline-view.ts'
import {
  installOpensFromOutside,
  kvdQxOpenInitialConversationOnceV722,
} from './conversation/opening/opens-from-outside.ts'
import { qxCleanVoiceLaunchUrl } from './conversation/opening/page-address.ts'
import { installReadActivity } from './conversation/reading/read-marks.ts'
import { chat } from './core/chat.ts'
import { learnDeviceModel } from './core/device/device-identity.ts'
import { startPushTokenPulls } from './core/device/push-token.ts'
import { guard, guardAsync, guardEach } from './core/guard.ts'
import { installLater, loadLaterWhenIdle } from './core/later.ts'
import { installDialogs } from './core/layers/dialogs.ts'
import { installFocusRing } from './core/layers/focus-ring.ts'
import { installMenuSync } from './core/model/menu-sync.ts'
import { findElements, publish } from './core/page.ts'
import { installWake } from './core/wake.ts'
import { qxNotifyServiceWorkerState } from './core/wire/client-state.ts'
import { installNetwork } from './core/wire/network.ts'
import { installRealtime } from './core/wire/realtime-channel.ts'
import { installChatList, renderHome } from './home/chat-list.ts'
import { installFolderEntries } from './home/ground/folders.ts'
import { installLastWords } from './home/last-words.ts'
import { installLeaving } from './home/leaving.ts'
import { installMainMenu } from './home/menu-button.ts'
import { installRoomsBar } from './home/menu/rooms-bar.ts'
import { installPeople } from './home/people-presses.ts'
import { installRowTaps } from './home/row-taps.ts'
import { installThreadHold } from './home/rows/thread-hold.ts'
import { installStoryPresses } from './home/story-presses.ts'
import { installLifecycle, markColdBootSettled } from './live/lifecycle.ts'
import { startPolling, startTypingPolling } from './live/polling.ts'
import { installRecovery } from './live/recovery.ts'
import { loadState } from './live/state-load.ts'
import { installLinkPreviews } from './message-view/links/link-previews.ts'
import { installLogScroll } from './message-view/log/member-scroll.ts'
import { installBrokenPhotos } from './message-view/media/broken-photos.ts'
import { installDownloads } from './message-view/media/downloads.ts'
import { installVideoThumbs } from './message-view/media/file-cards.ts'
import { installPhotosInSight } from './message-view/media/photos-in-sight.ts'
import { installRowGestures } from './message-view/rows/row-gestures.ts'
import { installDeliveryReceipts } from './message-view/status/delivery-receipts.ts'
import { kvdQxInstallDateSeparatorsV1 } from './message-view/times/date-separators.ts'
import { startPostTimes } from './message-view/times/post-times.ts'
import { installSosAlarm } from './notify/sos-alarm.ts'
import { installStories } from './stories/lists/story-lists.ts'
import { installStoryAvatars } from './stories/rail/story-avatars.ts'

start()

function start(): void {
  guardEach(
    markPage,
    installFocusRing,
    installChatSounds,
    installDialogs,
    startPushTokenPulls,
    learnDeviceModel,
    installMenuSync,
  )
  if (!findElements()) return
  guardEach(
    installLater,
    connectRooms,
    installWake,
    installComposer,
    installReadActivity,
    installLogScroll,
    installRowGestures,
    installVideoThumbs,
    installBrokenPhotos,
    installPhotosInSight,
    installLinkPreviews,
    installDownloads,
    kvdQxInstallDateSeparatorsV1,
    startPostTimes,
    installDeliveryReceipts,
    installRealtime,
    installChatList,
    installFolderEntries,
    installRoomsBar,
    installRowTaps,
    installThreadHold,
    installPeople,
    installLeaving,
    installLastWords,
    installMainMenu,
    installStories,
    installStoryPresses,
    installStoryAvatars,
    installGifts,
    installThemes,
    installLogout,
    installSosAlarm,
    installNetwork,
    installRecovery,
    installSendQueue,
    installMedia,
    installStickers,
    installMessageLoading,
    installLocalHistory,
    installOpensFromOutside,
    installCalls,
    showOwnColour,
    openChat,
  )
}

/** For the app and for modules of the page, which look whom they have before them. */
function markPage(): void {
  publish('__kvdSharedRelationshipsClient', true)
  publish('__KVD_PELORIX_ANDROID_SPEED_PATCH', 'V834_HOTPATH_NO_REFLOW_IDLE_CACHE')
  publish('KVD_QXCHAT_THREAD_EXIT_STALE_MEDIA_ROOTFIX_V763', 1)
  publish('KVD_QXCHAT_ROOT_OWNERSHIP_V763', 1)
}

/** While the server is being asked, the member already sees what the device has kept. */
function openChat(): void {
  guard(qxCleanVoiceLaunchUrl)
  const firstState = loadState()
  if (guard(kvdQxWarmBootStateCacheV662)) void kvdQxOpenInitialConversationOnceV722()
  void settle(firstState)
  guardEach(qxNotifyServiceWorkerState, startPolling, startTypingPolling, installLifecycle)
}

/** The first state brings it, too, but would then have the whole page dressed anew. */
function showOwnColour(): void {
  kvdQxApplyBubbleColor(kvdQxGetBubbleColorKey())
}

/** The start is over when the first state is there and the conversation that the page was opened for. */
async function settle(firstState: Promise<void>): Promise<void> {
  await guardAsync(() => firstState)
  await guardAsync(kvdQxOpenInitialConversationOnceV722)
  chat.qxInitialRestorePending = false
  markColdBootSettled()
  if (chat.state && !chat.current) renderHome()
  void loadLaterWhenIdle()
}
