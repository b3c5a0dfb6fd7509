/**
 * All pictures or all links that were sent in a conversation, in a sheet over it. A picture opens large, a link opens or
 * is copied, and what the member has sent goes for everyone after a long press.
 */
import closeDrawing from '../../art/icons/close.svg'
import { chat } from '../core/chat.ts'
import { icon } from '../core/icons.ts'
import { kvdAlert, kvdConfirm } from '../core/layers/dialogs.ts'
import { kvdChatHomeGuardHoldRelease } from '../core/layers/held-release.ts'
import { closeLayer, openLayer } from '../core/layers/layers.ts'
import { convTitle } from '../core/model/conversations.ts'
import { newestOnly } from '../core/newest-only.ts'
import { $ } from '../core/page.ts'
import type { ApiResult, Conversation } from '../core/records.ts'
import { build, fill, html, num } from '../core/text.ts'
import { webAddress } from '../core/web-address.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { reloadMessages } from '../core/wire/load-occasions.ts'
import { duringDeletion, kvdQxArmDeleteCritical } from '../core/wire/poll-permission.ts'
import { api } from '../core/wire/transport.ts'
import { holdLogUnderMenu } from '../message-view/log/member-scroll.ts'
import { rowActions } from '../message-view/rows/row-actions.ts'
import { kvdQxCommitDurableDeleteV800 } from '../store/archive-removal.ts'
import { copyText } from './copy.ts'
import { showDeletion } from './deleted-rows.ts'
import { imageGrid, linkList, type SentImage, type SentLink } from './sent-items.ts'

const kinds = {
  images: { title: 'Küldött képek', empty: 'Ebben a beszélgetésben még nincs elküldött kép.', item: 'képet' },
  links: { title: 'Küldött linkek', empty: 'Ebben a beszélgetésben még nincs elküldött link.', item: 'linket' },
}

type Kind = keyof typeof kinds

interface List {
  kind: Kind
  conversation: Conversation
  items: readonly (SentImage | SentLink)[]
}

const longPressMs = 650
const copiedMs = 1200
const quietMs = 1800

let modal: HTMLElement | undefined
/** What the sheet shows, once the site has told it. */
let list: List | undefined
const openings = newestOnly()

const part = (name: string): HTMLElement => modal!.querySelector<HTMLElement>(`.kvdQxSentList${name}`)!

export function installSentList(): void {
  $('kvdPelorixSentImagesBtn')?.addEventListener('click', () => void kvdQxOpenSentList('images'))
  $('kvdPelorixSentLinksBtn')?.addEventListener('click', () => void kvdQxOpenSentList('links'))
}

export async function kvdQxOpenSentList(kind: Kind): Promise<void> {
  const { current, currentConv: conversation } = chat
  if (!current || !conversation) return void kvdAlert('Nyiss meg egy beszélgetést.')
  const isNewest = openings.begin()
  reveal(kind)
  const question = { conversation_id: current, kind, limit: 1000 }
  const answer = await api<{ images: SentImage[]; links: SentLink[] }>('conversation_media_list', question)
  if (!isNewest() || current !== chat.current) return
  if (answer.ok) {
    list = { kind, conversation, items: answer[kind] ?? [] }
    showItems(list)
  } else say(`Nem sikerült betölteni: ${reasonOf(answer)}`, 'kvdQxSentListEmpty is-error')
}

function reveal(kind: Kind): void {
  modal ??= makeModal()
  if (!modal.isConnected) document.body.append(modal)
  list = undefined
  part('Title').textContent = kinds[kind].title
  say('Betöltés…', 'kvdQxSentListLoading')
  if (!modal.hidden) return
  // What is loaded now would count as read, though nobody sees it.
  holdLogUnderMenu(true)
  // It stays over the next view, but what is behind it then need not wait.
  openLayer(modal, kvdQxCloseSentListModal, part('Card'), () => holdLogUnderMenu(false))
}

export function kvdQxCloseSentListModal(): void {
  if (!modal || modal.hidden) return
  openings.end()
  list = undefined
  closeLayer(modal)
  part('Body').replaceChildren()
  holdLogUnderMenu(false)
}

function makeModal(): HTMLElement {
  const made = build(
    html`<div id="kvdQxSentListModal" class="kvdQxSentListModal layer" hidden>
      <div class="kvdQxSentListShade"></div>
      <div class="kvdQxSentListCard sheet" role="dialog" aria-modal="true" aria-label="Küldött elemek" tabindex="-1">
        <div class="sheetTop">
          <h2 class="kvdQxSentListTitle oneLine"></h2>
          <button type="button" class="kvdQxSentListClose round" aria-label="Bezárás">${icon(closeDrawing)}</button>
        </div>
        <div class="kvdQxSentListBody"></div>
      </div>
    </div>`,
  )
  made.addEventListener('click', tap)
  made.addEventListener('contextmenu', askByRightButton)
  made.addEventListener('pointerdown', beginPress)
  for (const end of ['pointerup', 'pointercancel', 'pointerleave', 'dragstart']) {
    made.addEventListener(end, kvdQxClearSentListLongPress)
  }
  return made
}

function showItems({ kind, items }: List): void {
  showTitle()
  if (!items.length) say(kinds[kind].empty, `kvdQxSentListEmpty is-${kind}`)
  else fill(part('Body'), kind === 'images' ? imageGrid(items as SentImage[]) : linkList(items as SentLink[]))
}

function showTitle(): void {
  if (!list) return
  const { kind, conversation, items } = list
  const name = convTitle(conversation)
  part('Title').textContent = `${kinds[kind].title} (${items.length})${name && ` • ${name}`}`
}

const say = (text: string, className: string): void => fill(part('Body'), html`<div class="${className}">${text}</div>`)

const itemAt = (target: EventTarget | null): HTMLElement | null =>
  (target as Element).closest<HTMLElement>('[data-sent-message-id]')

const idOf = (item: HTMLElement): number => num(item.dataset.sentMessageId)

function tap(event: MouseEvent): void {
  const on = (name: string) => (event.target as Element).closest<HTMLElement>(`.kvdQxSent${name}`)
  const item = itemAt(event.target)
  if (on('ListShade') || on('ListClose')) return kvdQxCloseSentListModal()
  if (!item || !list) return
  const index = [...part('Body').querySelectorAll('[data-sent-message-id]')].indexOf(item)
  const copy = on('LinkCopy')
  if (on('ImageItem')) rowActions.openMediaViewer?.(list.items as SentImage[], index)
  else if (on('LinkTitle')) openLink(list.items[index] as SentLink)
  else if (copy) void copyLink(list.items[index] as SentLink, copy)
}

function openLink({ url }: SentLink): void {
  const address = webAddress(url)
  if (address) window.open(address, '_blank', 'noopener,noreferrer')
}

async function copyLink({ url }: SentLink, button: HTMLElement): Promise<void> {
  const isCopied = await copyText(url)
  button.textContent = isCopied ? 'Másolva' : 'Nem ment'
  button.classList.toggle('is-copied', isCopied)
  setTimeout(() => {
    button.textContent = 'Másolás'
    button.classList.remove('is-copied')
  }, copiedMs)
}

/** An item that is held down, until the pointer lifts or leaves. */
let pressTimer = 0

function beginPress({ target, button, ctrlKey }: PointerEvent): void {
  kvdQxClearSentListLongPress()
  const item = itemAt(target)
  if (!item || button > 0 || ctrlKey || (target as Element).closest('.kvdQxSentLinkCopy')) return
  pressTimer = window.setTimeout(async () => {
    pressTimer = 0
    kvdChatHomeGuardHoldRelease(() => true)
    item.classList.add('is-longpressing')
    navigator.vibrate?.(18)
    await kvdQxDeleteSentListItem(item)
    item.classList.remove('is-longpressing')
  }, longPressMs)
}

function kvdQxClearSentListLongPress(): void {
  clearTimeout(pressTimer)
  pressTimer = 0
}

/** Phones send this for a held finger too, a little earlier than it counts here. */
function askByRightButton(event: Event): void {
  const item = itemAt(event.target)
  if (!item) return
  event.preventDefault()
  if (!pressTimer) void kvdQxDeleteSentListItem(item)
}

/** For everyone, once the member has confirmed it. */
async function kvdQxDeleteSentListItem(item: HTMLElement): Promise<void> {
  if (!list || item.classList.contains('is-deleting')) return
  const { kind, conversation } = list
  const id = idOf(item)
  if (!item.classList.contains('is-own')) return void kvdAlert('Ezt nem te küldted, ezért innen nem törölheted.')
  if ((await kvdConfirm(`Törlöd ezt a saját küldött ${kinds[kind].item} mindenkinél?`)) !== true) return
  kvdQxArmDeleteCritical(quietMs)
  item.classList.add('is-deleting')
  const request = { conversation_id: conversation.id, message_id: id }
  const answer = await duringDeletion(api('conversation_media_delete_own', request))
  item.classList.remove('is-deleting')
  if (!answer.ok) return void kvdAlert(`Művelet nem sikerült: ${refusalOf(answer)}`)
  showDeletion(conversation.id, [id])
  void kvdQxCommitDurableDeleteV800(conversation.id, [id], 'remove')
  takeOff(id)
  if (conversation.id === chat.current) void reloadMessages()
}

const refusalOf = (answer: ApiResult): string =>
  answer.err === 'not_yours' ? 'Nem a tiéd, nem törölhető.' : reasonOf(answer)

/** The sheet may have been closed meanwhile, or show something else. */
function takeOff(id: number): void {
  if (!list?.items.some((item) => item.id === id)) return
  list.items = list.items.filter((item) => item.id !== id)
  // A message may hold several links.
  for (const item of modal!.querySelectorAll(`[data-sent-message-id="${id}"]`)) item.remove()
  if (list.items.length) showTitle()
  else showItems(list)
}
