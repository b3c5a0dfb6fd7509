/** The client's second script comes after the first one; nobody who presses before that presses in vain. */
import { chromium, type Browser, type Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findChromium } from '../../tools/setup.mjs'
import { startSite, until, type TestSite } from './server.ts'

let site: TestSite
let browser: Browser

beforeAll(async () => {
  site = await startSite()
  browser = await chromium.launch({ executablePath: findChromium() })
})

afterAll(async () => {
  // Either may be unset if `beforeAll` failed; the question marks keep that first error from being
  // followed by another.
  await browser?.close()
  await site?.stop()
})

/** Anna's chat with the menu open. `answer` tells what becomes of each request for the second script. */
async function openMenu(answer?: () => Promise<'arrives' | 'fails' | 'is of another release'>): Promise<Page> {
  const viewport = { width: 412, height: 892 }
  // Requests that a service worker makes do not pass through `page.route`, so it is blocked
  // wherever `answer` has to decide. Without `answer` it is allowed, as the test without a network
  // needs its cache.
  const context = await browser.newContext({ viewport, serviceWorkers: answer ? 'block' : 'allow' })
  const { cookie } = await site.signIn('Anna')
  const [name = '', value = ''] = cookie.split('=')
  await context.addCookies([{ name, value, url: site.address }])
  const page = await context.newPage()
  if (answer) {
    await page.route('**/assets/later.js*', async (route) => {
      // Asked anew for each request, so a test can change its mind between two presses. While the
      // promise is open the script stays on its way.
      const what = await answer()
      if (what === 'arrives') await route.continue()
      else if (what === 'fails') await route.abort()
      else await route.fulfill({ contentType: 'text/javascript', body: 'shared_other.start()' })
    })
  }
  await page.goto(`${site.address}/chat/`)
  await menuTab(page).click()
  return page
}

const menuTab = (page: Page) => page.getByRole('button', { name: 'Menü', exact: true })

test('a press before the second script is there is carried out when it comes; of two the last one', async () => {
  let arrive = (): void => {}
  // The function given to a promise runs at once, so `arrive` is the real one before the page is
  // even opened.
  const arrival = new Promise<'arrives'>((resolve) => (arrive = () => resolve('arrives')))
  const page = await openMenu(() => arrival)
  await page.locator('#kvdPelorixReminderBtn').click()
  await page.locator('#kvdPelorixProfileOpenBtn').click()
  expect(await page.locator('#kvdPelorixProfileModal').isVisible()).toBe(false)
  arrive()
  await page.locator('#kvdPelorixProfileModal').waitFor()
  // The reminder was pressed first; the later press took its place, so its panel must not open as
  // well.
  expect(await page.locator('#kvdPelorixReminderPanel').isVisible()).toBe(false)
  await page.context().close()
})

test('when the second script does not load, the press says so, and the next one tries again', async () => {
  let isMended = false
  const page = await openMenu(async () => (isMended ? 'arrives' : 'fails'))
  await page.locator('#kvdQxLoginDevicesBtn').click()
  await page.getByText('Ezt most nem sikerült betölteni. Próbáld újra.').waitFor()
  await page.getByRole('button', { name: 'OK', exact: true }).click()
  // The page is not loaded again in between, so the second press itself has to ask for the script
  // once more.
  isMended = true
  await page.locator('#kvdQxLoginDevicesBtn').click()
  await page.locator('#kvdQxLoginDevicesModal').waitFor()
  await page.context().close()
})

test('a page that is older than the site is loaded anew for the press', async () => {
  let isReloaded = false
  const page = await openMenu(async () => (isReloaded ? 'arrives' : 'is of another release'))
  await page.locator('#kvdPelorixProfileOpenBtn').click()
  await page.getByText('Megújult a chat.').waitFor()
  isReloaded = true
  // Waiting begins together with the press; begun after it, the load could already be over.
  await Promise.all([page.waitForEvent('load'), page.getByRole('button', { name: 'OK', exact: true }).click()])
  await menuTab(page).click()
  await page.locator('#kvdPelorixProfileOpenBtn').click()
  await page.locator('#kvdPelorixProfileModal').waitFor()
  await page.context().close()
})

test('without a network the second script comes from the device, like the first', async () => {
  const page = await openMenu()
  // The site may go down only once the page lies in the cache, or the reload would find nothing.
  await until(() => page.evaluate(async () => Boolean(await caches.match('/chat/kvd-pelorix-last-shell-chat'))))
  await site.kill()
  await page.reload()
  await menuTab(page).click()
  await page.locator('#kvdPelorixProfileOpenBtn').click()
  await page.locator('#kvdPelorixProfileModal').waitFor()
  await site.restart()
  await page.context().close()
})

test('every button that only the second script hears waits for it', async () => {
  const whole = await openMenu(async () => 'arrives')
  // Takes effect from the next load on and runs before the page's own scripts, hence the reload.
  await whole.addInitScript(noteHeardButtons)
  await whole.reload()
  const heardLate = () => whole.evaluate(() => (window as unknown as { heardLate(): string[] }).heardLate())
  // This button stands for the rest: once it is heard, the second script has begun to attach its
  // listeners.
  await until(async () => (await heardLate()).includes('kvdPelorixProfileOpenBtn'))
  const late = await heardLate()
  await whole.context().close()

  // A promise that is never resolved: the second script stays away for as long as this page lives.
  const half = await openMenu(() => new Promise(() => {}))
  const vain = await half.evaluate((ids) => {
    const press = () => new MouseEvent('click', { bubbles: true, cancelable: true })
    // `dispatchEvent` gives false when a listener has called `preventDefault`, which shows that
    // the press was taken. The ids that remain are those of buttons pressed in vain. The event
    // bubbles, so a listener further up can take it.
    return ids.filter((id) => document.getElementById(id)!.dispatchEvent(press()))
  }, late)
  expect(vain).toEqual([])
  await half.context().close()
})

/** Notes which buttons outside dialogs somebody listens to only once the second script has come. */
function noteHeardButtons(): void {
  const early = new Set<string>()
  const late = new Set<string>()
  const add = EventTarget.prototype.addEventListener
  EventTarget.prototype.addEventListener = function (this: EventTarget, type: string, ...rest: [never, never]) {
    if (type === 'click' && this instanceof HTMLButtonElement && this.id) {
      // The script's element in the document is the sign that the second script has been asked
      // for; listeners added from then on count as late.
      const isLate = document.querySelector('script[src*="later.js"]') !== null
      // Only the second script opens these.
      const layers = '[id$="Modal"], #kvdPelorixMsgOverlay, #kvdPelorixReminderPanel'
      const isInside = this.closest(`${layers}, #kvdPelorixVoicePreview, #kvdPelorixVoiceSheet`) !== null
      if (!isInside) (isLate ? late : early).add(this.id)
    }
    // The listener is still attached as asked, so the page works as usual while it is watched.
    add.call(this, type, ...rest)
  }
  // A button heard both early and late is left out, since it already answers without the second
  // script.
  Object.assign(window, { heardLate: () => [...late].filter((id) => !early.has(id)) })
}
