/** All that wakes the send queue: the network, the member's return to the page, other tabs, and the start. */
import { chat } from '../../core/chat.ts'
import { type Return } from '../../core/wake.ts'
import { followNetwork, kvdQxIsDefinitelyOfflineV537, type NetworkFollower } from '../../core/wire/network.ts'
import { connectUnsentMessages } from '../../message-view/rows/unsent-messages.ts'
import { dropPhoto, settlePhotos } from '../media/photo-outbox.ts'
import { KVD_QXCHAT_OFFLINE_ACK_KEY } from './confirmed-nonces.ts'
import { onFilesLost } from './media-files.ts'
import { kvdQxScheduleOfflineFlush } from './queue-flush.ts'
import { nextDue, releaseQueueWaits } from './queue-order.ts'
import {
  kvdQxDiscardLegacyOfflineQueuesV532,
  kvdQxScheduleOfflineMediaGc,
  storeNeededFilesAnew,
} from './queued-media.ts'
import { kvdQxOfflineQueueItemByNonceV687, kvdQxOfflineReconcileConfirmedMessages } from './queued-messages.ts'
import { kvdQxRenderOfflineQueueForConversation } from './queued-rows.ts'
import {
  KVD_QXCHAT_OFFLINE_QUEUE_KEY,
  kvdQxOfflineQueueCount,
  kvdQxOfflineRemoveByNonce,
  ownQueue,
  putBackLostItems,
} from './send-queue.ts'
import { limitWaitForFiles } from './words-behind-files.ts'

function flushIfWaiting(delay: number): void {
  if (kvdQxOfflineQueueCount()) kvdQxScheduleOfflineFlush(delay)
}

const queueAndNetwork: NetworkFollower = {
  reached(wasOffline) {
    if (!kvdQxOfflineQueueCount()) return
    releaseQueueWaits(wasOffline)
    if (nextDue(ownQueue())?.kind !== 'text') limitWaitForFiles()
    kvdQxScheduleOfflineFlush(wasOffline ? 40 : 260)
  },
  phoneOnline: (newNetwork) => flushIfWaiting(newNetwork ? 0 : 40),
  waiting: () => kvdQxOfflineQueueCount() > 0,
}

export function installSendQueue(): void {
  connectUnsentMessages({
    find: kvdQxOfflineQueueItemByNonceV687,
    confirm(messages) {
      kvdQxOfflineReconcileConfirmedMessages(messages)
      settlePhotos(messages)
    },
    remove(nonce, sent) {
      kvdQxOfflineRemoveByNonce(nonce, sent)
      if (!sent) dropPhoto(nonce)
    },
  })
  followNetwork(queueAndNetwork)
  onFilesLost(storeNeededFilesAnew)
  addEventListener('storage', onOtherTab, { passive: true })
  setTimeout(kvdQxDiscardLegacyOfflineQueuesV532)
  setTimeout(() => flushIfWaiting(0), 600)
  kvdQxScheduleOfflineMediaGc(4200, true)
}

export function wakeSendQueue(reason: Return): void {
  flushIfWaiting(reason === 'online' ? 40 : 80)
  if (reason === 'online') kvdQxScheduleOfflineMediaGc(1600, true)
  if (reason === 'visible') kvdQxScheduleOfflineMediaGc(2200)
}

let repaintTimer = 0

/** Another tab has queued, sent or dropped something. */
function onOtherTab({ key }: StorageEvent): void {
  if (key !== KVD_QXCHAT_OFFLINE_QUEUE_KEY && key !== KVD_QXCHAT_OFFLINE_ACK_KEY) return
  clearTimeout(repaintTimer)
  repaintTimer = window.setTimeout(() => {
    putBackLostItems()
    kvdQxRenderOfflineQueueForConversation(chat.current, { noScroll: true })
    if (!kvdQxIsDefinitelyOfflineV537()) flushIfWaiting(120)
  }, 80)
}
