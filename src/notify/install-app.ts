/**
 * The chat as an app of its own, installed by the browser. Most browsers offer it once, and the offer is kept until the
 * member presses the menu's button; the others get told where their browser has it.
 */
import { sinceMs } from '../core/clock.ts'
import { pageSaysApp } from '../core/device/android-app.ts'
import { kvdPelorixIsIOS, kvdPelorixIsStandalone } from '../core/device/device-platform.ts'
import { guardAsync } from '../core/guard.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { $, pageGlobal, publish } from '../core/page.ts'
import { trimmed } from '../core/text.ts'
import { ensureWorker } from './web-push.ts'

interface InstallOffer extends Event {
  prompt(): Promise<unknown>
  userChoice: Promise<unknown>
}

const repeatMs = 5000
const offerName = '__kvdPelorixInstallPrompt'

const onIos =
  'iPhone/iPad: Safari → Megosztás ikon → Főképernyőhöz adás. Ezt az Apple nem engedi egy gombból felugrasztani.'
const onAndroid =
  'Android: nyomd meg újra a Chat telepítése gombot, vagy Chrome menü ⋮ → App telepítése / Hozzáadás a kezdőképernyőhöz. Ha régi hibás telepítés maradt bent, töröld az előző Pelorix ikont és frissítsd az oldalt.'
const onDesktop =
  'Chrome/Edge PC: címsor jobb oldalán telepítés ikon, vagy böngésző menü ⋮ → Telepítés / App telepítése.'
const afterUpdate =
  ' Ha most frissítetted a fájlt, nyomj egy frissítést, utána a gomb már elkapja a Chrome telepítő ablakát.'

/** When the worker was registered last, by the page or here. */
let kvdPelorixLastRegisterAtV707 = 0

/** The page holds the offer, since it often comes before the client. */
const offer = (): InstallOffer | undefined => pageGlobal<InstallOffer | null>(offerName) ?? undefined

export function installInstallButton(): void {
  kvdPelorixLastRegisterAtV707 = pageGlobal<number>('__kvdPelorixSwRegisterStartedAtV707') ?? 0
  addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    publish(offerName, event)
    kvdPelorixSetInstallHelp('')
    kvdPelorixRefreshInstallBtn()
  })
  addEventListener('appinstalled', () => {
    publish(offerName, null)
    publish('__kvdPelorixInstalled', true)
    kvdPelorixSetInstallHelp('')
    kvdPelorixRefreshInstallBtn()
  })
  addEventListener('kvd-pelorix-install-state', kvdPelorixRefreshInstallBtn)
  $('kvdPelorixInstallBtn')?.addEventListener('click', (click) => void press(click))
  kvdPelorixRefreshInstallBtn()
  if ('serviceWorker' in navigator && !pageSaysApp()) {
    void kvdPelorixRegisterInstallSw().then(kvdPelorixRefreshInstallBtn)
  }
}

function kvdPelorixSetInstallHelp(text: string): void {
  const help = $('kvdPelorixInstallHelp')
  if (!help) return
  help.textContent = text.trim()
  help.hidden = !text.trim()
  help.classList.toggle('show', !help.hidden)
}

function kvdPelorixInstallHelpText(): string {
  if (kvdPelorixIsIOS()) return onIos
  return /android/i.test(navigator.userAgent) ? onAndroid : onDesktop
}

/** Answers true once the service worker is ready, false when there can be none, nothing when there is none yet. */
async function kvdPelorixRegisterInstallSw(force = false): Promise<boolean | undefined> {
  if (pageSaysApp()) return noWorker('native_app_no_service_worker')
  if (!('serviceWorker' in navigator)) return noWorker('service_worker_unsupported')
  if (pageGlobal('__kvdPelorixSwReady') === true && !force) return true
  try {
    const isRunning = !force && sinceMs(kvdPelorixLastRegisterAtV707) < repeatMs
    if (!isRunning) {
      kvdPelorixLastRegisterAtV707 = Date.now()
      if (!(await ensureWorker(force))) return undefined
    }
    await navigator.serviceWorker.ready
    publish('__kvdPelorixSwReady', true)
    publish('__kvdPelorixSwError', '')
    return true
  } catch (failure) {
    return noWorker(trimmed((failure as Error).message || failure))
  }
}

function noWorker(problem: string): false {
  publish('__kvdPelorixSwReady', false)
  publish('__kvdPelorixSwError', problem)
  return false
}

function kvdPelorixRefreshInstallBtn(): void {
  const button = $('kvdPelorixInstallBtn')
  const label = button?.querySelector('.kvdPelorixBtnLabel')
  if (!button || !label || pageSaysApp()) return
  const isInstalled = kvdPelorixIsStandalone()
  button.classList.toggle('is-on', isInstalled)
  button.classList.toggle('is-unavailable', !isInstalled && !offer())
  if (isInstalled) {
    button.title = 'Pelorix már telepített módban fut'
    button.ariaLabel = 'Pelorix már telepítve'
    label.textContent = 'Telepítve'
    return kvdPelorixSetInstallHelp('')
  }
  button.title = offer() ? 'Pelorix telepítése most' : kvdPelorixInstallHelpText()
  button.ariaLabel = 'Pelorix telepítése'
  label.textContent = offer() ? 'Telepítés indítása' : 'Chat telepítése'
}

async function press(click: Event): Promise<void> {
  click.preventDefault()
  click.stopPropagation()
  if (kvdPelorixIsStandalone()) return kvdPelorixRefreshInstallBtn()
  kvdPelorixSetInstallHelp('')
  await kvdPelorixRegisterInstallSw(true)
  const held = offer()
  if (!held) return explain()
  // It is good for one question.
  publish(offerName, null)
  $('kvdPelorixInstallBtn')!.querySelector('.kvdPelorixBtnLabel')!.textContent = 'Telepítés...'
  await guardAsync(async () => {
    await held.prompt()
    await held.userChoice
  })
  kvdPelorixRefreshInstallBtn()
}

function explain(): void {
  kvdPelorixRefreshInstallBtn()
  // The browser's own words, which are English.
  const problem = trimmed(pageGlobal('__kvdPelorixSwError'))
  const isReady = pageGlobal('__kvdPelorixSwReady') === true
  const help =
    kvdPelorixInstallHelpText() +
    (problem ? ' SW hiba: a böngésző nem indította el a háttérprogramot.' : isReady ? afterUpdate : '')
  kvdPelorixSetInstallHelp(help)
  void kvdAlert(help)
}
