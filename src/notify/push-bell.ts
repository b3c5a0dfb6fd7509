/**
 * The menu's entry that says whether this browser brings notifications while the chat is closed. A press subscribes it
 * and lets the server send a first one.
 */
import { kvdPelorixIsIOS, kvdPelorixIsStandalone, kvdQxPushMenuPlatformV769 } from '../core/device/device-platform.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { $ } from '../core/page.ts'
import type { ApiResult } from '../core/records.ts'
import { num } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { canPush, kvdQxPushRegister, kvdQxPushSaveExistingSubscription } from './web-push.ts'

const firstCheckMs = 900

const notFromTab =
  'iPhone-on a push feliratkozás Safari böngészőfülből nem kérhető. Safari → Megosztás → Főképernyőhöz adás, majd az Pelorix ikonjáról nyisd meg és itt nyomd meg újra a Push feliratkozás gombot.'

/** The first that fits. */
const reasons: readonly [code: RegExp, text: string][] = [
  [/^ios_not_standalone$/, 'csak Főképernyőről indított web appként működik'],
  [/^unsupported$/, 'ezen a böngészőn nem támogatott'],
  [/^native_fcm_only$/, 'Android appban kizárólag a natív FCM használható'],
  [/^android_web_push_disabled$/, 'Androidon a Web Push le van tiltva; kizárólag az app natív FCM-je használható'],
  [/^permission_wait$/, 'engedélyre vár'],
  [/^permission_denied$/, 'böngészőben tiltva'],
  [/^(vapid_public_missing|push_not_configured)$/, 'web VAPID kulcs hiányzik a szerveren'],
  [/^bad_json$/, 'szerver válasz hibás'],
  [/^(login_required|session_expired|session_revoked)$/, 'jelentkezz be újra'],
  [/^save_failed$/, 'feliratkozás mentése nem sikerült'],
  [/^fetch_failed$/, 'nem éri el a szervert'],
  [/notallowed/i, 'nincs engedély'],
  [/invalid.*key|applicationserverkey/i, 'hibás VAPID public key'],
]

export const kvdQxPushHumanError = (err = ''): string =>
  reasons.find(([code]) => code.test(err))?.[1] ?? reasonOf({ err }, 'nem ment')

export function installPushBell(): void {
  const bell = $('kvdPelorixPushBtn')
  if (!bell) return
  say('ellenőrzés...')
  bell.addEventListener('click', (click) => void press(click, bell))
  setTimeout(() => void kvdQxPushRefreshButton(), firstCheckMs)
}

const showPushIsOn = (): void => say('bekapcsolva ✓', true)

function say(text: string, on = false): void {
  kvdQxSetPushButtonStateV769($('kvdPelorixPushBtn'), `${kvdPelorixIsIOS() ? 'iPhone' : 'Web'} push: ${text}`, on)
}

/** Also for the phone app's own entry beside this one. */
export function kvdQxSetPushButtonStateV769(button: HTMLElement | null, text: string, on: boolean): void {
  const label = button?.querySelector('.kvdPelorixBtnLabel')
  if (!button || !label) return
  button.classList.toggle('is-on', on)
  button.classList.toggle('is-warn', !on)
  if (button.title === text) return
  label.textContent = text
  button.title = text
  button.ariaLabel = text
}

/** Looks how things stand. It never asks for a permission. */
export async function kvdQxPushRefreshButton(): Promise<void> {
  if (!$('kvdPelorixPushBtn') || !kvdQxPushMenuPlatformV769().webPush) return
  const ios = kvdPelorixIsIOS()
  if (ios && !kvdPelorixIsStandalone()) return say('nyisd meg a Főképernyőről')
  if (!canPush()) return say(ios ? 'ezen a rendszeren nem támogatott' : 'ezen a böngészőn nem támogatott')
  if (Notification.permission === 'denied') return say(ios ? 'értesítés tiltva' : 'böngészőben tiltva')
  const status: ApiResult = await api('push_status')
  if (status.ok && status.web_can_subscribe === 0) return say('VAPID kulcs hiányzik')
  if (Notification.permission === 'granted') {
    const saved = await kvdQxPushSaveExistingSubscription(
      ios ? 'ios_menu_refresh_selfheal' : 'web_menu_refresh_selfheal',
    )
    if (saved.ok) return showPushIsOn()
  }
  const isKnown = status.ok && (status.web_enabled === 1 || status.enabled === 1) && num(status.count) > 0
  if (isKnown) showPushIsOn()
  else say(ios ? 'koppints a feliratkozáshoz' : 'koppints a bekapcsoláshoz')
}

async function press(click: Event, bell: HTMLElement): Promise<void> {
  click.preventDefault()
  click.stopPropagation()
  if (!kvdQxPushMenuPlatformV769().webPush || bell.ariaDisabled === 'true') return
  bell.ariaDisabled = 'true'
  say('indítás...')
  await turnOn()
  bell.ariaDisabled = 'false'
}

async function turnOn(): Promise<void> {
  const { ok, err, endpoint = '' } = await kvdQxPushRegister(true)
  if (!ok) {
    say(kvdQxPushHumanError(err))
    if (err === 'ios_not_standalone') void kvdAlert(notFromTab)
    return
  }
  say('feliratkozás mentve ✓', true)
  const ios = kvdPelorixIsIOS()
  const test: ApiResult = await api('push_test', ios ? { web_only: 1, endpoint } : {})
  if (test.ok && num(test.sent) > 0) return showPushIsOn()
  if (!ios) return say('mentve ✓ küldés szerveren ellenőrizendő')
  const status = num(test.web_last_status)
  say(`küldési hiba${status > 0 ? ` HTTP ${status}` : test.err ? ` · ${reasonOf(test)}` : ''}`)
}
