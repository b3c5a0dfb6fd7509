/** The texts and emoji over a story's picture. They reach every reader's list, so nothing but them is kept. */
import { isRecord } from '../../../src/core/text.ts'
import { showableText } from '../conversations/message-text.ts'
import type { Answer } from '../ground/subject.ts'

const longestText = 240

/** What a layer's numbers may be; the picture is 1 wide and high. */
const ranges = { x: [0, 1], y: [0, 1], scale: [0.1, 4], rotation: [-360, 360] } as const

const choices = {
  font: /^(classic|neon|typewriter)$/,
  color: /^#[\da-f]{6}$/i,
  style: /^(plain|background|outline)$/,
  align: /^(left|center|right)$/,
}

/** The layer as readers get it; null for what is none. */
export function layerIn(sent: unknown): Answer | null {
  if (!isRecord(sent)) return null
  const { kind } = sent
  const text = typeof sent.text === 'string' && sent.text.length <= longestText ? showableText(sent.text) : ''
  if ((kind !== 'text' && kind !== 'emoji') || !text) return null
  const layer: Answer = { kind, text }
  for (const [field, [least, most]] of Object.entries(ranges)) {
    const value = sent[field]
    if (typeof value !== 'number') return null
    layer[field] = Math.min(Math.max(value, least), most)
  }
  for (const [field, form] of Object.entries(choices)) {
    const value = sent[field]
    if (typeof value === 'string' && form.test(value)) layer[field] = value
  }
  return layer
}
