/**
 * Giving a reaction to a message, or taking it back: at once on the screen, then at the site, whose answer holds. A
 * reaction that the site doesn't take goes back to what it was.
 */
import { chat, me } from '../core/chat.ts'
import type { NameMap } from '../core/records.ts'
import { isRecord, num } from '../core/text.ts'
import { api } from '../core/wire/transport.ts'
import { rowActions } from '../message-view/rows/row-actions.ts'
import { refreshSeenStatusFast } from '../message-view/status/newest-statuses.ts'
import { updateReactionsUnder } from '../message-view/status/reaction-pills.ts'
import { closeOverlay, messageOverlay, overlayPart } from './message-overlay.ts'

interface ReactionAnswer {
  reactions: NameMap<string>
  conversation_id: number
}

/** Messages whose reaction is on its way: another press on them does nothing. */
const kvdQxReactionBusyV569 = new Set<number>()

export function installReactions(): void {
  rowActions.reactMsg = reactMsg
  overlayPart('reactBar')?.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-overlay-react]')
    if (button) void reactToPressed(button.dataset.overlayReact!)
  })
}

/** For the message whose menu is open. */
export async function reactToPressed(reaction: string): Promise<void> {
  const message = messageOverlay.overlayMsg
  if (message) await reactMsg(message.id, reaction, message.conversation_id)
}

/** The same reaction again takes it back, another one replaces it. */
export async function reactMsg(message: number | string, reaction: string, conversation = chat.current): Promise<void> {
  closeOverlay()
  const id = num(message)
  if (!id || kvdQxReactionBusyV569.has(id)) return
  kvdQxReactionBusyV569.add(id)
  const before = reactionsTo(id)[me()]
  const given = before === reaction ? 0 : 1
  showOwn(id, given ? reaction : undefined, conversation)
  const answer = await api<ReactionAnswer>('react', { message_id: id, reaction, given, conversation_id: conversation })
  kvdQxReactionBusyV569.delete(id)
  if (answer.ok && isRecord(answer.reactions)) {
    updateReactionsUnder(id, answer.reactions, num(answer.conversation_id) || conversation)
    return
  }
  showOwn(id, before, conversation)
  // The site may have taken it all the same, and only the answer was lost.
  void refreshSeenStatusFast(true)
}

const reactionsTo = (id: number): NameMap<string> => chat.msgStore.get(String(id))?.reactions ?? {}

/** Changes the member's own reaction only: those of others may have come in the meantime. */
function showOwn(id: number, reaction: string | undefined, conversation: number): void {
  const { [me()]: _, ...others } = reactionsTo(id)
  updateReactionsUnder(id, reaction ? { ...others, [me()]: reaction } : others, conversation)
}
