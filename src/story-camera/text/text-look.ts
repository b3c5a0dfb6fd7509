/** How a story's text can look: its faces, colours, styles and alignments, and what is left of a look from outside. */
import { isRecord } from '../../core/text.ts'
import type { StoryTextValue } from '../story-layer.ts'

type Style = StoryTextValue['style']

interface Face {
  label: string
  family: string
  weight: number
  isItalic?: boolean
  /** Of the width in which one writes. */
  size: number
  /** Of the size. */
  lineHeight: number
  /** What a text in this face starts with. */
  style: Style
}

/** In the order of their rail. */
export const faces: Record<string, Face> = {
  classic: {
    label: 'Klasszikus',
    family: 'Roboto, Arial, sans-serif',
    weight: 750,
    size: 0.08,
    lineHeight: 1.17,
    style: 'outline',
  },
  neon: {
    label: 'Neon',
    family: '"Talvenor Story Neon", Explora, cursive',
    weight: 400,
    size: 0.132,
    lineHeight: 1.03,
    style: 'plain',
  },
  typewriter: {
    label: 'Írógép',
    family: '"Courier Prime", "Courier New", monospace',
    weight: 700,
    size: 0.075,
    lineHeight: 1.17,
    style: 'background',
  },
  strong: {
    label: 'Erős',
    family: '"Arial Black", Roboto, Arial, sans-serif',
    weight: 900,
    isItalic: true,
    size: 0.084,
    lineHeight: 1.17,
    style: 'plain',
  },
  meme: {
    label: 'Mém',
    family: 'Impact, "Roboto Condensed", sans-serif-condensed, "Arial Narrow", sans-serif',
    weight: 900,
    size: 0.086,
    lineHeight: 1.17,
    style: 'outline',
  },
}

/** By their values, in the order of their rail. */
export const colours: Record<string, string> = {
  '#ffffff': 'Fehér',
  '#000000': 'Fekete',
  '#489fea': 'Kék',
  '#80ce50': 'Zöld',
  '#ffd05b': 'Sárga',
  '#ff8e41': 'Narancssárga',
  '#e43754': 'Narancsvörös',
  '#cd0068': 'Bíbor',
  '#a600b3': 'Lila',
  '#ed142b': 'Piros',
  '#fa8aa9': 'Rózsaszín',
  '#36c9be': 'Türkiz',
  '#204b9c': 'Sötétkék',
  '#93959d': 'Szürke',
}

export const nameOfColour = (value: string): string => colours[value] ?? 'Egyéni'

export const styles: Record<Style, string> = { plain: 'Sima', background: 'Sorháttér', outline: 'Körvonal' }

export const alignments: Record<StoryTextValue['align'], string> = {
  left: 'Balra',
  center: 'Középre',
  right: 'Jobbra',
}

/** The next one in order; after the last the first. */
export function nextKey<Key extends string>(table: Record<Key, unknown>, present: Key): Key {
  const keys = Object.keys(table) as Key[]
  return keys[(keys.indexOf(present) + 1) % keys.length]!
}

/** A text to work on, from what an earlier layer kept, from bare words, or from nothing. */
export function textValue(value: unknown): StoryTextValue {
  const given = isRecord(value) ? value : { text: value }
  const font = keyOf(faces, given.font, 'classic')
  const color = String(given.color).toLowerCase()
  return {
    text: String(given.text ?? ''),
    font,
    style: keyOf(styles, given.style, faces[font]!.style),
    color: /^#[\da-f]{6}$/.test(color) ? color : '#ffffff',
    align: keyOf(alignments, given.align, 'right'),
  }
}

const keyOf = <Key extends string>(table: Record<Key, unknown>, value: unknown, usual: Key): Key =>
  Object.hasOwn(table, String(value)) ? (value as Key) : usual

/** The colour that sets letters of the given one off from a picture. */
export function contrast(colour: string): string {
  const light = (at: number) => {
    const part = parseInt(colour.slice(at, at + 2), 16) / 255
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
  }
  return 0.2126 * light(1) + 0.7152 * light(3) + 0.0722 * light(5) > 0.179 ? '#111114' : '#ffffff'
}
