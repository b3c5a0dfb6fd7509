/** The page as it is delivered: what the client relies on, and what a name or a setting must not be able to do to it. */
import { expect, test } from 'vitest'
import '../../src/styles.css'
import { loginPage } from '../../site/page/login.ts'
import { chatPage } from '../../site/page/shell.ts'
import { installFocusRing } from '../../src/core/layers/focus-ring.ts'
import { $, page, setHidden } from '../../src/core/page.ts'
import { startPage } from './fixtures.ts'

const parsed = (markup: string): Document => new DOMParser().parseFromString(markup, 'text/html')
const shown = (element: Element | null): boolean => Boolean(element?.getClientRects().length)

test('every element that the client looks up is there, and nothing counts as open or written', () => {
  startPage()
  const missing = Object.entries(page).filter(([, element]) => !element)
  // Renaming has moved into the header's menu.
  expect(missing.map(([name]) => name)).toEqual(['headerRenameBtn'])
  expect(page.inp?.childNodes.length).toBe(0)
  expect(page.send?.childNodes.length).toBe(0)
  const overlay = $('kvdPelorixMsgOverlay')
  expect([overlay?.hidden, overlay?.ariaHidden]).toEqual([true, 'true'])
})

test('no account name and no setting can leave its place in the markup', () => {
  const account = `"><img src=x></script><script>alert('é&amp;')//<!--`
  const release = '"></script><i>'
  const document = parsed(chatPage({ account, release, site: { domain: account } }))
  expect(document.querySelector<HTMLElement>('#kvdPelorixPanel')?.dataset.adminName).toBe(account)
  expect(document.querySelectorAll('script').length).toBe(3)
  expect(document.querySelector('img[src=x]')).toBeNull()
  const target: Record<string, unknown> = {}
  new Function('window', document.querySelector('script:not([src])')!.textContent!)(target)
  expect(target).toMatchObject({ KVD_QXCHAT_ME: account, __kvdPelorixBuild: release, __kvdSite: { domain: account } })

  const login = parsed(loginPage({ name: account, message: account }))
  expect(login.querySelector<HTMLInputElement>('[name=name]')?.value).toBe(account)
  expect(login.querySelector('#message')?.textContent).toBe(account)
  expect(login.querySelectorAll('script').length).toBe(1)
})

test('the home view shows the network strip, but nothing else of the conversation', () => {
  startPage()
  setHidden(page.netStrip, false)
  page.voiceHeadBtn!.style.display = 'inline-flex'
  expect([page.netStrip, page.voiceHeadBtn, page.inp].map(shown)).toEqual([true, false, false])
  page.panel.classList.remove('home-mode')
  expect([page.netStrip, page.voiceHeadBtn, page.inp].map(shown)).toEqual([true, true, true])
})

test('a menu entry shows only without any hidden mark, and then with its icon', () => {
  startPage()
  const entry = $('kvdQxArchivedBtn')!
  page.menuPanel!.classList.add('kvdChatHomeMenu')
  page.log.replaceChildren(page.menuPanel!)
  for (const clear of [
    () => (entry.hidden = false),
    () => entry.classList.remove('kvdQxMenuHidden'),
    () => (entry.dataset.kvdMenuHidden = '0'),
  ]) {
    clear()
    expect(shown(entry)).toBe(false)
  }
  entry.ariaHidden = 'false'
  expect([entry, entry.querySelector('svg')].map(shown)).toEqual([true, true])
})

test('the focus ring shows for keys, not for what a press has opened', () => {
  startPage()
  installFocusRing()
  page.panel.classList.remove('home-mode')
  const entry = $('kvdPelorixMenuBtn')!
  const ring = (type: string) => {
    entry.blur()
    document.body.dispatchEvent(new Event(type, { bubbles: true }))
    entry.focus()
    return [entry.matches(':focus-visible'), getComputedStyle(entry).outlineStyle]
  }
  expect(ring('pointerdown')).toEqual([true, 'none'])
  expect(ring('keydown')).toEqual([true, 'solid'])
})
