/** The fixed order of the controls around the message box, whatever order the page delivers them in. */
import { $, page } from '../core/page.ts'

const order = [
  'kvdPelorixKeyboardToolsToggle',
  'kvdPelorixMediaTools',
  'kvdPelorixFileBtn',
  'kvdPelorixCameraBtn',
  'kvdPelorixMicBtn',
  'kvdPelorixVoiceRecordBtn',
  'kvdPelorixFileInput',
  'kvdPelorixCameraInput',
  'kvdPelorixVoicePreview',
  'kvdPelorixVoiceSheet',
  'kvdPelorixPickedTray',
  'kvdPelorixImageSendBox',
  'kvdPelorixInputWrap',
  'kvdPelorixSend',
]

/** Moves only what stands wrong: a moved element loses the focus and its scroll position. */
export function ensureComposerOrderV188(): void {
  const foot = page.panel.querySelector<HTMLElement>('.kvdPelorixFoot')
  if (!foot) return
  let before: Element | null = null
  for (const control of order.map($)) {
    if (control?.parentElement !== foot) continue
    const place: Element | null = before ? before.nextElementSibling : foot.firstElementChild
    if (place !== control) foot.insertBefore(control, place)
    before = control
  }
  nameTools()
  foot.dataset.kvdRecOrderV188 = 'ok'
}

function nameTools(): void {
  const { micBtn, voiceRecBtn } = page
  if (micBtn) micBtn.dataset.kvdComposerTool = 'video'
  if (!voiceRecBtn) return
  voiceRecBtn.dataset.kvdComposerTool = 'voice-record'
  voiceRecBtn.hidden = false
  voiceRecBtn.ariaLabel = voiceRecBtn.title = 'Hangfelvétel'
}
