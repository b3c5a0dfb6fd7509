/**
 * The chat's own messages, questions and one-line inputs, in place of the browser's. One dialog shows at a time; a
 * newer one answers the older with null.
 */
import { sinceMs, stretch } from '../clock.ts'
import { hasMouse } from '../device/device-platform.ts'
import { followers } from '../followers.ts'
import { chatAsks, pageGlobal, publish } from '../page.ts'
import { build, html } from '../text.ts'
import { takeBackPresses } from './back-press.ts'
import { placeDialog, releaseDialog, updateDialogViewportLift } from './dialog-place.ts'
import { kvdChatHomeGuardHoldRelease } from './held-release.ts'
import { tabWithin } from './layer-keys.ts'
import { ignoreSecondTapNow } from './second-tap.ts'

interface DialogOptions {
  title?: string
  /** The line under the title. */
  sub?: string
  okText?: string
  cancelText?: string
  /** For a prompt's text. */
  maxLength?: number
  /** Nobody has asked for it: a press that was meant for something else is no answer. */
  comesByItself?: boolean
}

type Kind = 'alert' | 'confirm' | 'prompt'
type Answer = string | boolean | null

const fadeMs = 160
/** Letters come faster than this after one another while somebody types. */
const typingMs = 700
/** Nobody reads faster what comes by itself. */
const readingMs = 700

const opening = followers()
const closed = followers()

interface OpenDialog {
  kind: Kind
  answer(answer: Answer): void
}

let card: Card | undefined
let open: OpenDialog | undefined
let cameFrom: Element | null = null
let hideTimer = 0
/** The last letter since it opened. */
let typedAt = 0
const justCame = stretch()

/** Shows a message. True when it was read, null when a newer dialog took its place. */
export const kvdAlert = (message: unknown, options?: DialogOptions): Promise<true | null> =>
  showDialog('alert', message, '', options) as Promise<true | null>

/** Asks a question: test the answer for true, since a newer dialog answers null. */
export const kvdConfirm = (message: unknown, options?: DialogOptions): Promise<boolean | null> =>
  showDialog('confirm', message, '', options) as Promise<boolean | null>

/** Asks for a line of text; null when the member gave none. */
export const kvdPrompt = (message: unknown, text?: unknown, options?: DialogOptions): Promise<string | null> =>
  showDialog('prompt', message, text, options) as Promise<string | null>

const unread: { message: string; options?: DialogOptions; read(): void }[] = []

/**
 * For what nobody may miss. It takes nobody's place, comes back when another dialog has taken its own, and settles once
 * it is read.
 */
export const alertUntilRead = (message: string, options?: DialogOptions): Promise<void> =>
  new Promise((read) => {
    unread.push({ message, options, read })
    void showUnread()
  })

async function showUnread(): Promise<void> {
  while (unread[0] && !chatAsks()) {
    const [{ message, options, read }] = unread
    if ((await kvdAlert(message, { ...options, comesByItself: true })) === null) continue
    unread.shift()
    read()
  }
}

/** Called before each dialog shows. */
export const onDialogOpening = opening.add

/** Called when the last one has been answered. */
export const onDialogClosed = closed.add

/** Offers the dialogs to the page, and shows the page's own alerts in them. */
export function installDialogs(): void {
  if (pageGlobal('__kvdPelorixNiceDialogsV1')) return
  const nativeAlert = window.alert.bind(window)
  const offers = { __kvdPelorixNiceDialogsV1: true, __kvdNativeAlert: nativeAlert, kvdAlert, kvdConfirm, kvdPrompt }
  for (const [name, value] of Object.entries(offers)) publish(name, value)
  window.alert = (message?: unknown) => void kvdAlert(message).catch(() => nativeAlert(message))
}

async function showDialog(kind: Kind, message: unknown, text: unknown, options: DialogOptions = {}): Promise<Answer> {
  opening.tell()
  open?.answer(null)
  const shown = (card ??= buildCard())
  write(shown, kind, message, text, options)
  justCame.end()
  if (options.comesByItself) justCame.begin(readingMs)
  return new Promise((resolve) => {
    open = {
      kind,
      answer(answer) {
        close(shown)
        resolve(answer)
        // Whoever asks one question after the other comes first.
        setTimeout(() => {
          if (!open) closed.tell()
          void showUnread()
        })
      },
    }
    reveal(shown, kind)
  })
}

const subtitles: Record<Kind, string> = { alert: 'Rendszerüzenet', confirm: 'Megerősítés', prompt: 'Kitöltés' }

function write(card: Card, kind: Kind, message: unknown, text: unknown, options: DialogOptions): void {
  card.overlay.dataset.dialogKind = kind
  card.title.textContent = options.title || 'Pelorix'
  card.sub.textContent = options.sub || subtitles[kind]
  card.body.textContent = String(message ?? '')
  card.inputWrap.hidden = kind !== 'prompt'
  card.input.maxLength = options.maxLength || 120
  card.input.value = kind === 'prompt' ? String(text ?? '') : ''
  card.cancel.hidden = kind === 'alert'
  card.cancel.textContent = options.cancelText || 'MÉGSE'
  card.ok.textContent = options.okText || (kind === 'confirm' ? 'IGEN' : 'OK')
}

let releaseBack = (): void => {}

function reveal(card: Card, kind: Kind): void {
  const { overlay, input } = card
  clearTimeout(hideTimer)
  cameFrom = document.activeElement
  typedAt = 0
  overlay.hidden = false
  placeDialog(overlay, () => takeKeys(card))
  markDocument(true)
  releaseBack = takeBackPresses(overlay)
  // What opens under a finger, because a recording can't begin, would be answered by its release.
  kvdChatHomeGuardHoldRelease((target) => overlay.contains(target))
  document.addEventListener('keydown', answerKey, true)
  requestAnimationFrame(() => overlay.classList.toggle('show', Boolean(open)))
  const shown = open
  setTimeout(() => {
    if (open !== shown) return
    if (kind === 'prompt') input.select()
    takeFocus(card)
    updateDialogViewportLift(overlay)
  }, 40)
}

const takeFocus = ({ input, inputWrap, ok }: Card): void =>
  (inputWrap.hidden ? ok : input).focus({ preventScroll: true })

/** A modal dialog that opened below has taken the focus, and a phone's Back: those go to what is on top. */
function takeKeys(card: Card): void {
  releaseBack()
  releaseBack = takeBackPresses(card.overlay)
  if (card.overlay.contains(document.activeElement)) return
  cameFrom = document.activeElement
  takeFocus(card)
}

function close({ overlay }: Card): void {
  open = undefined
  ignoreSecondTapNow()
  releaseBack()
  if (overlay.contains(document.activeElement)) returnFocus()
  overlay.classList.remove('show')
  markDocument(false)
  document.removeEventListener('keydown', answerKey, true)
  releaseDialog(overlay)
  hideTimer = window.setTimeout(() => (overlay.hidden = true), fadeMs)
}

/** Who types goes on where they were, as after the browser's own dialogs. On phones it would bring up the keyboard. */
function returnFocus(): void {
  // An Enter that is meant for the next dialog must not find this one's button.
  ;(document.activeElement as HTMLElement).blur()
  if (hasMouse() && cameFrom instanceof HTMLElement) cameFrom.focus({ preventScroll: true })
}

/** Other rooms see by these marks that a dialog blocks the screen. */
function markDocument(blocked: boolean): void {
  document.body.classList.toggle('kvdPelorixDialogOpen', blocked)
  document.body.classList.toggle('kvdPelorixDialogTopV451', blocked)
  document.documentElement.classList.toggle('kvdPelorixDialogTopV451', blocked)
}

function accept(): void {
  if (!justCame.runs()) open?.answer(open.kind === 'prompt' ? card!.input.value : true)
}

function refuse(): void {
  if (!justCame.runs()) open?.answer(open.kind === 'prompt' ? null : false)
}

function answerClick(event: MouseEvent): void {
  if (!card) return
  const target = event.target as Node
  event.preventDefault()
  if (card.ok.contains(target)) accept()
  else if (card.cancel.contains(target)) refuse()
  else if (target === card.overlay && open?.kind !== 'alert') refuse()
}

/** Who types on has not looked up yet: the keys are meant for a message, and the next space would press the button. */
function typesOn({ key }: KeyboardEvent): boolean {
  // A field takes them.
  if (document.activeElement?.matches('input, [contenteditable="true"]')) return false
  const isTyping = sinceMs(typedAt) < typingMs
  if (key.length === 1 && key !== ' ') typedAt = Date.now()
  return isTyping && [' ', 'Enter'].includes(key)
}

function answerKey(event: KeyboardEvent): void {
  if (typesOn(event)) {
    event.preventDefault()
    return event.stopImmediatePropagation()
  }
  if (event.key === 'Tab' && card) return tabWithin(card.overlay, event)
  if (event.isComposing || !['Enter', 'Escape'].includes(event.key)) return
  const focused = document.activeElement as HTMLElement | null
  const manyLines = focused instanceof HTMLTextAreaElement || focused?.isContentEditable
  if (event.key === 'Enter' && manyLines) return
  event.preventDefault()
  event.stopImmediatePropagation()
  // The key that raised the question is still held down.
  if (event.repeat) return
  const refused = event.key === 'Escape' ? open?.kind !== 'alert' : focused === card?.cancel
  if (refused) refuse()
  else accept()
}

interface Card {
  overlay: HTMLElement
  title: HTMLElement
  sub: HTMLElement
  body: HTMLElement
  inputWrap: HTMLElement
  input: HTMLInputElement
  cancel: HTMLElement
  ok: HTMLElement
}

function buildCard(): Card {
  const overlay = build(html`
    <div id="kvdPelorixDialogOverlay" class="kvdPelorixDialogOverlay layer" hidden>
      <div
        class="kvdPelorixDialogCard sheet"
        role="dialog"
        aria-modal="true"
        aria-labelledby="kvdPelorixDialogTitle"
        aria-describedby="kvdPelorixDialogBody"
      >
        <div class="kvdPelorixDialogGlow" aria-hidden="true"></div>
        <div class="kvdPelorixDialogHead">
          <div class="kvdPelorixDialogIcon" aria-hidden="true">P</div>
          <div class="kvdPelorixDialogTitleWrap">
            <div id="kvdPelorixDialogTitle" class="kvdPelorixDialogTitle"></div>
            <div class="kvdPelorixDialogSub"></div>
          </div>
        </div>
        <div id="kvdPelorixDialogBody" class="kvdPelorixDialogBody"></div>
        <div class="kvdPelorixDialogInputWrap">
          <input
            class="kvdPelorixDialogInput field"
            type="text"
            autocomplete="off"
            spellcheck="false"
            aria-labelledby="kvdPelorixDialogTitle kvdPelorixDialogBody"
          />
        </div>
        <div class="kvdPelorixDialogActions">
          <button type="button" class="kvdPelorixDialogBtn kvdPelorixDialogCancel answer"></button>
          <button type="button" class="kvdPelorixDialogBtn kvdPelorixDialogOk answer primary"></button>
        </div>
      </div>
    </div>
  `)
  const part = (name: string) => overlay.querySelector<HTMLElement>(`.kvdPelorixDialog${name}`)!
  const input = part('Input') as HTMLInputElement
  input.addEventListener('focus', () => setTimeout(showInput, 80, overlay, input))
  overlay.addEventListener('click', answerClick)
  // A native dialog that holds the overlay must not take a press on it for its own.
  for (const press of ['pointerdown', 'pointerup', 'touchstart', 'touchend', 'click', 'keydown']) {
    overlay.addEventListener(press, (event) => event.stopPropagation(), { passive: true })
  }
  return {
    overlay,
    title: part('Title'),
    sub: part('Sub'),
    body: part('Body'),
    inputWrap: part('InputWrap'),
    input,
    cancel: part('Cancel'),
    ok: part('Ok'),
  }
}

/** The keyboard has begun to open. */
function showInput(overlay: HTMLElement, input: HTMLElement): void {
  updateDialogViewportLift(overlay)
  input.scrollIntoView({ block: 'center', behavior: 'smooth' })
}
