/** What presses on the story rail and on the menu's entries about stories do; and how the home view follows stories. */
import { doors } from '../core/later.ts'
import { $, page } from '../core/page.ts'
import { rememberStories } from '../stories/lists/remembered-stories.ts'
import { onStoriesChanged } from '../stories/lists/story-lists.ts'
import { kvdChatStoryVisible } from '../stories/lists/visible-stories.ts'
import { watchCovers } from '../stories/rail/cover-picture.ts'
import { kvdQxPatchHomePresenceV722 } from './chat-list.ts'
import { openPrivate } from './new-conversation.ts'
import { facesHaveJustMoved, installRailOrder } from './rail/rail-order.ts'

export function installStoryPresses(): void {
  page.log.addEventListener('click', press)
  $('kvdChatStorySettingsMenu')?.addEventListener('click', () => doors.kvdChatStoryOpenSettings?.())
  $('kvdChatStoryArchiveMenu')?.addEventListener('click', () => doors.kvdChatStoryOpenArchive?.())
  watchCovers(page.log)
  installRailOrder()
  onStoriesChanged(rememberStories)
  onStoriesChanged(kvdQxPatchHomePresenceV722)
}

/** Who has no story is written to; what tells no name begins a story. */
function press({ target }: MouseEvent): void {
  if (facesHaveJustMoved()) return
  const button = target instanceof Element ? target.closest<HTMLElement>('.kvdQxHomeStories button') : null
  if (!button) return
  const { story: id, kvdPresenceName: name } = button.dataset
  if (id) openStory(id)
  else if (name) void openPrivate(name, button)
  else doors.kvdChatStoryPick?.()
}

/** The account may be another by now, or the story's day over. */
function openStory(id: string): void {
  const story = kvdChatStoryVisible().find((shown) => shown.id === id)
  if (story) doors.kvdChatStoryOpen?.(story)
}
