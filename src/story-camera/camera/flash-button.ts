/** The flash button shows what the lamp really does, not what was asked of it. */
import { isLocked, trackOf, type Camera } from './camera.ts'
import { canSwitchTorch, readTorch } from './torch.ts'

const lampCheckMs = 1000

export const hasFlash = (camera: Camera, track: MediaStreamTrack | null): track is MediaStreamTrack =>
  camera.ready && camera.facing !== 'user' && track !== camera.flash.unreadable && canSwitchTorch(track)

export function refreshFlashButton(camera: Camera): void {
  const { flash } = camera.part
  const track = trackOf(camera)
  const isAvailable = hasFlash(camera, track)
  const isLit = readTorch(track) === true
  const isAutomatic = isAvailable && camera.flash.automatic
  flash.disabled = !isAvailable || isLocked(camera) || camera.flash.switching !== null
  flash.dataset.lit = String(isLit)
  flash.ariaPressed = isAutomatic ? 'mixed' : String(isLit)
  flash.ariaLabel = labelOf(isAvailable, isAutomatic, isLit)
}

function labelOf(isAvailable: boolean, isAutomatic: boolean, isLit: boolean): string {
  if (!isAvailable) return 'Vaku nem érhető el ezen a kamerán'
  if (isAutomatic) return 'Automatikus vaku. Vaku kikapcsolása'
  return isLit ? 'Vaku bekapcsolva. Automatikus vaku beállítása' : 'Vaku bekapcsolása'
}

/** Once a second the lamp itself is asked: the phone may switch it without us. Answers the time of the last check. */
export function compareLamp(camera: Camera, now: number, checkedAt: number): number {
  if (now - checkedAt < lampCheckMs) return checkedAt
  if (String(readTorch(trackOf(camera)) === true) !== camera.part.flash.dataset.lit) refreshFlashButton(camera)
  return now
}
