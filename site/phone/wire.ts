/** How the phone's two windows talk: the chat page plays the app, the phone's own page shows and steers it. */
import type { BridgeCall } from './bridges.ts'
import type { PhoneState } from './phone-state.ts'

/** From the chat page. */
export interface PhoneReport {
  state?: PhoneState
  call?: BridgeCall
  /** The chat page is leaving: a reload reports anew. */
  gone?: true
}

/** To the chat page: a name of `hands`, or none to have it report its state. */
export interface PhoneCommand {
  hand?: string
  values?: unknown[]
}

/** Two channels, so that nobody hears their own kind. */
export const reports = (): BroadcastChannel => new BroadcastChannel('kvd-phone-reports')
export const commands = (): BroadcastChannel => new BroadcastChannel('kvd-phone-commands')
