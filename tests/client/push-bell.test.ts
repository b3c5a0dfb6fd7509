/** The way to notifications while the chat is closed: the menu's bell, and what looks after a subscription. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installPushReconciler } from '../../site/page/modules/push-reconciler.ts'
import { $, publish } from '../../src/core/page.ts'
import { installPushBell, kvdQxPushHumanError, kvdQxPushRefreshButton } from '../../src/notify/push-bell.ts'
import { installPushUpkeep } from '../../src/notify/push-upkeep.ts'
import { kvdQxPushRegister, kvdQxPushSaveExistingSubscription } from '../../src/notify/web-push.ts'
import { site, startPage } from './fixtures.ts'
import { followPage } from './rooms.ts'

const key = 'BCVxsr7N_eNgVRqvHtD0zTZsEc6-VV-JvLexhqUzORcxaOzi6-AYWXvTBHm4bjyPjs7Vd8pZGH6SRpkNtoIAiw4'

/** The browser's part: what it has subscribed to, what it answers, and what it was asked in which order. */
const browser = {
  permission: 'default' as NotificationPermission,
  answer: 'granted' as NotificationPermission,
  subscription: null as ReturnType<typeof subscription> | null,
  refusal: null as Error | null,
  steps: [] as string[],
}

function subscription(endpoint: string) {
  return {
    endpoint,
    toJSON: () => ({ endpoint, keys: {} }),
    async unsubscribe() {
      browser.steps.push(`unsubscribe ${endpoint}`)
      // A later getSubscription then finds nothing, as in a browser that has let its subscription
      // go.
      browser.subscription = null
      return true
    },
  }
}

const pushManager = {
  getSubscription: async () => browser.subscription,
  async subscribe({ applicationServerKey }: { applicationServerKey: Uint8Array }) {
    // The key is served as text but has to arrive here as bytes; the recorded length shows that it
    // was converted. The step is noted before a refusal is thrown, so failed tries are recorded
    // too.
    browser.steps.push(`subscribe ${applicationServerKey.length}`)
    if (browser.refusal) throw browser.refusal
    return (browser.subscription = subscription('https://push/new'))
  },
}

beforeEach(() => {
  startPage()
  // The object is filled again and not replaced, because pushManager and the Notification below
  // read from this very one.
  Object.assign(browser, { permission: 'default', answer: 'granted', subscription: null, refusal: null, steps: [] })
  const registration = { pushManager, update: async () => {} } as never
  // The three ways to reach a service worker give the same registration, so it does not matter
  // which one the code takes.
  vi.spyOn(navigator.serviceWorker, 'ready', 'get').mockResolvedValue(registration)
  vi.spyOn(navigator.serviceWorker, 'getRegistration').mockResolvedValue(registration)
  vi.spyOn(navigator.serviceWorker, 'getRegistrations').mockResolvedValue([registration])
  vi.stubGlobal('Notification', {
    // A getter, so that an answer given by requestPermission, or a value set in the middle of a
    // case, is seen at the next look.
    get permission() {
      return browser.permission
    },
    async requestPermission() {
      browser.steps.push('ask')
      return (browser.permission = browser.answer)
    },
  })
  installPushReconciler()
  followPage()
  // A function and not a plain answer, so that the question for the key takes its place in the
  // order of the browser's steps.
  site.answer('push_vapid_public', () => {
    browser.steps.push('key')
    return { ok: true, publicKey: key, web_enabled: 1 }
  })
  site.answer('push_subscribe', { ok: true, stored: 1 })
  site.answer('push_test', { ok: true, sent: 1 })
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // A published key saves the question to the server, as the iPhone case shows, so it must not
  // last into the next case.
  publish('__kvdPelorixVapidPublicKey', undefined)
})

function onDevice(userAgent: string, standalone = false): void {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(userAgent)
  // Every media query gets the same answer, whatever it asks for.
  vi.spyOn(window, 'matchMedia').mockImplementation((query) => ({ matches: standalone, media: query }) as never)
}

/** Without its first look around, which would come during the next test. */
function installBell(): void {
  // Only setTimeout is faked, and only during the install: the look around is planned on a clock
  // that nobody moves and so never comes, while later timers are real.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  installPushBell()
  vi.useRealTimers()
}

const bell = () => $('kvdPelorixPushBtn')!
const says = () => `${bell().textContent!.trim()}${bell().classList.contains('is-on') ? ' (on)' : ''}`
const sent = (action: string) => site.asked(action).map(({ body }) => body)

test('a tap subscribes, lets the server try, and only then says so', async () => {
  installBell()
  expect(says()).toBe('Web push: ellenőrzés...')
  site.answer('push_status', { ok: true, web_can_subscribe: 1, web_enabled: 1, enabled: 0, count: 0 })
  await kvdQxPushRefreshButton()
  // Looking at the status must not ask for permission or subscribe; that is left to the tap.
  expect([says(), browser.steps]).toEqual(['Web push: koppints a bekapcsoláshoz', []])

  bell().click()
  // The second click falls into the work of the first and is ignored, so each step below appears
  // once.
  bell().click()
  await vi.waitFor(() => expect(says()).toBe('Web push: bekapcsolva ✓ (on)'))
  // Permission is asked for before the key is fetched, since browsers may want the question to
  // come straight from the member's tap.
  expect(browser.steps).toEqual(['ask', 'key', 'subscribe 65'])
  expect(sent('push_subscribe')).toMatchObject([
    { sub: { endpoint: 'https://push/new', keys: {} }, reason: 'web_push_register' },
  ])
  expect(bell().title).toBe('Web push: bekapcsolva ✓')

  // The subscription is kept; what the server could not send is no success.
  site.answer('push_test', { ok: true, sent: 0 })
  // The button ignores taps while it is busy, so the next one has to wait for this.
  await vi.waitFor(() => expect(bell().ariaDisabled).toBe('false'))
  bell().click()
  await vi.waitFor(() => expect(says()).toBe('Web push: mentve ✓ küldés szerveren ellenőrizendő'))
  // The second tap added only the key: permission was already granted and the existing
  // subscription was used again.
  expect(browser.steps).toEqual(['ask', 'key', 'subscribe 65', 'key'])

  await kvdQxPushRefreshButton()
  // The server's status still says enabled 0, but the browser holds a subscription. The refresh
  // sends it again and reports it as switched on.
  expect(says()).toBe('Web push: bekapcsolva ✓ (on)')
  // The page's upkeep comes a moment later.
  expect(await kvdQxPushSaveExistingSubscription('ios_load_reconcile')).toMatchObject({ ok: true })
  // The upkeep was told ok, yet its own reason does not appear: the refresh had just saved this
  // subscription, and it was not sent twice.
  expect(sent('push_subscribe').at(-1)).toMatchObject({ reason: 'web_menu_refresh_selfheal' })
})

test('what stands in the way is told in words', async () => {
  installBell()
  const tap = async (text: string) => {
    // A tap on a busy button would be lost, and the wait below would then look for a text that
    // never comes.
    await vi.waitFor(() => expect(bell().ariaDisabled).not.toBe('true'))
    bell().click()
    await vi.waitFor(() => expect(says()).toBe(`Web push: ${text}`))
  }
  // The browser's refusal also sets the permission to denied, which is why the next step sets it
  // to granted by hand.
  browser.answer = 'denied'
  await tap('böngészőben tiltva')
  browser.permission = 'granted'
  browser.refusal = new DOMException('Not now', 'NotAllowedError')
  await tap('nincs engedély')
  browser.refusal = null
  // An ok alone is not enough; stored 0 means that the server kept nothing.
  site.answer('push_subscribe', { ok: true, stored: 0 })
  await tap('feliratkozás mentése nem sikerült')
  site.answer('push_vapid_public', { ok: false, err: 'push_not_configured' })
  await tap('web VAPID kulcs hiányzik a szerveren')
  // None of the four failures got as far as letting the server try a message.
  expect(sent('push_test')).toEqual([])
  expect(['Invalid applicationServerKey', 'service_worker_unavailable', ''].map(kvdQxPushHumanError)).toEqual([
    'hibás VAPID public key',
    'nem ment (service_worker_unavailable)',
    'nem ment',
  ])
})

test('an iPhone subscribes as an installed app only, and anew with every tap', async () => {
  onDevice('Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)')
  installBell()
  await kvdQxPushRefreshButton()
  expect(says()).toBe('iPhone push: nyisd meg a Főképernyőről')
  bell().click()
  await vi.waitFor(() => expect(says()).toBe('iPhone push: csak Főképernyőről indított web appként működik'))
  const dialog = document.querySelector('.kvdPelorixDialogBody')!
  expect(dialog.textContent).toContain('Főképernyőhöz adás')
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()

  onDevice('Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)', true)
  publish('__kvdPelorixVapidPublicKey', key)
  // An older subscription is already there. On an iPhone it is not used again, as it is in the
  // browser case above, but given up before a new one is made.
  browser.subscription = subscription('https://push/old')
  site.answer('push_test', { ok: true, sent: 0, web_last_status: 403 })
  await vi.waitFor(() => expect(bell().ariaDisabled).toBe('false'))
  bell().click()
  await vi.waitFor(() => expect(says()).toBe('iPhone push: küldési hiba HTTP 403'))
  // There is no key step, because the key was published on the page beforehand.
  expect(browser.steps).toEqual(['ask', 'unsubscribe https://push/old', 'subscribe 65'])
  const reason = 'ios_force_fresh_subscription'
  expect(sent('push_unsubscribe')).toMatchObject([{ endpoint: 'https://push/old', reason }])
  expect(sent('push_subscribe')).toMatchObject([{ reason }])
  // The trial goes only to the new endpoint, so the 403 tells about the subscription just made.
  expect(sent('push_test')).toMatchObject([{ web_only: 1, endpoint: 'https://push/new' }])
})

test('on Android the app brings the notifications: the browser gives its subscription up', async () => {
  onDevice('Mozilla/5.0 (Linux; Android 15; Pixel 8) Chrome/140')
  browser.permission = 'granted'
  browser.subscription = subscription('https://push/old')
  // Permission and a subscription are both there, and still nothing is saved: the old one is ended
  // in the browser and reported to the server.
  expect(await kvdQxPushSaveExistingSubscription()).toEqual({ ok: false, err: 'android_web_push_disabled' })
  expect(browser.steps).toEqual(['unsubscribe https://push/old'])
  expect(sent('push_unsubscribe')).toMatchObject([{ reason: 'existing_web_push_blocked' }])
  publish('PelorixNative', {})
  expect(await kvdQxPushRegister(true)).toEqual({ ok: false, err: 'native_fcm_only' })
  // These globals belong to the page and would make the next case look like the app.
  publish('PelorixNative', undefined)
  publish('__PELORIX_NATIVE_FCM_ONLY', undefined)
  expect(sent('push_subscribe')).toEqual([])
})

test('a lost subscription is made again without the member, once for many reasons', async () => {
  // performance is faked together with the timers, so that time measured by it moves along when
  // the clock is advanced.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  installPushUpkeep()
  // Three events arrive at the same moment, as when a page comes back to the front; 1.6 seconds
  // are enough for the single look that follows them.
  const wakeUp = async () => {
    for (const event of ['pageshow', 'pageshow']) window.dispatchEvent(new Event(event))
    document.dispatchEvent(new Event('visibilitychange'))
    await vi.advanceTimersByTimeAsync(1600)
  }
  const saved = (count: number) => vi.waitFor(() => expect(sent('push_subscribe')).toHaveLength(count))
  await wakeUp()
  // Without permission the upkeep keeps quiet: it neither asks the member nor sends a request.
  expect([site.requests, browser.steps]).toEqual([[], []])

  browser.permission = 'granted'
  await wakeUp()
  await saved(1)
  // No ask step, since permission was granted before; only a tap may bring up that question.
  expect(browser.steps).toEqual(['key', 'subscribe 65'])
  await vi.waitFor(() => expect(says()).toBe('Web push: bekapcsolva ✓ (on)'))

  await wakeUp()
  browser.subscription = subscription('https://push/renewed')
  window.dispatchEvent(new Event('online'))
  await saved(2)
  // The wake-up with an unchanged subscription added no request. The new endpoint did, under the
  // reason of the event that led to it.
  expect(sent('push_subscribe').map(({ reason }) => reason)).toEqual(['web_push_register', 'ios_online_reconcile'])
})
