/** What voice cards and the voice recorder share: the icons of their buttons, and lengths as members read them. */
import microphoneDrawing from '../../../art/icons/microphone.svg'
import pauseDrawing from '../../../art/icons/pause.svg'
import playDrawing from '../../../art/icons/play.svg'
import resetDrawing from '../../../art/icons/reset.svg'
import sendDrawing from '../../../art/icons/send.svg'
import stopDrawing from '../../../art/icons/stop.svg'
import trashDrawing from '../../../art/icons/trash.svg'
import { icon } from '../../core/icons.ts'
import { kvdQxFinitePositiveNumber } from '../../core/model/message-kinds.ts'
import { fill, html, type Markup } from '../../core/text.ts'

const drawings = {
  play: playDrawing,
  pause: pauseDrawing,
  stop: stopDrawing,
  send: sendDrawing,
  trash: trashDrawing,
  mic: microphoneDrawing,
  reset: resetDrawing,
}

export type VoiceIcon = keyof typeof drawings

export const kvdQxVoiceIconSvg = (kind: VoiceIcon): Markup => icon(drawings[kind])

export function kvdQxSetIconButton(button: Element | null | undefined, kind: VoiceIcon): void {
  if (button) fill(button, html`<span class="kvdBtnIcon" aria-hidden="true">${kvdQxVoiceIconSvg(kind)}</span>`)
}

/** Minutes and seconds: 65.9 is "1:05". */
export function kvdQxFormatAudioTime(seconds: number): string {
  const whole = Math.floor(kvdQxFinitePositiveNumber(seconds))
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

/** The length that a recorder has written into a file's name, 0 for none. */
export function kvdQxVoiceDurationFromName(name: string | undefined): number {
  const seconds =
    /(?:^|[_-])(\d{1,4})s(?:\.|$)/i.exec(name ?? '') ?? /(?:^|[_-])dur(?:ation)?[_-]?(\d{1,4})(?!\d)/i.exec(name ?? '')
  return Number(seconds?.[1] ?? 0)
}

/** Recordings that were cut off don't know how long they are. */
export const kvdQxAudioDurationLooksBad = (audio: HTMLMediaElement | null | undefined): boolean =>
  Boolean(audio?.currentSrc || audio?.src) && !kvdQxFinitePositiveNumber(audio?.duration)
