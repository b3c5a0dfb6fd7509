/** Notifications by the phone app: the site learns its push token, and the menu's entry tells how things stand. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { $, publish } from '../../src/core/page.ts'
import { kvdQxSaveNativeFcmToken } from '../../src/notify/android-push-token.ts'
import { installAndroidPush, kvdQxAndroidPushRefreshButtonV769 } from '../../src/notify/android-push.ts'
import { site, startPage } from './fixtures.ts'
import { expectFailures } from './setup.ts'

const allWell = 'perm=1;appnotify=1;channel=1;token=1;battery=0;bgrestrict=0;watch=ok'
const goodSite = { ok: true, native_count: 1, native_enabled: 1, service_account_exists: 1 }

/** What the app answers, and what it was asked for that a member would notice. */
let app: Record<string, (value?: string) => string | void>
let asked: string[]
let tokens = 0
/**
 * The counter isn't reset between tests, so a token remembered as sent in one test can't silence a
 * request in the next. Each has 40 characters: the first is 39 times 't' and then '1'.
 */
const newToken = () => String(++tokens).padStart(40, 't')

beforeEach(() => {
  startPage()
  asked = []
  // Makes a function that only writes down its name, so that `asked` shows which screens were
  // opened and in what order.
  const note = (step: string) => () => void asked.push(step)
  const token = newToken()
  app = {
    getFcmToken: () => token,
    getPushDebug: () => allWell,
    requestNotificationPermission: note('permission'),
    openNotificationSettings: note('settings'),
    openChannelNotificationSettings: note('channel'),
    showLocalTestNotification: () => 'megjelent',
  }
  // The same object stays published, so a test can replace one of its functions later and the next
  // press meets the new one.
  publish('PelorixNative', app)
  publish('kvdQxChatIsNativeAndroidApp', () => true)
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Mozilla/5.0 (Linux; Android 14; wv) PelorixNative/1.0')
  site.answer('native_fcm_subscribe', { ok: true, stored: 1 })
  site.answer('native_fcm_diag', goodSite)
  site.answer('native_fcm_test', { ok: true, sent: 1 })
})

// The globals and the spied user agent outlive a test, so both are put back here, as is the clock.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  const globals = ['KVDNativePushBridge', 'PelorixNative', 'kvdQxChatIsNativeAndroidApp', '__PELORIX_NATIVE_FCM_TOKEN']
  for (const name of [...globals, '__PELORIX_NATIVE_FCM_ONLY']) publish(name, undefined)
})

const says = () => {
  const { textContent, classList } = $('kvdPelorixAndroidPushBtn')!
  return `${textContent!.trim()}${classList.contains('is-on') ? ' (on)' : ''}`
}
const dialog = () => document.querySelector('.kvdPelorixDialogBody')?.textContent ?? ''

test('a token is sent once for all who ask, soon again after a failure, and after hours in any case', async () => {
  // Only the date is false; promises and timers run as usual. `later` therefore moves the clock
  // without setting anything off.
  vi.useFakeTimers({ toFake: ['Date'] })
  const later = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)
  const requests = () => site.asked('native_fcm_subscribe').length
  // With its first character cut off, the token has 39 and is refused on the device: the count of
  // 1 further down shows that no request was made for it.
  expect(await kvdQxSaveNativeFcmToken(newToken().slice(1))).toMatchObject({ err: 'bad_token' })

  site.answer('native_fcm_subscribe', { ok: false, err: 'db_busy' })
  const token = newToken()
  // Both calls start before either has an answer, so they share one request and one failure.
  const both = await Promise.all([kvdQxSaveNativeFcmToken(token), kvdQxSaveNativeFcmToken(token)])
  expect(both).toMatchObject([{ err: 'db_busy' }, { err: 'db_busy' }])
  // After 14 seconds the failure still holds back a new attempt; 2 seconds later, at 16, the
  // second request goes out.
  later(14)
  await kvdQxSaveNativeFcmToken(token)
  expect(requests()).toBe(1)

  site.answer('native_fcm_subscribe', { ok: true, stored: 1 })
  later(2)
  await kvdQxSaveNativeFcmToken(token)
  later(5 * 3600)
  // Five hours after the success the earlier answer is given again without a request, so the count
  // stays at 2.
  expect(await kvdQxSaveNativeFcmToken(token)).toMatchObject({ stored: 1 })
  expect(requests()).toBe(2)
  // Six hours after the success the same token is sent once more, and a new token goes at once
  // whatever the clock says: 2 + 1 + 1 = 4.
  later(3600)
  await kvdQxSaveNativeFcmToken(token)
  await kvdQxSaveNativeFcmToken(newToken())
  expect(requests()).toBe(4)
  expect(site.asked('native_fcm_subscribe')[0]!.body).toMatchObject({ token, platform: 'android' })
})

test('a press walks through the whole way and tells of it; without one the entry alone does', async () => {
  // Without the argument it only looks: no settings are opened and no test message is requested.
  await kvdQxAndroidPushRefreshButtonV769()
  expect([says(), asked, site.asked('native_fcm_test')]).toEqual(['Android push: bekapcsolva ✓ (on)', [], []])

  // The bridge for notifications goes first; the next one helps out when it fails.
  expectFailures()
  publish('KVDNativePushBridge', {
    showLocalTestNotification() {
      throw new Error('old app')
    },
  })
  // These feed the two last lines of the dialog, the one on the last sending and the one on the
  // last event.
  const rows = [{ last_http_code: 200, last_error: '', last_send_at: 5 }]
  site.answer('native_fcm_diag', { ...goodSite, rows, events: [{ event: 'local', http_code: 200, detail: 'Pelorix' }] })
  await kvdQxAndroidPushRefreshButtonV769(true)
  expect(says()).toBe('Android push: bekapcsolva ✓ (on)')
  // The backslash at the end of the line joins it to the next, so the whole state is one line in
  // the dialog. The battery's 0 is shown as AKTÍV, yet it doesn't keep the entry from being on.
  expect(dialog()).toContain(`Android push beállítás:

Android engedély: OK · App értesítés: OK · Csatorna: OK · FCM token: OK · Akkukorlát: AKTÍV · Háttér: OK · \
Vészellenőrzés: OK · Szerver tokenek: 1 · Service account: OK · FCM motor: OK
Helyi értesítés: megjelent
FCM próba küldés: sent=1
Utolsó Google küldés: HTTP 200 · OK · idő=5
Utolsó láncesemény: local · HTTP 200 · Pelorix

A V123`)
})

test('whatever is missing on the way is told, and nothing is called working', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  const press = async (tap = true) => {
    // Not awaited at once: the walk waits on timers that run only when the clock is moved, so
    // awaiting it first would hang. The 9 seconds must cover all of its waits.
    const done = kvdQxAndroidPushRefreshButtonV769(tap)
    await vi.advanceTimersByTimeAsync(9000)
    await done
    return says()
  }
  site.answer('native_fcm_test', { ok: false, err: 'not_sent' })
  expect(await press()).toBe('Android push: lánc hiba')
  expect(dialog()).toContain('FCM próba küldés: hiba: ismeretlen (not_sent)')
  // Put right again, so that each following case fails only by its own missing piece.
  site.answer('native_fcm_test', { ok: true, sent: 1 })

  app.getPushDebug = () => allWell.replace('channel=1', 'channel=0')
  // The press is awaited before `asked` is read. The list isn't emptied between presses, which is
  // why the next expectation still begins with 'channel'.
  expect([await press(), asked]).toEqual(['Android push: lánc hiba', ['channel']])
  app.getPushDebug = () => allWell.replace('perm=1', 'perm=0')
  // The debug string still says perm=0 after the permission was asked for, so the settings are
  // opened as well.
  expect([await press(), asked]).toEqual(['Android push: lánc hiba', ['channel', 'permission', 'settings']])
  app.getPushDebug = () => allWell

  site.answer('native_fcm_subscribe', { ok: false, err: 'db_busy' })
  // A new token is needed here: the former one was saved by the earlier presses and wouldn't be
  // sent again for hours, so the failing answer wouldn't be met.
  const token = newToken()
  app.getFcmToken = () => token
  expect(await press()).toBe('Android push: szerver mentés hiba')
  expect(dialog()).toContain(
    'Hiba: a szerver most túlterhelt, próbáld újra egy kicsit később (db_busy)\nAndroid engedély: OK',
  )

  // The global, the app's answer and the debug string are all emptied, so that no source speaks of
  // a token any more.
  publish('__PELORIX_NATIVE_FCM_TOKEN', undefined)
  app.getFcmToken = () => ''
  app.getPushDebug = () => ''
  expect(await press()).toBe('Android push: nincs FCM token')
  expect(dialog()).toContain('Állapot: FCM token: HIÁNYZIK\n')
  // Without a press the entry words the same state differently, and nothing is opened.
  expect(await press(false)).toBe('Android push: token hiányzik')

  publish('PelorixNative', undefined)
  expect(await press()).toBe('Android push: nincs natív bridge')
})

test('a token that comes late is saved; in a browser the entry only points to the app', async () => {
  // Timers set during the installation belong to the false clock and don't fire once the real one
  // is back. The token can then be saved only because of the event.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  installAndroidPush()
  vi.useRealTimers()
  const token = newToken()
  publish('__PELORIX_NATIVE_FCM_TOKEN', token)
  dispatchEvent(new CustomEvent('PelorixNativePushToken', { detail: { token } }))
  await vi.waitFor(() => expect(site.asked('native_fcm_subscribe').at(-1)?.body).toMatchObject({ token }))

  publish('kvdQxChatIsNativeAndroidApp', () => false)
  $('kvdPelorixAndroidPushBtn')!.click()
  expect(says()).toBe('Android push: csak az appban (FCM)')
  expect(dialog()).toContain('Nyisd meg az Pelorix Android appot')
})
