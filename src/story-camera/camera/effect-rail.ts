/** Choosing effects: by swiping the rail, with the arrow keys, or in the library that holds them all. */
import { recall, tryRemember } from '../../core/device/device-store.ts'
import { parseJson } from '../../core/text.ts'
import { loadEffects } from '../effects/effect-catalogue.ts'
import { builtInEffects, natural, type StoryEffect } from '../effects/packaged-effects.ts'
import { updateControls } from './camera-controls.ts'
import { isLocked, type Camera } from './camera.ts'
import { addEffectButtons } from './effect-buttons.ts'
import { centredEffect, centreEffect, selectEffect } from './effect-choice.ts'

const restMs = 110

const bookmarkKey = (owner = ''): string => `kvd.story-camera.saved.${encodeURIComponent(owner)}`

export function readBookmarks(owner?: string): Set<string> {
  const saved = parseJson(recall(bookmarkKey(owner)))
  return new Set(Array.isArray(saved) ? saved.filter((id) => typeof id === 'string') : [])
}

export function installEffectRail(camera: Camera, pressShutter: (event: PointerEvent) => void): void {
  const { part } = camera
  const effectOf = (event: Event) => {
    const button = (event.target as Element).closest<HTMLElement>('[data-effect-id]')
    return camera.effects.find((effect) => effect.id === button?.dataset.effectId)
  }
  part.effects.addEventListener('click', (event) => {
    const effect = effectOf(event)
    if (effect?.id === camera.effectId) pressShutter(event as PointerEvent)
    else if (effect) chooseEffect(camera, effect)
  })
  part.grid.addEventListener('click', (event) => {
    const effect = effectOf(event)
    if (effect) chooseEffect(camera, effect)
  })
  part.clear.addEventListener('click', () => chooseEffect(camera, natural))
  part.favorite.addEventListener('click', () => toggleBookmark(camera))
  part.all.addEventListener('click', () => openLibrary(camera))
  part['library-close'].addEventListener('click', () => closeLibrary(camera))
  part.output.addEventListener('click', () => closeLibrary(camera))
  const turnWheel = ({ deltaY }: WheelEvent) => part.effects.scrollBy({ left: deltaY })
  part.effects.addEventListener('wheel', turnWheel, { passive: true })
  part.effects.addEventListener('keydown', (event) => moveByKey(camera, event))
  settleAtRest(camera)
  showEffects(camera, builtInEffects)
  centreEffect(camera)
}

/** Adds the site's own effects: saved ones first. Without an answer the packaged ones remain. */
export async function loadCatalogue(camera: Camera): Promise<void> {
  const effects = await loadEffects(camera.renderer.filtersAvailable, camera.closed).catch(() => null)
  if (!effects || camera.closed.aborted) return
  const own = effects.slice(builtInEffects.length)
  const isSaved = ({ id }: StoryEffect) => camera.bookmarks.has(id)
  showEffects(camera, [...builtInEffects, ...own.filter(isSaved), ...own.filter((effect) => !isSaved(effect))])
}

function showEffects(camera: Camera, effects: readonly StoryEffect[]): void {
  camera.effects = effects
  addEffectButtons(camera)
  updateControls(camera)
}

function chooseEffect(camera: Camera, effect: StoryEffect): void {
  closeLibrary(camera)
  if (isLocked(camera)) return
  void selectEffect(camera, effect)
  centreEffect(camera)
}

/** Where the rail comes to rest is the choice, unless a capture holds the present one. */
function settleAtRest(camera: Camera): void {
  const { effects: rail, library } = camera.part
  let timer = 0
  const settle = () => {
    clearTimeout(timer)
    if (camera.closed.aborted || !library.hidden) return
    if (isLocked(camera)) return centreEffect(camera)
    const effect = centredEffect(camera)
    if (effect) void selectEffect(camera, effect)
  }
  rail.addEventListener('scroll', () => {
    clearTimeout(timer)
    timer = window.setTimeout(settle, restMs)
  })
  rail.addEventListener('scrollend', settle)
  camera.closed.addEventListener('abort', () => clearTimeout(timer))
}

function moveByKey(camera: Camera, event: KeyboardEvent): void {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
  if (!step) return
  event.preventDefault()
  const next = camera.effects[camera.effects.findIndex((effect) => effect.id === camera.effectId) + step]
  if (!next || isLocked(camera)) return
  camera.part.effects.focus({ preventScroll: true })
  chooseEffect(camera, next)
}

function toggleBookmark(camera: Camera): void {
  const { bookmarks, effectId, options } = camera
  if (!bookmarks.delete(effectId)) bookmarks.add(effectId)
  tryRemember(bookmarkKey(options.owner), JSON.stringify([...bookmarks]))
  updateControls(camera)
}

function openLibrary({ part }: Camera): void {
  part.library.hidden = false
  part.all.ariaExpanded = 'true'
  part['library-close'].focus({ preventScroll: true })
}

/** Answers whether it was open. */
export function closeLibrary({ part }: Camera): boolean {
  if (part.library.hidden) return false
  part.library.hidden = true
  part.all.ariaExpanded = 'false'
  part.all.focus({ preventScroll: true })
  return true
}
