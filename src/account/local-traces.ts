/**
 * What an account leaves on this device, and how it goes. Several members may share a device: whoever logs out finds
 * texts, settings and messages again after the next login, and nobody else sees them, since all of it is filed under its
 * owner. Only a deleted account takes everything along.
 */
import { photoDatabase } from '../composer/media/image-runtime.ts'
import { stopPhotoOutbox } from '../composer/media/photo-outbox.ts'
import { KVD_QXCHAT_OFFLINE_MEDIA_DB } from '../composer/sending/media-files.ts'
import { kvdQxChatSoundsV1 } from '../composer/sound/sound-cues.ts'
import { bridges, callBridge } from '../core/device/android-app.ts'
import { forget, storedKeys } from '../core/device/device-store.ts'
import { guard, guardAsync } from '../core/guard.ts'
import { pageGlobal } from '../core/page.ts'
import { tellServiceWorker } from '../core/wire/service-worker.ts'
import { kvdQxFlushHistoryCacheV1 } from '../store/history-flush.ts'
import { kvdQxHistoryLogoutOwnerV1 } from '../store/write-journal.ts'
import { rememberedStoriesKey } from '../stories/lists/remembered-stories.ts'
import { kvdChatStoryPreferenceKey } from '../stories/lists/story-preferences.ts'

/** Marks of a registration or a new device that waits for its approval. */
const waitMarks = ['kvd_qxchat_reg_wait', 'kvd_qxchat_pending_login_device_wait_v460']

/** Earlier versions of the client have written some of these. */
const accountKeys = [
  ...waitMarks,
  'kvd_qxchat_last_view',
  'kvd_qxchat_last_conversation',
  'kvd_pelorix_open_chat',
  'kvd_pelorix_last_chat',
  'kvdQxChatLastView',
  'kvdQxChatLastConversationId',
  'kvd_qxchat_state_cache_v309',
  'kvd_qxchat_login_device_finishing_v501',
  'kvd_qxchat_offline_queue_v532',
  'kvd_qxchat_offline_queue_v308',
  'kvd_qxchat_bubble_color',
  'kvdPelorixFontSize',
  'kvdQxQuickReactionsV322',
  'kvdQxRecentReactionsV322',
]

const accountPrefixes = [
  'kvd_qxchat_history_pending_v1:',
  'kvdQxChatDraft:',
  'kvdQxChatMsgCacheV3_',
  'kvdQxChatMsgCacheV4_',
  'kvdQxChatMsgCacheV5_',
  'kvd_qxchat_conv_theme_v239_',
  'kvd_qxchat_quick_gift_v190_cid_',
  'talvenor-own-story-until:',
]

/** Ends what the account does on this device. `hard`: the account is deleted, and what it has kept here goes too. */
export function kvdQxClearLocalAccountCaches({ hard = false } = {}): void {
  guard(() => pageGlobal<{ close(): void }>('kvdChatStickers')?.close())
  guard(kvdQxChatSoundsV1.stop)
  guard(stopPhotoOutbox)
  for (const app of bridges(['PelorixNative'])) callBridge(app, 'clearNativeAuthSession')
  kvdQxHistoryLogoutOwnerV1()
  for (const key of waitMarks) forget(key)
  if (hard) forgetAccount()
}

function forgetAccount(): void {
  // What still waits to be written would come back after the removal.
  kvdQxFlushHistoryCacheV1()
  const isOfAccounts = (key: string) => accountPrefixes.some((prefix) => key.startsWith(prefix))
  for (const key of [...accountKeys, ...storedKeys().filter(isOfAccounts)]) forget(key)
  // Others who use this device keep theirs: whom they show their stories to stands there.
  for (const key of [rememberedStoriesKey(), kvdChatStoryPreferenceKey()]) forget(key)
  for (const key of accountKeys) guard(() => sessionStorage.removeItem(key))
  // Open connections close by themselves when they hear of it.
  for (const files of [KVD_QXCHAT_OFFLINE_MEDIA_DB, photoDatabase]) guard(() => indexedDB.deleteDatabase(files))
  void guardAsync(endPushes)
}

async function endPushes(): Promise<void> {
  const registration = await navigator.serviceWorker?.ready
  await (await registration?.pushManager?.getSubscription())?.unsubscribe()
}

const cachePrefix = 'kvd-pelorix-cache-'
const storedPageMark = 'kvd-pelorix-last-shell-'

/** Files that have the page's own address. */
const filesOfPage = ['sw', 'manifest', 'icon180', 'icon192', 'icon512']

/** Removes the signed-in page that is kept for a start without the network: nobody may open it after the member left. */
export async function kvdQxPurgeAuthShellCacheV697(): Promise<void> {
  // Pages without https have none.
  if (!('caches' in window)) return
  const names = await guardAsync(() => caches.keys(), [])
  const ours = names.filter((name) => name.startsWith(cachePrefix))
  await Promise.all(ours.map((name) => guardAsync(() => removePagesFrom(name))))
  // The worker may just be storing one. It also closes the member's notifications.
  tellServiceWorker({ type: 'KVD_QXCHAT_CLEAR_AUTH_SHELL' })
}

async function removePagesFrom(cacheName: string): Promise<void> {
  const cache = await caches.open(cacheName)
  const pages = (await cache.keys()).filter(({ url }) => isSignedInPage(new URL(url)))
  await Promise.all(pages.map((page) => guardAsync(() => cache.delete(page))))
}

function isSignedInPage({ pathname, searchParams }: URL): boolean {
  if (pathname.includes(storedPageMark)) return true
  const isThisPage = [location.pathname, location.pathname.replace(/(?<=.)\/$/, '')].includes(pathname)
  const file = searchParams.get('pwa')?.toLowerCase() ?? ''
  return isThisPage && !searchParams.has('api') && !filesOfPage.includes(file)
}
