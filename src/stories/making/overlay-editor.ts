/**
 * The layers of a story in the making: the member puts texts and emoji on the picture, moves, sizes, turns, rewrites and
 * deletes them. Fingers are in overlay-gestures.ts, writing in overlay-text.ts.
 */
import minus from '../../../art/icons/minus.svg'
import plus from '../../../art/icons/plus.svg'
import smile from '../../../art/icons/smile.svg'
import bin from '../../../art/icons/trash.svg'
import { hasMouse } from '../../core/device/device-platform.ts'
import { icon } from '../../core/icons.ts'
import { build, html } from '../../core/text.ts'
import type { StoryMedia } from '../lists/story-media.ts'
import type { StoryOverlay } from '../lists/story-model.ts'
import { emojiPanel } from './overlay-emoji.ts'
import { moveLayers } from './overlay-gestures.ts'
import { keptPlace, keptScale, kvdStoryMinimumScale, largestScale, type EditedLayer } from './overlay-layer.ts'
import { textDesk } from './overlay-text.ts'
import { imageColor } from './picture-colour.ts'
import {
  kvdStoryEmojiPercent,
  kvdStoryLayerLimit,
  kvdStoryMediaFrame,
  kvdStoryOverlayList,
  kvdStoryPaintLayer,
} from './story-overlays.ts'

export interface StoryOverlayEditor {
  /** Shows the media with its layers. */
  stage: HTMLElement
  /**
   * These have to become direct children of the dialog. While writing or the emoji are open,
   * `setMode` makes every other child inert, and a wrapper around them would be inert together
   * with what it holds.
   */
  controls: HTMLElement[]
  /** The layers as they are saved. */
  overlays(): StoryOverlay[]
  /** Leaves writing or the emoji, if one of them is open. */
  cancel(): boolean
  dispose(): void
}

/**
 * The state is `layers`, `selected` and `mode`. Buttons, keys and gestures change it only through
 * the functions below, and each change ends in `showChoices`, so the buttons fit the state.
 */
export function kvdStoryEditor(dialog: HTMLDialogElement, media: StoryMedia, overlays: unknown): StoryOverlayEditor {
  // Starts without layers. Those that are given come in through `add` further down, which also
  // makes them focusable and enters them in `layers`.
  const frame = kvdStoryMediaFrame(media, [], true)
  const tools = build(
    html`<div class="kvdStoryEditTools">
      <button type="button" aria-label="Szöveg hozzáadása">Aa</button>
      <button type="button" aria-label="Emoji hozzáadása">${icon(smile)}</button>
    </div>`,
  )
  const selection = build(
    html`<div class="kvdStorySelection" hidden>
      <button type="button" aria-label="Szöveg szerkesztése">Aa</button>
      <button type="button" aria-label="Kicsinyítés">${icon(minus)}</button>
      <button type="button" aria-label="Nagyítás">${icon(plus)}</button>
    </div>`,
  )
  const trash = build(html`<div class="kvdStoryTrash round" role="img" aria-label="Kuka" hidden>${icon(bin)}</div>`)
  // Taken by their order in the markup above, so moving a button there means moving its name here.
  const [addText, addEmoji] = buttonsOf(tools)
  const [rewrite, smaller, larger] = buttonsOf(selection)
  const text = textDesk(dialog, finishText)
  const emoji = emojiPanel(putEmoji, () => setMode(''))
  let layers: EditedLayer[] = []
  let selected: EditedLayer | undefined
  let mode: '' | 'text' | 'emoji' = ''

  function select(layer?: EditedLayer): void {
    selected?.element.classList.remove('is-selected')
    selected = layer
    selected?.element.classList.add('is-selected')
    showChoices()
  }

  // Without a selection the bar is hidden and its buttons keep their last state; the next
  // selection sets them anew.
  function showChoices(): void {
    const isFull = layers.length >= kvdStoryLayerLimit
    for (const button of [addText, addEmoji]) button!.disabled = isFull
    selection.hidden = !selected || mode !== ''
    if (!selected) return
    const { kind, scale } = selected.value
    rewrite!.hidden = kind !== 'text'
    smaller!.disabled = scale <= kvdStoryMinimumScale[kind]
    larger!.disabled = scale >= largestScale
  }

  function add(value: StoryOverlay): void {
    const element = frame.add(value)
    element.tabIndex = 0
    element.role = 'button'
    const layer = { value, element }
    layers.push(layer)
    select(layer)
  }

  // Selects again even when another layer is the selected one, because that runs `showChoices`,
  // which enables the adding buttons once there is room.
  function remove(layer: EditedLayer): void {
    layers = layers.filter((kept) => kept !== layer)
    layer.element.remove()
    select(selected === layer ? undefined : selected)
  }

  function change(layer: EditedLayer, value: Partial<StoryOverlay>): void {
    // The value is replaced but the layer object stays the same one, as `remove` and `selected`
    // tell layers apart by identity.
    layer.value = { ...layer.value, ...value }
    kvdStoryPaintLayer(layer.element, layer.value)
    showChoices()
  }

  function resize(factor: number): void {
    if (selected) change(selected, { scale: keptScale(selected.value.kind, selected.value.scale * factor) })
  }

  function setMode(next: typeof mode): void {
    const last = mode
    mode = next
    dialog.dataset.storyEditMode = mode
    emoji.hidden = mode !== 'emoji'
    const open = { '': undefined, text: text.element, emoji }[mode]
    // With no mode, `open` is undefined and every child is usable again. This comes before the
    // focus below, since an inert element can't take it.
    for (const part of dialog.children) (part as HTMLElement).inert = Boolean(open && part !== open)
    showChoices()
    if (mode === 'emoji')
      emoji.querySelector<HTMLElement>('.kvdStoryEmojiGrid > button')?.focus({ preventScroll: true })
    // On a phone a focus that nobody asked for would only draw its ring.
    else if (last && !mode && hasMouse()) (selected?.element ?? addText)?.focus({ preventScroll: true })
  }

  /** It lands as large as it shows on its button, and beside the last one. */
  function putEmoji(sign: string, size: number): void {
    if (layers.length >= kvdStoryLayerLimit) return
    const width = frame.layer.clientWidth || frame.stage.clientWidth
    // A sign 48 pixels wide over a layer of 400 takes 12 percent of its width; divided by the
    // percentage for scale 1, that gives the scale. Before there is a width it stays at 1, which
    // avoids dividing by zero.
    const scale = width ? keptScale('emoji', (size * 100) / (width * kvdStoryEmojiPercent)) : 1
    // The first lands at 0.5 and 0.39, the second at 0.545 and 0.345. From the fifth layer on the
    // shift stays at 0.18.
    const aside = 0.045 * Math.min(layers.length, 4)
    add({ kind: 'emoji', text: sign, x: 0.5 + aside, y: 0.39 - aside, scale, rotation: 0 })
    // After `add`, which has selected the new layer, so that with a mouse the focus goes to it.
    setMode('')
  }

  function beginText(layer?: EditedLayer): void {
    // The phone app's studio writes its own texts, and hides the field for these.
    if ('storyStudio' in dialog.dataset || (!layer && layers.length >= kvdStoryLayerLimit)) return
    if (media instanceof HTMLVideoElement) media.pause()
    // Without a layer this clears the selection, and `finishText` relies on that: a layer still
    // selected would be rewritten instead of a new one added.
    select(layer)
    setMode('text')
    text.open(layer?.value, imageColor(media))
  }

  function finishText(): void {
    // Read before `leaveText` closes the desk. Text rewrites the selected layer or becomes a new
    // one; an emptied field removes the selected layer, and with none selected nothing happens.
    const written = text.written()
    if (selected && written.text) change(selected, written)
    else if (selected) remove(selected)
    else if (written.text) add(written)
    leaveText()
  }

  function leaveText(): void {
    text.close()
    setMode('')
  }

  function edit(layer: EditedLayer): void {
    if (layer.value.kind === 'text') beginText(layer)
  }

  const layerAt = (target: EventTarget | null): EditedLayer | undefined =>
    layers.find(({ element }) => target instanceof Node && element.contains(target))

  function pressKey(event: KeyboardEvent): void {
    const layer = layerAt(event.target)
    if (!layer) return
    const step = steps[event.key]
    const isTap = event.key === 'Enter' || event.key === ' '
    if (!step && !isTap && event.key !== 'Delete') return
    // Only for keys that are used here, so Tab and the rest keep their usual effect.
    event.preventDefault()
    if (event.key === 'Delete') return remove(layer)
    select(layer)
    if (!step) return edit(layer)
    // In parts of the picture: from 0.5 the right arrow leads to 0.515, and with Shift to 0.56.
    const far = event.shiftKey ? 0.06 : 0.015
    change(layer, { x: keptPlace(layer.value.x + step[0] * far), y: keptPlace(layer.value.y + step[1] * far) })
  }

  for (const value of kvdStoryOverlayList(overlays)) add({ ...value })
  // `add` has selected each layer in turn; this clears the last one.
  select()
  // Wrapped, or the click event would arrive as the layer to rewrite.
  addText!.addEventListener('click', () => beginText())
  addEmoji!.addEventListener('click', () => setMode('emoji'))
  rewrite!.addEventListener('click', () => selected && edit(selected))
  smaller!.addEventListener('click', () => resize(0.88))
  // 0.88 × 1.14 is 1.0032, so one step down and one up lead almost back to the same size.
  larger!.addEventListener('click', () => resize(1.14))
  frame.layer.addEventListener('keydown', pressKey)
  moveLayers({
    dialog,
    stage: frame.stage,
    plane: frame.layer,
    trash,
    layerAt,
    // A function, because `selected` is assigned anew; the value itself would stay undefined.
    selected: () => selected,
    select,
    change,
    remove,
    edit,
    rests: () => mode !== '',
  })
  // The first call sets the dialog's attribute and hides the emoji. As no mode came before it, it
  // doesn't move the focus.
  setMode('')

  return {
    stage: frame.stage,
    controls: [tools, selection, trash, text.element, emoji],
    // Text still being written is not in it until `finishText` has run.
    overlays: () => layers.map(({ value }) => saved(value)),
    cancel() {
      if (!mode) return false
      if (mode === 'text') leaveText()
      else setMode('')
      return true
    },
    dispose() {
      // What was being written is dropped, and the dialog's other parts become usable again,
      // before the desk itself goes.
      if (mode === 'text') leaveText()
      text.dispose()
      frame.dispose()
    },
  }
}

const buttonsOf = (bar: HTMLElement): HTMLButtonElement[] => [...bar.querySelectorAll('button')]

const steps: Readonly<Record<string, readonly [x: number, y: number] | undefined>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/**
 * A place of 0.123456 is saved as 0.12346. The layer on the stage keeps its full value, so
 * repeated saving adds no drift while editing.
 */
const saved = (value: StoryOverlay): StoryOverlay => ({
  ...value,
  x: rounded(value.x, 5),
  y: rounded(value.y, 5),
  scale: rounded(value.scale, 4),
  rotation: rounded(value.rotation, 3),
})

const rounded = (value: number, places: number): number => Number(value.toFixed(places))
