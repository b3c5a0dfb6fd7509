/**
 * The colour dot of the menu. It shows a colour that an earlier version of the chat left on the device, or the one
 * chosen in a colour control of the page.
 */
import { recall } from '../core/device-store.ts'
import { page } from '../core/page.ts'
import { trimmed } from '../core/text.ts'

const olderKeys = ['kvdQxChatBubbleColor', 'kvdPelorixBubbleColor', 'kvdQxChatMyBubbleColor', 'kvdPelorixMyBubbleColor']
const colourControls = '[data-bubble-color], [data-color], .kvdPelorixBubbleColor, .kvdPelorixColorDot'
const chosenControl = ['.active', '.is-active']
  .flatMap((active) => ['[data-bubble-color]', '[data-color]', '.kvdPelorixBubbleColor'].map((kind) => active + kind))
  .join(', ')

/** Paints the dot, and again when another tab or a colour control changes the colour. */
export function installMenuColour(): void {
  kvdApplyBubbleColorVar()
  setTimeout(kvdApplyBubbleColorVar, 300)
  window.addEventListener('storage', kvdApplyBubbleColorVar)
  document.addEventListener(
    'click',
    ({ target }) => {
      if (target instanceof Element && target.matches(colourControls)) setTimeout(kvdApplyBubbleColorVar, 40)
    },
    true,
  )
}

export function kvdApplyBubbleColorVar(): void {
  const colour = storedColour() || chosenColour()
  if (colour) page.panel.style.setProperty('--kvd-qxchat-my-bubble', colour)
}

function storedColour(): string {
  const stored = olderKeys.map((key) => trimmed(recall(key))).find((colour) => /^#?[0-9a-f]{3,8}$/i.test(colour))
  return stored ? `#${stored.replace('#', '')}` : ''
}

function chosenColour(): string {
  const control = page.panel.querySelector<HTMLElement>(chosenControl)
  if (!control) return ''
  const { bubbleColor, color } = control.dataset
  return bubbleColor || color || control.style.backgroundColor || getComputedStyle(control).backgroundColor
}
