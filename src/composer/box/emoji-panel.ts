/**
 * Emoji for those who write on a desktop; phones have them on their keyboard. The smiley opens a panel with the page's
 * catalogue, and what is picked there goes in at the caret.
 */
import { searchField } from '../../core/fields.ts'
import { guard } from '../../core/guard.ts'
import { moveByArrow } from '../../core/layers/layer-keys.ts'
import { onNewIntent } from '../../core/model/intent.ts'
import { $, inHomeMode, page, pageGlobal } from '../../core/page.ts'
import { fill, html, type Markup } from '../../core/text.ts'
import { kvdQxIsDesktopWebComposer } from './desktop-mode.ts'
import { kvdQxInsertComposerText } from './insert-text.ts'

export interface EmojiCategory {
  id: string
  title: string
  /** The sign on its tab. */
  icon: string
  items: string[]
}

/** What the search knows by name. The first that holds the query, or that the query holds, counts. */
const named: Record<string, string> = {
  nevet: '😂 🤣 😆 😁 😄 😃 😀',
  sir: '😭 😢 🥲',
  sziv: '❤️ 💕 💞 💓 💗 💖 💘 💝',
  like: '👍 ❤️ 👏',
  tuz: '🔥 💥',
  sor: '🍺 🍻',
  zene: '🎵 🎶 🎧 🎤',
  ok: '✅ 👌 🆗',
  nem: '❌ 👎',
  duhos: '😡 🤬 😠',
  csok: '😘 😚 😙',
  auto: '🚗 🚕 🚙',
  kaja: '🍕 🍔 🍟 🍻',
  allat: '🐶 🐱 🐭 🦊 🐻',
}

let button: HTMLElement
let panel: HTMLElement
let categories: EmojiCategory[]
let active = 'smileys'

export function installEmojiPanel(): void {
  const [smile, smiles] = [$('kvdPelorixSmile'), $('kvdPelorixSmiles')]
  const catalogue = pageGlobal<() => EmojiCategory[]>('kvdChatComposerEmojiCatalog')?.()
  if (!smile || !smiles || !page.inp) return
  if (!catalogue?.length) return void (smile.hidden = true)
  ;[button, panel, categories] = [smile, smiles, catalogue]
  Object.assign(button, { ariaHasPopup: 'true', ariaExpanded: 'false' })
  // Whoever writes goes on writing while the panel is open.
  for (const part of [button, panel]) part.addEventListener('mousedown', keepCaret)
  button.addEventListener('click', toggle)
  panel.addEventListener('click', choose)
  panel.addEventListener('input', kvdQxFilterComposerEmoji)
  panel.addEventListener('keydown', (press) => moveByArrow(panel, press))
  document.addEventListener('click', closeFromOutside, true)
  document.addEventListener('keydown', closeByKey)
  addEventListener('resize', () => kvdQxEmojiWebAllowed() || kvdQxCloseComposerEmoji())
  onNewIntent(kvdQxCloseComposerEmoji)
}

const kvdQxEmojiWebAllowed = (): boolean => !inHomeMode() && kvdQxIsDesktopWebComposer()

const isOpen = (): boolean => panel.classList.contains('open')

function keepCaret(press: MouseEvent): void {
  if (!(press.target as Element).closest('input')) press.preventDefault()
}

function toggle({ detail }: MouseEvent): void {
  if (isOpen() || !kvdQxEmojiWebAllowed()) return kvdQxCloseComposerEmoji()
  kvdQxRenderComposerEmoji()
  setOpen(true)
  // Opened with a key.
  if (!detail) search().focus()
}

function setOpen(open: boolean): void {
  panel.classList.toggle('open', open)
  panel.ariaHidden = String(!open)
  button.ariaExpanded = String(open)
}

function kvdQxCloseComposerEmoji(): void {
  if (isOpen()) setOpen(false)
}

function closeFromOutside({ target }: MouseEvent): void {
  if (![panel, button, page.inp!].some((part) => part.contains(target as Node))) kvdQxCloseComposerEmoji()
}

function closeByKey(press: KeyboardEvent): void {
  if (press.key !== 'Escape' || press.isComposing || press.defaultPrevented || !isOpen()) return
  press.preventDefault()
  if (panel.contains(document.activeElement)) button.focus()
  kvdQxCloseComposerEmoji()
}

const search = (): HTMLInputElement => panel.querySelector('input')!

const shownCategory = (): EmojiCategory => categories.find(({ id }) => id === active) ?? categories[0]!

function kvdQxRenderComposerEmoji(): void {
  const shown = shownCategory()
  fill(
    panel,
    html`${searchField('Hangulatjel keresése')}
      <div class="kvdQxEmojiTitle" role="status">${shown.title}</div>
      <div class="kvdQxEmojiGrid">${picks(shown.items)}</div>
      <div class="kvdQxEmojiTabs">${categories.map((category) => tab(category, category === shown))}</div>`,
  )
}

/** Tab leads to the first alone, since there are hundreds, and the arrows to the others. */
const picks = (emoji: readonly string[]): Markup[] =>
  emoji.map(
    (one, at) =>
      html`<button type="button" tabindex="${at ? -1 : 0}" class="kvdQxEmojiPick" data-emoji="${one}">${one}</button>`,
  )

const tab = ({ id, title, icon }: EmojiCategory, isShown: boolean): Markup =>
  html`<button
    type="button"
    class="kvdQxEmojiTab ${isShown && 'active'}"
    data-emoji-cat="${id}"
    aria-label="${title}"
    aria-pressed="${String(isShown)}"
  >
    ${icon}
  </button>`

function choose({ target }: MouseEvent): void {
  const { emoji, emojiCat } = (target as Element).closest('button')?.dataset ?? {}
  if (emojiCat) {
    const hadFocus = panel.contains(document.activeElement)
    active = emojiCat
    kvdQxRenderComposerEmoji()
    if (hadFocus) panel.querySelector<HTMLElement>('.active')!.focus()
  } else if (emoji) {
    guard(() => kvdQxInsertComposerText(emoji))
    kvdQxCloseComposerEmoji()
  }
}

function kvdQxFilterComposerEmoji(): void {
  const query = search().value.trim().toLowerCase()
  const shown = shownCategory()
  const name = Object.keys(named).find((key) => query.includes(key) || key.includes(query))
  const found = name ? named[name]!.split(' ') : kvdQxAllEmoji()
  panel.querySelector('.kvdQxEmojiTitle')!.textContent = query ? 'Találatok' : shown.title
  fill(panel.querySelector('.kvdQxEmojiGrid')!, html`${picks(query ? found : shown.items)}`)
}

const kvdQxAllEmoji = (): string[] => [...new Set(categories.flatMap(({ items }) => items))]
