/**
 * The member's own pictures and videos, from which a story can begin: in the creator, and as the outro, which takes a
 * viewer's dialog over after the last story and leaves by itself.
 */
import { me } from '../../core/chat.ts'
import { ignoreSecondTap } from '../../core/layers/second-tap.ts'
import { kvdChatStory, kvdChatStoryOwner, type DeviceStory, type PickedStoryMedia } from '../lists/story-model.ts'
import { fileChooser } from './file-chooser.ts'
import { creatorSurface, outroSurface, photoTile } from './gallery-markup.ts'
import { startCountdown } from './outro-countdown.ts'
import { kvdChatStoryRecentOutroPhotos } from './outro-photos.ts'
import { phoneGallery, prepareGallery } from './phone-gallery.ts'
import { beginStory, kvdChatStorySelectedMedia } from './pick-media.ts'
import { kvdChatStoryCameraSupported, kvdChatStoryOpenCamera } from './story-camera-door.ts'

const widestGrid = 560

/** Answers the function that takes it away. */
export function kvdChatStoryOpenMediaGallery(dialog: HTMLDialogElement, owner: string, creating = false): () => void {
  const surface = creating ? creatorSurface(kvdChatStoryCameraSupported()) : outroSurface(me() || owner)
  const part = <T extends HTMLElement>(selector: string) => surface.querySelector<T>(selector)!
  const [grid, choose, close] = [part('.kvdChatStoryOutroGrid'), part('.kvdChatStoryOutroChoose'), part('button')]
  const gone = new AbortController()
  const { signal } = gone
  const addresses: string[] = []

  const isCurrent = (): boolean =>
    !signal.aborted &&
    dialog.open &&
    owner === kvdChatStoryOwner() &&
    dialog === (creating ? kvdChatStory.creator : kvdChatStory.dialog)

  const recent = creating ? [] : kvdChatStoryRecentOutroPhotos(owner).map(recentTile)
  choose.before(...recent)
  const chooser = fileChooser(part<HTMLInputElement>('input'), {
    isCurrent,
    changed: () => sync?.(),
    chosen: takeFile,
    signal,
  })
  const phone = phoneGallery({ grid, choose, recent, chooser, isCurrent, tileWidth }, signal)

  function recentTile(photo: PickedStoryMedia | DeviceStory): HTMLElement {
    const address = URL.createObjectURL(photo.file)
    addresses.push(address)
    const tile = photoTile(address)
    tile.addEventListener('click', () => startPhoto(photo))
    return tile
  }

  function tileWidth(): number {
    const width = creating ? Math.min(innerWidth, widestGrid) - 4 : grid.clientWidth - 2
    return Math.ceil((width / 3) * devicePixelRatio)
  }

  function takeFile(file: File | undefined): void {
    const media = file && kvdChatStorySelectedMedia(file)
    if (media) startPhoto(media)
  }

  function startPhoto(photo: PickedStoryMedia | DeviceStory): void {
    if (!isCurrent() || kvdChatStory.saving || kvdChatStory.editor?.open || kvdChatStory.composer?.open) return
    dialog.close()
    void beginStory(owner, photo)
  }

  function takeOver(): void {
    for (const element of dialog.children) (element as HTMLElement).hidden = true
    dialog.classList.add('kvdChatStoryOutroOpen')
    dialog.dispatchEvent(new Event('kvd-story-outro'))
  }

  if (!creating) takeOver()
  dialog.append(surface)
  dialog.ariaLabel = part('h2').textContent
  close.focus({ preventScroll: true })
  close.addEventListener('click', () => dialog.close())
  choose.addEventListener('click', () => chooser.open(prepareGallery))
  // Where a picture lies may be the button that shares it, a moment later.
  grid.addEventListener('click', ignoreSecondTap)
  const camera = surface.querySelector('.kvdChatStoryCreateCamera')
  camera?.addEventListener('click', () => void openCamera(camera))
  grid.addEventListener('scroll', phone.loadNextPage, { passive: true })
  const sync = creating
    ? undefined
    : startCountdown({
        bar: part('.kvdChatStoryOutroProgress > i'),
        grid,
        isHeld: () => chooser.isOpen || !isCurrent(),
        over: () => isCurrent() && dialog.close(),
        signal,
      })
  phone.request()

  return () => {
    if (signal.aborted) return
    gone.abort()
    phone.clear()
    for (const address of addresses) URL.revokeObjectURL(address)
  }
}

async function openCamera(button: Element): Promise<void> {
  button.ariaBusy = 'true'
  await kvdChatStoryOpenCamera()
  button.ariaBusy = null
}
