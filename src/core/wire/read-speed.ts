/**
 * How fast reads come back. On a slow line the client gives them more time and asks less often; the marks on the
 * document root tell a support person why.
 */
import { stretch } from '../clock.ts'

const slowReadMs = 1800
const slowAverageMs = 1450
const slowForMs = 90_000

let averageMs = 0
const slowness = stretch()

interface Line {
  effectiveType?: string
  rtt?: number
  downlink?: number
}

/** True for a while after a slow read, and as long as the browser itself reports a weak line. */
export function kvdQxReadIsSlowV709(): boolean {
  if (slowness.runs()) return true
  const { effectiveType = '', rtt = 0, downlink = 0 } = (navigator as { connection?: Line }).connection ?? {}
  return ['slow-2g', '2g'].includes(effectiveType) || rtt >= 850 || (downlink > 0 && downlink < 0.55)
}

/** How long a read of this action may take, in ms. */
export function kvdQxReadTimeoutV709(name: string): number {
  const slow = kvdQxReadIsSlowV709()
  if (name === 'state' || name === 'messages') return slow ? 24_000 : 16_000
  return slow ? 14_000 : 9000
}

/** Takes the duration of one read into account. */
export function kvdQxObserveReadLatencyV709(ms: number): void {
  if (!(ms > 0)) return
  averageMs = averageMs ? 0.72 * averageMs + 0.28 * ms : ms
  if (ms >= slowReadMs || averageMs >= slowAverageMs) slowness.begin(slowForMs)
  const root = document.documentElement
  root.setAttribute('data-kvd-v709-read-latency', String(Math.round(averageMs)))
  root.setAttribute('data-kvd-v709-read-slow', kvdQxReadIsSlowV709() ? '1' : '0')
}

/** What reads are like now. */
export const readProfile = () => ({
  slow: kvdQxReadIsSlowV709(),
  latencyEwma: Math.round(averageMs),
  stateTimeout: kvdQxReadTimeoutV709('state'),
  messagesTimeout: kvdQxReadTimeoutV709('messages'),
})
