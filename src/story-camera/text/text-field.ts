/**
 * The field in which a story's text is written. Its own letters are invisible: what shows is the drawing below them,
 * which breaks its lines where an unseen copy of the text breaks them.
 */
import type { StoryTextValue } from '../story-layer.ts'
import { faces } from './text-look.ts'
import { paintText, type TextLayout } from './text-paint.ts'

/** Keeps the height of a last line that is still empty. */
const emptyLine = '\u200b'
const sharpest = 2

interface TextField {
  input: HTMLTextAreaElement
  /** Null while the page isn't laid out. */
  layOut(): TextLayout | null
  render(): void
}

export function textField(field: HTMLElement, value: StoryTextValue): TextField {
  const input = field.querySelector('textarea')!
  const mirror = field.querySelector<HTMLElement>('.type-mirror')!
  const baseline = field.querySelector('.type-baseline')!
  const ink = field.querySelector('canvas')!
  const words = mirror.appendChild(new Text())
  input.value = value.text
  input.addEventListener('scroll', follow)
  return { input, layOut, render }

  function layOut(): TextLayout | null {
    const { family, weight, isItalic, ...face } = faces[value.font]!
    const size = Math.max(1, field.clientWidth * face.size)
    const lineHeight = size * face.lineHeight
    const look = `${isItalic ? 'italic ' : ''}${weight} ${size}px`
    const text = (value.text = input.value)
    field.style.font = `${look}/${lineHeight}px ${family}`
    field.style.textAlign = text ? value.align : 'left'
    words.data = text ? text.replace(/\n$/, `\n${emptyLine}`) : input.placeholder
    const { top, width, height } = mirror.getBoundingClientRect()
    if (!width || !height) return null
    return {
      lines: readLines(words, text, lineHeight),
      width,
      height,
      margin: parseFloat(getComputedStyle(mirror).paddingLeft),
      font: `${look} ${family}`,
      size,
      baseline: baseline.getBoundingClientRect().bottom - top,
      lineHeight,
    }
  }

  function render(): void {
    const layout = layOut()
    if (!layout) return
    paintText(ink, layout, value, Math.min(devicePixelRatio, sharpest))
    ink.style.height = `${layout.height}px`
    follow()
  }

  function follow(): void {
    ink.style.translate = `0 ${-input.scrollTop}px`
  }
}

/** Accents and joined emoji break as the browser breaks them: every sign is asked where it stands. */
function readLines(words: Text, text: string, lineHeight: number): string[] {
  const range = document.createRange()
  const lines = ['']
  let place = 0
  let last = Infinity
  for (const sign of text) {
    range.setStart(words, place)
    range.setEnd(words, (place += sign.length))
    if (sign === '\n') {
      lines.push('')
      last = Infinity
      continue
    }
    const { top, height } = range.getBoundingClientRect()
    const middle = top + height / 2
    if (height && middle > last + 0.55 * lineHeight) {
      // The space at which a line breaks hangs over its end.
      lines.push(lines.pop()!.trimEnd(), '')
    }
    if (height) last = middle
    lines.push(lines.pop()! + sign)
  }
  return lines
}
