/** The round picture that stands for an effect in rails and grids. */
import { build, html } from '../../core/text.ts'
import type { StoryEffect } from './packaged-effects.ts'

const glyphs: Partial<Record<StoryEffect['kind'], string>> = { blur: '◌', color: '◐' }
const pictureMarks: Partial<Record<StoryEffect['kind'], string>> = { background: 'is-background', face: 'is-accessory' }

export function createEffectSwatch({ kind, colors, image }: StoryEffect): HTMLElement {
  // A missing or empty address stays falsy here, so the span below falls back to the kind's glyph.
  // The gradient is set on the span itself and lies behind either of them.
  const picture = image && html`<img src="${image}" alt="" class="${pictureMarks[kind]}" draggable="false" />`
  const swatch = build(html`<span class="kvd-story-camera-swatch" aria-hidden="true">${picture || glyphs[kind]}</span>`)
  swatch.style.background = `linear-gradient(145deg, ${colors[0]}, ${colors[1]})`
  return swatch
}
