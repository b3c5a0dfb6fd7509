/**
 * The sticker keyboard: pictures that the member has saved, sent with one tap, and emoji for phones. It takes the place
 * of the phone's own keyboard and hangs over the composer on a desktop. What it does in the chat goes through the
 * client's bridge.
 */
import plus from '../../../art/icons/plus.svg'
import trash from '../../../art/icons/trash.svg'
import type { StickerBridge, StickerKeyboard } from '../../../src/composer/media/stickers.ts'
import { icon } from '../../../src/core/icons.ts'
import { takeBackPresses } from '../../../src/core/layers/back-press.ts'
import { $, pageGlobal, publish, setHidden } from '../../../src/core/page.ts'
import { fill, hexOf, html, type Markup } from '../../../src/core/text.ts'
import { emojiCategories } from './emoji-catalog.ts'
import { stickerFrom } from './sticker-picture.ts'

const texts: Record<string, string> = {
  load: 'A matricáidat nem sikerült betölteni. Nyisd meg újra.',
  picture: 'Ebből a képből nem lehet matrica. Válassz másikat.',
  save: 'A matrica mentése nem sikerült. Próbáld újra.',
  too_many_stickers: 'Nem fér el több matrica. Törölj előbb egyet.',
  remove: 'A matrica törlése nem sikerült. Próbáld újra.',
  send: 'A matrica nem ment el. Koppints rá újra.',
  not_found: 'Ezt a matricát már törölted.',
  sticker_conversation_changed: 'Ide most nem küldhetsz matricát.',
  sticker_account_changed: 'Közben más jelentkezett be. Töltsd újra az oldalt.',
}

let keyboard: HTMLElement
/** Whose stickers are shown. */
let scope = ''
/** Unknown until the server has answered. */
let stickers: string[] | undefined
let view: 'stickers' | 'emoji' = 'stickers'
/** A tap removes instead of sending. */
let isRemoving = false
let isBusy = false
/** A sticker that may have arrived all the same goes again under its old name, so that it arrives once. */
let attempt = { id: '', conversation: 0, nonce: '' }

const bridge = (): StickerBridge => pageGlobal<StickerBridge>('kvdChatStickerBridge')!
const toggle = (): HTMLElement => $('kvdChatStickerToggle')!
const messageBox = (): HTMLElement => $('kvdPelorixIn')!
const byTouch = (): boolean => matchMedia('(pointer: coarse)').matches

/** The page's body comes later than this. */
export function installStickerKeyboard(): void {
  publish('kvdChatStickers', {
    sync: () => void (isOpen() && bridge().owner() !== scope && close()),
    close,
  } satisfies StickerKeyboard)
  document.addEventListener('mousedown', keepCaret)
  document.addEventListener('click', onClick)
  document.addEventListener('keydown', closeByKey)
}

const isOpen = (): boolean => keyboard?.isConnected && !keyboard.hidden

const within = (target: EventTarget | null, element: HTMLElement | null): boolean =>
  element?.contains(target as Node) === true

function keepCaret(press: MouseEvent): void {
  if (within(press.target, $('kvdChatStickerToggle')) || within(press.target, keyboard)) press.preventDefault()
}

function onClick({ target, detail }: MouseEvent): void {
  if (within(target, $('kvdChatStickerToggle'))) return isOpen() ? close() : open(detail === 0)
  if (!isOpen()) return
  if (within(target, keyboard)) return press((target as Element).closest('button'))
  close()
  if (!byTouch() || !within(target, messageBox())) return
  // Only a fresh focus brings the phone's own keyboard back.
  messageBox().blur()
  messageBox().focus()
}

function open(byKey: boolean): void {
  if (!bridge().conversation()) return
  keyboard = $('kvdChatStickerKeyboard')!
  if (scope !== bridge().owner()) stickers = undefined
  scope = bridge().owner()
  isRemoving = false
  bridge().rememberComposer()
  messageBox().inputMode = 'none'
  if (byTouch()) messageBox().blur()
  show(true)
  render()
  void load().then(say)
  if (byKey) keyboard.querySelector('button')!.focus()
}

function close(): void {
  if (!isOpen()) return
  messageBox().inputMode = ''
  if (within(document.activeElement, keyboard)) toggle().focus()
  show(false)
}

let releaseBack = (): void => {}

function show(open: boolean): void {
  releaseBack()
  if (open) releaseBack = takeBackPresses(keyboard)
  setHidden(keyboard, !open)
  toggle().ariaExpanded = String(open)
}

function closeByKey(press: KeyboardEvent): void {
  if (press.key !== 'Escape' || press.defaultPrevented || !isOpen()) return
  press.preventDefault()
  close()
}

/** Like every step here it answers what went wrong. */
async function load(): Promise<string | undefined> {
  const { ok, stickers: saved = [] } = await bridge().list()
  if (scope !== bridge().owner()) return undefined
  if (!ok) return texts.load
  stickers = saved.map(({ id }) => id)
  if (view === 'stickers') render()
  return undefined
}

function say(problem = ''): void {
  keyboard.querySelector('.kvdChatStickerProblem')!.textContent = problem
}

function render(): void {
  const hadFocus = within(document.activeElement, keyboard)
  fill(
    keyboard,
    html`<div class="kvdChatStickerHead">
        ${tab('stickers', 'Matricák')}${tab('emoji', 'Hangulatjelek')}
        ${
          view === 'stickers' &&
          Boolean(stickers?.length) &&
          html`<button
            type="button"
            class="kvdChatStickerRemove"
            data-act="removing"
            aria-label="Matricák törlése"
            aria-pressed="${String(isRemoving)}"
          >
            ${isRemoving ? 'Kész' : icon(trash)}
          </button>`
        }
      </div>
      <p class="kvdChatStickerProblem" role="status"></p>
      ${view === 'emoji' ? emojiList() : stickerList()}`,
  )
  if (hadFocus) keyboard.querySelector<HTMLElement>('[aria-pressed="true"]')!.focus()
}

const tab = (id: typeof view, title: string): Markup =>
  html`<button type="button" class="kvdChatStickerTab" data-view="${id}" aria-pressed="${String(view === id)}">
    ${title}
  </button>`

const stickerList = (): Markup =>
  html`<div class="kvdChatStickerGrid ${isRemoving && 'is-removing'}">
    ${
      !isRemoving &&
      html`<button type="button" class="kvdChatStickerAdd" data-act="add">${icon(plus)}<span>Új matrica</span></button>`
    }
    ${stickers?.length === 0 && html`<p class="kvdChatStickerHint">Válassz egy képet, és matrica lesz belőle.</p>`}
    ${stickers?.map(
      (id, at) =>
        html`<button type="button" data-sticker="${id}" aria-label="${at + 1}. matrica${isRemoving && ' törlése'}">
          <img src="?api=chat_sticker_asset&id=${id}" alt="" draggable="false" />
        </button>`,
    )}
  </div>`

const emojiList = (): Markup =>
  html`<div class="kvdChatStickerEmoji">
    ${emojiCategories().map(
      ({ title, items }) =>
        html`<section>
          <h3 class="kvdQxEmojiTitle">${title}</h3>
          <div class="kvdQxEmojiGrid">
            ${items.map((one) => html`<button type="button" class="kvdQxEmojiPick" data-emoji="${one}">${one}</button>`)}
          </div>
        </section>`,
    )}
  </div>`

function press(button: HTMLElement | null): void {
  const { act, emoji, sticker, view: wanted } = button?.dataset ?? {}
  if (emoji) {
    bridge().insertEmoji(emoji)
    bridge().rememberComposer()
  } else if (sticker) void whileBusy(button!, () => (isRemoving ? remove(sticker, button!) : send(sticker)))
  else if (act === 'add') choosePicture(button!)
  else if (act || wanted) {
    isRemoving = act === 'removing' && !isRemoving
    if (wanted) view = wanted as typeof view
    render()
  }
}

/** One thing at a time; what went wrong stands over the stickers. */
async function whileBusy(control: HTMLElement, step: () => Promise<string | undefined>): Promise<void> {
  if (isBusy) return
  isBusy = true
  control.ariaBusy = 'true'
  say(await step())
  control.ariaBusy = 'false'
  isBusy = false
}

async function send(id: string): Promise<string | undefined> {
  const conversation = bridge().conversation()
  if (attempt.id !== id || attempt.conversation !== conversation) attempt = { id, conversation, nonce: newNonce() }
  const { ok, err = '' } = await bridge().send(id, scope, conversation, attempt.nonce)
  if (!ok) return texts[err] ?? texts.send
  attempt.id = ''
  close()
  return undefined
}

const newNonce = (): string => `sticker.${hexOf(crypto.getRandomValues(new Uint8Array(16)))}`

async function remove(id: string, button: HTMLElement): Promise<string | undefined> {
  const { ok, err = '' } = await bridge().remove(id, scope)
  if (!ok) return texts[err] ?? texts.remove
  stickers = stickers?.filter((one) => one !== id)
  button.remove()
  if (stickers?.length) return undefined
  isRemoving = false
  render()
  return undefined
}

/** The input is no part of the keyboard, which may be drawn anew while the member looks for a picture. */
function choosePicture(button: HTMLElement): void {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept: 'image/*' })
  input.addEventListener('change', () => void whileBusy(button, () => add(input.files![0]!)))
  input.click()
}

async function add(file: File): Promise<string | undefined> {
  const picture = await stickerFrom(file).catch(() => null)
  if (!picture) return texts.picture
  const { ok, err = '' } = await bridge().save(picture, scope)
  return ok ? load() : (texts[err] ?? texts.save)
}
