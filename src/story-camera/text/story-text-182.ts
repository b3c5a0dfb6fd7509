/**
 * The page of the story editor in which a member writes over the picture. The picture steps back but stays where it is,
 * keyboard or not, and the words stand where they will stand on the story.
 */
import alignCentre from '../../../art/icons/align-center.svg'
import alignLeft from '../../../art/icons/align-left.svg'
import alignRight from '../../../art/icons/align-right.svg'
import { icon } from '../../core/icons.ts'
import { fill } from '../../core/text.ts'
import { choiceRail } from '../ground/choice-rail.ts'
import { heldFrame } from '../ground/held-frame.ts'
import { linkSheet } from '../module-folder.ts'
import type { StoryLayerSpec, StoryPerson, StoryTextValue, StudioPage } from '../story-layer.ts'
import { textField } from './text-field.ts'
import { textLayer } from './text-layer.ts'
import { alignments, faces, nameOfColour, nextKey, styles, textValue } from './text-look.ts'
import { buildTextPage } from './text-page.ts'
import { insertMention, matching, mentionBeforeCaret, peopleFrom, personTile, roster } from './text-people.ts'

export interface TextEditorOptions {
  dialog: HTMLDialogElement
  /** Null for a new text. */
  value?: StoryTextValue | string | null
  people?: (string | Partial<StoryPerson>)[]
  /** Opens the list of people at once. */
  mention?: boolean
  /**
   * A finished editor calls either this or `onCancel`, after it has closed itself. Being closed
   * from outside calls neither.
   */
  onDone(layer: StoryLayerSpec): void
  onCancel(): void
}

/** What the app offers for writing. */
type Page = Window & { KVDStoryTextInput?: { postMessage(message: 'open' | 'close'): void } }

const alignIcons = { left: alignLeft, center: alignCentre, right: alignRight }

// Modules that import this one wait until this is settled, so the editor can't be opened before.
await linkSheet('kvd-story-text-182', 'story-text-182.css')

/** Neon letters are there when they are chosen. */
const neonReady = document.fonts.load('400 32px "Talvenor Story Neon"', 'Árvíztűrő tükörfúrógép').catch(() => {})

export function openTextEditor(options: TextEditorOptions): StudioPage {
  const { dialog, onDone, onCancel } = options
  // The one record of text and look: the field reads this same object, so it must be changed in
  // place and never replaced.
  const value = textValue(options.value)
  const people = roster(options.people ?? peopleFrom(dialog))
  const page = buildTextPage(value.color, people.length > 0)
  const part = <Part extends HTMLElement = HTMLElement>(name: string) => page.querySelector<Part>(`.type-${name}`)!
  const field = textField(part('field'), value)
  const { input } = field
  const frame = heldFrame(dialog)
  const wholeDialog = dialog.getBoundingClientRect()
  const life = new AbortController()
  const { signal } = life
  // Remembers the style last used with each face. Someone who changes the style, tries another
  // face and returns finds the chosen style again; a face not yet used starts with its own
  // default.
  const stylesByFace: Record<string, StoryTextValue['style']> = { [value.font]: value.style }
  let showsColours = false
  let showsPeople = Boolean(options.mention && people.length)
  let isFinishing = false

  const faceRail = choiceRail(part('faces'), (font) => {
    change({ font, style: stylesByFace[font] ?? faces[font]!.style })
  })
  const colourRail = choiceRail(part('colours'), (color) => {
    change({ color })
    nameColour()
  })
  part('wheel').addEventListener('click', () => {
    // From the list of people, the wheel always leads to the colours, even if they were open
    // before; otherwise it switches between colours and faces.
    showsColours = !showsColours || showsPeople
    showsPeople = false
    showOptions()
  })
  part('style').addEventListener('click', () => {
    stylesByFace[value.font] = nextKey(styles, value.style)
    change({ style: stylesByFace[value.font] })
  })
  part('align').addEventListener('click', () => change({ align: nextKey(alignments, value.align) }))
  part('done').addEventListener('click', () => void finish())
  part('tag').addEventListener('click', () => {
    showsPeople = !showsPeople
    showOptions()
  })
  input.addEventListener('input', () => {
    // Typing opens and closes the list by whether a mention stands before the caret. Without
    // people it stays shut.
    if (people.length) showsPeople = mentionBeforeCaret(input) !== null
    showOptions()
    render()
  })
  keepFocus()

  // The page must be in the dialog before `fitView`, which measures it, and before the field can
  // take the focus.
  dialog.append(page)
  const sizes = new ResizeObserver(fitView)
  sizes.observe(dialog)
  for (const event of ['resize', 'scroll']) window.visualViewport?.addEventListener(event, fitView, { signal })
  // A font that arrives late changes the widths of the letters, and with them the line breaks.
  for (const ready of [document.fonts.ready, neonReady]) void ready.then(fitView)
  fitView()
  tellApp('open')
  input.focus({ preventScroll: true })
  input.setSelectionRange(input.value.length, input.value.length)
  return { back, close }

  function change(look: Partial<StoryTextValue>): void {
    Object.assign(value, look)
    render()
  }

  function render(): void {
    const [style, align] = [part('style'), part('align')]
    style.dataset.style = value.style
    style.title = `Szövegstílus · ${styles[value.style]}`
    fill(align, icon(alignIcons[value.align]))
    align.title = `Szöveg igazítása · ${alignments[value.align]}`
    field.render()
  }

  function nameColour(): void {
    part('colour-name').textContent = nameOfColour(value.color)
  }

  // Shows one of three: people, colours or faces. People go first, but an empty result clears
  // `showsPeople` and uncovers what was chosen before. The rails are fitted last, since a hidden
  // one normally has no size to measure.
  function showOptions(): void {
    const shown = showsPeople ? matching(people, mentionBeforeCaret(input)) : []
    showsPeople = shown.length > 0
    part('people').replaceChildren(...shown.map((person) => personTile(person, () => mention(person.label))))
    part('people').hidden = !showsPeople
    part('palette').hidden = showsPeople || !showsColours
    part('faces').hidden = showsPeople || showsColours
    part('tag').ariaExpanded = String(showsPeople)
    part('wheel').ariaExpanded = String(!part('palette').hidden)
    nameColour()
    faceRail.fit(value.font)
    colourRail.fit(value.color)
  }

  function mention(label: string): void {
    insertMention(input, label)
    showsPeople = false
    showOptions()
    render()
    input.focus({ preventScroll: true })
  }

  /** The page lies on the picture, as far as the keyboard leaves it free. */
  function fitView(): void {
    // The font promises may settle after the page has closed, when the frame is already released.
    if (signal.aborted) return
    const box = frame.hold()
    const whole = dialog.getBoundingClientRect()
    const view = window.visualViewport
    const seenFrom = view?.offsetTop ?? 0
    const seenTo = view ? seenFrom + view.height : whole.bottom
    const { left, top, width, height } = box ?? { left: 0, top: 0, width: whole.width, height: whole.height }
    const above = Math.max(top, seenFrom - whole.top)
    // The larger of the strip below the frame and the part covered by the keyboard. In a dialog
    // 800 high from the top of the window, with a frame from 50 to 650 and a view ending at 500,
    // that is max(0, 150, 300) = 300.
    const below = Math.max(0, whole.height - top - height, whole.bottom - seenTo)
    const beside = Math.max(0, whole.width - left - width)
    page.style.inset = `${above}px ${beside}px ${below}px ${left}px`
    // Lines break by the width of the field, so it takes the picture's width unless the page is
    // narrower.
    part('field').style.width = `${Math.min(pictureBox().width, page.clientWidth)}px`
    showOptions()
    render()
    // While the caret is at the end, the last line is kept in view as the room shrinks.
    if (input.selectionEnd === input.value.length) input.scrollTop = input.scrollHeight
  }

  function frameBox(): DOMRect {
    return dialog.querySelector(':scope > .kvdStoryCanvas')?.getBoundingClientRect() ?? wholeDialog
  }

  function pictureBox(): DOMRect {
    const box = dialog.querySelector(':scope > .kvdStoryCanvas .studio-plane')?.getBoundingClientRect()
    // A plane without a size can't serve for measuring, so the frame stands in, and without a
    // frame the dialog's box from when the editor opened.
    return box?.width && box.height ? box : frameBox()
  }

  // Takes one step at a time: first the people, then the colours, then it finishes, which keeps
  // the text written so far. False means that the editor was already closed.
  function back(): boolean {
    if (signal.aborted) return false
    if (showsPeople) showsPeople = false
    else if (showsColours) showsColours = false
    else void finish()
    // With nothing to wait for, `finish` has closed the page by now, and there are no options left
    // to show.
    if (!signal.aborted) showOptions()
    return true
  }

  async function finish(): Promise<void> {
    if (signal.aborted || isFinishing) return
    // Stays set during the wait for the neon font, so a second press can't deliver the text twice.
    isFinishing = true
    const isEmpty = !input.value.trim()
    if (!isEmpty && value.font === 'neon') await neonReady
    if (signal.aborted) return
    // All measuring comes before `close`, which takes the page out of the document. Blank text, or
    // a page without layout, gives null and ends in `onCancel`.
    const layout = isEmpty ? null : field.layOut()
    const whole = frameBox()
    // The height left for writing: with a frame of 700, a bar of 60 and options of 120 it is 640,
    // so the middle lies 320 below the frame's top.
    const free = whole.height + part('bar').offsetHeight - part('options').offsetHeight
    const { left } = part('field').getBoundingClientRect()
    const layer = layout && textLayer(layout, value, { picture: pictureBox(), left, middle: whole.top + free / 2 })
    close()
    if (layer) onDone(layer)
    else onCancel()
  }

  function close(): void {
    // May be called again, as by the page's owner after `finish` has closed it; only the first
    // call does anything.
    if (signal.aborted) return
    life.abort()
    sizes.disconnect()
    frame.release()
    tellApp('close')
    page.remove()
  }

  /** The keyboard stays while the member tries looks; only who came with the Tab key moves on from the field. */
  function keepFocus(): void {
    page.addEventListener('mousedown', (event) => {
      if (event.target !== input) event.preventDefault()
    })
    page.addEventListener('click', (event) => {
      event.stopPropagation()
      // A click made with the keyboard has a `detail` of 0, and so the focus stays on that button.
      if (event.detail && event.target !== input) input.focus({ preventScroll: true })
    })
  }
}

/**
 * Outside the app the channel is missing, and the message is dropped.
 */
const tellApp = (message: 'open' | 'close'): void => (window as Page).KVDStoryTextInput?.postMessage(message)
