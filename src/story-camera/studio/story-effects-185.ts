/**
 * The editor's effects: a rail of round pictures. Whatever comes to rest in its middle shows on the story at once, so a
 * member browses by swiping.
 */
import none from '../../../art/icons/block.svg'
import cross from '../../../art/icons/close.svg'
import tick from '../../../art/icons/tick.svg'
import { clamp } from '../../core/clamp.ts'
import { icon } from '../../core/icons.ts'
import { newestOnly } from '../../core/newest-only.ts'
import { build, fill, html } from '../../core/text.ts'
import { builtInEffects, createEffectSwatch, loadEffects, natural, type StoryEffect } from '../effects/effects-185.ts'
import type { StageEffect, StoryStage, StudioPage } from '../story-layer.ts'

interface EffectsRail {
  dialog: HTMLDialogElement
  stage: StoryStage
  onDone(): void
  onCancel(): void
}

interface Tile {
  effect: StoryEffect
  button: HTMLButtonElement
}

/** Stand first in the rail. */
const favourites = [natural.id, 'natural-look', 'real-glitch', 'dual-tone']
/** Their pictures and models take long to load. */
const slowKinds = ['face', 'blur', 'background']
const tooEarly = 'Várd meg a média betöltését.'

export function openStoryEffects({ dialog, stage, onDone, onCancel }: EffectsRail): StudioPage {
  const panel = build(html`
    <section class="studio-effects-panel" role="dialog" aria-label="Hatások választása">
      <div class="studio-effects-rail" role="group" aria-label="Történeteffektek"></div>
      <p class="studio-effects-status" role="status" hidden></p>
      <div class="studio-effects-actions">
        <button type="button" class="studio-effects-cancel" aria-label="Mégsem">
          ${icon(cross)}<span>Mégsem</span>
        </button>
        <button type="button" class="studio-effects-done" aria-label="Kész">${icon(tick)}<span>Kész</span></button>
      </div>
    </section>
  `)
  const rail = panel.querySelector<HTMLElement>('.studio-effects-rail')!
  const status = panel.querySelector<HTMLElement>('.studio-effects-status')!
  const done = panel.querySelector<HTMLButtonElement>('.studio-effects-done')!
  const life = new AbortController()
  const tiles = new Map<string, Tile>()
  const warm = new Map<string, Promise<StageEffect | null>>()
  const choices = newestOnly()
  const previous = stage.effect
  let selected = previous
  let requested = idOf(previous)
  let check = 0
  const nearby = new IntersectionObserver(warmUp, { root: rail, rootMargin: '0px 12%' })

  const packaged = builtInEffects.toSorted((one, other) => rankOf(one) - rankOf(other))
  addTiles(previous ? [...packaged, previous.definition] : packaged)
  dialog.append(panel)
  centre(requested)
  tiles.get(requested)!.button.focus({ preventScroll: true })
  loadEffects('filter' in CanvasRenderingContext2D.prototype, life.signal).then(addTiles, () => {})

  rail.addEventListener('scroll', () => (check ||= requestAnimationFrame(followCentre)), { passive: true })
  rail.addEventListener('wheel', ({ deltaY }) => rail.scrollBy({ left: deltaY }), { passive: true })
  done.addEventListener('click', onDone)
  panel.querySelector('.studio-effects-cancel')!.addEventListener('click', cancel)
  return {
    back() {
      if (life.signal.aborted) return false
      cancel()
      return true
    },
    close,
  }

  function cancel(): void {
    stage.setEffect(previous)
    onCancel()
  }

  function close(): void {
    life.abort()
    choices.end()
    nearby.disconnect()
    warm.clear()
    cancelAnimationFrame(check)
    panel.remove()
  }

  function addTiles(effects: readonly StoryEffect[]): void {
    if (life.signal.aborted) return
    for (const effect of effects) {
      if (tiles.has(effect.id)) continue
      const button = tileOf(effect)
      button.addEventListener('click', () => void choose(effect, true))
      tiles.set(effect.id, { effect, button })
      rail.append(button)
      if (slowKinds.includes(effect.kind)) nearby.observe(button)
    }
    mark()
  }

  function mark(): void {
    for (const [id, { button }] of tiles) button.ariaPressed = String(id === requested)
  }

  /** How far a tile's middle lies from the middle of the rail. */
  function offsetOf(button: HTMLElement): number {
    const box = button.getBoundingClientRect()
    const view = rail.getBoundingClientRect()
    return box.left + box.width / 2 - (view.left + view.width / 2)
  }

  function centre(id: string): void {
    rail.scrollLeft += offsetOf(tiles.get(id)!.button)
  }

  async function choose(effect: StoryEffect, scroll: boolean): Promise<void> {
    requested = effect.id
    if (scroll) centre(requested)
    const isNewest = choices.begin()
    mark()
    say('')
    done.disabled = requested !== idOf(selected)
    if (!done.disabled) return
    try {
      const prepared = await (warm.get(effect.id) ?? stage.prepareEffect(effect))
      if (!isNewest()) return
      stage.setEffect(prepared)
      selected = prepared
    } catch (failure) {
      if (!isNewest()) return
      stage.setEffect(selected)
      requested = idOf(selected)
      centre(requested)
      mark()
      say((failure as Error).message === tooEarly ? tooEarly : 'A hatás nem tölthető be.')
    }
    done.disabled = false
  }

  function say(text: string): void {
    status.textContent = text
    status.hidden = !text
  }

  function followCentre(): void {
    check = 0
    const [first, second] = [...tiles.values()]
    const step = second!.button.getBoundingClientRect().left - first!.button.getBoundingClientRect().left
    if (step <= 0) return
    const index = clamp(Math.round(-offsetOf(first!.button) / step), 0, tiles.size - 1)
    const { effect } = [...tiles.values()][index]!
    if (effect.id === requested) return
    // Arrow keys move the rail: what they have chosen is what the next key presses.
    if (rail.contains(document.activeElement)) tiles.get(effect.id)!.button.focus({ preventScroll: true })
    void choose(effect, false)
  }

  /** A tile that comes near starts its preparation; what has left again gives it up. */
  function warmUp(changes: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of changes) {
      const id = (target as HTMLElement).dataset.effectId!
      if (!isIntersecting) warm.delete(id)
      else if (!warm.has(id)) {
        const preparing = stage.prepareEffect(tiles.get(id)!.effect)
        warm.set(id, preparing)
        preparing.catch(() => warm.get(id) === preparing && warm.delete(id))
      }
    }
  }
}

const idOf = (effect: StageEffect | null): string => effect?.definition.id ?? natural.id

const rankOf = ({ id }: StoryEffect): number => (favourites.includes(id) ? favourites.indexOf(id) : favourites.length)

function tileOf(effect: StoryEffect): HTMLButtonElement {
  const label = effect.id === natural.id ? 'Nincs hatás' : effect.label
  const tile = build<HTMLButtonElement>(html`
    <button
      type="button"
      class="studio-effect-tile"
      data-effect-id="${effect.id}"
      aria-label="${label}"
      title="${label}"
    ></button>
  `)
  const swatch = createEffectSwatch(effect)
  if (effect.id === natural.id) fill(swatch, icon(none))
  tile.append(swatch)
  return tile
}
