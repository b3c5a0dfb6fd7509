/**
 * Faces in a conversation that open the stories of their member: beside messages, and in the header. Who has a new one
 * has a blue ring there.
 */
import { onHeaderPainted } from '../../conversation/frame/header.ts'
import { chat } from '../../core/chat.ts'
import { doors } from '../../core/later.ts'
import { convOtherMembers } from '../../core/model/conversations.ts'
import { displayName, nameKey } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { messageRows, type MessageRow } from '../../message-view/rows/row-lookup.ts'
import { onFacesShown } from '../../message-view/rows/runs.ts'
import { ringClass, storyAuthors } from '../lists/story-authors.ts'
import { onStoriesChanged } from '../lists/story-lists.ts'
import type { Story } from '../lists/story-model.ts'
import { kvdChatStoryItemsFor, kvdChatStorySeen } from '../lists/visible-stories.ts'

const messageMark = 'kvdChatMessageStoryAvatar'
const headerMark = 'kvdChatStoryAction'

export function installStoryAvatars(): void {
  // A message's own presses would open its actions.
  for (const press of ['click', 'keydown']) page.panel.addEventListener(press, kvdChatStoryActivateMessageAvatar, true)
  onFacesShown(kvdChatStorySyncMessageAvatars)
  onHeaderPainted(kvdChatStorySyncConversationAvatar)
  onStoriesChanged(() => {
    if (!chat.current) return
    kvdChatStorySyncMessageAvatars()
    kvdChatStorySyncConversationAvatar()
  })
}

/** Begins with the member's oldest story that is new, or from the beginning. */
function kvdChatStoryOpenForPeer(name: string): void {
  const inOrder = kvdChatStoryItemsFor(name).toReversed()
  const story = inOrder.find((one) => !kvdChatStorySeen(one)) ?? inOrder[0]
  if (story) doors.kvdChatStoryOpen?.(story)
}

/** Some row may have a mark. */
let hasMarks = false

function kvdChatStorySyncMessageAvatars(rows: readonly MessageRow[] = messageRows()): void {
  const authors = storyAuthors()
  if (!authors.size && !hasMarks) return
  hasMarks = true
  for (const row of rows) {
    const avatar = row.firstElementChild?.firstElementChild
    if (!(avatar instanceof HTMLElement) || !avatar.classList.contains('kvdPelorixAvatar')) continue
    const sender = row.getAttribute('data-sender') ?? ''
    markAvatar(avatar, messageMark, sender, showsFace(row) ? authors.get(nameKey(sender)) : undefined)
  }
}

/** Of a run only the last row does. */
const showsFace = (row: MessageRow): boolean =>
  row.getAttribute('data-msg-deleted') !== '1' &&
  !row.hasAttribute('data-chat-run-followed') &&
  !row.hasAttribute('data-run-followed')

function kvdChatStorySyncConversationAvatar(): void {
  const avatar = page.panel.querySelector<HTMLElement>('.kvdChatConversationAvatar')
  if (!avatar) return
  const [peer = ''] = convOtherMembers(chat.currentConv)
  markAvatar(avatar, headerMark, peer, storyAuthors().get(nameKey(peer)))
}

/** Makes a face the button that opens its member's stories, or an ordinary face again. */
function markAvatar(avatar: HTMLElement, mark: string, name: string, story: Story | undefined): void {
  const shownRing = ringClass(story)
  for (const ring of ['is-story-blue', 'is-story-seen']) avatar.classList.toggle(ring, ring === shownRing)
  if (avatar.classList.contains(mark) === Boolean(story)) return
  avatar.classList.toggle(mark, Boolean(story))
  avatar.role = story ? 'button' : null
  avatar.ariaLabel = story ? `${displayName(name)} története` : null
  if (story) avatar.tabIndex = 0
  else avatar.removeAttribute('tabindex')
}

function kvdChatStoryActivateMessageAvatar(event: Event): void {
  const { target } = event
  if (event instanceof KeyboardEvent && !['Enter', ' '].includes(event.key)) return
  const avatar =
    target instanceof Element ? target.closest(`.${messageMark}, .kvdChatConversationAvatar.${headerMark}`) : null
  if (!avatar) return
  event.preventDefault()
  event.stopPropagation()
  const sender = avatar.closest('[data-sender]')?.getAttribute('data-sender')
  kvdChatStoryOpenForPeer(sender ?? convOtherMembers(chat.currentConv)[0] ?? '')
}
