/**
 * The sheet in which a member chooses the open conversation's background, for everybody there: albums first, then the
 * pictures of one. A choice shows at once and is taken back when the site refuses it.
 */
import back from '../../art/icons/back.svg'
import tick from '../../art/icons/tick.svg'
import { chat } from '../core/chat.ts'
import { icon } from '../core/icons.ts'
import { doors } from '../core/later.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { closeLayer, openLayer } from '../core/layers/layers.ts'
import { build, fill, html, num, type Markup } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxLibraryCategories, kvdQxThemeItemsForCategoryV250 } from './theme-albums.ts'
import { kvdQxThemeClearLocalChoiceGuardV287, kvdQxThemeMarkLocalChoiceV287 } from './theme-choice.ts'
import { kvdQxThemeNormV238, loadThemeLibrary, onLibraryOutdated, themeLibrary, type Theme } from './theme-library.ts'
import { kvdQxApplyConversationThemeV238, kvdQxThemeCanUseV238, kvdQxThemeCurrentV238 } from './theme-paint.ts'
import { themePicture } from './theme-pictures.ts'

/** Older answers of the server can't undo a choice for so long: while it is saved, and once it is. */
const savingMs = 22_000
const savedMs = 9000

let picker: HTMLElement | undefined
/** The album whose pictures show; '' while the albums do. */
let category = ''

const part = (name: string): HTMLElement => picker!.querySelector<HTMLElement>(`.kvdTheme${name}`)!

export function installThemePicker(): void {
  doors.kvdQxOpenThemePickerV238 = kvdQxOpenThemePickerV238
  onLibraryOutdated(() => {
    if (!isOpen()) return
    showCategory('')
    void kvdQxLibraryRefreshPicker()
  })
}

function kvdQxOpenThemePickerV238(): void {
  if (!kvdQxThemeCanUseV238() || isOpen()) return
  if (!picker?.isConnected) document.body.append((picker = buildPicker()))
  showCategory('')
  openLayer(picker, goBack, part('SheetV238'), kvdQxCloseThemePickerV238)
  void kvdQxLibraryRefreshPicker()
}

function kvdQxCloseThemePickerV238(): void {
  if (picker) closeLayer(picker)
}

const isOpen = (): boolean => picker?.hidden === false

function buildPicker(): HTMLElement {
  const made = build(
    html`<div id="kvdPelorixThemePickerV238" class="layer" hidden>
      <div class="kvdThemeSheetV238 sheet" role="dialog" aria-modal="true" aria-label="Chat háttértéma" tabindex="-1">
        <div class="kvdThemeHeadV238 sheetTop">
          <button type="button" class="kvdThemeBackV238 round">${icon(back)}</button>
          <div class="kvdThemeHeadCopyV250">
            <strong></strong>
            <div class="kvdThemeHintV238" role="status"></div>
          </div>
        </div>
        <div class="kvdThemeBodyV238"><div class="kvdThemeGridV238"></div></div>
      </div>
    </div>`,
  )
  made.addEventListener('click', press)
  return made
}

function press({ target }: Event): void {
  const pressed = (target as Element).closest('button')
  const { kvdThemeCategory: album, kvdThemeKey: key } = pressed?.dataset ?? {}
  if (target === picker) kvdQxCloseThemePickerV238()
  else if (pressed?.matches('.kvdThemeBackV238')) goBack()
  else if (album) showCategory(album)
  else if (key !== undefined) void kvdQxSetConversationThemeV238(key)
}

function goBack(): void {
  if (category) showCategory('')
  else kvdQxCloseThemePickerV238()
}

function showCategory(next: string): void {
  category = next
  kvdQxRenderThemePickerV238()
  part('BodyV238').scrollTop = 0
  // The pressed card is gone.
  if (isOpen()) part('SheetV238').focus({ preventScroll: true })
}

let isLoading = false

async function kvdQxLibraryRefreshPicker(retries = 1): Promise<void> {
  if (isLoading) return
  isLoading = true
  const isNewest = await loadThemeLibrary()
  isLoading = false
  if (!isOpen()) return
  if (!isNewest && retries > 0) return kvdQxLibraryRefreshPicker(retries - 1)
  themeLibrary.kvdQxLibraryFailed ||= !isNewest
  const isOffered = !category || kvdQxLibraryCategories().some(({ key }) => key === category)
  if (isOffered) kvdQxRenderThemePickerV238()
  else showCategory('')
}

let shown = ''

function kvdQxRenderThemePickerV238(): void {
  const album = kvdQxLibraryCategories().find(({ key }) => key === category)
  part('HeadCopyV250').firstElementChild!.textContent = category ? (album?.name ?? 'Téma') : 'Háttéralbumok'
  part('HintV238').textContent = category ? 'Válassz képet ehhez a kategóriához.' : albumsHint()
  part('BackV238').ariaLabel = category ? 'Vissza a kategóriákhoz' : 'Bezárás'
  const grid = part('GridV238')
  grid.classList.toggle('is-categories', !category)
  const cards = category
    ? html`${noThemeCard}${kvdQxThemeItemsForCategoryV250(category).map(themeCard)}`
    : html`${noAlbumCard}${kvdQxLibraryCategories().map(albumCard)}`
  // Pictures that are there already would flash.
  if (shown !== cards.toString() || !grid.firstChild) fill(grid, cards)
  shown = cards.toString()
  markChosen()
}

function albumsHint(): string {
  if (themeLibrary.kvdQxLibraryLoaded) return 'Válassz albumot, majd egy háttérképet.'
  if (themeLibrary.kvdQxLibraryFailed) return 'Az albumokat nem sikerült betölteni. Nyisd meg újra.'
  return 'Albumok betöltése…'
}

function markChosen(): void {
  const current = kvdQxThemeCurrentV238()
  for (const card of part('GridV238').children as Iterable<HTMLElement>) {
    const { kvdThemeKey: key, kvdThemeCategory: album = '' } = card.dataset
    const isChosen = key === current || kvdQxThemeItemsForCategoryV250(album).some((theme) => theme.key === current)
    card.classList.toggle('active', isChosen)
    card.ariaCurrent = String(isChosen)
  }
}

const thumb = ({ key }: Theme): Markup =>
  html`<img src="${themePicture(key, 'thumb')}" alt="" loading="lazy" decoding="async" />`

function albumCard({ key, name, sub, icon: sign }: ReturnType<typeof kvdQxLibraryCategories>[number]): Markup | false {
  const [first, ...others] = kvdQxThemeItemsForCategoryV250(key)
  if (!first) return false
  return html`<button type="button" class="kvdThemeCategoryCardV250" data-kvd-theme-category="${key}">
    <span class="kvdThemeCategoryPreviewV250"
      >${thumb(first)}<span class="kvdThemeCategoryShadeV250"></span
      ><span class="kvdThemeCategoryIconV250" aria-hidden="true">${sign}</span></span
    >
    ${albumTexts(name, sub, `${others.length + 1} kép`)}
  </button>`
}

const albumTexts = (name: string, sub: string, count: string): Markup =>
  html`<span class="kvdThemeCategoryNameV250">${name}</span> <span class="kvdThemeCategorySubV250">${sub}</span>
    <span class="kvdThemeCategoryCountV250">${count}</span>`

const noAlbumCard = html`<button type="button" class="kvdThemeCategoryCardV250 is-default" data-kvd-theme-key="">
  <span class="kvdThemeCategoryPreviewV250 is-default"
    ><span class="kvdThemeCategoryIconV250" aria-hidden="true">⟲</span></span
  >
  ${albumTexts('Alap', 'Nincs háttér', 'Visszaállítás')}
</button>`

const themeCard = (theme: Theme): Markup => cardOf(theme.key, thumb(theme), theme.name)

const cardOf = (key: string, picture: Markup, name: string, sub = ''): Markup =>
  html`<button type="button" class="kvdThemeCardV238" data-kvd-theme-key="${key}">
    <span class="kvdThemeThumbV238">${picture}<span class="kvdThemeTickV238">${icon(tick)}</span></span>
    <span class="kvdThemeNameV238">${name}</span>${sub && html` <span class="kvdThemeSubV238">${sub}</span>`}
  </button>`

const noThemeCard = cardOf(
  '',
  html`<span class="kvdThemeNoThumbV238" aria-hidden="true">Alap</span>`,
  'Alap',
  'Nincs háttér',
)

let isSaving = false

async function kvdQxSetConversationThemeV238(key: string): Promise<void> {
  if (isSaving || !kvdQxThemeCanUseV238()) return
  isSaving = true
  const conversation = chat.current
  const before = kvdQxThemeCurrentV238()
  const wanted = kvdQxThemeNormV238(key)
  show(conversation, wanted, savingMs)

  const request = { conversation_id: conversation, theme_key: wanted }
  const answer = await api<{ conversation_theme: string; conversation_theme_updated_at: number }>(
    'conversation_theme_set',
    request,
  )
  isSaving = false
  const saved = kvdQxThemeNormV238(answer.conversation_theme ?? wanted)
  const problem = answer.ok ? wanted && wanted !== saved && 'a szerver nem ezt a témát mentette' : reasonOf(answer)
  show(conversation, problem ? before : saved, savedMs, num(answer.conversation_theme_updated_at))
  if (problem) {
    kvdQxThemeClearLocalChoiceGuardV287(conversation)
    void kvdAlert(`Téma mentése nem sikerült: ${problem}`)
  } else if (conversation === chat.current) kvdQxCloseThemePickerV238()
}

function show(conversation: number, key: string, ms: number, savedAt?: number): void {
  kvdQxThemeMarkLocalChoiceV287(conversation, key, ms, savedAt)
  void kvdQxApplyConversationThemeV238()
  markChosen()
}
