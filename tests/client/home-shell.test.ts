/** The home view's frame: its tabs and pages, the long press on a row, and its size on an iPhone. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { chat } from '../../src/core/chat.ts'
import { homeFolder } from '../../src/core/model/home-folder.ts'
import { page, publish } from '../../src/core/page.ts'
import { renderHome } from '../../src/home/chat-list.ts'
import { kvdChatHomeBindIosViewport } from '../../src/home/frame/ios-viewport.ts'
import { installFolderEntries } from '../../src/home/ground/folders.ts'
import { kvdChatHome } from '../../src/home/ground/home-state.ts'
import { kvdChatHomeSelect } from '../../src/home/home-shell.ts'
import { kvdChatHomeBindThreadHold, kvdChatHomeGuardThreadMenuRelease } from '../../src/home/rows/row-hold.ts'
import { group, sampleState, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

beforeEach(() => {
  startPage()
  connectRooms({ renderHome })
  homeFolder.open = ''
  kvdChatHome.page = 'chats'
  chat.state = sampleState({ conversations: [group(1, ['Bence'], { unread: 2 }), group(2, [], { my_archived: 1 })] })
  renderHome()
})

afterEach(() => vi.useRealTimers())

const tab = (key: string): HTMLElement => page.panel.querySelector<HTMLElement>(`[data-chat-tab="${key}"]`)!
const row = (): HTMLElement => page.log.querySelector<HTMLElement>('.kvdPelorixThreadBtn')!

test('the menu is a page like the list, and goes back into its place', () => {
  installFolderEntries()
  expect(tab('chats').className).toContain('is-active')
  expect(tab('chats').className).toContain('has-unread')
  tab('menu').click()
  expect(page.log.contains(page.menuPanel)).toBe(true)
  expect(page.panel.querySelector('.kvdChatHomeTitle')!.textContent).toBe('Menü')
  expect([tab('menu'), tab('chats')].map((each) => each.getAttribute('aria-current'))).toEqual(['page', null])
  expect([page.archivedBtn!.hidden, page.archivedBtn!.textContent!.trim()]).toEqual([false, 'Archivált (1)1'])

  page.archivedBtn!.click()
  expect(row().dataset.cid).toBe('2')
  expect(page.panel.dataset.chatHomePage).toBe('chats')
  expect(page.menuPanel!.parentElement!.className).toBe('kvdPelorixMenuWrap')
  tab('chats').click()
  expect(row().dataset.cid).toBe('1')
})

test('no page is chosen over an open conversation, and none that does not exist', () => {
  chat.current = 1
  page.panel.classList.remove('home-mode')
  kvdChatHomeSelect('menu')
  expect(kvdChatHome.page).toBe('chats')
  chat.current = 0
  page.panel.classList.add('home-mode')
  kvdChatHomeSelect('stories')
  expect(kvdChatHome.page).toBe('chats')
})

test('every page keeps its place; the tab of the page on show leads to its top', () => {
  page.log.style.cssText = 'height:100px;overflow:auto'
  chat.state = sampleState({ conversations: Array.from({ length: 40 }, (_, index) => group(index + 1, [])) })
  renderHome()
  page.log.scrollTop = 300
  tab('menu').click()
  tab('chats').click()
  expect(page.log.scrollTop).toBe(300)
  tab('chats').click()
  expect(page.log.scrollTop).toBe(0)
})

function touch(type: string, target: Element, x: number, y: number, fingers = 1): void {
  const touches = Array.from(
    { length: fingers },
    (_, identifier) => new Touch({ identifier, target, clientX: x, clientY: y }),
  )
  target.dispatchEvent(new TouchEvent(type, { bubbles: true, touches, changedTouches: touches }))
}

test('holding a row opens it once, if the same one still lies under a finger that rests', async () => {
  const opened = vi.fn<(row: HTMLElement, held: true) => void>()
  kvdChatHomeBindThreadHold(
    ({ target }) => (target instanceof Element ? target.closest<HTMLElement>('.kvdPelorixThreadBtn') : null),
    opened,
  )
  vi.useFakeTimers()
  const { left, top } = row().getBoundingClientRect()
  const [x, y] = [left + 20, top + 10]
  const hold = (meanwhile: () => void = () => {}, fingers = 1): number => {
    opened.mockClear()
    touch('touchstart', row(), x, y, fingers)
    meanwhile()
    vi.advanceTimersByTime(980)
    touch('touchend', row(), x, y)
    return opened.mock.calls.length
  }
  expect(hold()).toBe(1)
  expect(hold(() => touch('touchmove', row(), x + 14, y))).toBe(1)
  expect(hold(() => touch('touchmove', row(), x + 15, y))).toBe(0)
  expect(hold(() => {}, 2)).toBe(0)
  expect(hold(() => row().replaceWith(row().cloneNode(true)))).toBe(1)
  expect(hold(() => (row().dataset.cid = '77'))).toBe(0)

  const holdPen = (drift: number): number => {
    opened.mockClear()
    const pen = { bubbles: true, pointerType: 'pen', clientY: y }
    row().dispatchEvent(new PointerEvent('pointerdown', { ...pen, clientX: x }))
    row().dispatchEvent(new PointerEvent('pointermove', { ...pen, clientX: x + drift }))
    vi.advanceTimersByTime(980)
    return opened.mock.calls.length
  }
  expect([holdPen(14), holdPen(15)]).toEqual([1, 0])

  vi.useRealTimers()
  opened.mockClear()
  touch('touchstart', row(), x, y)
  await userEvent.click(row(), { button: 'right' })
  expect(opened).toHaveBeenCalledOnce()
})

test('the finger that lifts presses nothing in what it opened; the next press counts', () => {
  const menu = document.createElement('button')
  page.panel.append(menu)
  const chosen = vi.fn()
  menu.addEventListener('click', chosen)
  const click = (detail: number) =>
    menu.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }))
  kvdChatHomeGuardThreadMenuRelease(menu, 1)
  click(0)
  expect(chosen).toHaveBeenCalledOnce()
  click(1)
  expect(chosen).toHaveBeenCalledOnce()
  click(1)
  expect(chosen).toHaveBeenCalledTimes(2)
  kvdChatHomeGuardThreadMenuRelease(menu, 1)
  menu.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  click(1)
  expect(chosen).toHaveBeenCalledTimes(3)
})

test('an iPhone gets the height that is visible', () => {
  publish('__KVD_CLIENT_PLATFORM', 'ios')
  kvdChatHomeBindIosViewport()
  publish('__KVD_CLIENT_PLATFORM', undefined)
  const height = page.panel.style.getPropertyValue('--chat-home-ios-height')
  expect(height).toBe(`${Math.round(window.visualViewport!.height)}px`)
})
