/**
 * Takes a message back from everyone, or away from the member alone: at once on the screen, then at the site. What the
 * site refuses comes back.
 */
import { chat } from '../core/chat.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { kvdQxDeletedMarkerClone } from '../core/model/delete-tombstones.ts'
import { isQxChatMediaMsg } from '../core/model/message-kinds.ts'
import { oneAfterAnother } from '../core/one-after-another.ts'
import { isMediaGroup, type ApiResult, type MediaGroup, type Message } from '../core/records.ts'
import { num } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { reloadMessages } from '../core/wire/load-occasions.ts'
import { duringDeletion, kvdQxArmDeleteCritical } from '../core/wire/poll-permission.ts'
import { kvdQxLoadStateSoon } from '../core/wire/state-refresh.ts'
import { api } from '../core/wire/transport.ts'
import { qxChatGroupMediaMessages } from '../message-view/media/media-grouping.ts'
import { updateQuotes } from '../message-view/rows/quotes.ts'
import { kvdQxRowByMid } from '../message-view/rows/row-lookup.ts'
import { forgetUnsent } from '../message-view/rows/unsent-messages.ts'
import { kvdQxCommitDurableDeleteV800 } from '../store/archive-removal.ts'
import { bringBackDeleted, showDeletion } from './deleted-rows.ts'
import { closeOverlay, isOwn, messageOverlay } from './message-overlay.ts'
import {
  kvdQxDeleteHasPending,
  kvdQxDeleteIdsFromMessage,
  kvdQxDeletePendingIds,
  unsentPictures,
} from './pending-deletes.ts'

/** For everyone, or for the member alone. */
export type DeleteMode = 'hard' | 'self'

/** So long polls and loads wait: what they brought now would soon be out of date. */
const quietMs = { whileAsking: 1800, afterwards: 450 }
const stateMs = 60
const longestAlbum = 100

interface Deletion {
  conversation: number
  ids: number[]
  /** Nonces of what the site doesn't have yet, or not as far as this device knows. */
  unsent: string[]
  action: 'delete_message' | 'delete_self'
  /** The message was taken back before, and now its marker goes. */
  ofMarker: boolean
  /** Leaves no marker: there would be one for each picture. */
  ofAlbum: boolean
}

/** What the site said last, and which messages are still there. */
interface Outcome {
  answer: ApiResult
  refused: number[]
}

/** Deletes the message whose menu is open. That of another member goes for this one alone, whatever is asked. */
export async function doDelete(mode: DeleteMode): Promise<void> {
  const pressed = messageOverlay.overlayMsg
  closeOverlay()
  const message = pressed && isPictureElsewhere(pressed) ? await withItsAlbum(pressed) : pressed
  if (!message) return
  const deletion = deletionOf(message, mode)
  const { conversation, ids, unsent } = deletion
  if (!ids.length || kvdQxDeleteHasPending(ids)) return
  const before = ids.flatMap((id) => chat.msgStore.get(String(id)) ?? [])
  const { _reply_quote_el: _, ...quoted } = message
  const marker = leavesMarker(deletion) ? kvdQxDeletedMarkerClone(before[0] ?? quoted) : undefined
  unsent.forEach(forgetUnsent)
  showDeletion(conversation, ids, marker)
  const { answer, refused } = await askInTurn(deletion)
  if (answer.ok) {
    // An answer to it may be on screen without the message itself.
    if (marker) updateQuotes(marker)
    // The copy in a quote is too little for the archive, which gets the marker from the site.
    void kvdQxCommitDurableDeleteV800(conversation, ids, before.length ? 'marker' : 'remove', marker)
  } else {
    bringBackDeleted(conversation, refused, before)
    tellFailure(answer)
  }
  reload(deletion, answer.ok)
}

/** A picture that is only quoted here: the album to which it may belong goes with it. */
const isPictureElsewhere = (message: Message): boolean =>
  message._reply_quote_el !== undefined && isQxChatMediaMsg(message) && !chat.msgStore.has(String(message.id))

/** Who answers an album answers its first picture. Null when the site doesn't say what follows that. */
async function withItsAlbum(picture: Message): Promise<Message | null> {
  const query = `conversation_id=${picture.conversation_id}&after=${num(picture.id) - 1}&limit=${longestAlbum}&lean=1`
  const answer = await api<{ messages: Message[] }>(`messages&${query}`, {}, 'GET')
  if (!answer.ok) {
    tellFailure(answer)
    return null
  }
  const albums = qxChatGroupMediaMessages(answer.messages ?? []).filter(isMediaGroup)
  return albums.find(({ items }) => num(items[0]?.id) === picture.id) ?? picture
}

const tellFailure = (answer: ApiResult): void => void kvdAlert(`Művelet nem sikerült: ${reasonOf(answer)}`)

function deletionOf(message: Message, mode: DeleteMode): Deletion {
  return {
    conversation: num(message.conversation_id) || chat.current,
    ids: kvdQxDeleteIdsFromMessage(message),
    unsent: unsentPictures(message as Partial<MediaGroup>),
    action: mode === 'hard' && isOwn(message) ? 'delete_message' : 'delete_self',
    ofMarker: num(message.deleted_at) > 0,
    ofAlbum: isMediaGroup(message),
  }
}

const leavesMarker = ({ action, ofMarker, ofAlbum }: Deletion): boolean =>
  action === 'delete_message' && !ofMarker && !ofAlbum

/** However fast they are asked for, deletions reach the site one after another. */
const kvdQxDeleteNetworkChainV607 = oneAfterAnother()

async function askInTurn(deletion: Deletion): Promise<Outcome> {
  const { ids } = deletion
  // Kept, since the log may show another conversation by then.
  const row = kvdQxRowByMid(ids[0])
  for (const id of ids) kvdQxDeletePendingIds.add(id)
  row?.setAttribute('data-delete-busy', '1')
  kvdQxArmDeleteCritical(quietMs.whileAsking)
  const outcome = await duringDeletion(kvdQxDeleteNetworkChainV607(() => askSite(deletion)))
  row?.removeAttribute('data-delete-busy')
  for (const id of ids) kvdQxDeletePendingIds.delete(id)
  kvdQxArmDeleteCritical(quietMs.afterwards)
  return outcome
}

/** The first refusal ends it. */
async function askSite({ action, ids, unsent, ofMarker, ofAlbum }: Deletion): Promise<Outcome> {
  kvdQxArmDeleteCritical(quietMs.whileAsking)
  // One of them may be going up at this moment.
  for (const client_nonce of unsent) {
    const answer = await api('delete_message', { client_nonce })
    if (!answer.ok) return { answer, refused: ids }
  }
  for (const [at, message_id] of ids.entries()) {
    const marks = { marker_delete: ofMarker ? 1 : 0, ...(ofAlbum && { erase: 1 }) }
    const answer = await api(action, { message_id, ...marks })
    if (!answer.ok) return { answer, refused: ids.slice(at) }
  }
  return { answer: { ok: true }, refused: [] }
}

/** A marker that went for the member alone has changed nothing but the list. */
function reload({ conversation, action, ofMarker }: Deletion, isDone: boolean): void {
  const isComplete = isDone && ofMarker && action === 'delete_self'
  if (!isComplete && conversation === chat.current) void reloadMessages()
  kvdQxLoadStateSoon(stateMs)
}
