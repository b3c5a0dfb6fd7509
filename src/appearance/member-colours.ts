/**
 * Which colour a member has, and how it reaches a row and a quote: as custom properties in their style, which the
 * style sheet paints with.
 */
import { chat, me } from '../core/chat.ts'
import { recall, remember } from '../core/device/device-store.ts'
import { entryOf, same } from '../core/names.ts'
import type { NameMap } from '../core/records.ts'
import { trimmed } from '../core/text.ts'
import { kvdQxBubbleColorDef, type BubbleColor } from './colour-keys.ts'
import { drawColour } from './drawn-colours.ts'

const ownColourKey = 'kvd_qxchat_bubble_color'

/** The member's own choice on this device. */
export const kvdQxGetBubbleColorKey = (): string => recall(ownColourKey) || 'blue'

export const rememberOwnColour = (key: string): boolean => remember(ownColourKey, key)

let known: NameMap<string> = {}

/** Every member's colour key as the server last gave them. */
export function colourMap(): NameMap<string> {
  if (chat.state?.bubble_colors) known = chat.state.bubble_colors
  return known
}

/**
 * The map by which rows were coloured last: a newer state may hold another one already. It is the same object until
 * a colour changes.
 */
export const usedColourMap = (): NameMap<string> => known

/** Puts a new map in place of the old one; maps are never changed, since they are indexed. */
export function useColourMap(map: NameMap<string>): void {
  known = map
  if (chat.state) chat.state.bubble_colors = map
}

export function kvdQxBubbleColorForName(name: unknown): BubbleColor {
  const key = entryOf(colourMap(), trimmed(name))
  return kvdQxBubbleColorDef(key || (same(name, me()) ? kvdQxGetBubbleColorKey() : 'slate'))
}

/** The inline style of a row of that sender. */
export function kvdQxBubbleStyleForName(name: unknown): string {
  const colour = kvdQxBubbleColorForName(name)
  drawColour(colour[3])
  return `--kvd-row-bubble-bg:${colour[3]};--kvd-row-bubble-fg:${colour[2]}`
}

/** The inline style of a quote of that member. */
export function kvdQxReplyBubbleStyleForName(name: unknown): string {
  const colour = kvdQxBubbleColorForName(name)
  drawColour(colour[3])
  return `--kvd-reply-bubble-bg:${colour[3]}`
}

/** Writes the member's own colour on the panel: send button, menu and colour picker take it from there. */
export function paintOwnColour(panel: HTMLElement, key: string): void {
  const colour = kvdQxBubbleColorDef(key || 'blue')
  drawColour(colour[3])
  const properties = {
    '--kvd-my-bubble-bg': colour[3],
    '--kvd-my-bubble-fg': colour[2],
    '--kvd-current-bubble-preview': colour[3],
  }
  for (const [name, value] of Object.entries(properties)) {
    // Also for the same value the browser would dress everything in the panel anew.
    if (panel.style.getPropertyValue(name) !== value) panel.style.setProperty(name, value)
  }
}
