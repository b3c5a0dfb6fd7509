/** The music library: the site's tracks, our own, and the member's excerpts, to hear, to mark and to choose from. */
import backIcon from '../../../art/icons/back.svg'
import bookmarkIcon from '../../../art/icons/bookmark.svg'
import folder from '../../../art/icons/folder.svg'
import musicIcon from '../../../art/icons/music.svg'
import { icon } from '../../core/icons.ts'
import { newestOnly } from '../../core/newest-only.ts'
import { fill, html } from '../../core/text.ts'
import { readBookmarks, storeBookmarks } from './music-bookmarks.ts'
import { followCatalogue } from './music-catalogue.ts'
import { bookmarkLabel, builtInMusic, matching, musicRow } from './music-list.ts'
import type { SoundPanel } from './sound-panel.ts'
import { savedMusic } from './story-music-clip-186.ts'
import type { MusicListEntry } from './story-music-library-186.ts'

const tabs = {
  all: { title: 'Neked', drawing: '' },
  own: { title: 'Saját zenék', drawing: musicIcon },
  saved: { title: 'Mentve', drawing: bookmarkIcon },
}

type Tab = keyof typeof tabs

interface MusicLibrary {
  /** Shows the page until the signal ends it. Coming back from an excerpt, search and tab stay as they were. */
  show(over: AbortSignal, isReturn: boolean): void
}

/**
 * Builds the page once and keeps its state in this closure; show() may then run many times. The
 * listeners on the page's own elements are added here and not in show(), or they would pile up
 * with each visit.
 */
export function musicLibrary(panel: SoundPanel, choose: (pick: MusicListEntry | File) => void): MusicLibrary {
  const { options, audition } = panel
  const { owner } = options
  const area = panel.root.querySelector<HTMLElement>('.mx-library')!
  const chooser = panel.root.querySelector<HTMLInputElement>('.mx-file')!
  // One set for the life of the library: mark() changes it and stores it, and the rows and the
  // saved tab read it.
  const bookmarks = readBookmarks(owner)
  // Tells the latest loading of the excerpts from earlier ones, which may end after it.
  const clipLoads = newestOnly()
  let tab: Tab = 'all'
  let serverRows: MusicListEntry[] = []
  let clips: MusicListEntry[] = []
  let clipState: 'ready' | 'loading' | 'failed' = 'ready'
  // The addresses made for the rows now in the list. Each keeps its picture in memory until it is
  // revoked.
  const coverAddresses: string[] = []

  fill(
    area,
    html`
      <div class="mx-search">
        <button type="button" class="mx-back round" aria-label="Vissza">${icon(backIcon)}</button>
        <input
          type="search"
          class="searchField"
          placeholder="Zenék és stílusok keresése"
          aria-label="Zenék és stílusok keresése"
        />
      </div>
      <div class="mx-tabs">
        ${Object.entries(tabs).map(
          ([name, { title, drawing }]) => html`
            <button type="button" data-tab="${name}" aria-label="${title}">${drawing && icon(drawing)}${title}</button>
          `,
        )}
      </div>
      <button type="button" class="mx-device" aria-label="Eszközről">${icon(folder)}Hangfájl hozzáadása</button>
      <ul class="mx-list"></ul>
    `,
  )
  const search = area.querySelector('input')!
  const list = area.querySelector('ul')!
  search.addEventListener('input', renderList)
  area.addEventListener('click', press)
  chooser.addEventListener('change', takeFile)

  return {
    // The catalogue is followed only while the page shows; its rows are kept for the next visit.
    show(over, isReturn) {
      if (!isReturn) search.value = ''
      // Leaving the page doesn't render the list again, so the addresses are released here.
      over.addEventListener('abort', releaseCovers)
      followCatalogue(
        over,
        () => serverRows,
        (rows) => {
          serverRows = rows
          if (tab !== 'own') renderList()
        },
        () => panel.notice('A szerver zenetára most nem érhető el.'),
      )
      // Renders on a return as well, because the covers were released when the page was left.
      openTab(isReturn ? tab : 'all')
    },
  }

  // The excerpts are asked for before the list is drawn, so that their tab shows the loading text
  // instead of the one for an empty list.
  function openTab(next: Tab): void {
    tab = next
    if (tab === 'own') void loadClips()
    for (const button of area.querySelectorAll<HTMLElement>('[data-tab]'))
      button.ariaPressed = String(button.dataset.tab === tab)
    renderList()
    list.scrollTop = 0
  }

  // Excerpts loaded before stay visible during the loading and after a failure; the texts for
  // these show only when there are no rows.
  async function loadClips(): Promise<void> {
    const isNewest = clipLoads.begin()
    clipState = 'loading'
    const rows = await savedMusic(owner).catch(() => null)
    // A newer loading has begun and will set the state itself.
    if (!isNewest()) return
    clipState = rows ? 'ready' : 'failed'
    clips = (rows as MusicListEntry[] | null) ?? clips
    // The member may have changed tab or page meanwhile. The excerpts are kept either way and show
    // when the tab is next opened.
    if (tab === 'own' && panel.page === 'music') renderList()
  }

  // The site's tracks come before the built-in ones. The saved tab is a filter over both, so a
  // bookmark whose track is in neither shows nothing but isn't lost.
  function rowsOf(tab: Tab): readonly MusicListEntry[] {
    if (tab === 'own') return clips
    const rows = [...serverRows, ...builtInMusic]
    return tab === 'saved' ? rows.filter(({ id }) => bookmarks.has(id)) : rows
  }

  // Builds the list for the tab and search. The old addresses go first, as the rows that use them
  // are about to be replaced.
  function renderList(): void {
    releaseCovers()
    const rows = matching(rowsOf(tab), search.value)
    const picture = (cover: Blob) => {
      const address = URL.createObjectURL(cover)
      coverAddresses.push(address)
      return address
    }
    fill(
      list,
      rows.length
        ? html`${rows.map((row) => musicRow(row, audition, bookmarks.has(row.id), picture))}`
        : html`<li class="mx-empty">${emptyText()}</li>`,
    )
  }

  // The order matters: loading and failure come before the search, since "no match" would be
  // untrue while the excerpts are missing.
  function emptyText(): string {
    if (tab === 'own' && clipState === 'loading') return 'Saját zenék betöltése…'
    if (tab === 'own' && clipState === 'failed') return 'A mentett részletek nem tölthetők be.'
    if (search.value.trim()) return 'Nincs találat.'
    if (tab === 'own') return 'Itt jelennek meg az ezen a készüléken mentett részleteid.'
    return 'A könyvjelzővel mentett zenéidet itt találod.'
  }

  function releaseCovers(): void {
    // splice(0) empties the array while handing over its contents, so no address is revoked twice.
    for (const address of coverAddresses.splice(0)) URL.revokeObjectURL(address)
  }

  // One listener serves the whole page. The buttons outside the rows are tested first, as they
  // have no row; what remains in a row after choosing and marking is the listening button.
  function press({ target }: Event): void {
    const button = (target as Element).closest('button')
    if (!button) return
    const id = button.closest<HTMLElement>('[data-row]')?.dataset.row
    const row = rowsOf(tab).find((each) => each.id === id)
    if (button.matches('.mx-back')) panel.back()
    else if (button.matches('.mx-device')) chooser.click()
    else if (button.dataset.tab) openTab(button.dataset.tab as Tab)
    else if (!row) return
    else if (button.matches('.mx-choose')) choose(row)
    else if (button.matches('.mx-bookmark')) mark(row, button)
    else audition.listen(row.id, row)
  }

  /** The other rows stay as they are: their pictures would load again. */
  function mark({ id, name }: MusicListEntry, button: HTMLElement): void {
    // delete() tells whether the id was there: if so, the press removed the mark, and if not, it
    // is added now.
    const isMarked = !bookmarks.delete(id)
    if (isMarked) bookmarks.add(id)
    storeBookmarks(owner, bookmarks)
    button.ariaPressed = String(isMarked)
    button.ariaLabel = bookmarkLabel(name, isMarked)
    // Here a row without its mark has to leave the list.
    if (tab === 'saved') renderList()
  }

  /** Cleared, so that the same file can be chosen again. */
  function takeFile(): void {
    // Taken out before the clearing, which empties the chooser's list. A file that arrives after
    // the page was left is dropped.
    const [file] = chooser.files!
    chooser.value = ''
    if (file && panel.page === 'music') choose(file)
  }
}
