/*
 * Drives the message box in a real browser, from a key press or a clipboard to the queue, the row
 * in the log and the requests to the server. Each test starts from a fresh page with conversation
 * 1 open, the composer installed and the box focused, so keys land in it without a click. The page
 * counts as a desktop until onPhone adds its class and globals, which changes what Enter and
 * touches do. Where a handler's decision matters, tests send synthetic events and read from
 * dispatchEvent whether it cancelled them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { installComposer } from '../../src/composer/box/composer-events.ts'
import { kvdQxComposerHardClear, sendIntent } from '../../src/composer/box/composer-guards.ts'
import { resizeComposer } from '../../src/composer/box/composer-size.ts'
import { ensureComposerOrderV188 } from '../../src/composer/box/foot-order.ts'
import {
  kvdQxRestoreComposerSelectionForReactionV356,
  kvdQxRestoreSendComposerFocusV797,
  kvdQxSaveComposerSelectionForReactionV356,
} from '../../src/composer/box/keyboard.ts'
import {
  kvdQxArmMarkerDeleteGuardV604,
  kvdQxComposerCaretOffsetV604,
  kvdQxMarkerDeleteGuardFinishV604,
  kvdQxRestoreComposerCaretOffsetV604,
  kvdQxRestoreDeleteViewportV604,
} from '../../src/composer/box/marker-guard.ts'
import { composerInput, kvdQxMoveCaretToEnd, kvdQxRichComposerPlainText } from '../../src/composer/box/rich-input.ts'
import { KVD_QXCHAT_OFFLINE_QUEUE_KEY } from '../../src/composer/sending/send-queue.ts'
import { connect, type Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdConfirm } from '../../src/core/layers/dialogs.ts'
import { openLayer } from '../../src/core/layers/layers.ts'
import { $, page } from '../../src/core/page.ts'
import { privateWith, sampleState, site, startPage } from './fixtures.ts'

const root = document.documentElement
const box = () => composerInput()!
const rows = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')]

beforeEach(() => {
  startPage()
  // onPhone puts a class on the document element, which outlives a test, so it is cleared here.
  // The globals it stubs are taken back in afterEach.
  root.className = ''
  connect({ kvdQxEnsureBlockedNotice: vi.fn(), kvdQxScheduleAndroidLivePruneV832: vi.fn() } as unknown as Ask)
  chat.state = sampleState()
  chat.current = 1
  chat.currentConv = privateWith('Bence', 1)
  page.panel.classList.remove('home-mode')
  installComposer()
  box().focus()
})

afterEach(() => {
  vi.unstubAllGlobals()
})

/** What a phone's page says of itself. */
function onPhone(controller: Record<string, unknown> = {}): void {
  root.classList.add('kvd-qxchat-mobile-like')
  root.classList.remove('kvd-qxchat-desktop-web')
  vi.stubGlobal('kvdQxChatIsNativeAndroidApp', () => true)
  vi.stubGlobal('KVDMobileLayoutControllerV780', controller)
}

describe('the message box', () => {
  // Breaks and blocks both become line ends, but at most one empty line is kept: four breaks in a
  // row read as two. A hard space turns into a plain one, a picture gives no text, and a break at
  // the very end is dropped.
  test.each([
    ['a<br>b', 'a\nb'],
    ['<div>a</div><div>b</div>', 'a\nb'],
    ['a<div><br></div><div>b</div>', 'a\n\nb'],
    ['a<br><br><br><br>b', 'a\n\nb'],
    ['a&nbsp;b<img alt="x"><b>c</b><br>', 'a bc'],
  ])('reads %s', (markup, text) => {
    box().innerHTML = markup
    expect(kvdQxRichComposerPlainText(box())).toBe(text)
  })

  test('takes a text with empty lines and gives it back', () => {
    box().value = 'x\n\ny'
    expect(box().innerHTML).toBe('x<br><br>y')
    expect(box().value).toBe('x\n\ny')
    box().value = ''
    expect(box().childNodes).toHaveLength(0)
  })

  test('refuses letters beyond its length and cuts what is pasted, never through an emoji', async () => {
    // With 1199 letters there is room for one more, so y is taken and z refused.
    box().value = 'x'.repeat(1199)
    kvdQxMoveCaretToEnd(box())
    await userEvent.keyboard('yz')
    expect(box().value).toBe('x'.repeat(1199) + 'y')
    // The emoji counts as two units, which makes 1201. A cut at exactly 1200 would leave half of
    // it, so the whole emoji goes and 1199 remain.
    box().value = `${'x'.repeat(1199)}😀`
    box().dispatchEvent(new InputEvent('input', { inputType: 'insertFromPaste', bubbles: true }))
    expect(box().value).toBe('x'.repeat(1199))
  })

  test('shortens what comes in, wherever the caret is, and never the words that were there', () => {
    const own = 'Az utolsó szavam.'
    box().value = own
    box().focus()
    getSelection()!.collapse(box(), 0)
    paste('x'.repeat(1300))
    // The member's own sentence has 17 letters, so 1183 of the 1300 pasted ones fit before it. The
    // cut falls on the incoming text, although the own words stand at the end.
    expect(box().value).toBe('x'.repeat(1200 - own.length) + own)
    // The browser's undo has to take back the paste in one step, which works only if the text went
    // in through the browser's editing and not by replacing the content of the box.
    document.execCommand('undo')
    expect(box().value).toBe(own)

    // A keyboard's own clipboard asks nobody.
    box().replaceChildren('x'.repeat(1300), own)
    // Offset 1 counts child nodes: the caret stands between the long text and the member's own
    // words, as it would after an insertion at the front.
    getSelection()!.collapse(box(), 1)
    box().dispatchEvent(new InputEvent('input', { inputType: 'insertText', bubbles: true }))
    expect(box().value).toBe('x'.repeat(1200 - own.length) + own)
    // Deletes the one letter before the caret. 1182 remain of the 1183, and the own sentence stays
    // whole, so the trimming has left the caret at the seam.
    document.execCommand('delete')
    expect(box().value, 'the caret is where the text came in').toBe('x'.repeat(1199 - own.length) + own)
  })

  // A browser inserts nothing for a paste event made by a script. Whatever appears in the box was
  // therefore put there by the composer's own handler.
  function paste(text: string, markup = ''): void {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', text)
    clipboardData.setData('text/html', markup)
    box().dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }

  test('takes the words of a clipboard, not their looks', () => {
    paste('szia', '<h1>szia</h1><img src="https://example.org/x.png">')
    expect(box().innerHTML).toBe('szia')
  })

  test('takes the words of a clipboard that has only markup, and many lines in a moment', () => {
    // The style rules are no words and vanish, the line end inside the paragraph becomes a space,
    // and each block or list item begins a new line.
    paste('', '<style>p { color: red }</style><p>egy\n sor</p><ul><li>a &amp; b</li><li>c</li></ul>')
    expect(box().value).toBe('egy sor\na & b\nc')
    box().value = ''
    kvdQxMoveCaretToEnd(box())
    // The line break at the end has to hold, so that the letter typed next begins the second line
    // instead of joining the first.
    paste('a\n')
    document.execCommand('insertText', false, 'b')
    expect(box().value).toBe('a\nb')
    box().value = ''
    kvdQxMoveCaretToEnd(box())
    // Each line has 7 letters and, once the carriage return is gone, one line end: 8 in all. So
    // 150 of the 2000 lines fill the 1200, and the tag in them stays plain text.
    paste('Sor <b>\r\n'.repeat(2000))
    expect(box().value.split('\n')[3]).toBe('Sor <b>')
    expect(box().value).toHaveLength(1200)
  })

  test('takes the beginning of a long clipboard and says so, also where the browser announces it as typed', () => {
    // Returns false when a listener cancels the event. The replacement below then inserts nothing,
    // as a browser would, so a paste that offered more than the box accepts could be refused as a
    // whole.
    const announce = (text: string) =>
      box().dispatchEvent(new InputEvent('beforeinput', { inputType: 'insertText', data: text, cancelable: true }))
    // The real function is kept before the spy takes its place, and is later called with document
    // as its receiver, which the browser demands.
    const { execCommand } = document
    vi.spyOn(document, 'execCommand').mockImplementation(
      (command, _, text = '') => announce(text) && execCommand.call(document, command, false, text),
    )
    paste('x'.repeat(1300))
    expect(box().value).toBe('x'.repeat(1200))
    expect(document.body.textContent).toContain('A szöveg vége kimaradt.')
    vi.restoreAllMocks()
  })

  test('keeps a clipboard of several lines, also where the browser announces a line break like an Enter', () => {
    const { execCommand } = document
    // Announces the insertion as a paragraph, the way an Enter key would be. If the composer took
    // it for a key press, it would cancel the paste or send the text; the expectation of no rows
    // covers the second.
    vi.spyOn(document, 'execCommand').mockImplementation((command, _, text) => {
      const lineBreak = new InputEvent('beforeinput', { inputType: 'insertParagraph', cancelable: true })
      return box().dispatchEvent(lineBreak) && execCommand.call(document, command, false, text)
    })
    paste('a\nb')
    expect([box().value, rows()]).toEqual(['a\nb', []])
    vi.restoreAllMocks()
  })

  test('grows with its text and then scrolls', () => {
    resizeComposer()
    const oneLine = box().offsetHeight
    expect(page.panel.classList.contains('kvdComposerMultiline')).toBe(false)
    box().value = 'a\nb\nc'
    resizeComposer()
    expect(box().offsetHeight).toBeGreaterThan(oneLine)
    expect(page.panel.classList.contains('kvdComposerMultiline')).toBe(true)
    // Makes 51 lines, far more than fit. The box stops at 192 pixels and its content is taller
    // than that, so the rest can be reached only by scrolling.
    box().value = 'a\n b'.repeat(50)
    resizeComposer()
    expect(box().offsetHeight).toBe(192)
    expect(box().scrollHeight).toBeGreaterThan(192)
  })
})

describe('the send button', () => {
  test('tells whether there is something to send', async () => {
    const shows = () => [page.send!.classList.contains('kvdSendHasText'), page.send!.title]
    expect(shows()).toEqual([false, 'Like küldése'])
    await userEvent.keyboard('a')
    expect(shows()).toEqual([true, 'Küldés'])
    expect(page.panel.classList.contains('kvdQxComposerHasText')).toBe(true)
    await userEvent.keyboard('{Backspace}')
    expect(shows()).toEqual([false, 'Like küldése'])
    // A space and a zero-width space are characters, but nothing to send, so the button must keep
    // offering the like.
    await userEvent.keyboard(' \u200b')
    expect(shows()).toEqual([false, 'Like küldése'])
  })

  test('stands last in the foot, after the controls in their order', () => {
    const foot = page.panel.querySelector('.kvdPelorixFoot')!
    // Moves both buttons to the front, so the expected order can only come from the call that
    // follows.
    foot.prepend(page.send!, page.micBtn!)
    ensureComposerOrderV188()
    const ids = [...foot.children].map(({ id }) => id)
    expect(ids.indexOf('kvdPelorixMicBtn')).toBe(ids.indexOf('kvdPelorixCameraBtn') + 1)
    expect(ids.indexOf('kvdPelorixSend')).toBe(ids.indexOf('kvdPelorixInputWrap') + 1)
  })
})

describe('sending a text', () => {
  const queued = () => JSON.parse(localStorage.getItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY) ?? '[]') as { body: string }[]

  test('Enter sends on a desktop: queue, row and empty box at once', async () => {
    // The server never answers here. Queue, row and empty box must therefore not wait for a reply.
    site.answer('send', () => new Promise(() => {}))
    await userEvent.keyboard('szia')
    let atEnter: unknown
    const look = () => (atEnter = [queued()[0]?.body, rows().length, box().value])
    // Listens in the capture phase, before the key reaches the box, and looks in the next
    // animation frame. By then the key's handlers have run, and the member would see this state in
    // the first picture after Enter.
    page.panel.addEventListener('keydown', () => requestAnimationFrame(look), true)
    await userEvent.keyboard('{Enter}')
    await vi.waitFor(() => expect(atEnter).toEqual(['szia', 1, '']))
    expect(rows()[0]!.textContent).toContain('szia')
  })

  test('Shift and Enter make a line, on a phone Enter does', async () => {
    await userEvent.keyboard('a{Shift>}{Enter}{/Shift}b')
    expect(box().value).toBe('a\nb')
    // The page becomes a phone only after the composer was installed, so the meaning of Enter has
    // to be decided at each key press.
    onPhone()
    await userEvent.keyboard('{Enter}c')
    expect(box().value).toBe('a\nb\nc')
    expect(rows()).toHaveLength(0)
  })

  test('a conversation that takes no messages says so and keeps the text', async () => {
    // A fresh mock, so that calls made while the page was being set up do not count.
    const kvdQxEnsureBlockedNotice = vi.fn()
    connect({ kvdQxEnsureBlockedNotice } as unknown as Ask)
    chat.currentConv!.my_blocked_by_other = 1
    await userEvent.keyboard('szia{Enter}')
    expect(kvdQxEnsureBlockedNotice).toHaveBeenCalled()
    expect([queued(), rows().length, box().value]).toEqual([[], 0, 'szia'])
  })

  test('what was typed since a send has read the box stays in it', async () => {
    await userEvent.keyboard('a')
    // Typing moves this revision on. The first clear below brings the right text but the old
    // revision and must not empty the box; the next two fail on the text and on the conversation.
    // The last matches both and names no revision.
    const revision = sendIntent.kvdQxComposerInputRevisionV1
    await userEvent.keyboard('b')
    kvdQxComposerHardClear(1, 'ab', revision)
    expect(box().value).toBe('ab')
    kvdQxComposerHardClear(1, 'a')
    expect(box().value).toBe('ab')
    kvdQxComposerHardClear(2, 'ab')
    expect(box().value).toBe('ab')
    kvdQxComposerHardClear(1, 'ab')
    expect(box().value).toBe('')
  })
})

describe('while the member types', () => {
  const typing = () => site.asked('typing').map(({ query }) => query.get('typing'))

  test('the server hears it once, and again when the text is gone', async () => {
    site.requests = []
    const answers: Response[] = []
    const { fetch } = window
    // Wraps fetch to keep the answers to typing requests. The test waits until the body of the
    // first has been read, not merely received.
    window.fetch = async (...request) => {
      const answer = await fetch(...request)
      if (String(request[0]).includes('typing')) answers.push(answer)
      return answer
    }
    await userEvent.keyboard('szia')
    expect(typing()).toEqual(['1'])
    await vi.waitFor(() => expect(answers.map(({ bodyUsed }) => bodyUsed)).toEqual([true]))
    await userEvent.keyboard('{Control>}a{/Control}{Backspace}')
    expect(typing()).toEqual(['1', '0'])
    await userEvent.keyboard('a')
    // The letter is still in the box, but leaving it also ends the typing, so the server hears a
    // second 0.
    page.inp!.blur()
    expect(typing()).toEqual(['1', '0', '1', '0'])
  })

  test('a menu that keeps the keyboard open keeps the text, too', async () => {
    await userEvent.keyboard('szöveg')
    kvdQxRestoreComposerCaretOffsetV604(3)
    kvdQxArmMarkerDeleteGuardV604()
    await userEvent.keyboard('x')
    expect(box().value).toBe('szöveg')
    // Changes the content directly, as a keyboard does whose input cannot be cancelled beforehand.
    // The guard has to put back both the text and the caret at offset 3.
    box().textContent = 'szövegelő'
    box().dispatchEvent(new InputEvent('input', { bubbles: true }))
    expect([box().value, kvdQxComposerCaretOffsetV604()]).toEqual(['szöveg', 3])
    kvdQxMarkerDeleteGuardFinishV604(1)
    // The guard is not expected to let go at once, so a letter is typed again and again until one
    // gets in.
    await vi.waitFor(async () => {
      await userEvent.keyboard('y')
      expect(box().value).toContain('y')
    })
  })
})

describe("a phone's keyboard", () => {
  // Gives back what dispatchEvent says: false means that a handler cancelled the touch, true that
  // the browser may go on with it. A cancelled press is what the tests below take for a keyboard
  // that stays open.
  const touch = (type: string, target: Element, x = 5) =>
    target.dispatchEvent(
      new PointerEvent(type, {
        pointerType: 'touch',
        pointerId: 7,
        isPrimary: true,
        clientX: x,
        clientY: 5,
        bubbles: true,
        cancelable: true,
      }),
    )

  test('stays open through a press on the send button that sends', async () => {
    onPhone()
    expect(touch('pointerdown', page.send!), 'nothing to send').toBe(true)
    await userEvent.keyboard('a')
    // The same press was left alone while the box was empty; with a letter in it, it must not take
    // the focus away.
    expect(touch('pointerdown', page.send!)).toBe(false)
    box().blur()
    expect(kvdQxRestoreSendComposerFocusV797()).toBe(true)
    expect(document.activeElement).toBe(box())
  })

  test('stays open through a tap on a reaction, which counts once', () => {
    onPhone()
    page.log.innerHTML = `<div class="kvdPelorixMsg" data-mid="5"><button data-react-pill="like"></button>
      <a href="/x">x</a></div>`
    const pill = page.log.querySelector('button')!
    const clicks = vi.fn()
    pill.addEventListener('click', clicks)
    const presses = vi.fn()
    pill.addEventListener('pointerdown', presses)
    expect(touch('pointerdown', pill)).toBe(false)
    expect(presses, 'held, it opens the menu of its message').toHaveBeenCalledOnce()
    // The release is cancelled, and the composer makes the click itself. The browser's own click,
    // imitated below with a detail of 1, must then be swallowed, or the reaction would be switched
    // twice.
    expect(touch('pointerup', pill)).toBe(false)
    expect(clicks).toHaveBeenCalledTimes(1)
    pill.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
    expect(clicks, "the browser's own click").toHaveBeenCalledTimes(1)
    touch('pointerdown', pill)
    // The finger went down at 5 and comes up at 40. Those 35 pixels make it a movement and no tap,
    // so there is no click and the event stays uncancelled.
    expect(touch('pointerup', pill, 40), 'moved too far').toBe(true)
    expect(clicks).toHaveBeenCalledTimes(1)
  })

  test('comes back with its caret after a reaction', async () => {
    onPhone()
    await userEvent.keyboard('szöveg')
    kvdQxRestoreComposerCaretOffsetV604(2)
    kvdQxSaveComposerSelectionForReactionV356()
    box().blur()
    expect(kvdQxRestoreComposerSelectionForReactionV356()).toBe(true)
    expect(kvdQxComposerCaretOffsetV604()).toBe(2)
    // onPhone gave an empty controller, and the restore worked. One that reports the native app
    // makes it decline and leave the focus alone.
    vi.stubGlobal('KVDMobileLayoutControllerV780', { isNativeAndroid: () => true })
    box().blur()
    expect(kvdQxRestoreComposerSelectionForReactionV356(), 'the app holds the keyboard itself').toBe(false)
  })

  test('a held link has no address until it is let go', () => {
    onPhone()
    page.log.innerHTML = '<div class="kvdPelorixMsg" data-mid="5"><a href="/x">x</a></div>'
    const link = page.log.querySelector('a')!
    // An anchor without an address is no link to the browser, so a long press finds nothing to act
    // on. The release must bring the same address back.
    touch('pointerdown', link)
    expect(link.hasAttribute('href')).toBe(false)
    touch('pointerup', link)
    expect(link.getAttribute('href')).toBe('/x')
  })
})

test('the log keeps its place when a deleted message leaves it', () => {
  page.log.style.cssText = 'height: 100px; overflow: auto'
  page.log.innerHTML = [1, 2, 3]
    .map((id) => `<div class="kvdPelorixMsg" data-mid="${id}" style="height:90px"></div>`)
    .join('')
  page.log.scrollTop = 95
  const [, gone, next] = rows()
  const pos = next!.getBoundingClientRect().top
  // The row above the anchor loses 30 pixels, so the log has to scroll from 95 to 65 for the third
  // row to stay where it was.
  gone!.style.height = '60px'
  kvdQxRestoreDeleteViewportV604({ cid: 1, top: 95, anchorMid: '3', edge: 'top', pos })
  expect(next!.getBoundingClientRect().top).toBeCloseTo(pos, 0)
  // Conversation 2 is not open, so its saved top of 0 must be ignored and the 65 stays.
  kvdQxRestoreDeleteViewportV604({ cid: 2, top: 0, anchorMid: '', edge: 'top', pos: 0 })
  expect(page.log.scrollTop).toBe(65)
})

test('the attach buttons fold away while a desktop member writes', async () => {
  const toggle = page.keyboardToolsToggle!
  const open = () => [page.panel.classList.contains('kvdKeyboardToolsOpen'), toggle.ariaExpanded, toggle.title]
  box().blur()
  toggle.click()
  expect(open()).toEqual([true, 'true', 'Menük elrejtése'])
  await userEvent.keyboard('a')
  expect(open()).toEqual([false, 'false', 'Menük előhúzása'])
})

test('on a desktop nobody has to look for the message box, nor needs a mouse for the messages', async () => {
  page.log.innerHTML = [1, 2]
    .map((id) => `<div class="kvdPelorixMsg">${id}. üzenet<button data-msg-more="1">🙂</button></div>`)
    .join('')
  const buttons = [...page.log.querySelectorAll('button')]
  box().blur()
  await userEvent.keyboard('a')
  expect(box().value).toBe('a')
  // With text in the box the key belongs to the caret and takes it to the start of the line. That
  // is why Delete, and not Backspace, empties the box next.
  await userEvent.keyboard('{ArrowUp}')
  expect(document.activeElement).toBe(box())
  // Once the box is empty, the first ArrowUp reaches the button of the last message and the second
  // that of the first. Two ArrowDown presses lead back the same way into the box.
  await userEvent.keyboard('{Delete}{ArrowUp}{ArrowUp}')
  expect(document.activeElement).toBe(buttons[0])
  expect(buttons[0]!.ariaDescription).toBe('1. üzenet')
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(document.activeElement).toBe(box())

  page.log.style.cssText = 'flex: none; height: 20px; overflow: auto'
  page.log.scrollTop = 20
  await userEvent.keyboard('{PageUp}')
  expect(page.log.scrollTop).toBeLessThan(20)
})

test.each([
  ['a question of the chat', () => void kvdConfirm('Biztos?'), '.kvdPelorixDialogBody'],
  ['a layer', () => openLayer($('kvdPelorixVoiceSheet')!, () => {}), '#kvdPelorixVoiceSheetTime'],
])('what is typed over %s is not sent below it, also after a press on its words', async (_, open, words) => {
  open()
  // A press on plain words leaves the focus on no field. That is the very case in which a typed
  // letter would otherwise be led into the message box, as in the test above.
  await userEvent.click(document.querySelector(words)!)
  await userEvent.keyboard('a{Enter}')
  expect([box().value, rows()]).toEqual(['', []])
})
