/** The picture or film of a story in its viewer, with its texts and emoji: from the server, or from this device. */
import soundOff from '../../../art/icons/sound-off.svg'
import sound from '../../../art/icons/sound.svg'
import { icon } from '../../core/icons.ts'
import { fill } from '../../core/text.ts'
import type { StoryMedia } from '../lists/story-media.ts'
import { isDeviceStory, kvdChatStoryMediaPath, type StoryViewer } from '../lists/story-model.ts'
import { kvdStoryMediaFrame } from '../making/story-overlays.ts'

interface ViewerMedia {
  media: StoryMedia
  /** The media, or the stage that holds it together with what lies over it. */
  surface: HTMLElement
  address: string
  /** Once everybody listens who wants to know of it. */
  load(): void
  dispose(): void
}

/** A film of one's own begins without its sound. */
export function placeMedia(dialog: StoryViewer, isOwn: boolean): ViewerMedia {
  const { story, archived } = dialog
  const media = document.createElement(story.kind === 'video' ? 'video' : 'img')
  const frame = story.overlays?.length ? kvdStoryMediaFrame(media, story.overlays) : undefined
  const [file, still] = isDeviceStory(story) ? [story.file, story.thumbnail].map(addressOf) : []
  const address = file || kvdChatStoryMediaPath(story, archived)
  const surface = frame?.stage ?? media
  media.className = 'kvdChatStoryMedia'
  if (media instanceof HTMLVideoElement) {
    Object.assign(media, { playsInline: true, preload: 'metadata', muted: isOwn })
    media.poster = file ? still! : `${address}&poster=1`
    followSoundButton(dialog, media)
  } else media.alt = isOwn ? 'Saját történetfotó' : 'Történetfotó'
  dialog.querySelector('footer')!.before(surface)
  return {
    media,
    surface,
    address,
    load: () => (media.src = address),
    dispose() {
      frame?.dispose()
      // Else it goes on loading, and holds up the story that is wanted.
      for (const name of ['src', 'poster']) media.removeAttribute(name)
      if (media instanceof HTMLVideoElement) media.load()
      for (const own of [file, still]) if (own) URL.revokeObjectURL(own)
    },
  }
}

const addressOf = (file: unknown): string => (file instanceof Blob ? URL.createObjectURL(file) : '')

function followSoundButton(dialog: HTMLElement, film: HTMLVideoElement): void {
  const button = dialog.querySelector<HTMLElement>('.kvdChatStorySound')
  button?.addEventListener('click', () => {
    film.muted = !film.muted
    button.ariaLabel = film.muted ? 'Hang bekapcsolása' : 'Némítás'
    fill(button, icon(film.muted ? soundOff : sound))
  })
}
