/** The pictures that the member may want to use again: those picked here, then those of the stories on this device. */
import { same } from '../../core/names.ts'
import { kvdChatStory, type DeviceStory, type PickedStoryMedia } from '../lists/story-model.ts'

const mostPhotos = 24

type Photo = PickedStoryMedia | DeviceStory

/** Newest first. */
export function kvdChatStoryRecentOutroPhotos(owner: string): Photo[] {
  const { outroPhotos, localItems } = kvdChatStory
  const picked = outroPhotos?.owner === owner ? outroPhotos.items : []
  const kept = localItems.filter((story) => story.kind === 'image' && same(story.owner, owner))
  const photos = [...picked, ...kept]
  return photos.filter((photo, at) => photos.findIndex(looksLike(photo)) === at).slice(0, mostPhotos)
}

export function kvdChatStoryRememberOutroPhoto(owner: string, photo: Photo): void {
  if (photo.kind !== 'image') return
  const others = kvdChatStoryRecentOutroPhotos(owner).filter((other) => !looksLike(photo)(other))
  kvdChatStory.outroPhotos = { owner, items: [photo, ...others].slice(0, mostPhotos) }
}

const looksLike =
  ({ name, file }: Photo) =>
  (other: Photo): boolean =>
    other.name === name && other.file.size === file.size
