/**
 * The bar above the open conversation: who it is with, who takes part, and which of its buttons apply. It is asked to
 * repaint after every answer of the server and touches the page only when something that it shows has changed. The
 * typing line and the menus, which follow it, belong to the rooms above.
 */
import { chat, me } from '../../core/chat.ts'
import { followers } from '../../core/followers.ts'
import { guard } from '../../core/guard.ts'
import { doors } from '../../core/later.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import {
  convOtherMembers,
  convTitle,
  isWebNotifyConversation,
  ownsNotices,
  typingLabel,
} from '../../core/model/conversations.ts'
import { kvdQxCanWrite } from '../../core/model/friend-gate.ts'
import { privateOtherAvailabilityText } from '../../core/model/presence.ts'
import { displayName } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import type { Conversation } from '../../core/records.ts'
import { build, html, type Markup } from '../../core/text.ts'
import { kvdQxSyncVoiceHeadNetworkStateV545 } from '../calls/call-buttons.ts'

type Open = Conversation | null

/** Longer titles get smaller letters. */
const longTitle = 22
const veryLongTitle = 34

/** What the header and its followers show of a conversation's record as it is. */
const shownFields = [
  'id',
  'type',
  'my_archived',
  'my_blocked',
  'my_blocked_by_other',
  'conversation_unavailable',
  'conversation_push_mute_until',
  'peer_incoming_calls_enabled',
  'my_incoming_calls_from_peer_enabled',
  'my_read_receipts',
  'can_delete_private',
  'can_delete_group',
  'can_leave_group',
  'can_manage_group_members',
] as const

const afterPainting = followers()
let painted = ''

/** Runs after every repaint: the typing line and the menus go by the same conversation. */
export const onHeaderPainted = afterPainting.add

/** Answers whether anything had to be painted. */
export function renderHeader(force = false): boolean {
  const conversation = chat.currentConv
  const look = lookOf(conversation)
  if (!force && look === painted) return false
  kvdQxSetHeaderTitle(convTitle(conversation))
  painted = look
  paintAvatar(conversation)
  paintMembers(conversation)
  offerCalls(conversation)
  offerMenu(conversation)
  afterPainting.tell()
  return true
}

const lookOf = (conversation: Open): string =>
  JSON.stringify([
    convTitle(conversation),
    conversation?.members?.map(displayName),
    typingLabel(conversation),
    privateOtherAvailabilityText(conversation),
    avatarOf(conversation)?.toString(),
    conversation && kvdQxCanWrite(conversation),
    me(),
    chat.state?.web_notify_mute_until,
    ...shownFields.map((field) => conversation?.[field]),
  ])

/** Also names the home view's pages; the conversation's next repaint is then a whole one. */
export function kvdQxSetHeaderTitle(title: string): void {
  painted = ''
  const text = String(title ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  const { mainTitle, roomTitle } = page
  if (mainTitle) {
    mainTitle.textContent = mainTitle.title = text
    mainTitle.classList.toggle('is-long', text.length > longTitle)
    mainTitle.classList.toggle('is-xlong', text.length > veryLongTitle)
  }
  if (roomTitle) roomTitle.textContent = roomTitle.title = ''
}

const avatarOf = (conversation: Open): Markup | undefined => {
  const peer = conversation?.type === 'private' ? convOtherMembers(conversation)[0] : undefined
  return peer ? avatarHtml(peer, '', '', true) : undefined
}

function paintAvatar(conversation: Open): void {
  const title = page.mainTitle?.closest('.kvdPelorixTitle')
  const before = title?.parentElement?.querySelector<HTMLElement>('.kvdChatConversationAvatar')
  const avatar = avatarOf(conversation)
  const look = avatar?.toString()
  if (before?.dataset.storyAvatarSignature === look) return
  before?.remove()
  if (!avatar) return
  const element = build(html`<span class="kvdChatConversationAvatar">${avatar}</span>`)
  element.dataset.storyAvatarSignature = look
  title?.before(element)
}

function paintMembers(conversation: Open): void {
  const line = page.privateNotice
  if (!line) return
  const members = conversation?.type === 'group' ? (conversation.members ?? []).filter(Boolean) : []
  const isGroup = members.length > 0
  const text = isGroup ? members.map(displayName).join(', ') : privateOtherAvailabilityText(conversation)
  line.textContent = text
  line.title = isGroup ? `Csoporttagok: ${text}` : text
  line.classList.toggle('show', text !== '')
  line.classList.toggle('kvdGroupMembersHeader', isGroup)
  line.classList.toggle('kvdPrivateOtherHeader', conversation?.type === 'private')
}

/** Shows the call buttons where a call is possible; whether it is now, the network and the other side decide. */
function offerCalls(conversation: Open): void {
  const possible = Boolean(conversation && !conversation.is_self && !isWebNotifyConversation(conversation))
  const isPrivate = conversation?.type === 'private'
  const refused = isPrivate && conversation.peer_incoming_calls_enabled === 0
  show(page.voiceHeadBtn, possible)
  show(page.videoHeadBtn, possible && isPrivate)
  if (!page.voiceHeadBtn) return
  Object.assign(page.voiceHeadBtn.dataset, {
    kvdVoiceContextReady: possible ? '1' : '0',
    kvdVoiceOnlineTitle: isPrivate ? 'Hanghívás indítása' : 'Csoporthívás indítása / csatlakozás',
    kvdVoicePeerCallsEnabled: refused ? '0' : '1',
  })
  guard(kvdQxSyncVoiceHeadNetworkStateV545)
}

function offerMenu(conversation: Open): void {
  const usable = kvdQxHeaderThreadMenuCanUse(conversation)
  show(page.headerMenuBtn, usable)
  if (!usable) doors.kvdQxCloseHeaderThreadMenu?.()
}

function show(button: HTMLElement | null, visible: boolean): void {
  if (!button) return
  button.style.display = visible ? 'inline-flex' : 'none'
  button.ariaHidden = String(!visible)
}

/** With the website's own notices only their owner can do something. */
export const kvdQxHeaderThreadMenuCanUse = (conversation: Conversation | null | undefined): boolean =>
  Boolean(conversation?.id) && (!isWebNotifyConversation(conversation) || ownsNotices(conversation))
