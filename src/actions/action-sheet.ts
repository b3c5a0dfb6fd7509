/** What the entries of the message menu do: those beside the message, and the further ones behind "Továbbiak". */
import { closeEditModal } from '../composer/box/edit-mode.ts'
import { setReply } from '../composer/box/reply-bar.ts'
import { chat } from '../core/chat.ts'
import { isWebNotifyConversation, runsSite } from '../core/model/conversations.ts'
import { same } from '../core/names.ts'
import { setHidden } from '../core/page.ts'
import { copyPressed } from './copy.ts'
import { openDeleteSheet } from './delete-sheet.ts'
import { editCurrent } from './inline-edit.ts'
import { canEdit, closeOverlay, isOwn, messageOverlay, overlayPart, showParts } from './message-overlay.ts'
import { translatePressed } from './translation.ts'

type Entries = Record<string, () => unknown>

const actions: Entries = {
  reply: kvdQxReplyFromOverlay,
  copy: copyPressed,
  translate: translatePressed,
  edit: editCurrent,
  delete: () => openDeleteSheet('hard'),
  unsend: () => openDeleteSheet('hard'),
  more: openMoreSheet,
}

const moreActions: Entries = {
  edit: editCurrent,
  unsend: () => openDeleteSheet('hard'),
  delete: () => openDeleteSheet('self'),
  cancel: closeOverlay,
}

export function installActionSheet(): void {
  followEntries(overlayPart('actionSheet'), 'overlayAction', actions)
  followEntries(overlayPart('moreSheet'), 'overlayMore', moreActions)
}

function followEntries(sheet: HTMLElement | null, name: string, entries: Entries): void {
  sheet?.addEventListener('click', ({ target }) => {
    const entry = (target as Element).closest('button')?.dataset[name]
    if (entry && messageOverlay.overlayMsg) void entries[entry]?.()
  })
}

function kvdQxReplyFromOverlay(): void {
  const message = messageOverlay.overlayMsg!
  closeOverlay()
  // The answer would be written into the edited message.
  closeEditModal()
  setReply(message)
}

function openMoreSheet(): void {
  const message = messageOverlay.overlayMsg!
  const ofWebsite = isWebNotifyConversation(chat.currentConv) && same(message.sender, 'Weboldal')
  moreEntry('edit', canEdit(message))
  moreEntry('unsend', isOwn(message) || runsSite() || ofWebsite)
  showParts('moreSheet')
}

function moreEntry(name: string, isShown: boolean): void {
  setHidden(overlayPart('moreSheet')!.querySelector<HTMLElement>(`[data-overlay-more="${name}"]`), !isShown)
}
