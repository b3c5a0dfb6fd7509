/** Texts of ten thousand signs that browsers need seconds or hundreds of screens for, wherever members meet them. */
import { beforeEach, expect, test } from 'vitest'
import '../../src/styles.css'
import '../../src/later.css'
import { page } from '../../src/core/page.ts'
import { num } from '../../src/core/text.ts'
import { kvdQxBuildThreadButton } from '../../src/home/rows/thread-row.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { speakNewMessages } from '../../src/message-view/rows/spoken-messages.ts'
import { group, message, openFirstConversation, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  openFirstConversation()
})

const full = (piece: string): string => piece.repeat(9990 / piece.length)

const hostile = {
  Burmese: full('က'),
  'Burmese words': full('မြန်မာဘာသာစကား'),
  Thai: full('ก'),
  Lao: full('ພາສາລາວ'),
  Khmer: full('ភាសាខ្មែរ'),
  Arabic: full('ب'),
  'two directions': full('aب1'),
  'signs of direction': full('\u2067a\u2066b'),
  accents: full(`a${'\u0301'.repeat(30)}`),
  families: full('👨‍👩‍👧‍👦'),
  'one endless emoji': full('👨\u200D'),
  'Burmese between links': full(`http://a.hu/b<${'က'.repeat(185)}`),
}

/** So long ten of them may take, also on a busy machine. */
const patienceMs = 4000

function timeOf(draw: () => void): number {
  const start = performance.now()
  draw()
  void page.log.scrollHeight
  return performance.now() - start
}

test.each(Object.entries(hostile))('%s without a blank', (_, body) => {
  const messages = Array.from({ length: 10 }, (_, at) => message(at + 1, { body }))
  expect(timeOf(() => addMessages(messages))).toBeLessThan(patienceMs)
  const text = page.log.querySelector('.kvdPelorixText')!
  // All of it is there, and where a line may end, a letter does.
  const letters = (words: string) => Array.from(new Intl.Segmenter().segment(words), ({ segment }) => segment)
  const shown = [...(text.querySelector('.kvdPelorixLongRuns') ?? text).childNodes].flatMap((node) =>
    letters(node.textContent!),
  )
  expect(shown).toEqual(letters(body.replaceAll('http://', '')))

  expect(timeOf(() => speakNewMessages([...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')]))).toBeLessThan(
    patienceMs,
  )
  const rows = messages.map((last) => kvdQxBuildThreadButton(group(num(last.id), ['Bence'], { last })))
  expect(timeOf(() => page.log.replaceChildren(...rows))).toBeLessThan(patienceMs)
})

test('thousands of lines take a few screens, and are all there for whoever copies them', () => {
  const gap = `a${'\n'.repeat(9900)}b`
  const lines = full('a\n')
  for (const body of [gap, lines]) {
    const row = addMsg(message(1, { body }))
    expect(row.offsetHeight).toBeLessThan(20 * innerHeight)
    expect(row.dataset.body).toBe(body)
  }
  const list = 'kenyér\n'.repeat(170)
  expect(addMsg(message(2, { body: list })).querySelector('.kvdPelorixText')!.textContent).toBe(list)
})

test('of hundreds of links the first ones lead somewhere, and all can be read', () => {
  const body = Array.from({ length: 800 }, (_, at) => `http://a${at}`).join(' ')
  const text = addMsg(message(1, { body })).querySelector('.kvdPelorixText')!
  expect(text.querySelectorAll('a')).toHaveLength(150)
  expect(text.textContent).toMatch(/^a0 a1 .* a149 http:\/\/a150 .* http:\/\/a799$/)
})

test('what only looks heavy keeps its look, and nothing reaches out of its bubble', () => {
  const textOf = (body: string) => addMsg(message(1, { body })).querySelector<HTMLElement>('.kvdPelorixText')!
  const placeOf = (text: HTMLElement, from: number, to: number) => {
    const range = document.createRange()
    range.setStart(text.firstElementChild?.firstChild ?? text.firstChild!, from)
    range.setEnd(range.startContainer, to)
    return range.getClientRects()
  }
  const lines = [...placeOf(textOf('ha'.repeat(600)), 0, 1200)].slice(0, -1).map(({ width }) => width)
  expect(lines.length).toBeGreaterThan(2)
  expect(Math.max(...lines) - Math.min(...lines)).toBeLessThan(20)

  // Ten thousand letters in one language turn nowhere.
  const arabic = textOf(full('مرحبا '))
  expect(placeOf(arabic, 0, 1)[0]!.left).toBeGreaterThan(placeOf(arabic, 1, 2)[0]!.left)

  const chain = textOf('👨\u200D'.repeat(400))
  const { right, top, bottom } = chain.getBoundingClientRect()
  const at = (x: number) => document.elementFromPoint(x, (top + bottom) / 2)
  expect([at(right - 20), at(right + 20)].map((element) => chain.contains(element))).toEqual([true, false])
})
