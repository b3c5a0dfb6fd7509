/** Which story may be shown, and for how long. The viewer itself is made in viewer-dialog.ts. */
import { guard } from '../../core/guard.ts'
import { doors } from '../../core/later.ts'
import { onNewIntent } from '../../core/model/intent.ts'
import { same } from '../../core/names.ts'
import { sayInPassing } from '../lists/save-story.ts'
import { kvdChatStoryRefresh, onStoriesChanged } from '../lists/story-lists.ts'
import {
  isDeviceStory,
  isStoryId,
  kvdChatStory,
  kvdChatStoryActive,
  kvdChatStoryOnServer,
  kvdChatStoryOwner,
  type Story,
  type StoryArchive,
} from '../lists/story-model.ts'
import { isOwnStory, kvdChatStoryOwn, kvdChatStoryVisible } from '../lists/visible-stories.ts'
import { storyOrder } from './story-order.ts'
import { makeViewer } from './viewer-dialog.ts'

export function installStoryViewer(): void {
  Object.assign(doors, { kvdChatStoryOpen })
  onStoriesChanged(closeWhenGone)
  onNewIntent(makeWay)
}

/** A tapped notification opens a conversation below. A story that is being made stays until its author is done. */
function makeWay(): void {
  const { dialog, archive, creator, editor, composer, camera } = kvdChatStory
  if (composer || camera) return
  for (const open of [dialog, archive?.dialog, creator, editor]) open?.close()
}

/** Its day is over, its author no longer shares it with this member, or nobody can tell whether they do. */
function closeWhenGone(): void {
  const { dialog } = kvdChatStory
  if (!dialog?.open || dialog.archived) return
  const { story } = dialog
  const isThere = isOwnStory(story) || kvdChatStoryVisible().some(({ id }) => id === story.id)
  const isActive = kvdChatStoryActive(story)
  if (isThere && isActive) return
  dialog.close()
  const isCutOff = isActive && kvdChatStory.cutOff
  const news = isCutOff ? 'A történetek most nem érhetők el.' : 'Ez a történet már nem érhető el.'
  sayInPassing(kvdChatStoryOwner(), news)
  kvdChatStoryRefresh()
}

/**
 * Shows a story: the member's own newest, when none is given. From the archive it shows those that are over. `all` is
 * the order of the viewer before it.
 */
export function kvdChatStoryOpen(
  story: Story | null | undefined = kvdChatStoryOwn(),
  archive?: StoryArchive | null,
  all?: readonly Story[],
): void {
  const owner = kvdChatStoryOwner()
  if (!story || !owner || kvdChatStory.dialog?.open || !canBeShown(story, owner, archive)) return
  const order = storyOrder(story, owner, archive, all)
  const viewer = makeViewer({
    story,
    owner,
    archive,
    order,
    open: (next) => kvdChatStoryOpen(next, archive, order.all),
  })
  if (guard(() => (viewer.show(), true))) return
  viewer.end()
  kvdChatStory.status = 'A történet nem nyitható meg.'
  kvdChatStoryRefresh()
}

function canBeShown(story: Story, owner: string, archive?: StoryArchive | null): boolean {
  const isTheSame = ({ id, owner: author }: Story) => id === story.id && same(author, story.owner)
  const isListed = archive
    ? isOwnStory(story) && archive.owner === owner && archive.dialog.open && !kvdChatStoryActive(story)
    : kvdChatStoryVisible().some(isTheSame)
  return isListed && (isDeviceStory(story) ? isOwnStory(story) : kvdChatStoryOnServer() && isStoryId(story.id))
}
