/**
 * All reactions, by kind and with a search: it takes the place of the message's menu. In its customise mode the member
 * chooses the six that the menu shows.
 */
import close from '../../art/icons/close.svg'
import { kvdQxIsMobileComposerSurfaceV780 } from '../composer/box/keyboard.ts'
import { searchField } from '../core/fields.ts'
import { icon } from '../core/icons.ts'
import { fill, html, type Markup } from '../core/text.ts'
import {
  kvdQxReactionCats,
  kvdQxReactionItems,
  kvdQxReactionLabel,
  reactionIcon,
  type ReactionItem,
} from '../message-view/status/reaction-catalogue.ts'
import { closeOverlay, overlayPart, showParts } from './message-overlay.ts'
import {
  kvdQxGetQuickReactions,
  kvdQxGetRecentReactions,
  kvdQxSaveRecentReaction,
  kvdQxToggleQuickReaction,
} from './own-reactions.ts'
import { kvdQxFilterReactionItems } from './reaction-search.ts'
import { reactToPressed } from './reactions.ts'

const frame = html`<div class="kvdReactionSheetHandle" aria-hidden="true"></div>
  <div class="kvdReactionSheetSearchWrap">
    ${searchField()}
    <button type="button" class="kvdReactionSheetClose round" aria-label="Bezárás">${icon(close)}</button>
  </div>
  <div class="kvdReactionSheetBody"></div>`

let sheet: HTMLElement

export function installReactionSheet(): void {
  const opener = overlayPart('reactBar')?.querySelector('[data-overlay-more-react]')
  if (!opener) return
  sheet = overlayPart('reactionSheet')!
  opener.addEventListener('click', kvdQxOpenReactionSheet)
  sheet.addEventListener('input', () => {
    render()
    body().scrollTop = 0
  })
  sheet.addEventListener('click', choose)
  kvdQxSyncQuickReactionBar()
}

const body = (): Element => sheet.querySelector('.kvdReactionSheetBody')!
const search = (): HTMLInputElement => sheet.querySelector('input')!

function kvdQxOpenReactionSheet(): void {
  sheet.removeAttribute('data-customize')
  fill(sheet, frame)
  render()
  showParts('reactionSheet')
  // On a phone the keyboard would cover what can be chosen without it.
  if (!kvdQxIsMobileComposerSurfaceV780()) search().focus()
}

function choose({ target }: MouseEvent): void {
  const on = (selector: string) => (target as Element).closest<HTMLElement>(selector)
  const key = on('[data-reaction-pick]')?.dataset.reactionPick
  if (on('.kvdReactionSheetClose')) closeOverlay()
  else if (on('[data-reaction-customize]')) {
    sheet.dataset.customize = isCustomizing() ? '0' : '1'
    render()
  } else if (key && isCustomizing()) {
    kvdQxToggleQuickReaction(key)
    kvdQxSyncQuickReactionBar()
    render()
  } else if (key) {
    kvdQxSaveRecentReaction(key)
    void reactToPressed(key)
  }
}

const isCustomizing = (): boolean => sheet.dataset.customize === '1'

/** Everything below the search. The button that has the focus keeps it, or the one that takes its place. */
function render(): void {
  const buttons = () => [...body().querySelectorAll('button')]
  const focused = buttons().indexOf(document.activeElement as HTMLButtonElement)
  const words = search().value
  const quick = kvdQxGetQuickReactions()
  const grid = (keys: readonly string[], className = ''): Markup =>
    html`<div class="kvdReactionSheetGrid ${className}">${keys.map((key) => pick(key, quick.includes(key)))}</div>`
  const section = (title: string, keys: readonly string[]): Markup =>
    html`<section class="kvdReactionSheetSection">
      <h3>${title}</h3>
      ${grid(keys)}
    </section>`
  fill(
    body(),
    html`${words && section('Találatok', keysOf(kvdQxFilterReactionItems(words)))}
      <div class="kvdReactionSheetHead">
        <h2>A reakcióid</h2>
        <button
          type="button"
          class="kvdReactionCustomizeBtn ${isCustomizing() && 'active'}"
          data-reaction-customize="1"
        >
          ${isCustomizing() ? 'KÉSZ' : 'TESTRESZABÁS'}
        </button>
      </div>
      ${
        isCustomizing() &&
        html`<p class="kvdReactionCustomizeHint">
          Válassz ki legfeljebb 6 emojit. Ezek kerülnek a gyors reakciósorba.
        </p>`
      }
      ${grid(quick, 'kvdReactionSheetQuick')} ${section('A legutóbbiak', kvdQxGetRecentReactions())}
      ${
        !words &&
        kvdQxReactionCats.map(({ id, title }) =>
          section(title, keysOf(kvdQxReactionItems.filter(({ cat }) => cat === id))),
        )
      }`,
  )
  buttons()[focused]?.focus({ preventScroll: true })
}

const keysOf = (items: readonly ReactionItem[]): string[] => items.map(({ key }) => key)

/** Outside the tab order, since there are hundreds: the arrows lead to them. */
function pick(key: string, isQuick: boolean): Markup {
  const label = kvdQxReactionLabel(key)
  return html`<button
    type="button"
    tabindex="-1"
    class="kvdReactionSheetPick ${isQuick && 'is-quick'}"
    data-reaction-pick="${key}"
    title="${label}"
    aria-label="${label}"
    ${isCustomizing() && html`aria-pressed="${String(isQuick)}"`}
  >
    <span>${reactionIcon(key)}</span>
  </button>`
}

/** Writes the member's quick reactions onto the buttons of the message menu. */
export function kvdQxSyncQuickReactionBar(): void {
  const buttons = overlayPart('reactBar')?.querySelectorAll<HTMLElement>('[data-overlay-react]')
  for (const [at, key] of kvdQxGetQuickReactions().entries()) {
    const button = buttons?.[at]
    if (!button) return
    button.dataset.overlayReact = key
    button.textContent = reactionIcon(key)
    button.title = kvdQxReactionLabel(key)
    button.setAttribute('aria-label', button.title)
  }
}
