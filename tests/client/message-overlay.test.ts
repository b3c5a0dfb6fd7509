/** The menu of a pressed message: what it offers, where it stands, and where the focus goes. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page as tab, userEvent } from 'vitest/browser'
import {
  closeOverlay,
  installMessageOverlay,
  messageOverlay,
  openOverlay,
  overlayPart,
  showParts,
} from '../../src/actions/message-overlay.ts'
import { kvdQxDeletePendingIds } from '../../src/actions/pending-deletes.ts'
import { focusComposer } from '../../src/composer/box/keyboard.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { $, page, publish } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { currentMsgFromRow, type MessageRow } from '../../src/message-view/rows/row-lookup.ts'
import { message, now, openFirstConversation, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

beforeEach(() => {
  startPage()
  connectRooms()
  openFirstConversation()
  publish('kvdQxChatIsNativeAndroidApp', () => innerWidth < 760)
  installMessageOverlay()
})

afterEach(async () => {
  closeOverlay()
  kvdQxDeletePendingIds.clear()
  await tab.viewport(412, 892)
})

const layer = () => $('kvdPelorixMsgOverlay')!
const press = (row: MessageRow, message: Message = currentMsgFromRow(row), byTool = false) => {
  const { left, top, height } = row.querySelector('.kvdPelorixBubble')!.getBoundingClientRect()
  openOverlay(row, message, left + 20, top + height / 2, byTool)
}
const offered = () =>
  [...layer().querySelectorAll<HTMLElement>('[data-overlay-action]')]
    .filter((button) => button.checkVisibility())
    .map((button) => button.dataset.overlayAction)
const shownParts = () => [...layer().children].filter((part) => part.id && part.checkVisibility()).map(({ id }) => id)

const all = ['reply', 'copy', 'translate', 'edit', 'delete', 'more']
const without = (...left: string[]) => all.filter((action) => !left.includes(action))
const own = { sender: 'Anna' }

test.each<[string, Partial<Message>, string[], boolean]>([
  ['an own message', own, all, true],
  ['an own album', { ...own, _media_group: 1 } as Partial<Message>, without('edit'), true],
  ["someone else's", {}, without('edit'), true],
  ['a deleted one that a row quotes', { ...own, deleted_at: now() }, without('edit', 'delete'), true],
  ['one that still waits to be sent', { ...own, id: 'c3a4' }, ['copy'], false],
])('%s has its own actions', (_, fields, actions, canReact) => {
  press(addMsg(message(5)), message(5, fields))
  expect(offered()).toEqual(actions)
  expect(shownParts().includes('kvdPelorixMsgReactBar')).toBe(canReact)
})

test('the member sees which reaction they gave', () => {
  press(addMsg(message(5, { reactions: { Anna: 'wow', Bence: 'like' } })))
  const pressed = [...layer().querySelectorAll<HTMLElement>('[aria-pressed="true"]')]
  expect(pressed.map((button) => button.dataset.overlayReact)).toEqual(['wow'])
})

test('nothing opens on a message that is being deleted, and a new view closes what is open', () => {
  const row = addMsg(message(5))
  kvdQxDeletePendingIds.add(5)
  press(row)
  expect(layer().hidden).toBe(true)
  kvdQxDeletePendingIds.clear()
  press(row)
  expect([layer().hidden, messageOverlay.overlayRow]).toEqual([false, row])
  kvdQxConversationIntentBeginV753('home')
  expect([layer().hidden, messageOverlay.overlayRow, messageOverlay.overlayMsg]).toEqual([true, null, null])
})

test("the app's own layout, when it comes, doesn't take the menu away", async () => {
  publish('PelorixNative', {})
  press(addMsg(message(5)))
  layer().style.display = 'none'
  document.documentElement.classList.add('kvd-native-chat-bubble')
  await vi.waitFor(() => expect(layer().checkVisibility()).toBe(true))
  document.documentElement.classList.remove('kvd-native-chat-bubble')
  publish('PelorixNative', undefined)
})

const boxOf = (element: Element) => element.getBoundingClientRect()
const bars = () => [overlayPart('reactBar')!, overlayPart('actionSheet')!]

test.each([
  ['phone', 412, 892, false],
  ['desktop', 1280, 800, true],
  ['desktop', 1280, 800, false],
])(
  'on a %s the menu is whole on the screen and leaves the message free (%i × %i, %s)',
  async (_, width, height, tool) => {
    await tab.viewport(width, height)
    addMessages(
      Array.from({ length: 30 }, (_, at) => message(at + 1, { sender: at % 3 ? 'Anna' : 'Bence' })),
      page.log,
    )
    page.log.scrollTop = 300
    const log = boxOf(page.log)
    const rows = [...page.log.querySelectorAll<MessageRow>('.kvdPelorixMsg')].filter(
      (row) => boxOf(row).top > log.top + 10 && boxOf(row).bottom < log.bottom - 40,
    )
    expect(rows.length).toBeGreaterThan(5)
    for (const row of rows) {
      press(row, currentMsgFromRow(row), tool)
      for (const animation of document.getAnimations()) animation.finish()
      const bubble = boxOf(row.querySelector('.kvdPelorixBubble')!)
      for (const bar of bars()) {
        const { left, top, right, bottom } = boxOf(bar)
        expect(Math.min(left, top, innerWidth - right, innerHeight - bottom)).toBeGreaterThanOrEqual(0)
        const covered = Math.min(bottom, bubble.bottom) - Math.max(top, bubble.top)
        expect(covered, `${bar.id} over ${row.dataset.mid}`).toBeLessThan(8)
      }
      closeOverlay()
    }
  },
)

test('on a turned phone the message comes along with its menu', async () => {
  const [row] = addMessages(
    Array.from({ length: 30 }, (_, at) => message(at + 1)),
    page.log,
  ).slice(20)
  row!.scrollIntoView({ block: 'end' })
  press(row!)
  await tab.viewport(892, 412)
  await vi.waitFor(() => {
    const bubble = boxOf(row!.querySelector('.kvdPelorixBubble')!)
    expect(bubble.top).toBeGreaterThan(boxOf(page.log).top)
    expect(bubble.bottom).toBeLessThan(boxOf(overlayPart('actionSheet')!).top)
  })
})

test('keys lead through the menu and back to where they came from', async () => {
  const row = addMsg(message(5))
  const focused = () => {
    const { dataset } = document.activeElement as HTMLElement
    return dataset.overlayReact ?? dataset.overlayAction ?? Object.keys(dataset)[0]
  }
  await tab.viewport(1280, 800)
  const tool = row.querySelector<HTMLElement>('[data-msg-more]')!
  tool.focus()
  press(row)
  expect(focused()).toBe('heart')
  const isIn = (part: 'reactBar' | 'actionSheet') => overlayPart(part)!.contains(document.activeElement)
  await userEvent.keyboard('{ArrowRight}{ArrowDown}')
  expect(isIn('actionSheet')).toBe(true)
  await userEvent.keyboard('{ArrowUp}')
  expect(isIn('reactBar')).toBe(true)
  layer().querySelector<HTMLElement>('[data-overlay-react]')!.focus()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect(focused()).toBe('more')
  await userEvent.keyboard('{Tab}')
  expect(focused()).toBe('heart')
  showParts('deleteSheet')
  expect(focused()).toBe('overlayDelete')
  await userEvent.keyboard('{Escape}')
  expect([layer().hidden, document.activeElement]).toEqual([true, tool])
})

test("a phone's keyboard stays open, also after a search in the menu", () => {
  const row = addMsg(message(5))
  page.inp!.textContent = 'Félig kész'
  focusComposer()
  getSelection()!.collapse(page.inp!.firstChild, 5)
  press(row)
  showParts('moreSheet')
  expect(document.activeElement).toBe(page.inp)
  const search = document.createElement('input')
  overlayPart('moreSheet')!.append(search)
  search.focus()
  closeOverlay()
  expect([document.activeElement, getSelection()!.anchorOffset]).toEqual([page.inp, 5])
})
