/** What members can do with a story of their own from its viewer: delete it, save it, and say who may see it. */
import { guardAsync } from '../../core/guard.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdChatStoryChooseAudience } from '../audience/audience-dialog.ts'
import { kvdChatStoryConfirm } from '../lists/story-confirm.ts'
import { kvdChatStoryLoadList, kvdChatStoryLoadLocal, kvdChatStoryRefresh } from '../lists/story-lists.ts'
import {
  isDeviceStory,
  kvdChatStory,
  kvdChatStoryOwner,
  type Story,
  type StoryArchive,
  type StoryViewer,
} from '../lists/story-model.ts'
import { kvdChatStoryCompose } from '../making/story-composer.ts'
import { galleryApp, kvdChatStoryDownload } from './story-download.ts'
import { canPublish } from './viewer-markup.ts'

interface OwnStory {
  dialog: StoryViewer
  owner: string
  archive?: StoryArchive | null
  /** Where the viewer has its media from. */
  address: string
  tell(text: string): void
  closeSheet(): void
  /** To the story beside it, or out. */
  leave(): void
}

export function answerOwnActions({ dialog, owner, archive, address, tell, closeSheet, leave }: OwnStory): void {
  const { story } = dialog
  const isSignedIn = (): boolean => kvdChatStoryOwner() === owner

  const steps: Record<string, (button: HTMLButtonElement) => Promise<void> | void> = {
    async kvdChatStoryRemove(button) {
      const agrees = await kvdChatStoryConfirm(
        'Törlöd a történetedet?',
        'A történet eltűnik a listából.',
        'Mégsem',
        'Törlés',
      )
      if (!agrees || !isSignedIn()) return
      button.disabled = true
      const isDeleted = await guardAsync(deleteStory, false)
      if (!isSignedIn()) return
      if (isDeleted) return forget()
      tell('A történet eltávolítása sikertelen.')
      button.disabled = false
      // It may cover what is told.
      closeSheet()
    },
    async kvdChatStorySave(button) {
      button.disabled = true
      const isLocal = isDeviceStory(story)
      const isSaved = await guardAsync(() => kvdChatStoryDownload(story, address, isLocal, dialog), false)
      if (!isSignedIn()) return
      if (!isSaved) tell('A történetet nem sikerült letölteni.')
      else tell(isLocal && galleryApp() ? 'A történet a galériába került.' : 'A letöltés elindult.')
      button.disabled = false
      closeSheet()
    },
    kvdChatStoryAudienceButton() {
      const publishes = canPublish(story)
      // A story that is being sent comes back into the composer if that fails: another one there would be in its way.
      if (publishes && kvdChatStory.saving) return
      dialog.close()
      if (!publishes) return kvdChatStoryChooseAudience({ ...story, owner }, 'edit')
      kvdChatStoryCompose({ ...story, owner }, 'Ez a történet eddig ezen a készüléken volt mentve.', story.id)
    },
  }

  async function deleteStory(): Promise<boolean> {
    if (!isDeviceStory(story)) return (await api('story_delete', { id: story.id })).ok
    await kvdChatStoryLoadLocal(owner, 'delete', story)
    return true
  }

  function forget(): void {
    const others = (stories: Story[]) => stories.filter(({ id }) => id !== story.id)
    kvdChatStory.status = ''
    kvdChatStory.items = others(kvdChatStory.items)
    if (archive) archive.items = others(archive.items)
    // A list that was asked for before may still have it.
    if (!isDeviceStory(story)) void kvdChatStoryLoadList(owner)
    kvdChatStoryRefresh()
    leave()
  }

  for (const [name, step] of Object.entries(steps)) {
    const button = dialog.querySelector<HTMLButtonElement>(`.${name}`)
    button?.addEventListener('click', () => isSignedIn() && void step(button))
  }
}
