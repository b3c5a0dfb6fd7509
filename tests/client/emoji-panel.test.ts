import { beforeEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { installEmojiCatalog } from '../../site/page/modules/emoji-catalog.ts'
import { installEmojiPanel } from '../../src/composer/box/emoji-panel.ts'
import { followPlace } from '../../src/composer/box/insert-text.ts'
import { composerInput, type ComposerInput } from '../../src/composer/box/rich-input.ts'
import { chat } from '../../src/core/chat.ts'
import { $, page } from '../../src/core/page.ts'
import { startPage } from './fixtures.ts'

let box: ComposerInput
let panel: HTMLElement

beforeEach(() => {
  startPage()
  chat.current = 1
  page.panel.classList.remove('home-mode')
  installEmojiCatalog()
  followPlace(page.inp!)
  installEmojiPanel()
  box = composerInput()!
  panel = $('kvdPelorixSmiles')!
})

const smile = (): void => $('kvdPelorixSmile')!.click()
const isOpen = (): boolean => panel.classList.contains('open')
const shown = (): string => [...panel.querySelectorAll('[data-emoji]')].map((one) => one.textContent).join(' ')
const pick = (emoji: string): void => panel.querySelector<HTMLElement>(`[data-emoji="${emoji}"]`)!.click()

function search(words: string): void {
  const field = panel.querySelector('input')!
  field.focus()
  field.value = words
  field.dispatchEvent(new Event('input', { bubbles: true }))
}

/** "|" stands for the caret, or for both ends of what is selected. */
function write(markup: string): void {
  box.innerHTML = markup.replaceAll('|', '<i></i>')
  const ends = [...box.querySelectorAll('i')]
  if (!ends.length) return
  box.focus()
  const range = document.createRange()
  range.setStartBefore(ends[0]!)
  range.setEndAfter(ends.at(-1)!)
  getSelection()!.removeAllRanges()
  getSelection()!.addRange(range)
  for (const end of ends) end.remove()
}

test.each([
  ['abc|def', 'abc😀-def'],
  ['a|bc|d', 'a😀-d'],
  ['ab<br>c|d', 'ab\nc😀-d'],
  ['abc', 'abc😀-'],
  ['', '😀-'],
  [`${'x'.repeat(1199)}|`, `${'x'.repeat(1199)}-`],
])('an emoji goes to the caret of "%s", also from the search', (before, after) => {
  write(before)
  smile()
  search('nevet')
  pick('😀')
  expect(isOpen()).toBe(false)
  document.execCommand('insertText', false, '-')
  expect(box.value).toBe(after)
})

test.each([
  new PointerEvent('pointerdown', { bubbles: true }),
  new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }),
])(
  'Safari has lost the caret when the box hears that it loses the focus: it is known before, from a $type',
  (press) => {
    write('abc|def')
    box.dispatchEvent(press)
    document.addEventListener('blur', () => getSelection()!.removeAllRanges(), { capture: true, once: true })
    smile()
    search('nevet')
    pick('😀')
    expect(box.value).toBe('abc😀def')
  },
)

test('keys lead from the search to the emoji', async () => {
  write('abc|def')
  smile()
  panel.querySelector('input')!.focus()
  await userEvent.keyboard('{Tab}{ArrowRight}{Enter}')
  expect(box.value).toBe('abc😃def')
})

test('a locked box takes none', () => {
  write('abc|')
  box.readOnly = true
  smile()
  pick('😀')
  expect([box.value, isOpen()]).toEqual(['abc', false])
})

test('the search knows a few words by heart, and shows everything for all others', () => {
  smile()
  const smileys = shown()
  search('okos')
  expect(shown()).toBe('✅ 👌 🆗')
  search('S')
  expect(shown()).toBe('😭 😢 🥲')
  search('szív')
  const all = shown().split(' ')
  expect(all.length).toBeGreaterThan(1000)
  expect(new Set(all).size).toBe(all.length)
  search(' ')
  expect(shown()).toBe(smileys)
  panel.querySelector<HTMLElement>('[data-emoji-cat="food"]')!.click()
  expect(shown()).toContain('🍺')
  expect(panel.querySelector('.kvdQxEmojiTitle')!.textContent).toBe('Étel és ital')
})

test('the panel stays while the member writes, and goes with anything else', () => {
  const closers = [
    () => page.log.click(),
    () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })),
    smile,
  ]
  for (const close of closers) {
    smile()
    box.click()
    expect(isOpen()).toBe(true)
    close()
    expect(isOpen()).toBe(false)
  }
  page.panel.classList.add('home-mode')
  smile()
  expect(isOpen()).toBe(false)
})
