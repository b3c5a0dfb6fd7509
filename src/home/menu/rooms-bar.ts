/** A few conversations as chips in the menu: the shortest way from one to another, and to a new group. */
import { kvdQxArmReadForConversation } from '../../conversation/reading/read-marks.ts'
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { doors } from '../../core/later.ts'
import { patchList, type ListItem } from '../../core/list-patch.ts'
import { convTitle } from '../../core/model/conversations.ts'
import { page } from '../../core/page.ts'
import type { Conversation } from '../../core/records.ts'
import { html } from '../../core/text.ts'
import { kvdQxOpenSelfConversation } from '../beginning/own-notes.ts'
import { kvdQxActiveConversations } from '../ground/list-filters.ts'

const mostRooms = 8

export function renderRooms(): void {
  const bar = roomsBar()
  if (!bar) return
  const rooms = kvdQxActiveConversations(chat.state?.conversations).slice(0, mostRooms)
  patchList(bar, [newGroup, ...rooms.map(chip)])
}

/** It stands in the menu, which leaves the page while a conversation covers the menu's own page. */
const roomsBar = (): HTMLElement | null => page.menuPanel?.querySelector('.kvdPelorixRooms') ?? null

const newGroup: ListItem = {
  key: 'new',
  signature: '',
  markup: () => html`<button type="button" class="kvdPelorixRoomBtn oneLine" data-new-group>+ Csoport</button>`,
}

function chip(conversation: Conversation): ListItem {
  const { id } = conversation
  const title = convTitle(conversation) || 'Beszélgetés'
  const open = id > 0 && id === chat.current
  return {
    key: String(id),
    signature: `${open}|${title}`,
    markup: () =>
      html`<button type="button" class="kvdPelorixRoomBtn oneLine${open && ' active'}" data-room="${id}">
        ${title}
      </button>`,
  }
}

export function installRoomsBar(): void {
  roomsBar()?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLButtonElement>('.kvdPelorixRoomBtn') : null
    if (!button) return
    if ('newGroup' in button.dataset) return doors.openGroup?.()
    const id = Number(button.dataset.room)
    if (!id) return void kvdQxOpenSelfConversation(button)
    kvdQxArmReadForConversation(id)
    void ask.selectConv(id, { userInitiatedV829: true })
  })
}
