/**
 * When a tap on the send button of an empty box sends the quick gift: only a single click that can't have been meant for
 * a text. What the member sends so flies on their own screen, too.
 */
import { quickGift } from '../../appearance/gift-choice.ts'
import { KVD_QXCHAT_BEER_BODY, type Gift } from '../../appearance/gift-messages.ts'
import { chat } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { enterLater } from '../../core/later.ts'
import { page } from '../../core/page.ts'
import { mediaSend, tellBusy } from '../media/media-send.ts'
import { nonceOf, type OfflineQueueItem } from '../sending/send-queue.ts'
import { sendIntent } from './composer-guards.ts'

const afterTextPressMs = 1000
const afterTextSendMs = 650

/** The gift that this press on the send button sends, if it does. */
export function giftOf(press: Event | undefined): Gift | null {
  const gift = press && kvdQxCanStartQuickGiftV1(press) ? quickGift() : null
  if (!gift || !mediaSend.qxSending) return gift
  tellBusy()
  return null
}

export const giftContent = ({ id, token }: Gift): Partial<OfflineQueueItem> => ({
  body: id === 'beer' ? KVD_QXCHAT_BEER_BODY : token,
  quick_gift: 1,
})

export function playOwnGift({ id }: Gift, item: OfflineQueueItem): void {
  void enterLater('kvdQxPlayBeerGift', item.sender, [item.conversation_id, nonceOf(item), id].join(':'), id)
}

function kvdQxCanStartQuickGiftV1(press: Event): boolean {
  const { kvdQxComposerComposingV1, kvdQxComposerPendingInputV1, kvdQxSendPointerIntentV1, kvdQxLastNonGiftSendV1 } =
    sendIntent
  const isLately = (moment: { cid: number; at: number } | null, ms: number): boolean =>
    moment?.cid === chat.current && sinceMs(moment.at) < ms
  // The second click of a double one counts 2.
  const isSingleClick = press.type === 'click' && (press as MouseEvent).detail < 2
  const isOnButton = press.target instanceof Node && page.send?.contains(press.target) === true
  const isWriting = kvdQxComposerComposingV1 || kvdQxComposerPendingInputV1
  const pressedOnText = kvdQxSendPointerIntentV1?.text && isLately(kvdQxSendPointerIntentV1, afterTextPressMs)
  const hasJustSent = isLately(kvdQxLastNonGiftSendV1, afterTextSendMs)
  return isSingleClick && isOnButton && !isWriting && !pressedOnText && !hasJustSent
}
