/**
 * What the member sees of a voice message before it is one: a bar above the composer while it records and after, and a
 * sheet for listening. Both are drawn from the recorder's record.
 */
import { guard } from '../../core/guard.ts'
import { closeLayer, openLayer } from '../../core/layers/layers.ts'
import { kvdQxFinitePositiveNumber } from '../../core/model/message-kinds.ts'
import { $, page, setHidden } from '../../core/page.ts'
import {
  kvdQxAudioDurationLooksBad,
  kvdQxFormatAudioTime,
  kvdQxSetIconButton,
  type VoiceIcon,
} from '../../message-view/media/audio-parts.ts'
import { kvdQxPauseOtherAudio } from '../../message-view/media/voice-card.ts'
import { kvdQxVoiceMeterStartFromAudio, kvdQxVoiceMeterStartFromStream, kvdQxVoiceMeterStop } from './voice-meter.ts'
import {
  kvdQxCancelVoiceRecording,
  kvdQxSendRecordedVoiceMessage,
  kvdQxStartVoiceRecording,
  kvdQxStopVoiceRecording,
  kvdQxVoiceRecorderState as recorder,
  onRecorderChange,
} from './voice-recorder.ts'

const repaintMs = 250
const lengthSearchMs = 650

let bar: HTMLElement
let sheet: HTMLElement
let player: HTMLAudioElement
let bars: HTMLElement[]
let timer = 0

const part = <T extends HTMLElement = HTMLButtonElement>(name: string): T => $(`kvdPelorixVoice${name}`) as T

const icons: Record<string, VoiceIcon> = {
  PlayBtn: 'play',
  DeleteBtn: 'trash',
  SendBtn: 'send',
  SheetPlayBtn: 'play',
  SheetRestartBtn: 'mic',
  SheetDeleteBtn: 'trash',
  SheetResetBtn: 'reset',
  SheetSendBtn: 'send',
}

const presses: Record<string, () => void> = {
  PreviewMain: kvdQxVoiceRecorderOpenSheet,
  PlayBtn: () => (recorder.mediaRecorder ? kvdQxStopVoiceRecording() : playOrPause()),
  DeleteBtn: kvdQxCancelVoiceRecording,
  SendBtn: () => void send(),
  SheetPlayBtn: playOrPause,
  SheetRestartBtn: () => void kvdQxStartVoiceRecording(),
  SheetDeleteBtn: kvdQxCancelVoiceRecording,
  SheetResetBtn() {
    player.pause()
    player.currentTime = 0
  },
  SheetSendBtn: () => void send(),
}

export function installVoicePreview(): void {
  if (!part('Preview')) return
  bar = part('Preview')
  sheet = part('Sheet')
  player = part<HTMLAudioElement>('PreviewAudio')
  bars = [...bar.querySelectorAll<HTMLElement>('.kvdPelorixVoiceWave > i')]
  for (const [name, icon] of Object.entries(icons)) kvdQxSetIconButton(part(name), icon)
  for (const [name, press] of Object.entries(presses)) part(name).addEventListener('click', press)
  followPlayer()
  const range = part<HTMLInputElement>('SheetRange')
  range.addEventListener('input', () => (player.currentTime = Number(range.value)))
  sheet.addEventListener('click', ({ target }) => {
    if ((target as Element).closest('[data-voice-sheet-close]')) kvdQxVoiceRecorderCloseSheet()
  })
  onRecorderChange(showRecording)
}

function followPlayer(): void {
  for (const event of ['durationchange', 'timeupdate', 'seeked', 'play', 'pause']) {
    player.addEventListener(event, kvdQxVoiceRecorderSyncUi)
  }
  player.addEventListener('loadedmetadata', kvdQxKickWebmDurationFix)
  player.addEventListener('play', () => guard(() => kvdQxVoiceMeterStartFromAudio(player, bars)))
  // A late one must not end what a new recording shows.
  player.addEventListener('pause', () => recorder.file && kvdQxVoiceMeterStop(bars))
  document.addEventListener('play', ({ target }) => target !== player && player.pause(), true)
}

/** Browsers write no length into what they record, and learn it only at its end: one look there, and back. */
function kvdQxKickWebmDurationFix(): void {
  if (!kvdQxAudioDurationLooksBad(player)) return
  const goBack = () => {
    clearTimeout(search)
    player.removeEventListener('durationchange', goBack)
    player.currentTime = 0
  }
  const search = setTimeout(goBack, lengthSearchMs)
  player.addEventListener('durationchange', goBack)
  player.currentTime = 1e101
}

/** The recorder has begun, ended or forgotten a recording. */
function showRecording(): void {
  const { mediaRecorder, file } = recorder
  clearInterval(timer)
  if (!file) kvdQxVoiceRecorderCloseSheet()
  URL.revokeObjectURL(player.src)
  if (file) player.src = URL.createObjectURL(file)
  else player.removeAttribute('src')
  player.load()
  if (mediaRecorder) {
    guard(() => kvdQxVoiceMeterStartFromStream(mediaRecorder.stream, bars))
    timer = window.setInterval(kvdQxVoiceRecorderSyncUi, repaintMs)
  } else kvdQxVoiceMeterStop(bars)
  kvdQxVoiceRecorderSyncUi()
}

function kvdQxVoiceRecorderSyncUi(): void {
  const { mediaRecorder, startedAt, file } = recorder
  const isRecording = mediaRecorder !== null
  const isPlaying = !player.paused
  const seconds = isRecording ? (Date.now() - startedAt) / 1000 : (file?._kvdVoiceDuration ?? 0)
  const length = Math.max(0.1, kvdQxFinitePositiveNumber(player.duration) || seconds)
  const position = Math.min(length, player.currentTime)
  setHidden(bar, !isRecording && !file)
  bar.classList.toggle('is-recording', isRecording)
  page.panel.classList.toggle('kvdVoiceRecordingActive', isRecording)
  page.voiceRecBtn?.setAttribute('aria-pressed', String(isRecording))
  part('PreviewTime').textContent = kvdQxFormatAudioTime(seconds)
  part('SheetTime').textContent = kvdQxFormatAudioTime(isPlaying ? length - position : seconds)
  const range = part<HTMLInputElement>('SheetRange')
  range.max = String(length)
  range.value = String(position)
  range.style.setProperty('--kvd-audio-progress', `${(100 * position) / length}%`)
  range.setAttribute('aria-valuetext', kvdQxFormatAudioTime(position))
  turnButton(part('PlayBtn'), isRecording ? 'stop' : isPlaying ? 'pause' : 'play')
  turnButton(part('SheetPlayBtn'), isPlaying ? 'pause' : 'play')
  part('PreviewMain').disabled = part('SendBtn').disabled = !file
}

const labels = { play: 'Lejátszás', pause: 'Szünet', stop: 'Leállítás' }

function turnButton(button: HTMLElement, kind: keyof typeof labels): void {
  if (button.ariaLabel === labels[kind]) return
  button.ariaLabel = labels[kind]
  kvdQxSetIconButton(button, kind)
}

function playOrPause(): void {
  if (!player.paused) return player.pause()
  kvdQxPauseOtherAudio(player)
  // The button shows whether it plays.
  player.play().catch(() => {})
}

export function kvdQxVoiceRecorderOpenSheet(): void {
  if (!recorder.file) return
  openLayer(sheet, kvdQxVoiceRecorderCloseSheet, part('SheetPlayBtn'))
}

const kvdQxVoiceRecorderCloseSheet = (): void => closeLayer(sheet)

/** It may have to wait for other files. */
async function send(): Promise<void> {
  kvdQxVoiceRecorderCloseSheet()
  bar.classList.add('is-sending')
  await kvdQxSendRecordedVoiceMessage()
  bar.classList.remove('is-sending')
}
