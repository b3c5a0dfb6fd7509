/**
 * Chooses the gift that one tap sends in a conversation. It is a sheet over the page that stays as long as the member
 * chooses, also when what they may send changes meanwhile.
 */
import close from '../../art/icons/close.svg'
import { chat } from '../core/chat.ts'
import { icon } from '../core/icons.ts'
import { closeLayer, openLayer } from '../core/layers/layers.ts'
import { kvdQxRegisterMenuSyncV578 } from '../core/model/menu-sync.ts'
import { $, page, publish } from '../core/page.ts'
import { build, fill, html, isRecord, noMarkup, num, type Markup } from '../core/text.ts'
import { giftHtml } from './gift-art.ts'
import { kvdQxRefreshGiftCatalogV1, onGiftsChanged } from './gift-catalogue.ts'
import { kvdQxAllowedGiftIdsV1, kvdQxGetQuickGift, kvdQxQuickGiftEnabledV1, kvdQxSaveQuickGift } from './gift-choice.ts'
import { kvdQxGiftById } from './gift-messages.ts'

let overlay: HTMLElement | undefined
/** The conversation that the open picker chooses for, 0 while it is closed. */
let conversation = 0

export function installGiftPicker(): void {
  publish('kvdQxOpenGiftModal', openGiftModal)
  $('kvdPelorixGiftBtn')?.addEventListener('click', () => openGiftModal())
  onGiftsChanged(paint)
  kvdQxRegisterMenuSyncV578(followSwitch)
}

/** Without a button for it there is no gift to choose. */
function followSwitch(): void {
  const isOn = kvdQxQuickGiftEnabledV1()
  const entry = $('kvdPelorixGiftBtn') as HTMLButtonElement | null
  if (entry) entry.disabled = !isOn
  if (!isOn) closeGiftModal()
}

/** For the open conversation, or for another one that is named by its record. */
export function openGiftModal(wanted?: unknown): void {
  void kvdQxRefreshGiftCatalogV1()
  const id = num(isRecord(wanted) && wanted.id ? wanted.id : chat.current)
  if (!id || !kvdQxQuickGiftEnabledV1() || !kvdQxGetQuickGift(id)) return
  closeGiftModal()
  conversation = id
  if (!overlay?.isConnected) page.panel.append((overlay = buildPicker()))
  paint()
  openLayer(overlay, closeGiftModal, overlay.querySelector<HTMLElement>('.kvdQxGiftPickerBox'))
}

function closeGiftModal(): void {
  if (!conversation || !overlay) return
  conversation = 0
  closeLayer(overlay)
}

function buildPicker(): HTMLElement {
  const made = build(
    html`<div id="kvdQxGiftPickerOverlay" class="kvdQxGiftPickerOverlay layer" hidden>
      <div
        class="kvdQxGiftPickerBox sheet"
        role="dialog"
        aria-modal="true"
        aria-label="Ajándék választása"
        tabindex="-1"
      >
        <div class="kvdQxGiftPickerTop sheetTop">
          <h2>Ajándék / cucc választása</h2>
          <button type="button" class="kvdQxGiftPickerClose round" data-gift-close="1" aria-label="Bezárás">
            ${icon(close)}
          </button>
          <p class="kvdQxGiftPickerHint">
            Amit itt kiválasztasz, az kerül a küldőgombra. A gomb megnyomásakor azt küldi.
          </p>
        </div>
        <div class="kvdQxGiftPickerGrid"></div>
      </div>
    </div>`,
  )
  made.addEventListener('click', press)
  return made
}

function press({ target }: Event): void {
  if (!(target instanceof Element)) return
  const tile = target.closest<HTMLElement>('[data-gift-id]')
  if (tile && kvdQxQuickGiftEnabledV1()) kvdQxSaveQuickGift(tile.dataset.giftId!, conversation)
  if (tile || target === overlay || target.closest('[data-gift-close]')) closeGiftModal()
}

/** Draws the tiles anew. The one that had the focus gets it back. */
function paint(): void {
  const grid = overlay?.querySelector('.kvdQxGiftPickerGrid')
  if (!grid || !conversation) return
  const focused = grid.contains(document.activeElement) && (document.activeElement as HTMLElement).dataset.giftId
  const chosen = kvdQxGetQuickGift(conversation)?.id
  const tiles = kvdQxAllowedGiftIdsV1().map((id) => tileHtml(id, id === chosen))
  fill(grid, tiles.length ? html`${tiles}` : html`Nincs küldhető ajándék.`)
  if (focused) grid.querySelector<HTMLElement>(`[data-gift-id="${focused}"]`)?.focus({ preventScroll: true })
}

function tileHtml(id: string, isChosen: boolean): Markup {
  const gift = kvdQxGiftById(id)
  if (!gift) return noMarkup
  return html`<button
    type="button"
    class="kvdQxGiftPickerBtn${isChosen && ' is-selected'}"
    data-gift-id="${id}"
    aria-pressed="${String(isChosen)}"
  >
    <span class="kvdQxGiftPickerEmoji" aria-hidden="true">${giftHtml(gift)}</span>
    <span class="kvdQxGiftPickerName">${gift.name}</span>
  </button>`
}
