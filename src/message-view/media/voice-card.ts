/**
 * Plays the voice messages. Nothing is fetched before a card is played or moved, and one card plays at a time. Its
 * download button is served by downloads.ts.
 */
import { kvdQxFinitePositiveNumber } from '../../core/model/message-kinds.ts'
import { newestOnly, type NewestOnly } from '../../core/newest-only.ts'
import { decoded } from '../../core/web-address.ts'
import { kvdQxFormatAudioTime, kvdQxSetIconButton } from './audio-parts.ts'

const repaintMs = 180
const pageNeedsTap = 'Az indításhoz koppints újra a lejátszásra.'
const notStarted = 'Nem sikerült elindítani. Koppints az újrapróbáláshoz.'
const notLoaded = 'A hang nem tölthető be. Koppints az újrapróbáláshoz.'

interface VoiceCard {
  element: HTMLElement
  audio: HTMLAudioElement
  button: HTMLElement
  range: HTMLInputElement
  /** The length that its message tells, in seconds; 0 for none. */
  toldLength: number
  /** Each start and each pause: a refusal that comes later is of no interest any more. */
  starts: NewestOnly
  /** Asked to play and not heard yet. */
  isStarting: boolean
  isDragged: boolean
  /** Where to go as soon as the recording is known, in seconds. */
  seekTo: number | null
  timer: number
}

const cards = new WeakMap<HTMLElement, VoiceCard>()

/** The recording that plays or is about to, or a film that is heard. */
let active: HTMLMediaElement | undefined

export function kvdQxPauseOtherAudio(spared?: HTMLMediaElement): void {
  if (active !== spared) active?.pause()
}

export function playAlone(media: HTMLMediaElement): void {
  kvdQxPauseOtherAudio(media)
  active = media
}

/** Makes a card playable, once. */
export function kvdQxInitVoiceCard(element: HTMLElement): HTMLElement {
  const audio = element.querySelector('audio')
  const button = element.querySelector<HTMLElement>('.kvdPelorixVoiceMsgPlay')
  const range = element.querySelector<HTMLInputElement>('.kvdPelorixVoiceMsgSeek')
  if (!audio || !button || !range || cards.has(element)) return element
  const states = { isStarting: false, isDragged: false, seekTo: null, timer: 0 }
  const toldLength = kvdQxFinitePositiveNumber(element.dataset.audioDuration)
  const card: VoiceCard = { element, audio, button, range, toldLength, starts: newestOnly(), ...states }
  cards.set(element, card)
  followAudio(card)
  followRange(card)
  element.addEventListener('click', (click) => press(card, click))
  repaint(card)
  return element
}

function followAudio(card: VoiceCard): void {
  const { audio } = card
  const on = (event: keyof HTMLMediaElementEventMap, step?: () => void) =>
    audio.addEventListener(event, () => {
      step?.()
      repaint(card)
    })
  on('loadedmetadata', () => card.seekTo !== null && seek(card, card.seekTo))
  on('durationchange')
  on('timeupdate')
  on('seeked')
  on('play', () => playAlone(audio))
  on('playing', () => {
    card.isStarting = false
    showError(card, '')
    clearInterval(card.timer)
    card.timer = window.setInterval(() => repaint(card), repaintMs)
  })
  on('waiting', () => (card.isStarting = !audio.paused))
  on('pause', () => {
    card.starts.end()
    rest(card)
  })
  on('ended', () => rest(card))
  on('error', () => {
    rest(card)
    showError(card, notLoaded)
  })
}

function rest(card: VoiceCard): void {
  card.isStarting = false
  clearInterval(card.timer)
  if (active === card.audio) active = undefined
}

function followRange(card: VoiceCard): void {
  const { range } = card
  const drag = (isDragged: boolean) => (event: Event) => {
    event.stopPropagation()
    card.isDragged = isDragged
    if (event.type !== 'pointercancel') seek(card, Number(range.value))
    repaint(card)
  }
  range.addEventListener('input', drag(true))
  range.addEventListener('change', drag(false))
  range.addEventListener('pointercancel', drag(false))
}

function press(card: VoiceCard, click: MouseEvent): void {
  const control = (click.target as Element).closest<HTMLElement>('.kvdPelorixVoiceMsgPlay, .kvdPelorixVoiceMsgSeekStep')
  if (!control) return
  click.preventDefault()
  click.stopPropagation()
  const step = Number(control.dataset.seekStep ?? 0)
  if (step) seek(card, positionOf(card) + step)
  else if (card.isStarting || !card.audio.paused) {
    card.starts.end()
    rest(card)
    card.audio.pause()
  } else void start(card)
  repaint(card)
}

async function start(card: VoiceCard): Promise<void> {
  const { audio } = card
  audio.preload = 'auto'
  if (!hasSource(card)) return
  playAlone(audio)
  if (audio.error) audio.load()
  const isNewest = card.starts.begin()
  card.isStarting = true
  showError(card, '')
  try {
    await audio.play()
  } catch (refusal) {
    if (!isNewest()) return
    rest(card)
    const needsTap = refusal instanceof DOMException && refusal.name === 'NotAllowedError'
    const reason = audio.error ? notLoaded : notStarted
    showError(card, needsTap ? pageNeedsTap : reason)
    repaint(card)
  }
}

/** The recording gets its address when it is first needed. */
function hasSource({ element, audio }: VoiceCard): boolean {
  const address = element.dataset.audioUrl || audio.dataset.audioSrc
  if (!audio.getAttribute('src') && address) audio.src = address
  return audio.hasAttribute('src')
}

function seek(card: VoiceCard, seconds: number): void {
  const { audio } = card
  const length = lengthOf(card)
  if (!audio.hasAttribute('src')) audio.preload = 'metadata'
  if (!length || !hasSource(card)) return
  const target = Math.min(length, Math.max(0, seconds || 0))
  const isKnown = audio.readyState >= HTMLMediaElement.HAVE_METADATA
  if (isKnown) audio.currentTime = target
  card.seekTo = isKnown ? null : target
  repaint(card)
}

const positionOf = ({ audio, seekTo }: VoiceCard): number => seekTo ?? kvdQxFinitePositiveNumber(audio.currentTime)

/** Never less than the message tells: Safari knows but a moment of what it has recorded itself. */
function lengthOf({ element, audio, toldLength }: VoiceCard): number {
  const length = Math.max(toldLength, kvdQxFinitePositiveNumber(audio.duration))
  element.dataset.audioDuration = String(length)
  return length
}

function repaint(card: VoiceCard): void {
  const { element, audio, button, range, isStarting } = card
  const length = lengthOf(card)
  const position = audio.ended ? length : positionOf(card)
  const plays = !audio.paused || isStarting
  const time = `${kvdQxFormatAudioTime(position)} / ${kvdQxFormatAudioTime(length)}`
  element.querySelector('.kvdPelorixVoiceMsgTime')!.textContent = time
  range.max = String(length || 100)
  if (!card.isDragged) range.value = String(Math.min(position, length))
  range.style.setProperty('--kvd-audio-progress', `${length && Math.min(100, (100 * position) / length)}%`)
  range.setAttribute('aria-valuetext', time)
  for (const control of [range, ...element.querySelectorAll<HTMLButtonElement>('.kvdPelorixVoiceMsgSeekStep')]) {
    control.disabled = !length
  }
  element.setAttribute('aria-busy', String(isStarting))
  if (button.getAttribute('aria-pressed') === String(plays)) return
  button.setAttribute('aria-pressed', String(plays))
  button.setAttribute('aria-label', plays ? 'Szünet' : 'Lejátszás')
  kvdQxSetIconButton(button, plays ? 'pause' : 'play')
}

function showError({ element }: VoiceCard, text: string): void {
  const line = element.querySelector<HTMLElement>('.kvdPelorixVoiceMsgError')
  if (!line) return
  line.textContent = text
  line.hidden = !text
}

/** Recordings of the chat come through the site, which gives them their name; all others from where they are. */
export function kvdQxAudioDownloadUrl(address: string, name?: string): string {
  const url = new URL(address, location.href)
  const file = url.searchParams.get('file') ?? decoded(url.pathname.split('/').at(-1)!)
  if (url.origin !== location.origin || !/^msg_\w+\.[a-z0-9]{1,12}$/i.test(file)) return url.href
  return `?api=download_upload&file=${encodeURIComponent(file)}&name=${encodeURIComponent(name || file)}`
}
