/** The plane for flights in the viewer: it lies exactly over the picture, wherever the dialog has room for that. */
import { build, html } from '../../core/text.ts'
import { mediaSize, type StoryMedia } from '../lists/story-media.ts'

interface Picture {
  width: number
  height: number
  /** Between the media's box and the picture that is shown in it. */
  sideGap: number
  letterbox: number
  isPortrait: boolean
}

/** The narrowest header that still has room for everything in it. */
const headerPx = 250

/** Keeps the plane in its place until the dialog closes or the gallery after the last story takes it over. */
export function kvdStoryPlaceFlightPlane187(dialog: HTMLDialogElement, media: StoryMedia, surface: Element): void {
  const plane = build(html`<div class="kvdStoryFlightPlane187" aria-hidden="true"></div>`)
  surface.after(plane)
  const place = () => {
    // While the viewers' list is open, the picture is in there.
    if (dialog.open && surface.parentElement === dialog) placeOver(dialog, media, plane)
  }
  const ended = new AbortController()
  const sizes = new ResizeObserver(place)
  const end = () => {
    sizes.disconnect()
    ended.abort()
  }
  sizes.observe(dialog)
  sizes.observe(media)
  for (const event of ['loadedmetadata', 'load']) media.addEventListener(event, place, { signal: ended.signal })
  for (const event of ['close', 'kvd-story-outro']) dialog.addEventListener(event, end, { signal: ended.signal })
  place()
}

function placeOver(dialog: HTMLDialogElement, media: StoryMedia, plane: HTMLElement): void {
  const frame = dialog.getBoundingClientRect()
  const box = media.getBoundingClientRect()
  const picture = pictureIn(box, media)
  const top = box.top - frame.top + picture.letterbox
  const places = {
    left: box.left - frame.left + picture.sideGap,
    top,
    width: picture.width,
    height: picture.height,
  }
  for (const [side, px] of Object.entries(places)) plane.style.setProperty(side, `${px}px`)
  const isUpright = picture.isPortrait && frame.height > frame.width
  const headerRoom = {
    '--story-picture-top187': top,
    '--story-letterbox187': picture.letterbox,
    '--story-picture-side187': Math.min(picture.sideGap, Math.max(0, (frame.width - headerPx) / 2)),
  }
  for (const [name, px] of Object.entries(headerRoom))
    if (isUpright && dialog.classList.contains('kvdStoryOwner187')) dialog.style.setProperty(name, `${px}px`)
    else dialog.style.removeProperty(name)
}

function pictureIn(box: DOMRect, media: StoryMedia): Picture {
  const [width, height] = mediaSize(media)
  const isContained = width > 0 && height > 0 && getComputedStyle(media).objectFit === 'contain'
  const scale = isContained ? Math.min(box.width / width, box.height / height) : 0
  const shown = isContained ? { width: width * scale, height: height * scale } : box
  return {
    width: shown.width,
    height: shown.height,
    sideGap: (box.width - shown.width) / 2,
    letterbox: (box.height - shown.height) / 2,
    isPortrait: height > width,
  }
}
