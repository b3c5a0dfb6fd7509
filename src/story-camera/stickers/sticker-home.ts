/** The sheet's first view: labels to fill in, ways to the other views, and the drawn stickers. */
import at from '../../../art/icons/at-sign.svg'
import calendar from '../../../art/icons/calendar.svg'
import photo from '../../../art/icons/camera.svg'
import clock from '../../../art/icons/clock.svg'
import arrow from '../../../art/icons/curved-arrow.svg'
import hash from '../../../art/icons/hashtag.svg'
import type from '../../../art/icons/letters.svg'
import pin from '../../../art/icons/map-pin.svg'
import music from '../../../art/icons/music.svg'
import search from '../../../art/icons/search.svg'
import smile from '../../../art/icons/smile.svg'
import own from '../../../art/icons/sticker.svg'
import { icon } from '../../core/icons.ts'
import { build, html } from '../../core/text.ts'
import { badge, decorations, reactions, sticker, symbolArt, type SymbolKey } from './sticker-art.ts'
import { nameSomebody, openForm } from './sticker-forms.ts'
import { addGrid, addPhotoTile, addTile, type PickerView } from './sticker-view.ts'

interface Chip {
  text: string
  /** Where the text isn't one. */
  name?: string
  drawing: string
  /**
   * Reaches the style sheet as `--ink` and colours the chip alone; a label made from it gets a
   * colour of its own, as with the date and the time.
   */
  ink: string
  choose(): void
}

const today = (): string => new Date().toLocaleDateString('hu', { month: 'short', day: 'numeric' })
const thisMinute = (): string => new Date().toLocaleTimeString('hu', { hour: '2-digit', minute: '2-digit' })

/**
 * Chips come first, row by row, then a grid with the photo tile and the drawings. A chip either
 * picks a finished label, opens a form, moves to another category or leaves the sheet; the
 * drawings arrive later, each in its waiting tile.
 */
export function fillHome(view: PickerView): void {
  const { body, pick, onMusic, leave, showCategory, choosePhoto } = view
  // Gives back a handler, so the form opens on the tap and not while the rows are built. The type
  // of the key comes from `openForm`, which keeps unknown forms from compiling.
  const form = (key: Parameters<typeof openForm>[1]) => () => openForm(view, key)
  const rows: (Chip | undefined)[][] = [
    [
      { text: 'Saját beállítása', drawing: photo, ink: '#468fca', choose: choosePhoto },
      { text: 'Helyszín', drawing: pin, ink: '#4aaac1', choose: form('location') },
    ],
    [
      {
        text: today(),
        name: 'Dátum',
        drawing: calendar,
        ink: '#d99144',
        // Asks for the date again, so that the label carries the moment of the tap and not that of
        // opening the sheet. The time below does the same.
        choose: () => pick(badge(today(), calendar, '#de984c')),
      },
      {
        text: thisMinute(),
        name: 'Idő',
        drawing: clock,
        ink: '#c6a83f',
        choose: () => pick(badge(thisMinute(), clock, '#c9a646')),
      },
      { text: 'GIF', drawing: search, ink: '#90a863', choose: () => showCategory('motion') },
    ],
    [
      onMusic && { text: 'ZENE', name: 'Zene', drawing: music, ink: '#c33b99', choose: () => leave(onMusic) },
      { text: 'ESEMÉNY', name: 'Esemény', drawing: calendar, ink: '#ca426c', choose: form('event') },
    ],
    [
      { text: 'Megjelölés', drawing: at, ink: '#43a79b', choose: () => nameSomebody(view) },
      { text: 'Hangulat', drawing: smile, ink: '#d77a78', choose: () => showCategory('emoji') },
    ],
    [
      { text: 'Hashtag', drawing: hash, ink: '#be5d92', choose: form('hashtag') },
      { text: 'Felirat', drawing: type, ink: '#bf659c', choose: form('caption') },
      { text: 'Nyíl', drawing: arrow, ink: '#9490c5', choose: () => void pickDrawn('arrow', 0.33) },
    ],
    [{ text: 'Saját matricák', drawing: own, ink: '#628db7', choose: () => showCategory('mine') }],
  ]
  for (const row of rows) {
    const line = build(html`<div class="stickers-chips"></div>`)
    // Without `onMusic` its place in the row is undefined; it is dropped here, and the event chip
    // stands alone.
    line.append(...row.filter((chip) => chip !== undefined).map(chipButton))
    body.append(line)
  }
  const grid = addGrid(body, 4)
  addPhotoTile(grid, view)
  // Reactions come before decorations. Each tile is in the grid before its drawing is awaited, so
  // slow drawings can't change the order.
  for (const [key, label] of Object.entries({ ...reactions, ...decorations })) void addDrawn(key as SymbolKey, label)

  async function addDrawn(key: SymbolKey, label: string): Promise<void> {
    const tile = addTile(grid, label, html`<span></span>`, () => {
      // Until the drawing is there the tile holds only an empty span, and a tap does nothing.
      // Afterwards the canvas on the tile is itself the sticker's art, not a copy, which is why
      // `pick` takes it out of the page.
      const art = tile.querySelector('canvas')
      if (art) pick(sticker(label, art))
    })
    tile.replaceChildren(await symbolArt(key))
  }

  async function pickDrawn(key: keyof typeof decorations, width: number): Promise<void> {
    // Unlike a tile, the chip has no canvas at hand and draws one on the tap. The arrow passes
    // 0.33 in place of the usual 0.26.
    pick(sticker(decorations[key], await symbolArt(key), width))
  }
}

function chipButton({ text, name, drawing, ink, choose }: Chip): HTMLElement {
  // The accessible name falls back to the text, so only chips whose text changes or is in capitals
  // need `name`.
  const chip = build(html`
    <button type="button" aria-label="${name ?? text}" style="--ink: ${ink}">${icon(drawing)}${text}</button>
  `)
  chip.addEventListener('click', choose)
  return chip
}
