/** What the sticker sheet offers to the views that it shows, and the tiles and labels that they share. */
import gallery from '../../../art/icons/picture.svg'
import { icon } from '../../core/icons.ts'
import { build, html, type Markup } from '../../core/text.ts'
import type { StoryPerson } from '../story-layer.ts'
import type { Sticker } from './sticker-art.ts'

export type Category = 'home' | 'motion' | 'mine' | 'emoji'

export interface PickerView {
  body: HTMLElement
  /** Aborts when another view takes the place. */
  signal: AbortSignal
  people: readonly (string | Partial<StoryPerson>)[]
  onMusic?(): void
  onMention?(): void
  pick(sticker: Sticker): void
  /** Closes the sheet first. */
  leave(next: () => void): void
  showCategory(key: Category): void
  /** A view with a title of its own, which leads back to the present category. */
  openDetail(title: string): PickerView
  choosePhoto(): void
}

export function addTile(
  grid: HTMLElement,
  label: string,
  content: Markup | Node,
  choose: () => void,
): HTMLButtonElement {
  const tile = build<HTMLButtonElement>(html`<button type="button" aria-label="${label}"></button>`)
  tile.append(content instanceof Node ? content : build(content))
  tile.addEventListener('click', choose)
  grid.append(tile)
  return tile
}

export function addGrid(body: HTMLElement, columns: number): HTMLElement {
  const grid = build(html`<div class="stickers-grid" style="--columns: ${columns}"></div>`)
  body.append(grid)
  return grid
}

export const addPhotoTile = (grid: HTMLElement, { choosePhoto }: PickerView): HTMLButtonElement =>
  addTile(grid, 'Fotó kiválasztása', html`<span class="stickers-photo">${icon(gallery)}</span>`, choosePhoto)
