/**
 * The attach buttons. Each press opens the device's own picker, which on a phone covers the chat: what the member was
 * doing is remembered, so that the files reach the conversation that they were picked for.
 */
import { ask } from '../../core/ask.ts'
import { chat, me } from '../../core/chat.ts'
import { guardAsync } from '../../core/guard.ts'
import { kvdQxComposerLayoutSyncV780 } from '../../core/layers/phone-layout.ts'
import { kvdQxConversationIntentGeneration, kvdQxConversationIntentOwnedV791 } from '../../core/model/intent.ts'
import { same } from '../../core/names.ts'
import { $, page } from '../../core/page.ts'
import { kvdQxIsDesktopWebComposer } from '../box/desktop-mode.ts'
import { focusComposer } from '../box/keyboard.ts'
import { kvdQxSendPickedMediaNow } from './media-send.ts'

/** What the member was doing when they began to pick. */
interface PickerContext {
  cid: number
  owner: string
  intent: number
  reply: number
}

export function installMediaPickers(): void {
  const { fileBtn, cameraBtn, micBtn } = page
  fileBtn?.addEventListener('click', () => kvdQxOpenFreshMediaPicker(fileBtn, 'image/*', true))
  cameraBtn?.addEventListener('click', () => kvdQxOpenFreshMediaPicker(cameraBtn))
  // The button keeps the name of what it was once for.
  micBtn?.addEventListener('click', () => kvdQxOpenFreshMediaPicker(micBtn, 'video/*'))
}

function kvdQxOpenFreshMediaPicker(source: HTMLElement, accept = 'image/*', multiple = false): void {
  const isCamera = source === page.cameraBtn
  const picker = $(isCamera ? 'kvdPelorixCameraInput' : 'kvdPelorixFileInput') as HTMLInputElement
  const context = { cid: chat.current, owner: me(), intent: kvdQxConversationIntentGeneration(), reply: chat.replyTo }
  // Browsers don't report the same file twice.
  Object.assign(picker, { value: '', accept, multiple })
  picker.onchange = picker.oncancel = () => {
    kvdQxComposerLayoutSyncV780('media-picker-change')
    // On a phone this would open the keyboard over what was picked.
    if (kvdQxIsDesktopWebComposer()) focusComposer()
    void kvdQxShowPickedTray([...(picker.files ?? [])], source, context)
  }
  picker.click()
}

/**
 * Sends what was picked. A member whom a notification has led elsewhere meanwhile comes back first; one who has gone
 * elsewhere of their own accord stays there, if the files can be sent without it.
 */
export async function kvdQxShowPickedTray(
  files: readonly File[],
  source: HTMLElement,
  { cid, owner, intent, reply }: PickerContext,
): Promise<void> {
  if (!same(owner, me())) return
  if (cid !== chat.current && kvdQxConversationIntentOwnedV791(intent)) await guardAsync(() => ask.selectConv(cid))
  await kvdQxSendPickedMediaNow(files, source, cid, reply)
}
