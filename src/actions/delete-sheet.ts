/** Asks for whom a message is to go: for everyone, which only its author can decide, or for the member alone. */
import { setHidden } from '../core/page.ts'
import { num } from '../core/text.ts'
import { doDelete, type DeleteMode } from './deleting.ts'
import { closeOverlay, isOwn, messageOverlay, overlayPart, showParts } from './message-overlay.ts'

type Choice = [label: string, meaning: string]

interface Words {
  title: string
  hard?: Choice
  self: Choice
}

const markerForMe: Choice = ['Törlés nálam', 'Csak nálad tünteti el ezt a visszavont jelzést.']

const words = {
  own: {
    title: 'Kinél szeretnéd visszavonni?',
    hard: ['Visszavonás mindenkinél', 'Ezt az üzenetet a chat összes résztvevőjénél visszavonod.'],
    self: ['Visszavonás nálam', 'Csak nálad rejti el ezt az üzenetet.'],
  },
  others: {
    title: 'Más üzenetét csak nálad törölheted',
    self: ['Törlés nálam', 'Más üzenetét csak nálad rejtheted el.'],
  },
  ownMarker: {
    title: 'Visszavont bubi törlése',
    hard: ['Törlés mindenkinél', 'A visszavont jelzést is eltünteti mindenkinél.'],
    self: markerForMe,
  },
  othersMarker: { title: 'Visszavont bubi törlése nálad', self: markerForMe },
} satisfies Record<string, Words>

export function installDeleteSheet(): void {
  overlayPart('deleteSheet')?.addEventListener('click', ({ target }) => {
    const choice = (target as Element).closest('button')?.dataset.overlayDelete
    if (choice === 'cancel') closeOverlay()
    else if (choice) void doDelete(choice as DeleteMode)
  })
}

/** For the message whose menu is open. The keyboard finds the given choice first, where the member has it. */
export function openDeleteSheet(mode: DeleteMode): void {
  const message = messageOverlay.overlayMsg
  const sheet = overlayPart('deleteSheet')
  if (!message || !sheet) return
  const said: Words = words[`${isOwn(message) ? 'own' : 'others'}${num(message.deleted_at) > 0 ? 'Marker' : ''}`]
  sheet.querySelector('.kvdPelorixDeleteTitle')!.textContent = said.title
  for (const choice of ['hard', 'self'] as const) {
    const button = choiceButton(sheet, choice)
    const [label, meaning] = said[choice] ?? []
    setHidden(button, !label)
    button.querySelector('strong')!.textContent = label ?? ''
    button.querySelector('small')!.textContent = meaning ?? ''
  }
  showParts('deleteSheet')
  if (sheet.contains(document.activeElement)) choiceButton(sheet, mode).focus({ preventScroll: true })
}

const choiceButton = (sheet: HTMLElement, choice: DeleteMode): HTMLElement =>
  sheet.querySelector<HTMLElement>(`[data-overlay-delete="${choice}"]`)!
