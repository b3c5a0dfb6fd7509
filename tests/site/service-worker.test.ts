import { copyFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { startSite, until, type TestSite } from './server.ts'

let site: TestSite
let browser: Browser
let context: BrowserContext
let page: Page

beforeAll(async () => {
  site = await startSite()
  browser = await chromium.launch({ executablePath: process.env.CHROMIUM })
})

afterAll(async () => {
  await browser?.close()
  await site?.stop()
})

beforeEach(async () => {
  context = await browser.newContext({ viewport: { width: 412, height: 892 } })
  page = await context.newPage()
})

afterEach(() => context.close())

async function openChat(name = 'Anna'): Promise<void> {
  const { cookie } = await site.signIn(name)
  const [key = '', value = ''] = cookie.split('=')
  await context.addCookies([{ name: key, value, url: site.address }])
  await page.goto(`${site.address}/chat/`)
}

/** Paths of everything that the worker has stored. */
const stored = (): Promise<string[]> =>
  page.evaluate(async () => {
    const caches = await Promise.all((await window.caches.keys()).map((name) => window.caches.open(name)))
    const requests = await Promise.all(caches.map((cache) => cache.keys()))
    return requests.flat().map(({ url }) => new URL(url).pathname)
  })

const chatPageStored = async (): Promise<boolean> => (await stored()).some((path) => path.includes('last-shell'))

const tellWorker = (message: Record<string, unknown>): Promise<void> =>
  page.evaluate(async (message) => (await navigator.serviceWorker.ready).active?.postMessage(message), message)

test('one visit is enough to open the chat without a network, with the pictures that it asked for', async () => {
  await openChat()
  await until(chatPageStored)
  const [portrait = ''] = readdirSync('art/portraits')
  copyFileSync(`art/portraits/${portrait}`, join(site.dataFolder, 'avatars', portrait))
  const avatar = `/chat/pelorix_avatars/${portrait}?kvdav=v721-offline-r1`
  await tellWorker({ type: 'KVD_QXCHAT_CACHE_AVATARS_V721', urls: [avatar, '/chat/?api=state'] })
  await until(async () => (await stored()).includes(`/chat/pelorix_avatars/${portrait}`))

  await site.kill()
  await page.reload()
  expect(await page.locator('#kvdPelorixPanel').getAttribute('data-admin-name')).toBe('Anna')
  expect(await page.evaluate(() => 'KVDPelorixConversationClear' in window)).toBe(true)
  const status = (path: string) => page.evaluate((path) => fetch(path).then(({ status }) => status), path)
  expect(await status(avatar)).toBe(200)
  await expect(status('/chat/?api=state')).rejects.toThrow()
  await site.restart()
})

test('what the device has and can not read comes from the site', async () => {
  await openChat()
  await until(chatPageStored)
  await context.serviceWorkers()[0]!.evaluate(() => {
    CacheStorage.prototype.match = () => Promise.reject(new DOMException('Unexpected internal error', 'UnknownError'))
  })
  await page.reload()
  expect(await page.evaluate(() => 'KVDPelorixConversationClear' in window)).toBe(true)
})

test('calls of the interface do not wait for a sleeping worker', async () => {
  await openChat()
  await until(chatPageStored)
  // The chat itself would wake it.
  await page.goto(`${site.address}/chat/?pwa=manifest`)
  const tools = await context.newCDPSession(page)
  const states: string[] = []
  tools.on('ServiceWorker.workerVersionUpdated', ({ versions }) => {
    states.push(...versions.map(({ runningStatus }) => runningStatus))
  })
  await tools.send('ServiceWorker.enable')
  // Something else may still wake it at first.
  await until(async () => {
    // One that is just starting does not hear it.
    await until(async () => {
      await tools.send('ServiceWorker.stopAllWorkers')
      return states.at(-1) === 'stopped'
    })
    states.length = 0
    await page.evaluate(() => fetch('/chat/?api=ping').then((answer) => answer.text()))
    return !states.includes('starting')
  })
})

test('a new release leaves the one before it, and what belongs to others', async () => {
  const old = ['kvd-chat-sounds-v1', 'kvd-pelorix-cache-chat-web-1', 'kvd-pelorix-cache-chat-web-2']
  const names = () => page.evaluate(() => caches.keys())
  await page.goto(`${site.address}/chat/`)
  for (const name of old) await page.evaluate(async (name) => void (await caches.open(name)), name)
  await openChat()
  await until(async () => !(await names()).includes('kvd-pelorix-cache-chat-web-1'))
  expect(await chatPageStored()).toBe(true)
  expect(await names()).toEqual(expect.arrayContaining(['kvd-chat-sounds-v1', 'kvd-pelorix-cache-chat-web-2']))
})

test('what the site has of another release is never kept for the one that was asked for', async () => {
  await openChat()
  await until(() => page.evaluate(() => navigator.serviceWorker.controller !== null))
  const other = 'chat-web-000000000000'
  const answer = (path: string) => page.evaluate(async (path) => (await fetch(path)).ok, path)
  expect(await answer(`/assets/later.js?v=${other}`)).toBe(true)
  const [release = ''] = /chat-web-\w+/.exec(await page.content()) ?? []
  await answer(`/assets/login.css?v=${release}`)
  await until(async () => (await stored()).includes('/assets/login.css'))
  expect(await page.evaluate(() => caches.keys())).not.toContain(`kvd-pelorix-cache-${other}`)
})

test("a guest network's own page is kept for no file and no picture", async () => {
  await openChat()
  await until(chatPageStored)
  const [release = ''] = /chat-web-\w+/.exec(await page.content()) ?? []
  const addresses = [`/assets/login.css?v=${release}`, '/chat/pelorix_avatars/reka.jpg']
  const answers = () =>
    page.evaluate((all) => Promise.all(all.map(async (one) => (await fetch(one)).status)), addresses)
  await context.route('**/*', (route) => route.fulfill({ contentType: 'text/html', body: '<h1>Üdvözöljük!</h1>' }))
  expect(await answers()).toEqual([200, 200])
  await context.unroute('**/*')
  expect(await answers()).toEqual([200, 404])
  expect(await page.evaluate(async ([css = '']) => (await fetch(css)).headers.get('Content-Type'), addresses)).toMatch(
    'text/css',
  )
})

test('the login page is never stored, and removes the page of whoever was signed in before', async () => {
  await openChat()
  await until(chatPageStored)
  await context.clearCookies()
  await page.reload()
  expect(await page.locator('#kvdPelorixPanel').count()).toBe(0)
  await until(async () => !(await chatPageStored()))
  await site.kill()
  await expect(page.reload()).rejects.toThrow()
  await site.restart()
})

const remembered = () => page.evaluate(async () => (await caches.match('/chat/memory'))?.text())

test('a browser that has played the phone app shows notifications again', async () => {
  await openChat()
  await until(async () => {
    // This page, too, takes them back once, a little after its start.
    await tellWorker({ type: 'KVD_QXCHAT_NATIVE_FCM_ONLY', enabled: 1 })
    return (await remembered())?.includes('"nativeOnly":true')
  })
  await page.reload()
  await until(async () => (await remembered())?.includes('"nativeOnly":false'))
})

test('a push shows unless the conversation is on screen, and is gone once read', async () => {
  await context.grantPermissions(['notifications'], { origin: site.address })
  await openChat()
  const push = await pushService()
  const shown = () =>
    page.evaluate(async () => {
      const notifications = await (await navigator.serviceWorker.ready).getNotifications()
      return notifications.map(({ title, data }) => `${data.conversation_id} ${title}`).sort()
    })
  // The client in this page reports too; its messages must count as the older ones.
  const now = Date.now() + 60_000
  // The server sends none for muted ones: this mute has ended since.
  await tellWorker({ type: 'KVD_QXCHAT_CONVERSATION_MUTES_SYNC', conversation_ids: [6], ts: now })
  await tellWorker({ type: 'KVD_QXCHAT_CLIENT_STATE', activeConversation: 7, visible: true, ts: now })
  // Pushes come by another road and could overtake the page's messages.
  await until(async () => (await remembered())?.includes('"conversation":7'))

  const pushes = [
    { conversation_id: 6, title: 'első' },
    { conversation_id: 6, title: 'második' },
    { kind: 'call', conversation_id: 6, title: 'hívás', call: { call_id: 3 } },
    { kind: 'reminder', tag: 'reminder-1', title: 'emlékeztető' },
    { kind: 'sos', tag: 'sos-1', title: 'riasztás' },
    { conversation_id: 7, title: 'képernyőn' },
    { conversation_id: 8, message_id: 4, title: 'máshol olvasott' },
    { conversation_id: 9, message_id: 6, title: 'azóta érkezett' },
    { conversation_id: 10, message_id: 7, title: 'eredeti' },
    { conversation_id: 10, message_id: 7, title: 'javított', quiet: 1 },
    { kind: 'read', conversation_id: 8, message_id: 4 },
    { kind: 'read', conversation_id: 9, message_id: 5 },
  ]
  // Asked while one is about to show, the browser forgets that one: so ask once a last one, which shows nothing, is heard.
  const deliver = async (payloads: Record<string, unknown>[]) => {
    const heard = await hearOfPushes(payloads.length + 1)
    for (const payload of [...payloads, { kind: 'read', conversation_id: 8 }]) await push(payload)
    await heard()
  }
  await deliver(pushes)
  const rest = ['6 hívás', '0 emlékeztető', '0 riasztás']
  const showsOnly = (...titles: string[]) => expect.poll(shown, { timeout: 40_000 }).toEqual(titles.sort())
  await showsOnly(...rest, '10 javított', '6 második', '9 azóta érkezett')

  // A correction brings nothing back that was swept away, and is heard where it comes in the place of the message.
  const worker = context.serviceWorkers()[0]!
  await worker.evaluate(`registration.getNotifications().then((shown) => {
    const notification = shown.find(({ title }) => title === 'javított')
    notification.close()
    dispatchEvent(new NotificationEvent('notificationclose', { notification }))
  })`)
  await until(async () => (await remembered())?.includes('"10":7'))
  await deliver([
    { conversation_id: 10, message_id: 7, title: 'újra javított', quiet: 1 },
    { conversation_id: 11, message_id: 7, title: 'első szó', quiet: 1 },
  ])
  await showsOnly(...rest, '11 első szó', '6 második', '9 azóta érkezett')
  const silent = `registration.getNotifications().then((shown) => shown.filter(({ silent }) => silent).length)`
  expect(await worker.evaluate(silent)).toBe(0)
  await tellWorker({ type: 'KVD_QXCHAT_CLEAR_NOTIFICATIONS', conversation_id: 11 })
  await deliver([{ conversation_id: 10, message_id: 8, title: 'javított', quiet: 1 }])

  await tellWorker({ type: 'KVD_QXCHAT_CLEAR_NOTIFICATIONS', conversation_id: 6, conv_id: 6, chat_id: 6 })
  await showsOnly(...rest, '10 javított', '9 azóta érkezett')
  // A state that knows nothing yet of the newest one.
  for (const [newest, ...left] of [
    [6, '10 javított', '9 azóta érkezett'],
    [8, '9 azóta érkezett'],
  ] as const) {
    await tellWorker({ type: 'KVD_QXCHAT_UNREAD', conversation_ids: [9], newest })
    await showsOnly(...rest, ...left)
  }

  await deliver([
    { kind: 'local', tag: 'access-code', title: 'belépési kód' },
    { kind: 'signed_out', tag: 'signed-out', title: 'kijelentkeztetve' },
  ])
  await showsOnly('0 belépési kód', '0 kijelentkeztetve')
})

/** Answers a wait for the moment when the page has heard of so many pushes. */
async function hearOfPushes(count: number): Promise<() => Promise<unknown>> {
  const waiting = await page.evaluateHandle((count) => {
    const all = new Promise<void>((resolve) => {
      let heard = 0
      navigator.serviceWorker.addEventListener('message', () => ++heard === count && resolve())
    })
    return { all }
  }, count)
  return () => waiting.evaluate(({ all }) => all)
}

/** Stands in for the browser maker's push service. */
async function pushService(): Promise<(payload: Record<string, unknown>) => Promise<unknown>> {
  const protocol = await context.newCDPSession(page)
  let registrationId = ''
  protocol.on('ServiceWorker.workerRegistrationUpdated', ({ registrations }) => {
    registrationId = registrations.at(-1)?.registrationId ?? registrationId
  })
  await protocol.send('ServiceWorker.enable')
  await until(() => registrationId)
  return (payload) =>
    protocol.send('ServiceWorker.deliverPushMessage', {
      origin: site.address,
      registrationId,
      data: JSON.stringify(payload),
    })
}
