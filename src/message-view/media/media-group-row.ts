/**
 * The row of an album: up to four pictures in a grid, the rest as a number. Its reactions are those of the first
 * picture, its seen avatars those of the last. Rows that show one of its pictures already make room for it.
 */
import { kvdQxBubbleStyleForName } from '../../appearance/member-colours.ts'
import { me } from '../../core/chat.ts'
import { isPictureType, kvdQxIsGifMedia, kvdQxPublicImageName } from '../../core/model/message-kinds.ts'
import { same } from '../../core/names.ts'
import type { MediaGroup, Message } from '../../core/records.ts'
import { fill, noMarkup, num, type Markup } from '../../core/text.ts'
import { harmlessAddress } from '../../core/web-address.ts'
import { keepingPictures } from '../rows/kept-pictures.ts'
import { rowHtml } from '../rows/row-html.ts'
import type { MessageRow } from '../rows/row-lookup.ts'
import { commonAttributes, sendingStatus } from '../rows/row-markup.ts'
import {
  classes,
  flag,
  metaLine,
  rowInner,
  seenBox,
  timeInBubble,
  toolsHtml,
  writeAttributes,
  type RowAttributes,
} from '../rows/row-parts.ts'
import { kvdQxDeliveryRenderStatusV1 } from '../status/delivery-receipts.ts'
import { reactionsHtml } from '../status/reaction-pills.ts'
import { image } from './file-cards.ts'
import { kvdQxMediaGroupItemIds } from './media-grouping.ts'

const shownPictures = 4

const reactionTarget = (group: MediaGroup): number =>
  num(group.reaction_target_id) || num(kvdQxMediaGroupItemIds(group)[0])

/** One of its pictures is still on its way up. */
const isPending = (group: MediaGroup): boolean => group.items.some((item) => num(item._send_pending) > 0)

/** None before all are sent: the faces would come and go with every picture. */
const seenTarget = (group: MediaGroup): number =>
  isPending(group) ? 0 : num(group.seen_target_id) || num(kvdQxMediaGroupItemIds(group).at(-1))

/** What the row's element knows of its album beside the attributes. */
export function keepGroup(row: MessageRow, group: MediaGroup): void {
  const items = Array.isArray(group.items) ? group.items : []
  row.__kvdMsg = group
  row._mediaItems = [...items]
}

export function groupAttributes(group: MediaGroup): RowAttributes {
  const mine = same(group.sender, me())
  return {
    class: classes('kvdPelorixMsg', 'kvdPelorixMediaGroupMsg', mine && 'mine', isPending(group) && 'kvdQxSendPending'),
    ...commonAttributes(group),
    'data-mine': flag(mine),
    'data-media-group': '1',
    'data-send-pending': flag(isPending(group)),
    'data-media-item-ids': kvdQxMediaGroupItemIds(group).join(','),
    'data-reaction-target-id': reactionTarget(group) || '',
    'data-seen-target-id': seenTarget(group) || '',
    style: kvdQxBubbleStyleForName(group.sender),
  }
}

export function groupContent(group: MediaGroup): Markup {
  const mine = same(group.sender, me())
  const body = rowHtml`
    ${metaLine(group, mine)}
    <div class="kvdPelorixBubblePack">
      <div class="kvdPelorixMediaGroupPack">${mediaGroupCard(group.items)}${toolsHtml()}</div>
      <div class="kvdPelorixBubbleFooter">
        ${reactionsHtml(group.reactions ?? {})}
        ${isPending(group) && sendingStatus}
        ${timeInBubble(group.created_at)}
      </div>
    </div>
    ${seenBox(group, seenTarget(group))}`
  return rowInner(group, mine, body)
}

/** The grid of an album's pictures. */
function mediaGroupCard(items: readonly Message[]): Markup {
  const pictures = (items ?? []).filter((item) => isPictureType(item.file_mime) && !kvdQxIsGifMedia(item))
  if (!pictures.length) return noMarkup
  const hidden = pictures.length - shownPictures
  const tiles = pictures
    .slice(0, shownPictures)
    .map((item, at) => tile(item, at, hidden > 0 && at === shownPictures - 1 ? hidden : 0))
  const count = pictures.length > 1 && rowHtml`<span class="kvdPelorixMediaGroupCountBadge">${pictures.length}</span>`
  return rowHtml`
    <div class="kvdPelorixMediaGroup" data-media-group-count="${pictures.length}">${tiles}${count}</div>`
}

function tile(item: Message, at: number, hidden: number): Markup {
  const name = kvdQxPublicImageName(item)
  const address = harmlessAddress(item.file_url)
  return rowHtml`
    <button type="button" class="${classes('kvdPelorixMediaGroupItem', num(item._send_pending) > 0 && 'is-sending')}" data-media-index="${at}"
      aria-label="${name}">
      ${image('kvdPelorixMediaGroupImg', address, name)}
      ${hidden > 0 && rowHtml`<span class="kvdPelorixMediaGroupMore">+${hidden}</span>`}
    </button>`
}

/** Draws the row of an album anew, in its place. Pictures that stay don't flicker. */
export function updateGroupRow(row: MessageRow, group: MediaGroup): void {
  keepGroup(row, group)
  writeAttributes(row, groupAttributes(group))
  keepingPictures(row, () => fill(row, groupContent(group)))
  row.dataset.hydrated = 'false'
  kvdQxDeliveryRenderStatusV1(row, group)
}
