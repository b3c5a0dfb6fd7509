/**
 * The quick gift: what one tap on the send button sends while the message box is empty. Each conversation remembers on
 * this device which gift that is; whether there is one at all is a setting of the account.
 */
import { chat } from '../core/chat.ts'
import { recall, remember } from '../core/device/device-store.ts'
import { tellGiftsChanged } from './gift-catalogue.ts'
import { KVD_QXCHAT_GIFTS, kvdQxCanUseGiftV413, kvdQxGiftById, kvdQxServerGiftsV1, type Gift } from './gift-messages.ts'

const KVD_QXCHAT_QUICK_GIFT_KEY_PREFIX = 'kvd_qxchat_quick_gift_v190_cid_'
const usual = 'like'

/** Choices that the device would not store. */
const unstored = new Map<number, string>()

export const kvdQxQuickGiftEnabledV1 = (): boolean => Number(chat.state?.quick_gift_enabled ?? 1) !== 0

/** In the order of the picker. */
export const kvdQxAllowedGiftIdsV1 = (): string[] =>
  [...KVD_QXCHAT_GIFTS.keys(), ...kvdQxServerGiftsV1.keys()].filter(kvdQxCanUseGiftV413)

/** The gift chosen for a conversation, or the next best that the member may send; null when they may send none. */
export function kvdQxGetQuickGift(conversation = chat.current): Gift | null {
  const chosen = unstored.get(conversation) ?? recall(KVD_QXCHAT_QUICK_GIFT_KEY_PREFIX + conversation)
  const id = [chosen, usual].find(kvdQxCanUseGiftV413) ?? kvdQxAllowedGiftIdsV1()[0]
  return kvdQxGiftById(id)
}

/** What a tap sends now; null when the member may send no gift, or wants no such button. */
export const quickGift = (): Gift | null => (kvdQxQuickGiftEnabledV1() ? kvdQxGetQuickGift() : null)

export function kvdQxSaveQuickGift(id: string, conversation: number): void {
  if (!kvdQxCanUseGiftV413(id)) return
  unstored.delete(conversation)
  if (!remember(KVD_QXCHAT_QUICK_GIFT_KEY_PREFIX + conversation, id)) unstored.set(conversation, id)
  tellGiftsChanged()
}
