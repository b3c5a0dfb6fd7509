/** What the pages tell this worker. Every message may come more than once and in any order. */
import { isRecord, num } from '../../src/core/text.ts'
import { keepAvatars } from './avatars.ts'
import { leaveNotificationsToApp, rememberWindow } from './memory.ts'
import { clearNotifications, closeAllBut, setBadge } from './notifications.ts'
import { forgetMember } from './page-shell.ts'
import { bringFirst } from './photos.ts'
import type { PageMessageEvent } from './scope.ts'

type Fields = Record<string, unknown>

const duties: Record<string, (fields: Fields, windowId: string) => Promise<void>> = {
  async KVD_QXCHAT_CLIENT_STATE({ activeConversation, visible, ts }, windowId) {
    await rememberWindow(windowId, { conversation: num(activeConversation), visible: visible === true, at: num(ts) })
    if (visible) await setBadge(0)
  },
  KVD_QXCHAT_CLEAR_NOTIFICATIONS: ({ conversation_id }) => clearNotifications(num(conversation_id)),
  KVD_QXCHAT_UNREAD: ({ conversation_ids, newest }) =>
    closeAllBut(Array.isArray(conversation_ids) ? conversation_ids : [], num(newest)),
  KVD_QXCHAT_CACHE_AVATARS_V721: ({ urls }) => keepAvatars(urls),
  KVD_QXCHAT_PHOTOS_IN_SIGHT: async ({ urls }) => bringFirst(urls),
  KVD_QXCHAT_CLEAR_AUTH_SHELL: forgetMember,
  KVD_QXCHAT_NATIVE_FCM_ONLY: ({ enabled }) => leaveNotificationsToApp(num(enabled) === 1),
}

export async function receiveFromPage({ data, source }: PageMessageEvent): Promise<void> {
  if (!isRecord(data) || !Object.hasOwn(duties, String(data.type))) return
  await duties[String(data.type)]?.(data, source?.id ?? '')
}
