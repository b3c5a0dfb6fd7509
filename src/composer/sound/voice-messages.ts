/** Recording a voice message, from the press on the microphone until it is sent or thrown away. */
import { guardEach } from '../../core/guard.ts'
import { installVoiceButton } from './voice-button.ts'
import { installVoicePreview } from './voice-preview.ts'
import { kvdQxVoiceRecorderState as recorder } from './voice-recorder.ts'

export function installVoiceMessages(): void {
  guardEach(installVoicePreview, installVoiceButton)
  addEventListener('beforeunload', askBeforeLoss)
}

/** A recording would go with the page: the browser asks the member first. */
function askBeforeLoss(leaving: Event): void {
  if (recorder.file || recorder.mediaRecorder) leaving.preventDefault()
}
