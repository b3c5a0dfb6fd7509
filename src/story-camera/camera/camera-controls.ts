/** Brings buttons, labels and marks in line with the camera's state, after every change of it. */
import { setText } from '../../core/page.ts'
import { natural } from '../effects/packaged-effects.ts'
import { isFilmingLoop, isLocked, type Camera } from './camera.ts'
import { refreshFlashButton } from './flash-button.ts'

const modes = ['loop', 'photo', 'video'] as const
const shutterLabels = { loop: 'Boomerang felvétele', photo: 'Fotó', video: 'Felvétel' }

export function updateControls(camera: Camera): void {
  if (camera.closed.aborted) return
  const { dialog, part, mode } = camera
  const locked = isLocked(camera)
  for (const role of ['flip', 'all', 'gallery', 'favorite', 'clear'] as const) part[role].disabled = locked
  for (const button of part.modes.querySelectorAll('button')) {
    button.disabled = locked
    button.ariaPressed = String(button.dataset.mode === mode)
  }
  part.modes.style.setProperty('--mode-position', String(1 - modes.indexOf(mode)))
  dialog.dataset.mode = mode
  part.timer.hidden = !camera.clip
  refreshFlashButton(camera)
  updateSelection(camera)
  updateEffectButtons(camera, locked)
}

function updateSelection({ part, effects, effectId, bookmarks }: Camera): void {
  const { label } = effects.find((effect) => effect.id === effectId) ?? natural
  const isSaved = bookmarks.has(effectId)
  part.selection.hidden = effectId === natural.id
  // The same text again would be read out again.
  setText(part['effect-label'], label)
  part.favorite.ariaPressed = String(isSaved)
  part.favorite.ariaLabel = isSaved ? 'Mentett effekt eltávolítása' : 'Effekt mentése'
}

function updateEffectButtons(camera: Camera, locked: boolean): void {
  const { part, effectId, clip } = camera
  part.effects.classList.toggle('is-locked', locked)
  for (const button of part.effects.querySelectorAll('button')) {
    const isShutter = button.dataset.effectId === effectId
    button.ariaCurrent = String(isShutter)
    // One stop for the Tab key; arrows go on from there.
    button.tabIndex = isShutter ? 0 : -1
    button.classList.toggle('is-recording', isShutter && clip !== null)
    if (isShutter) button.dataset.role = 'capture'
    else delete button.dataset.role
    button.ariaLabel = isShutter ? (clip ? 'Leállítás' : shutterLabels[camera.mode]) : button.title
    // A disabled button loses the focus. The rail keeps it, so that the next key finds the shutter again.
    const isFocused = isShutter && [button, part.effects].includes(document.activeElement as HTMLElement)
    button.disabled = isShutter ? isShutterDisabled(camera) : locked
    if (isFocused) (button.disabled ? part.effects : button).focus({ preventScroll: true })
  }
  for (const tile of part.grid.querySelectorAll('button')) {
    tile.disabled = locked
    tile.ariaPressed = String(tile.dataset.effectId === effectId)
  }
}

function isShutterDisabled(camera: Camera): boolean {
  if (isFilmingLoop(camera)) return false
  if (camera.busy) return true
  return !camera.clip && (!camera.ready || camera.loading || camera.flash.switching !== null)
}
