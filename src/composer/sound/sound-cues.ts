/**
 * The chat's own sounds: when they may be heard, where their files lie, what silences them, and the switch in the
 * main menu. How they are played stands in sounds.ts.
 */
import sound from '../../../art/icons/sound.svg'
import { chat, me } from '../../core/chat.ts'
import { icon } from '../../core/icons.ts'
import { kvdQxConversationIntentGeneration } from '../../core/model/intent.ts'
import { $, inHomeMode, page, pageGlobal, qxPageVisible, setText } from '../../core/page.ts'
import { build, html, trimmed } from '../../core/text.ts'
import { createChatSounds, type ChatSounds, type SoundSnapshot } from './sounds.ts'

/** Raised while a recording or a call starts: nothing may sound then. */
export const soundPause = { kvdQxSoundRecordingPendingV1: false, kvdQxSoundCallPendingV1: false }

/** The files lie beside the client's script, which knows its own address only while it is being read. */
const script = document.currentScript as HTMLScriptElement | null
const folder = new URL('sounds/', script?.src || new URL('/assets/', location.href))

/** Silent until installChatSounds has run and the member has pressed something. */
export const kvdQxChatSoundsV1: ChatSounds = createChatSounds({
  snapshot: kvdQxSoundSnapshotV1,
  address: (kind) => new URL(`chat-${kind}-v1.wav`, folder).href,
})

export function installChatSounds(): void {
  const { unlock, stop, typing, preferenceChanged } = kvdQxChatSoundsV1
  for (const press of ['pointerdown', 'keydown', 'click']) {
    document.addEventListener(press, unlock, { capture: true, passive: true })
  }
  addEventListener('offline', () => typing(false))
  addEventListener('storage', ({ key }) => preferenceChanged(key))
  // Voices, recordings and films of the page, wherever they start.
  document.addEventListener('play', stop, true)
}

function kvdQxSoundSnapshotV1(): SoundSnapshot {
  return {
    owner: trimmed(me()),
    conversation: chat.current,
    epoch: kvdQxConversationIntentGeneration(),
    visible: Boolean(chat.current) && !inHomeMode() && qxPageVisible() && document.hasFocus(),
    busy: somethingSounds(),
  }
}

interface CallState {
  call?: unknown
  starting?: unknown
  accepting?: unknown
  connected?: unknown
  _group?: { active?: unknown; joining?: unknown }
}

function somethingSounds(): boolean {
  if (soundPause.kvdQxSoundRecordingPendingV1 || soundPause.kvdQxSoundCallPendingV1) return true
  if (page.panel.classList.contains('kvdVoiceRecordingActive')) return true
  const calls = pageGlobal<{ _state?: CallState; _group?: CallState['_group'] }>('KVDVoice')
  const { call, starting, accepting, connected, _group: group = calls?._group } = calls?._state ?? {}
  if (call || starting || accepting || connected || group?.active || group?.joining) return true
  return [...document.querySelectorAll('audio')].some((audio) => !audio.paused)
}

/** Makes the switch in the main menu and shows the choice; runs whenever the menu is brought up to date. */
export function kvdQxSoundSettingsV1(): void {
  const menu = page.menuPanel
  if (!menu) return
  const button = $('kvdQxChatSoundsBtnV1') ?? makeSwitch(menu)
  const on = kvdQxChatSoundsV1.isEnabled()
  button.ariaChecked = String(on)
  setText(button.querySelector('.kvdPelorixBtnLabel'), `Alkalmazáson belüli hangok: ${on ? 'BE' : 'KI'}`)
}

function makeSwitch(menu: HTMLElement): HTMLElement {
  const availability = $('kvdPelorixAvailabilityBtn')
  const button = build(
    html`<button type="button" id="kvdQxChatSoundsBtnV1" role="switch">
      <span class="kvdPelorixBtnIcon" aria-hidden="true">${icon(sound)}</span><span class="kvdPelorixBtnLabel"></span>
    </button>`,
  )
  button.className = availability?.className || 'kvdPelorixMenuItem'
  button.classList.remove('kvdQxMenuHidden')
  button.addEventListener('click', (click) => {
    click.preventDefault()
    click.stopPropagation()
    kvdQxChatSoundsV1.setEnabled(!kvdQxChatSoundsV1.isEnabled())
    kvdQxSoundSettingsV1()
  })
  if (availability?.parentElement === menu) availability.before(button)
  else menu.append(button)
  return button
}
