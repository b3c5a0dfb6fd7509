import { beforeEach, describe, expect, test, vi } from 'vitest'
import { kvdQxComposerHardClear } from '../../src/composer/box/composer-guards.ts'
import {
  draftWasSent,
  followDraft,
  giveTextBack,
  qxClearDraftFor,
  qxDraftKey,
  qxRestoreDraftFor,
  qxSaveDraftFor,
  stopWriting,
  textTypedIn,
} from '../../src/composer/box/drafts.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { chat } from '../../src/core/chat.ts'
import { privateWith, sampleState, startPage } from './fixtures.ts'

const box = () => composerInput()!
const draftOf = (id: number) => localStorage.getItem(qxDraftKey(id)) ?? ''

let nextConversation = 1

/** Two conversations that no other case has used. */
let a = 0
let b = 0

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  a = nextConversation++
  b = nextConversation++
  open(a)
})

/** What opening a conversation does with the box. */
function open(id: number): void {
  qxSaveDraftFor(chat.current)
  chat.current = id
  chat.currentConv = privateWith('Bence', id)
  qxRestoreDraftFor(id)
}

function type(text: string): void {
  box().value += text
  textTypedIn(chat.current)
}

function emptyBox(): void {
  box().value = ''
  textTypedIn(chat.current)
}

describe('drafts', () => {
  test('are saved while the member writes, without a pause too, and go with the text', async () => {
    type('sz')
    await vi.waitFor(() => expect(draftOf(a)).toBe('sz'))
    const writing = setInterval(() => type('x'), 50)
    await vi.waitFor(() => expect(draftOf(a)).toContain('x'))
    clearInterval(writing)
    emptyBox()
    await vi.waitFor(() => expect(localStorage.getItem(qxDraftKey(a))).toBeNull())
  })

  test('belong to the conversation where they were typed', () => {
    localStorage.setItem(qxDraftKey(b), 'b-nek')
    type('a-nak')
    open(b)
    expect(draftOf(a)).toBe('a-nak')
    expect(draftOf(b)).toBe('b-nek')
    expect(box().value, 'the box keeps its text').toBe('a-nak')
    open(a)
    expect(draftOf(b)).toBe('b-nek')
  })

  test('that could not be shown stay behind the text that hid them', () => {
    localStorage.setItem(qxDraftKey(b), 'x')
    type('a')
    open(b)
    type('b')
    qxSaveDraftFor(b)
    expect(draftOf(b)).toBe('ab\nx')
    kvdQxComposerHardClear(b, 'ab')
    expect(draftOf(b)).toBe('x')
    type('y')
    emptyBox()
    open(a)
    expect(draftOf(b)).toBe('x')
    box().value = ''
    open(b)
    expect(box().value).toBe('x')
  })

  test('go with their text when it is sent elsewhere, and no other goes', () => {
    localStorage.setItem(qxDraftKey(b), 'x')
    type('a')
    open(b)
    kvdQxComposerHardClear(b, 'a')
    expect([box().value, draftOf(a), draftOf(b)]).toEqual(['', '', 'x'])
  })

  test('survive a lock that empties the box', () => {
    type('fontos')
    qxSaveDraftFor(a)
    box().value = ''
    box().readOnly = true
    textTypedIn(a)
    qxSaveDraftFor(a)
    expect(draftOf(a)).toBe('fontos')
    box().readOnly = false
    qxRestoreDraftFor(a)
    expect(box().value).toBe('fontos')
  })

  test('of another member of this device are not shown, and go when there are others', () => {
    type('titok')
    qxSaveDraftFor(a)
    box().value = ''
    chat.state = sampleState({ me: 'Bence' })
    open(b)
    open(a)
    expect(box().value).toBe('')
    open(b)
    expect(draftOf(a)).toBe('titok')
    open(a)
    type('enyém')
    qxSaveDraftFor(a)
    expect([draftOf(a), localStorage.getItem(`${qxDraftKey(a)}:owner`)]).toEqual(['enyém', 'Bence'])
  })

  test('longer than the box lose nothing when its part is sent', () => {
    const first = 'a'.repeat(900)
    const second = 'b'.repeat(900)
    localStorage.setItem(qxDraftKey(b), `${first}\n${second}`)
    open(b)
    expect(box().value).toBe(first)
    kvdQxComposerHardClear(b, first)
    expect(draftOf(b)).toBe(second)
  })

  describe('of two tabs', () => {
    /** What the other tab makes of the draft. */
    function storeElsewhere(draft: string): void {
      localStorage.setItem(qxDraftKey(a), draft)
      followDraft(new StorageEvent('storage', { key: qxDraftKey(a) }))
    }

    test('are kept both, and each goes when it is sent', () => {
      storeElsewhere('there')
      type('here')
      qxSaveDraftFor(a)
      expect(draftOf(a)).toBe('here\nthere')
      storeElsewhere('here\nthere too')
      type('!')
      qxSaveDraftFor(a)
      expect(draftOf(a)).toBe('here!\nthere too')
      draftWasSent()
      expect(draftOf(a)).toBe('there too')
    })

    test('are shown as they are where nobody writes', () => {
      localStorage.setItem(qxDraftKey(a), 'half')
      open(a)
      storeElsewhere('half\nother')
      expect(box().value).toBe('half')
      storeElsewhere('whole')
      expect(box().value, 'written on').toBe('whole')
      type('!')
      storeElsewhere('')
      expect(box().value, 'in hand').toBe('whole!')
      stopWriting()
      storeElsewhere('')
      expect(box().value, 'sent').toBe('')
    })
  })

  test('go after a confirmed send only when they are what was sent', () => {
    localStorage.setItem(qxDraftKey(b), 'b')
    qxClearDraftFor(b, 'a')
    expect(draftOf(b)).toBe('b')
    qxClearDraftFor(b, 'b ')
    expect(draftOf(b)).toBe('')
  })
})

describe('a text that could not be sent', () => {
  test('comes back before what was written since', () => {
    type('b')
    box().focus()
    giveTextBack(a, 'a')
    expect(box().value).toBe('a\nb')
    expect(draftOf(a)).toBe('a\nb')
    document.execCommand('insertText', false, '!')
    expect(box().value, 'and the member writes on').toBe('a\nb!')
  })

  test('becomes a draft when its conversation is left or locked, or the box is too small', () => {
    localStorage.setItem(qxDraftKey(b), 'később')
    giveTextBack(b, 'előbb')
    expect([box().value, draftOf(b)]).toEqual(['', 'előbb\nkésőbb'])
    const long = 'x'.repeat(1190)
    type(long)
    giveTextBack(a, 'nem fér el')
    expect([box().value, draftOf(a)]).toEqual([long, `nem fér el\n${long}`])
  })
})
