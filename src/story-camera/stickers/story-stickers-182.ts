/**
 * The sheet of the story editor that offers stickers: ready-made ones, moving ones, the member's own, emoji, labels, and
 * what can be cut out of a photo. Whatever is chosen ends as one layer for the story.
 */
import back from '../../../art/icons/back.svg'
import gif from '../../../art/icons/gif.svg'
import smile from '../../../art/icons/smile.svg'
import star from '../../../art/icons/star-filled.svg'
import own from '../../../art/icons/sticker.svg'
import { icon } from '../../core/icons.ts'
import { tabWithin } from '../../core/layers/layer-keys.ts'
import { build, html } from '../../core/text.ts'
import { heldFrame } from '../ground/held-frame.ts'
import { followHandle } from '../ground/sheet-handle.ts'
import { linkSheet } from '../module-folder.ts'
import type { StoryLayerSpec, StoryPerson, StudioPage } from '../story-layer.ts'
import { editPhoto } from './photo-editor.ts'
import type { Sticker } from './sticker-art.ts'
import { fillEmoji, fillMotions } from './sticker-grids.ts'
import { fillHome } from './sticker-home.ts'
import { fillLibrary } from './sticker-library.ts'
import type { Category, PickerView } from './sticker-view.ts'

export interface StickerPickerOptions {
  dialog: HTMLDialogElement
  people?: (string | Partial<StoryPerson>)[]
  onPick(sticker: StoryLayerSpec): void
  onCancel(): void
  onMusic?(): void
  onMention?(): void
}

/**
 * The order here is the order of the tabs and of the arrow keys. The record type demands an entry
 * for each `Category`.
 */
const categories: Record<Category, { name: string; drawing: string; fill(view: PickerView): void }> = {
  home: { name: 'Ajánlott', drawing: star, fill: fillHome },
  motion: { name: 'GIF-ek', drawing: gif, fill: fillMotions },
  mine: { name: 'Saját matricák', drawing: own, fill: fillLibrary },
  emoji: { name: 'Hangulatjelek', drawing: smile, fill: fillEmoji },
}
const keys = Object.keys(categories) as Category[]

// Importers wait for this, so `openStickerPicker` can't be called before the style sheet has been
// dealt with.
await linkSheet('kvdStoryStickers182', 'story-stickers-182.css')

/**
 * Shows one view at a time in a page added to the dialog. Each view is filled through a
 * `PickerView` made by `begin`, and every way out runs through `close`, which stops the view and
 * gives the dialog back.
 */
export function openStickerPicker(options: StickerPickerOptions): StudioPage {
  const { dialog, people = [], onPick, onCancel } = options
  const page = buildPage()
  // Each name asked for must exist in `buildPage`; the result isn't checked.
  const part = <Part extends HTMLElement = HTMLElement>(name: string) => page.querySelector<Part>(`.stickers-${name}`)!
  const [sheet, tabs, header, body] = [part('sheet'), part('tabs'), part('header'), part('body')]
  const chooser = page.querySelector<HTMLInputElement>('input[type="file"]')!
  const frame = heldFrame(dialog)
  const sizes = new ResizeObserver(frame.hold)
  let isOpen = true
  let category: Category = 'home'
  let isDetail = false
  // One controller for each view, replaced in `begin`. Its signal is how timers, listeners and
  // requests of a view learn that they are over.
  let shown = new AbortController()

  tabs.addEventListener('click', ({ target }) => {
    // A tap usually lands on the icon inside the tab, so the tab is looked up from there.
    const key = (target as Element).closest<HTMLElement>('[data-category]')?.dataset.category
    if (key) showCategory(key as Category)
  })
  tabs.addEventListener('keydown', moveTabs)
  part('back').addEventListener('click', goBack)
  // Only a tap on the page around the sheet counts; taps within the sheet have another target.
  page.addEventListener('click', ({ target }) => target === page && goBack())
  page.addEventListener('keydown', (press) => press.key === 'Tab' && tabWithin(sheet, press))
  chooser.addEventListener('change', () => {
    const file = chooser.files?.[0]
    // The file dialog can answer after the sheet has closed.
    if (file && isOpen) openPhoto(file)
  })
  followHandle(part('handle'), sheet, goBack)

  dialog.append(page)
  sizes.observe(dialog)
  frame.hold()
  // Comes after the page is in the dialog, since it focuses the chosen tab and only attached
  // elements can take the focus.
  showCategory('home')
  return { back: goBack, close }

  /** Ends what the view before was doing. */
  function begin(label: string): PickerView {
    // The old view is stopped before its elements go. `isDetail` must already be set by the
    // caller, because it decides whether the tabs or the header are visible.
    shown.abort()
    shown = new AbortController()
    body.replaceChildren()
    body.scrollTop = 0
    tabs.hidden = isDetail
    header.hidden = !isDetail
    body.setAttribute('aria-labelledby', label)
    // The options come first, so that the sheet's own functions win over equal names, while
    // `onMusic` and `onMention` pass through and stay undefined where the editor has none.
    return { ...options, people, body, signal: shown.signal, pick, leave, showCategory, openDetail, choosePhoto }
  }

  function showCategory(key: Category): void {
    if (!isOpen) return
    category = key
    isDetail = false
    const view = begin(tabId(key))
    for (const tab of tabs.querySelectorAll<HTMLElement>('[role="tab"]')) {
      const isChosen = tab.dataset.category === key
      tab.ariaSelected = String(isChosen)
      tab.tabIndex = isChosen ? 0 : -1
      // `begin` has made the tabs visible again by now; a hidden tab couldn't be focused after a
      // detail view.
      if (isChosen) tab.focus({ preventScroll: true })
    }
    categories[key].fill(view)
  }

  function openDetail(title: string): PickerView {
    // `category` stays as it was, which is how `goBack` knows where to return.
    isDetail = true
    const heading = header.querySelector('h2')!
    heading.textContent = title
    const view = begin(heading.id)
    // The button becomes visible only in `begin`. A view may move the focus on afterwards, as
    // `openForm` does to its field.
    part('back').focus({ preventScroll: true })
    return view
  }

  /** Emptied before, so that the same photo can be chosen again. */
  function choosePhoto(): void {
    chooser.value = ''
    chooser.click()
  }

  function openPhoto(file: File): void {
    void editPhoto(file, openDetail('Fotómatrica'))
  }

  function moveTabs(press: KeyboardEvent): void {
    const at = keys.indexOf(category)
    // Negative places count from the end in `keys.at`: left of the first tab is -1, the last one,
    // as for End. Right of the fourth is 4 % 4 = 0. Other keys give undefined and keep their usual
    // effect.
    const next = { ArrowLeft: at - 1, ArrowRight: (at + 1) % keys.length, Home: 0, End: -1 }[press.key]
    if (next === undefined) return
    press.preventDefault()
    showCategory(keys.at(next)!)
  }

  // One step at a time: from a detail to its category, from a category to home, from home out with
  // `onCancel`. The answer tells whether the sheet was still open to take the step.
  function goBack(): boolean {
    if (!isOpen) return false
    if (isDetail) showCategory(category)
    else if (category !== 'home') showCategory('home')
    else leave(onCancel)
    return true
  }

  function pick(sticker: Sticker): void {
    // A tile shows the sticker's own drawing, which mustn't keep the closed sheet.
    sticker.art.remove()
    leave(() => onPick(sticker))
  }

  function leave(next: () => void): void {
    // The first call wins. A second tap, or a sticker that is ready only after closing, finds the
    // sheet closed and does nothing.
    if (!isOpen) return
    // Closing comes first, so `next` finds the dialog without this page and with its frame
    // released.
    close()
    next()
  }

  // Calls neither `onPick` nor `onCancel`; whoever uses it directly gets no answer from the sheet.
  function close(): void {
    isOpen = false
    shown.abort()
    sizes.disconnect()
    frame.release()
    page.remove()
  }
}

/**
 * Shared by `buildPage`, which gives the tabs these ids, and `showCategory`, which names the panel
 * after the chosen tab.
 */
const tabId = (key: Category): string => `kvdStoryStickerTab182-${key}`

const buildPage = (): HTMLElement =>
  build(html`
    <div class="kvd182-stickers">
      <section
        id="kvdStoryStickerSheet182"
        class="stickers-sheet"
        role="dialog"
        aria-modal="true"
        aria-label="Matricák"
      >
        <button type="button" class="stickers-handle" aria-label="Vissza"></button>
        <div class="stickers-tabs" role="tablist" aria-label="Matricakategóriák">
          ${Object.entries(categories).map(
            ([key, { name, drawing }]) => html`
              <button
                type="button"
                id="${tabId(key as Category)}"
                role="tab"
                data-category="${key}"
                aria-label="${name}"
                aria-controls="kvdStoryStickerPanel182"
              >
                ${icon(drawing)}
              </button>
            `,
          )}
        </div>
        <header class="stickers-header" hidden>
          <button type="button" class="stickers-back round" aria-label="Vissza a matricákhoz">${icon(back)}</button>
          <h2 id="kvdStoryStickerTitle182"></h2>
        </header>
        <div id="kvdStoryStickerPanel182" class="stickers-body" role="tabpanel"></div>
        <input type="file" accept="image/*" hidden />
      </section>
    </div>
  `)
