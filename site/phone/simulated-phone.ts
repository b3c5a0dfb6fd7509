/**
 * Plays the Android app inside the chat page, so that a person at a desktop and a test can walk its paths. It runs
 * before everything else in the page, since the client looks for the app when it starts.
 */
import { publish } from '../../src/core/page.ts'
import { installBridges, type BridgeCall } from './bridges.ts'
import { answerFileChoosers } from './gallery.ts'
import { hands } from './hands.ts'
import { phone, startPhoneState } from './phone-state.ts'
import { installWebView } from './web-view.ts'
import { commands, reports, type PhoneCommand, type PhoneReport } from './wire.ts'

const mostCalls = 1000
const connectAgainMs = 1000

export function installSimulatedPhone(): void {
  const calls: BridgeCall[] = []
  const channel = reports()
  const report = (message: PhoneReport) => channel.postMessage(message)

  startPhoneState((state) => report({ state }))
  installWebView()
  answerFileChoosers()
  installBridges((call) => {
    calls.push(call)
    if (calls.length > mostCalls) calls.shift()
    report({ call })
  })
  commands().addEventListener('message', ({ data }: MessageEvent<PhoneCommand>) => {
    if (data.hand && Object.hasOwn(hands, data.hand)) run(data.hand as keyof typeof hands, data.values ?? [])
    else report({ state: phone })
  })
  window.addEventListener('pagehide', () => report({ gone: true }))
  receivePushes()
  publish('__phone', { ...hands, calls, state: () => phone })
}

/** By the site's own socket, in the place of the one that a phone's system keeps. It fails without a network. */
function receivePushes(): void {
  const socket = new WebSocket(`${location.origin.replace('http', 'ws')}/phone/pushes`)
  socket.addEventListener('open', () => socket.send(phone.pushToken))
  socket.addEventListener('message', ({ data }) => hands.push(JSON.parse(data)))
  socket.addEventListener('close', () => setTimeout(receivePushes, connectAgainMs))
}

function run(hand: keyof typeof hands, values: unknown[]): void {
  const act = hands[hand] as (...values: unknown[]) => unknown
  act(...values)
}
