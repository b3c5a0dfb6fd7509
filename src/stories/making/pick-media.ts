/** A file that a member picked or the camera made becomes a story in the making, if it is a picture or a video. */
import { photoAsSent } from '../lists/save-story.ts'
import { kvdChatStoryRefresh } from '../lists/story-lists.ts'
import {
  kvdChatStory,
  kvdChatStoryId,
  kvdChatStoryOwner,
  type ComposedStory,
  type PickedStoryMedia,
} from '../lists/story-model.ts'
import { kvdChatStoryPreferences } from '../lists/story-preferences.ts'
import { kvdChatStoryRememberOutroPhoto } from './outro-photos.ts'
import { kvdChatStoryCompose } from './story-composer.ts'

/** For files whose type the phone doesn't tell, by the ending of their names. */
const kvdChatStoryMediaTypes: Readonly<Record<string, string>> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  heic: 'image/heic',
  heif: 'image/heif',
  avif: 'image/avif',
  bmp: 'image/bmp',
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  '3gp': 'video/3gpp',
}

const untoldTypes = ['', 'application/octet-stream', 'binary/octet-stream']

export function kvdChatStorySelectedMedia(file: File): PickedStoryMedia | undefined {
  const type = file.size ? mediaType(file) : undefined
  if (!type) return undefined
  return { kind: type.startsWith('image/') ? 'image' : 'video', file: new Blob([file], { type }), name: file.name }
}

function mediaType({ type, name }: File): string | undefined {
  const declared = type.toLowerCase()
  if (/^(image|video)\//.test(declared)) return declared
  const ending = untoldTypes.includes(declared) && /\.([a-z\d]+)$/i.exec(name)?.[1]?.toLowerCase()
  return ending && Object.hasOwn(kvdChatStoryMediaTypes, ending) ? kvdChatStoryMediaTypes[ending] : undefined
}

/** The composer is open when it returns, unless the file is refused or has to become a photo first. */
export function kvdChatStoryAcceptFile(file: File | null | undefined, owner: string, poster: Blob | null = null): void {
  if (!file || !owner || owner !== kvdChatStoryOwner() || kvdChatStory.saving) return
  const media = kvdChatStorySelectedMedia(file)
  if (!media) {
    kvdChatStory.status = 'A kiválasztott fájl nem olvasható képként vagy videóként.'
    return kvdChatStoryRefresh()
  }
  void beginStory(owner, { ...media, thumbnail: poster })
}

/** What comes from a story of this device brings its layers along; that story stays as it is. */
export async function beginStory(
  owner: string,
  picked: PickedStoryMedia & Pick<ComposedStory, 'thumbnail'>,
): Promise<void> {
  // The site takes none for a story, and in the phone app the file that is shown is the one that is sent.
  const isForeign = picked.file.type === 'image/avif'
  const media = isForeign ? { ...picked, file: await photoAsSent(picked) } : picked
  kvdChatStoryRememberOutroPhoto(owner, media)
  const { audience, members } = kvdChatStoryPreferences()
  kvdChatStoryCompose({ ...media, owner, id: kvdChatStoryId(), audience, members: [...members] })
}
