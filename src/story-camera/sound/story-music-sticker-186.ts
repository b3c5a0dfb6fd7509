/** The sticker that shows a story's music: its cover, title and artist, in the style that the member chose. */
import { drawCover, makeSurface } from '../ground/drawing-surface.ts'
import { loadPicture } from '../ground/load-picture.ts'
import { mediaSize } from '../ground/media-size.ts'
import type { LayerPlacement, StoryLayerSpec } from '../story-layer.ts'
import type { StoryMusicTrack } from './audio-mix.ts'
import { musicArt } from './music-sticker-art.ts'

type Labelled = Pick<StoryMusicTrack, 'name' | 'artist'>

const labels = {
  none: 'Matrica elrejtése',
  type: 'Egyszerű felirat',
  serif: 'Talpas felirat',
  bold: 'Vastag felirat',
  vinyl: 'Hanglemez',
  'card-light': 'Világos kártya',
  'card-dark': 'Sötét kártya',
  'card-clear': 'Áttetsző kártya',
}

type MusicStyle = keyof typeof labels

/** In the picker's order. */
export const musicStyles = Object.entries(labels).map(([id, label]) => ({ id: id as MusicStyle, label }))

export const musicStyle = (value: unknown): MusicStyle => musicStyles.find(({ id }) => id === value)?.id ?? 'card-light'

export const musicLabels = ({ name, artist }: Labelled) => ({
  name: name || 'Saját zene',
  artist: artist || 'Ismeretlen előadó',
})

const coverSide = 512

/** The middle of a picture as a square. Fails when the picture can't be opened. */
export async function loadCover(value: StoryMusicTrack['cover']): Promise<HTMLCanvasElement | null> {
  if (!value) return null
  const picture = value instanceof HTMLCanvasElement ? value : await loadPicture(value)
  const surface = makeSurface(coverSide, coverSide)
  drawCover(surface, picture, coverSide, coverSide, ...mediaSize(picture))
  return surface.canvas
}

/** Tones of the built-in tracks, by their ids. */
const tones: Record<string, [string, string]> = {
  korut: ['#513760', '#e5a8c9'],
  duna: ['#254954', '#aacdcb'],
  napkelte: ['#aa4558', '#ffbf7e'],
  csendes: ['#1f385d', '#a4c4df'],
  szikra: ['#531433', '#fb6c70'],
  part: ['#4b6257', '#f5c586'],
}

/** A drawn record for a track that brought no picture. */
export function fallbackCover({ sourceId, catalogId, id }: StoryMusicTrack): HTMLCanvasElement {
  const [dark, light] = tones[sourceId || catalogId || id || ''] ?? ['#24405c', '#8eafca']
  const surface = makeSurface(256, 256)
  const disc = (radius: number, colour: string) => {
    surface.beginPath()
    surface.arc(126, 130, radius, 0, 2 * Math.PI)
    surface.fillStyle = colour
    surface.fill()
  }
  const gradient = surface.createLinearGradient(0, 256, 210, 0)
  gradient.addColorStop(0, dark)
  gradient.addColorStop(1, light)
  surface.fillStyle = gradient
  surface.fillRect(0, 0, 256, 256)
  disc(104, '#171b27d1')
  surface.strokeStyle = 'rgb(255 255 255 / 0.17)'
  surface.lineWidth = 1.2
  for (let radius = 47; radius <= 92; radius += 9) {
    surface.beginPath()
    surface.arc(126, 130, radius, 0.24, 5.9)
    surface.stroke()
  }
  disc(35, light)
  disc(6, '#242535')
  return surface.canvas
}

/** Null when the track's style is to show none. */
export function renderMusicSticker(track: StoryMusicTrack, cover: HTMLCanvasElement): StoryLayerSpec | null {
  const style = musicStyle(track.style)
  if (style === 'none') return null
  const { name, artist } = musicLabels(track)
  return {
    kind: 'music',
    art: musicArt[style](name, artist, cover),
    width: style === 'vinyl' ? 0.39 : 0.535,
    ...placed(track.placement),
    label: `${name} · ${artist}`,
  }
}

const usualPlace: LayerPlacement = { x: 0.5, y: 0.36, scale: 1, angle: 0 }

/** What was saved may be old or damaged: every number counts for itself. */
function placed(saved: Partial<LayerPlacement> | undefined): LayerPlacement {
  const known = Object.entries(saved ?? {}).filter(([name, value]) => name in usualPlace && Number.isFinite(value))
  return { ...usualPlace, ...Object.fromEntries(known) }
}

/** Null without a track, or when its style is to show none. */
export async function makeMusicSticker(track: StoryMusicTrack | null | undefined): Promise<StoryLayerSpec | null> {
  if (!track || musicStyle(track.style) === 'none') return null
  const cover = await loadCover(track.cover).catch(() => null)
  return renderMusicSticker(track, cover ?? fallbackCover(track))
}
