/** The rows of the music library. */
import bookmark from '../../../art/icons/bookmark.svg'
import musicIcon from '../../../art/icons/music.svg'
import { icon } from '../../core/icons.ts'
import { html, withoutAccents, type Markup } from '../../core/text.ts'
import { fileAddress } from '../module-folder.ts'
import type { Audition } from './audition.ts'
import { musicTime } from './story-music-clip-186.ts'
import type { MusicListEntry } from './story-music-library-186.ts'

/**
 * Each row holds the id, the name and the style, which is shown in the artist's place. The id is
 * part of the names of the sound and cover files, so changing one means renaming both.
 */
const packaged = [
  ['korut', 'Éjféli körút', 'Deep house'],
  ['duna', 'Dunai fények', 'Lo-fi zongora'],
  ['napkelte', 'Napkelte', 'Trópusi pop'],
  ['csendes', 'Csendes ég', 'Ambient'],
  ['szikra', 'Szikra', 'Elektronikus breakbeat'],
  ['part', 'Parti séta', 'Akusztikus groove'],
] as const

/** The files lie beside this module. */
export const builtInMusic: readonly MusicListEntry[] = packaged.map(([id, name, artist]) => ({
  id,
  name,
  artist,
  url: fileAddress(`mix-${id}-182.ogg`),
}))

/** "" for a track that isn't ours. */
export const builtInCover = (id?: string): string =>
  packaged.some(([own]) => own === id) ? fileAddress(`cover-${id}.webp`) : ''

/**
 * Applied to the rows and to the search alike, so that they are compared in the same form.
 */
const plain = (text: string): string => withoutAccents(text).toLowerCase().trim()

/**
 * Looks for the search as one piece in the name and artist joined by a space: "körút deep" finds
 * "Éjféli körút" by "Deep house", "deep körút" doesn't. An empty search keeps every row.
 */
export const matching = (rows: readonly MusicListEntry[], search: string): MusicListEntry[] =>
  rows.filter(({ name, artist }) => plain(`${name} ${artist ?? ''}`).includes(plain(search)))

/** `picture` makes an address of a cover that is a file. */
export function musicRow(
  row: MusicListEntry,
  audition: Audition,
  isMarked: boolean,
  picture: (cover: Blob) => string,
): Markup {
  const { id, name, artist, start, end, trimmed } = row
  // A trimmed row must have both its start and its end. The range is shown only when there is no
  // artist.
  const range = trimmed ? `${musicTime(start!)} – ${musicTime(end!)}` : ''
  return html`
    <li class="mx-row" data-row="${id}">
      <button type="button" class="mx-choose" aria-label="${name} hozzáadása">
        ${coverOf(row, picture)}
        <span><strong class="oneLine">${name}</strong><small class="oneLine">${artist || range}</small></span>
      </button>
      ${
        !trimmed &&
        html`
          <button
            type="button"
            class="mx-bookmark round"
            aria-label="${bookmarkLabel(name, isMarked)}"
            aria-pressed="${String(isMarked)}"
          >
            ${icon(bookmark)}
          </button>
        `
      }
      ${audition.button(id, name)}
    </li>
  `
}

/**
 * Also used when a bookmark is pressed, so that the label changes without the row being built
 * again.
 */
export const bookmarkLabel = (name: string, isMarked: boolean): string =>
  `${name} ${isMarked ? 'eltávolítása a mentettek közül' : 'mentése'}`

/**
 * Takes the row's own cover first, then a built-in one by the id, then the music icon. A cover
 * that is a file gets a new address at each call, which the giver of `picture` has to release.
 */
function coverOf({ id, cover }: MusicListEntry, picture: (cover: Blob) => string): Markup {
  const address = cover instanceof Blob ? picture(cover) : cover
  if (typeof address === 'string' && address)
    return html`<img class="mx-cover" src="${address}" alt="" loading="lazy" decoding="async" />`
  if (builtInCover(id)) return html`<span class="mx-cover" data-cover="${id}"></span>`
  return html`<span class="mx-cover mx-cover-local">${icon(musicIcon)}</span>`
}
