/**
 * Members of a real site, each at a browser of their own: what they do, and what they see. A wait ends when a person
 * would see what it waits for; its limit is only for a test that has failed.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Browser, type BrowserContextOptions, type Locator, type Page } from 'playwright'
import { afterAll, afterEach, beforeAll, expect } from 'vitest'
import { findChromium } from '../../tools/setup.mjs'
import { layLine, type Line } from './line.ts'
import { startSite, type SignedIn, type SiteOptions, type TestSite } from './server.ts'

const patienceMs = 40_000

/** What `guard` writes. That the site can't be reached is no failure of the client, nor is a busy device's database. */
const swallowed = /^\[chat\](?!.*(Failed to fetch|indexeddb_open_timeout))/

const devices = {
  phone: { viewport: { width: 412, height: 892 }, isMobile: true, hasTouch: true },
  desktop: { viewport: { width: 1280, height: 800 } },
} satisfies Record<string, BrowserContextOptions>

/** What the client has swallowed or thrown. A test must end with none, unless it expects them. */
interface Failures {
  seen: string[]
  expected: boolean
}

export interface Member {
  name: string
  page: Page
  line: Line
  failures: Failures
  /** Opens the chat's page, with what stands behind its address. */
  visit(rest?: string): Promise<void>
  /** Makes the browser play the phone app, which then opens the page. */
  visitInApp(): Promise<void>
  logIn(password?: string, account?: string): Promise<void>
  /** The conversation's row in the list. */
  row(title: string): Locator
  /** Titles of the list, from the top. */
  lists(): Promise<string[]>
  openConversation(title: string): Promise<void>
  leaveConversation(): Promise<void>
  /** Types into the message box. */
  types(text: string): Promise<void>
  /** What stands in the message box. */
  composerText(): Promise<string>
  /** Types and sends. */
  write(text: string): Promise<void>
  /** The texts of the open conversation, from the top. */
  reads(): Promise<string[]>
  /** How many messages say that they are being sent. */
  sends(): Promise<number>
  /** The row of the message with exactly this text. */
  message(text: string): Locator
  /** Opens the menu of that message: with a held finger on a phone, with the right button on a desktop. */
  openMenuOf(text: string): Promise<void>
  /** The same for a conversation of the list. */
  openMenuOfRow(title: string): Promise<void>
  /** Whether that message can be seen without scrolling. */
  isOnScreen(text: string): Promise<boolean>
  goOffline(): Promise<void>
  goOnline(): Promise<void>
  /** The same browser with another tab in front. */
  newTab(): Promise<Member>
  /** Logs out without the page's knowledge. */
  endSession(): Promise<void>
}

export let site: TestSite
let browser: Browser
let present: { member: Member; leave(): Promise<void> }[] = []

/** For the top of a test file: a site and a browser for all its tests, which none may leave with a failure unseen. */
export function openSite(options: SiteOptions = {}): void {
  beforeAll(async () => {
    site = await startSite(options)
    // Everybody has a microphone, and has allowed it.
    const args = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream']
    browser = await chromium.launch({ executablePath: findChromium(), args })
  })
  afterEach(async ({ task }) => {
    const guests = present
    present = []
    await keepPictures(guests, task.name)
    await Promise.all(guests.map(({ leave }) => leave()))
    for (const { name, failures } of guests.map(({ member }) => member)) {
      if (!failures.expected) expect(failures.seen, `failures in ${name}'s browser`).toEqual([])
    }
  })
  afterAll(async () => {
    await browser?.close()
    await site?.stop()
  })
}

/** CHAT_PICTURES names a folder for what every member saw at the end of each test. */
async function keepPictures(guests: typeof present, test: string): Promise<void> {
  const folder = process.env.CHAT_PICTURES
  if (!folder) return
  mkdirSync(folder, { recursive: true })
  for (const [index, { member }] of guests.entries()) {
    const tab = member.page.context().pages().at(-1)
    const path = join(folder, `${test.replaceAll(/\W+/g, '-')}-${index}-${member.name}.png`)
    // A page that is just changing gives none.
    await tab?.screenshot({ path }).catch(() => {})
  }
}

/** Waits until what `look` answers is as expected. */
export const soon = <T>(look: () => T) => expect.poll(look, { timeout: patienceMs })

/** Messages from another device, one after another. */
export async function send({ api }: SignedIn, conversation_id: number, ...texts: string[]): Promise<void> {
  for (const body of texts) await api('send', { conversation_id, body })
}

/** A group of all three members with its first messages, founded from another device. Answers its id. */
export async function newGroup(founder: SignedIn, name: string, ...texts: string[]): Promise<number> {
  const { conversation_id: cid } = await founder.api('create_group', { name, members: ['Anna', 'Bence', 'Réka'] })
  await send(founder, cid, ...texts)
  return cid
}

/** A signed-in member with the list on screen. */
export async function arrive(name: string, device: keyof typeof devices = 'phone'): Promise<Member> {
  const member = await newcomer(name, device)
  await member.visit()
  await member.logIn()
  await member.page.locator('.kvdPelorixThreadList').waitFor()
  return member
}

/** A member who has yet to log in. */
export async function newcomer(name: string, device: keyof typeof devices = 'phone'): Promise<Member> {
  const line = await layLine(site.address)
  const context = await browser.newContext({ ...devices[device], locale: 'hu-HU', timezoneId: 'Europe/Budapest' })
  context.setDefaultTimeout(patienceMs)
  const member = atPage(await context.newPage(), name, line, device === 'phone')
  const leave = async () => {
    await context.close()
    line.close()
  }
  present.push({ member, leave })
  return member
}

/** `failures` are those of all tabs of the browser. */
function atPage(
  page: Page,
  name: string,
  line: Line,
  isPhone: boolean,
  failures: Failures = { seen: [], expected: false },
): Member {
  const context = page.context()
  page.on('pageerror', (failure) => failures.seen.push(String(failure.stack)))
  page.on('console', (entry) => swallowed.test(entry.text()) && failures.seen.push(entry.text()))

  const messageBox = page.locator('#kvdPelorixIn')
  async function openMenu(place: Locator, menu: string): Promise<void> {
    if (!isPhone) return place.click({ button: 'right' })
    const { x, y, width, height } = (await place.boundingBox())!
    const touch = await context.newCDPSession(page)
    const touchPoints = [{ x: x + width / 2, y: y + height / 2 }]
    await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
    await page.locator(menu).waitFor()
    await touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  }
  const member: Member = {
    name,
    page,
    line,
    failures,
    async visit(rest = '') {
      await page.goto(`${line.address}/chat/${rest}`)
    },
    async visitInApp() {
      await page.goto(`${line.address}/phone/`)
      // In this window: a press would open another one.
      await page.locator('#phoneOpen').evaluate((button: HTMLButtonElement) => {
        button.form!.target = ''
        button.form!.requestSubmit(button)
      })
      await page.waitForURL('**/chat/')
    },
    async logIn(password = 'titok', account = name) {
      await page.fill('#name', account)
      await page.fill('#password', password)
      await page.click('button[type=submit]')
    },
    row: (title) =>
      page.locator('.kvdPelorixThreadBtn').filter({
        has: page.locator('.kvdPelorixThreadTitle', { hasText: new RegExp(`^${title}$`) }),
      }),
    lists: () => page.locator('.kvdPelorixThreadBtn .kvdPelorixThreadTitle').allTextContents(),
    async openConversation(title) {
      await member.row(title).click()
      await page.locator('#kvdPelorixPanel:not(.home-mode) #kvdPelorixMainTitle', { hasText: title }).waitFor()
      await page.locator('.kvdPelorixMsg').first().waitFor()
      // Until it was drawn, the next start would begin with the list. Pictures may be held back by a test.
      await page.waitForFunction(
        () =>
          localStorage.getItem('kvdQxChatLastView') === 'conversation' ||
          [...document.images].some(({ complete }) => !complete),
      )
    },
    async leaveConversation() {
      await page.click('#kvdPelorixBack')
      await page.locator('.kvdPelorixThreadList').waitFor()
    },
    async types(text) {
      await messageBox.click()
      await page.keyboard.insertText(text)
    },
    composerText: () => messageBox.innerText(),
    async write(text) {
      await member.types(text)
      if (isPhone) await page.click('#kvdPelorixSend')
      else await page.keyboard.press('Enter')
    },
    reads: () => page.locator('.kvdPelorixMsg .kvdPelorixText').allInnerTexts(),
    message: (text) => page.locator('.kvdPelorixMsg').filter({ has: page.getByText(text, { exact: true }) }),
    openMenuOf: (text) => openMenu(member.message(text).locator('.kvdPelorixBubble'), '#kvdPelorixMsgOverlay'),
    openMenuOfRow: (title) => openMenu(member.row(title), '#kvdQxThreadMenuOverlay'),
    isOnScreen: (text) =>
      member.message(text).evaluateAll(([row]) => {
        if (!row) return false
        const log = row.parentElement!.getBoundingClientRect()
        const { top, bottom } = row.getBoundingClientRect()
        return top >= log.top - 1 && bottom <= log.bottom + 1
      }),
    sends: () => page.locator('.kvdPelorixMsg', { hasText: 'Küldés' }).count(),
    async goOffline() {
      // Whoever leaves the network within the first moments has no page to start from, or that of who was here before.
      await page.waitForFunction(async () => {
        const worker = await navigator.serviceWorker.getRegistration()
        if (worker?.active?.state !== 'activated') return false
        const shell = await caches.match('/chat/kvd-pelorix-last-shell-chat')
        const name = document.querySelector('[data-admin-name]')?.getAttribute('data-admin-name')
        return (await shell?.text())?.includes(`data-admin-name="${name}"`)
      })
      line.cut()
      await context.setOffline(true)
    },
    async goOnline() {
      line.mend()
      await context.setOffline(false)
    },
    newTab: async () => atPage(await context.newPage(), name, line, isPhone, failures),
    async endSession() {
      // The browser's cookies are good for any line.
      await page.request.post(`${site.address}/chat/?api=logout`, { headers: { Origin: site.address }, data: {} })
    },
  }
  return member
}
