/** The round buttons of the rail and the tiles of the library, one of each for an effect. */
import { build, html } from '../../core/text.ts'
import { createEffectSwatch } from '../effects/effect-swatch.ts'
import type { StoryEffect } from '../effects/packaged-effects.ts'
import { drawCover, makeSurface } from '../ground/drawing-surface.ts'
import { isMirrored, type Camera } from './camera.ts'

const thumbnailSide = 96

/** Adds what is missing at the end: a finger may lie on the others. */
export function addEffectButtons({ part, effects, thumbnail }: Camera): void {
  const missing = effects.slice(part.effects.children.length)
  part.effects.append(...missing.map((effect) => effectButton(effect, thumbnail, false)))
  part.grid.append(...missing.map((effect) => effectButton(effect, thumbnail, true)))
}

function effectButton(effect: StoryEffect, thumbnail: string, isTile: boolean): HTMLElement {
  const { id, label } = effect
  const button = build(html`<button type="button" data-effect-id="${id}" title="${label}"></button>`)
  const swatch = createEffectSwatch(effect)
  if (thumbnail) showPreview(swatch, effect, thumbnail)
  button.append(swatch)
  if (isTile) button.append(build(html`<span>${label}</span>`))
  return button
}

/** Effects that a colour gradient says little about show what the camera sees. */
function showPreview(swatch: Element, { kind, filter }: StoryEffect, thumbnail: string): void {
  if (kind !== 'color' && kind !== 'face' && kind !== 'blur') return
  swatch.querySelector('.kvd-story-camera-preview')?.remove()
  const preview = build<HTMLImageElement>(html`<img class="kvd-story-camera-preview" alt="" draggable="false" />`)
  preview.src = thumbnail
  preview.style.filter = kind === 'blur' ? 'blur(3px)' : (filter ?? '')
  swatch.prepend(preview)
}

/** Takes the middle of the camera's picture for the previews. */
export function takeThumbnail(camera: Camera): void {
  const { part, effects } = camera
  const { videoWidth, videoHeight } = part.video
  const surface = makeSurface(thumbnailSide, thumbnailSide, { alpha: false })
  if (isMirrored(camera)) surface.setTransform(-1, 0, 0, 1, thumbnailSide, 0)
  drawCover(surface, part.video, thumbnailSide, thumbnailSide, videoWidth, videoHeight)
  camera.thumbnail = surface.canvas.toDataURL('image/jpeg', 0.8)
  for (const buttons of [part.effects, part.grid])
    for (const [i, button] of [...buttons.children].entries())
      showPreview(button.firstElementChild!, effects[i]!, camera.thumbnail)
}
