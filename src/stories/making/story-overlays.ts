/**
 * The texts and emoji that lie over a story's picture. They travel with the story as data and are painted wherever it is
 * shown: here, on a plane that covers exactly the picture, in hundredths of its width. story-overlays.css gives them
 * their look.
 */
import { setText } from '../../core/page.ts'
import { build, cssUrl, html, isRecord } from '../../core/text.ts'
import { mediaSize, type StoryMedia } from '../lists/story-media.ts'
import type { StoryOverlay } from '../lists/story-model.ts'

export const kvdStoryLayerLimit = 16
/** Size of an emoji, in hundredths of the picture's width. */
export const kvdStoryEmojiPercent = 18

interface TextFont {
  label: string
  /** In which long words are measured. */
  face: string
  /** Size of its texts in story-overlays.css, in hundredths of the picture's width. */
  size: number
}

export const kvdStoryTextFonts = {
  classic: { label: 'Klasszikus', face: '700 100px Roboto, Arial, sans-serif', size: 8.5 },
  neon: { label: 'Neon', face: '400 100px Explora, cursive', size: 10.5 },
  typewriter: { label: 'Írógép', face: '700 100px "Courier New", monospace', size: 8.5 },
} satisfies Record<string, TextFont>

type StoryFont = keyof typeof kvdStoryTextFonts
export const storyStyles = ['plain', 'background', 'outline'] as const
export const storyAligns = ['left', 'center', 'right'] as const

type TextLook = Pick<StoryOverlay, 'color' | 'font' | 'style' | 'align'>

/** A story's media with its layers over it. */
interface StoryFrame {
  stage: HTMLElement
  /** The plane on which the layers lie. */
  layer: HTMLElement
  add(overlay: StoryOverlay): HTMLElement
  fit(): void
  dispose(): void
}

/** What of a stored list can be painted. */
export const kvdStoryOverlayList = (value: unknown): StoryOverlay[] =>
  Array.isArray(value) ? value.slice(0, kvdStoryLayerLimit).filter(isOverlay) : []

const isOverlay = (value: unknown): value is StoryOverlay =>
  isRecord(value) &&
  (value.kind === 'text' || value.kind === 'emoji') &&
  typeof value.text === 'string' &&
  value.text !== '' &&
  [value.x, value.y, value.scale, value.rotation].every(Number.isFinite)

/** Takes the media into a stage of its own. */
export function kvdStoryMediaFrame(media: StoryMedia, overlays: unknown = [], editable = false): StoryFrame {
  const stage = build(html`<div class="kvdStoryCanvas ${editable && 'is-editable'}"></div>`)
  const layer = build(html`<div class="kvdStoryLayerPlane"></div>`)
  stage.style.setProperty('--story-emoji-percent', String(kvdStoryEmojiPercent))
  if (editable && media instanceof HTMLImageElement && media.src.startsWith('blob:')) stage.append(backdrop(media.src))
  stage.append(media, layer)

  function fit(): void {
    const [width, height] = mediaSize(media)
    const { clientWidth, clientHeight } = stage
    if (!width || !height || !clientWidth || !clientHeight) return
    const shown = Math.min(clientWidth, (clientHeight * width) / height)
    layer.style.width = `${shown}px`
    layer.style.height = `${(shown * height) / width}px`
    layer.style.setProperty('--story-unit', `${shown / 100}px`)
  }

  function add(overlay: StoryOverlay): HTMLElement {
    const element = build(html`<span class="kvdStoryLayer" data-kind="${overlay.kind}"><span></span></span>`)
    kvdStoryPaintLayer(element, overlay)
    layer.append(element)
    return element
  }

  function fitNeonWords(): void {
    for (const element of layer.querySelectorAll<HTMLElement>('[data-font="neon"]')) {
      kvdStoryFitWord(element, element.textContent, 'neon')
    }
  }

  const size = new ResizeObserver(fit)
  const end = new AbortController()
  size.observe(stage)
  media.addEventListener(media instanceof HTMLVideoElement ? 'loadedmetadata' : 'load', fit, end)
  document.fonts.addEventListener('loadingdone', fitNeonWords, end)
  fit()
  for (const overlay of kvdStoryOverlayList(overlays)) add(overlay)
  return {
    stage,
    layer,
    add,
    fit,
    dispose() {
      size.disconnect()
      end.abort()
    },
  }
}

const backdrop = (address: string): HTMLElement =>
  build(html`<div class="kvdStoryCanvasBackdrop" aria-hidden="true" style="background-image:${cssUrl(address)}"></div>`)

/** What each text layer shows: only a change of it is worth measuring words again. */
const paintedTexts = new WeakMap<HTMLElement, string>()

export function kvdStoryPaintLayer(element: HTMLElement, overlay: StoryOverlay): void {
  const { kind, text, font, style, align, color } = overlay
  element.style.left = `${overlay.x * 100}%`
  element.style.top = `${overlay.y * 100}%`
  element.style.setProperty('--story-scale', String(overlay.scale))
  element.style.setProperty('--story-angle', `${overlay.rotation}deg`)
  // The words stand in an element of their own, so that each line can have a band behind it.
  const words = element.firstElementChild ?? element
  setText(words, text)
  const painted = JSON.stringify([text, font, style, align, color])
  if (kind !== 'text' || paintedTexts.get(element) === painted) return
  paintedTexts.set(element, painted)
  kvdStoryPaintText(element, overlay)
  kvdStoryFitWord(element, text, font)
}

export function kvdStoryPaintText(element: HTMLElement, { color, font, style, align }: TextLook): void {
  const ink = /^#[0-9a-f]{6}$/i.test(color ?? '') ? color! : '#ffffff'
  const light = luminance(ink)
  element.style.setProperty('--story-ink', ink)
  element.style.setProperty('--story-contrast', light > 146 ? '#15151a' : '#ffffff')
  element.style.setProperty('--story-halo', light < 45 ? '#fbf8ff80' : `${ink}82`)
  element.style.textAlign = storyAligns.find((known) => known === align) ?? 'center'
  element.dataset.font = storyFont(font)
  element.dataset.style = storyStyles.find((known) => known === style) ?? 'plain'
}

function luminance(ink: string): number {
  const channel = (start: number): number => parseInt(ink.slice(start, start + 2), 16)
  return 0.299 * channel(1) + 0.587 * channel(3) + 0.114 * channel(5)
}

const storyFont = (font: unknown): StoryFont =>
  Object.hasOwn(kvdStoryTextFonts, String(font)) ? (font as StoryFont) : 'classic'

/** Letters from which on a word may not fit into a line. */
const longWord = 14
const lineWidth = 84
const smallestFit = 0.63

let kvdStoryMeasureContext: CanvasRenderingContext2D | null | undefined

/** Makes a text smaller until its longest word fits into a line. */
export function kvdStoryFitWord(element: HTMLElement, text: string, font: unknown): void {
  element.style.setProperty('--story-fit', String(wordFit(text, storyFont(font))))
}

function wordFit(text: string, font: StoryFont): number {
  const words = text.split(/\s+/).filter((word) => word.length >= longWord)
  if (!words.length) return 1
  const context = (kvdStoryMeasureContext ??= document.createElement('canvas').getContext('2d'))
  if (!context) return 1
  const { face, size } = kvdStoryTextFonts[font]
  context.font = face
  const widest = Math.max(...words.map((word) => context.measureText(word).width))
  return Math.min(1, Math.max(smallestFit, (lineWidth * 100) / (widest * size)))
}
