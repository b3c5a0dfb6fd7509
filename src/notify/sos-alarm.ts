/**
 * Raises the SOS alarm, which reaches the owner at once, and then tells where this device is for as long as the page
 * lives. A member who has refused the position still gets the alarm out. Who may manage alarms ends them here, too.
 */
import { guard } from '../core/guard.ts'
import { alertUntilRead, kvdAlert, kvdConfirm, onDialogClosed } from '../core/layers/dialogs.ts'
import { $, isLaidOut, page, setText } from '../core/page.ts'
import type { Flag } from '../core/records.ts'
import { num } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { reloadState } from '../core/wire/state-refresh.ts'
import { api } from '../core/wire/transport.ts'
import { showNewAlarms } from './sos-news.ts'

const question =
  'Biztos megnyomod az SOS riasztást?\n\nHalvo azonnal push értesítést kap. Ha a telefon engedi a GPS-t, térképet nyit; ha Tazelál tiltva van, akkor is elküldi a vészjelzést.'

const stopped = 'SOS leállítva.'
/** The owner has no device that takes pushes, or none has taken this one. */
const callThem = 'Halvo telefonja nem kap értesítést. Hívd fel!'

const fixOptions = { enableHighAccuracy: true, maximumAge: 0, timeout: 12_000 }
const watchOptions = { enableHighAccuracy: true, maximumAge: 1000, timeout: 15_000 }
/** Some web views never answer. The browser's own limit begins when the member has decided, so this one is long. */
const longestSearchMs = 60_000
const reportEveryMs = 2000
const longestReason = 90

let isStarting = false
/** The alarm that was raised here last, 0 for none. */
let activeId = 0
let position: GeolocationPosition | undefined
let watch = 0
let reporting = 0

export function installSosAlarm(): void {
  $('kvdPelorixSosBtn')?.addEventListener('click', kvdStartSos)
  page.sosList?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLElement>('[data-sos-stop]')
    const id = button && num(button.dataset.sosStop)
    if (id) void kvdStopSos(id)
  })
  onDialogClosed(() => void showNewAlarms())
}

interface Started {
  id?: number
  unheard?: Flag
}

/** Whoever has closed the menu meanwhile reads it, too. */
function begin({ id, unheard }: Started, status: string, isBad = false): void {
  activeId = num(id)
  kvdSosStatus(unheard ? `SOS elküldve • ${callThem}` : status, isBad || unheard === 1)
  if (unheard) void alertUntilRead(callThem, { title: 'SOS elküldve' })
}

function kvdSosStatus(text: string, isBad = false): void {
  const line = $('kvdPelorixSosStatus')
  if (!line) return
  line.classList.toggle('is-bad', isBad)
  // Written anew with every report, the same words would be read out every two seconds.
  setText(line, text)
}

async function kvdStartSos(): Promise<void> {
  if (isStarting || (await kvdConfirm(question)) !== true || isStarting) return
  const button = $('kvdPelorixSosBtn')!
  isStarting = true
  button.ariaDisabled = 'true'
  const problem = await start()
  if (problem) fail(problem)
  isStarting = false
  button.ariaDisabled = 'false'
}

/** Whoever has left the menu meanwhile would take the silence for help on its way. */
function fail(problem: string): void {
  const title = 'SOS nem indult'
  kvdSosStatus(`${title}: ${problem}`, true)
  if (!isLaidOut($('kvdPelorixSosStatus'))) void alertUntilRead(problem, { title })
}

/** Answers why there is no alarm, '' when there is one. */
async function start(): Promise<string> {
  kvdSosStatus('GPS keresése… engedélyezd a helyzetet, ha kéri.')
  const found = await findPosition()
  if (!('coords' in found))
    return isRefusal(found) ? kvdSosStartWithoutGps(found.message) : (noFix[found.code] ?? found.message)
  position = found
  const answer = await api<Started>('sos_start', kvdSosPosPayload(found))
  if (!answer.ok) return reasonOf(answer, 'SOS indítás hiba')
  begin(answer, 'SOS elküldve • Halvo kapja • GPS frissül 2 mp-ként')
  kvdSosStartWatch()
  await reloadState()
  return ''
}

async function kvdSosStartWithoutGps(reason: string): Promise<string> {
  const answer = await api<Started>('sos_start', {
    gps_denied: 1,
    no_gps: 1,
    lat: 0,
    lon: 0,
    accuracy: 0,
    note: `GPS nincs engedélyezve Tazel/telefon oldalon: ${(reason || 'user denied').slice(0, longestReason)}`,
  })
  if (!answer.ok) return reasonOf(answer, 'SOS indítás hiba GPS nélkül')
  begin(answer, 'SOS elküldve Halvo-nak • GPS tiltva ezen a telefonon', true)
  await reloadState()
  return ''
}

interface Failure {
  code: number
  message: string
}

const noGps: Failure = { code: 0, message: 'A telefon/böngésző nem ad GPS-t.' }

/** What browsers say in English, by its code. */
const noFix: Record<number, string> = {
  2: 'A készülék most nem tudja, hol van.',
  3: 'A GPS nem talált helyet időben.',
}

function findPosition(): Promise<GeolocationPosition | Failure> {
  const { geolocation } = navigator
  if (!geolocation) return Promise.resolve(noGps)
  return new Promise((resolve) => {
    setTimeout(() => resolve(noGps), longestSearchMs)
    const isAsked = guard(() => {
      geolocation.getCurrentPosition(resolve, resolve, fixOptions)
      return true
    }, false)
    if (!isAsked) resolve(noGps)
  })
}

/** Web views tell a refusal by its code or only in words, in one language or the other. */
const isRefusal = ({ code, message }: Failure): boolean => code === 1 || /denied|permission|enged|tilt/i.test(message)

const kvdSosPosPayload = ({ coords }: GeolocationPosition) => ({
  lat: num(coords.latitude),
  lon: num(coords.longitude),
  accuracy: num(coords.accuracy),
})

/** A newer alarm takes the place of the one before it. */
function kvdSosStartWatch(): void {
  const { geolocation } = navigator
  if (watch) geolocation.clearWatch(watch)
  const report = (fix: GeolocationPosition) => {
    position = fix
    void kvdSosPing()
  }
  // Without one the next may still come.
  watch = geolocation.watchPosition(report, () => {}, watchOptions)
  clearInterval(reporting)
  reporting = window.setInterval(kvdSosPing, reportEveryMs)
}

async function kvdSosPing(): Promise<void> {
  if (!activeId || !position) return
  const place = kvdSosPosPayload(position)
  if (!place.lat || !place.lon) return
  const answer = await api<Started>('sos_ping', { id: activeId, ...place })
  if (answer.ok && answer.unheard) kvdSosStatus(`SOS aktív • GPS frissítve • ${callThem}`, true)
  else if (answer.ok) kvdSosStatus('SOS aktív • GPS frissítve • Halvo kapja')
  else if (answer.err === 'sos_stopped') kvdSosStatus(stopped)
  else kvdSosStatus(`SOS fut, de a helyfrissítés akadozik: ${reasonOf(answer)}`, true)
}

async function kvdStopSos(id: number): Promise<void> {
  if ((await kvdConfirm('Leállítod ezt az SOS riasztást?')) !== true) return
  const answer = await api('sos_stop', { id })
  if (!answer.ok) return void kvdAlert(`SOS leállítás hiba: ${reasonOf(answer)}`)
  kvdSosStatus(stopped)
  await reloadState()
}
