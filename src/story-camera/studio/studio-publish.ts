/**
 * Publishing an edited story: it is rendered into new media, which the chat's own save then takes in place of the picked
 * file. Should that save fail, the chat opens a new composer, and the edit, held here meanwhile, goes back onto it.
 */
import type { StoryEffect } from '../effects/effects-185.ts'
import type { StoryMix } from '../sound/audio-mix.ts'
import type { StoryLayer, StoryStage } from '../story-layer.ts'
import { deliverStory } from './story-delivery-182.ts'
import { exportStory } from './story-export-186.ts'
import type { ComposerParts } from './studio-screen.ts'
import type { StudioSound } from './studio-sound.ts'

interface PendingStoryEdit {
  /** Tells the picked file from others. */
  key: string
  owner: string
  fromCamera: boolean
  /** A boomerang. */
  loops: boolean
  mix: StoryMix
  effect: StoryEffect | null
  layers: StoryLayer[]
  timer: number
  /** Takes back what still waits for the chat's save. */
  undo(): void
}

export interface EditedStory extends Pick<ComposerParts, 'dialog' | 'media' | 'publish' | 'status'> {
  owner: string
  fromCamera: boolean
  stage: StoryStage
  sound: StudioSound
}

const holdMs = 8 * 60_000
const endBytes = 8192

let held: PendingStoryEdit | null = null

/** The edit of a save that failed, when this composer is the one that the chat opened after it. */
export function editToRestore(owner: string, status: string): PendingStoryEdit | null {
  if (held?.owner === owner && status && !status.includes('Előnézet betöltése')) return held
  if (held) drop(held)
  return null
}

function drop(edit: PendingStoryEdit): void {
  if (held !== edit) return
  held = null
  clearTimeout(edit.timer)
  edit.undo()
  for (const layer of edit.layers.splice(0)) layer.dispose?.()
}

export const isEdited = ({ stage, sound: { mix } }: EditedStory): boolean =>
  Boolean(stage.effect || stage.layers.length || mix.volume !== 1 || mix.music || mix.voice)

/** Renders the story and hands it over; `whilePublishing` lets the delivery's click through to the chat. */
export async function publishEdit(
  story: EditedStory,
  signal: AbortSignal,
  progress: (percent: number) => void,
  whilePublishing: (deliver: () => void) => void,
): Promise<void> {
  const { dialog, media, publish, stage, sound, owner, fromCamera } = story
  const source = await pickedFile(media)
  const key = await fingerprint(source)
  const encoded = await exportStory({ media, stage, mix: sound.mix, signal, progress })
  if (!dialog.open || signal.aborted) return
  const effect = stage.effect?.definition ?? null
  const edit: PendingStoryEdit = {
    key,
    owner,
    fromCamera,
    loops: media instanceof HTMLVideoElement && media.loop,
    mix: sound.mix,
    effect,
    layers: stage.detach(),
    timer: window.setTimeout(() => drop(edit), holdMs),
    undo() {},
  }
  held = edit
  try {
    whilePublishing(() => (edit.undo = deliverStory(publish, source, encoded, () => drop(edit))))
  } finally {
    if (dialog.open) takeBack(edit, stage)
  }
}

/** The chat's save didn't start: the member goes on editing. */
function takeBack(edit: PendingStoryEdit, stage: StoryStage): void {
  putBack(edit, stage)
  drop(edit)
}

function putBack(edit: PendingStoryEdit, stage: StoryStage): void {
  for (const layer of edit.layers.splice(0)) stage.add(layer)
  stage.select(null)
}

export async function restoreEdit(edit: PendingStoryEdit, { dialog, media, stage, sound, status }: EditedStory) {
  const isCurrent = () => dialog.open && held === edit
  try {
    const key = await fingerprint(await pickedFile(media))
    if (!isCurrent() || key !== edit.key) return
    putBack(edit, stage)
    sound.apply(edit.mix)
    const effect = await stage.prepareEffect(edit.effect)
    if (isCurrent()) stage.setEffect(effect)
  } catch {
    if (dialog.open) status.textContent = 'A korábbi szerkesztés visszaállítása nem sikerült.'
  } finally {
    drop(edit)
  }
}

const pickedFile = async (media: HTMLImageElement | HTMLVideoElement): Promise<Blob> =>
  (await fetch(media.currentSrc || media.src)).blob()

/** Reads both ends only, however large the file is. */
async function fingerprint(file: Blob): Promise<string> {
  const ends = new Blob([file.slice(0, endBytes), file.slice(-endBytes)])
  const digest = await crypto.subtle.digest('SHA-256', await ends.arrayBuffer())
  return [file.size, file.type, ...new Uint8Array(digest)].join('.')
}
