/** The fixed order of the controls around the message box, whatever order the page delivers them in. */
import { $, page } from '../../core/page.ts'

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
}

function nameTools(): void {
  const { voiceRecBtn } = page
  if (!voiceRecBtn) return
  voiceRecBtn.hidden = false
  voiceRecBtn.ariaLabel = voiceRecBtn.title = 'Hangfelvétel'
}
