/** The chosen effect: centred in the rail, where it is the shutter, and drawn as soon as it is ready. */
import { natural, type StoryEffect } from '../effects/packaged-effects.ts'
import { updateControls } from './camera-controls.ts'
import { cancelLoop, discardClip, isLocked, isMirrored, say, type Camera } from './camera.ts'

export async function selectEffect(camera: Camera, effect: StoryEffect): Promise<void> {
  if (camera.closed.aborted || isLocked(camera) || effect.id === camera.effectId) return
  const isNewest = camera.choices.begin()
  const counts = () => isNewest() && !camera.closed.aborted
  camera.effectId = effect.id
  camera.loading = true
  if (camera.ready) say(camera, 'Effekt betöltése…')
  updateControls(camera)
  try {
    const prepared = await camera.renderer.prepare(effect)
    if (!counts()) return
    camera.renderer.reset(prepared)
    camera.active = prepared
    if (camera.ready) camera.renderer.draw(performance.now(), isMirrored(camera))
    camera.loading = false
    if (camera.ready) say(camera, '')
    updateControls(camera)
  } catch {
    if (counts()) failEffect(camera)
  }
}

/** An effect that can't be loaded or drawn gives way to the plain picture. */
export function failEffect(camera: Camera): void {
  cancelLoop(camera)
  camera.choices.end()
  camera.renderer.reset(natural)
  camera.active = natural
  camera.effectId = natural.id
  camera.loading = false
  discardClip(camera)
  say(camera, 'Ez az effekt most nem tölthető be.')
  updateControls(camera)
  centreEffect(camera)
}

const centreOf = (button: HTMLElement): number => button.offsetLeft + button.offsetWidth / 2

export function centreEffect({ part: { effects }, effectId }: Camera): void {
  const button = effects.querySelector<HTMLElement>(`[data-effect-id="${effectId}"]`)
  if (button) effects.scrollTo({ left: centreOf(button) - effects.clientWidth / 2, behavior: 'instant' })
}

/** The effect that the rail has come to rest on. */
export function centredEffect({ part, effects }: Camera): StoryEffect | undefined {
  const middle = part.effects.scrollLeft + part.effects.clientWidth / 2
  const distances = Array.from(part.effects.children, (button) => Math.abs(centreOf(button as HTMLElement) - middle))
  return effects[distances.indexOf(Math.min(...distances))]
}
