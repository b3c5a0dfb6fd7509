/**
 * Makes an ordinary browser window behave like the app's web view: its user agent, the network going away, the app in
 * the background, a keyboard over the lower part of the screen.
 */
import { phone } from './phone-state.ts'

const userAgent =
  'Mozilla/5.0 (Linux; Android 14; SimPhone Build/SIM1; wv) AppleWebKit/537.36 (KHTML, like Gecko) ' +
  'Version/4.0 Chrome/126.0.0.0 Mobile Safari/537.36 PelorixNative/1.0'

const keyboardHeight = 300

export function installWebView(): void {
  document.documentElement.dataset.kvdNativeSdk = '34'
  if (!/PelorixNative\//.test(navigator.userAgent)) define(navigator, 'userAgent', () => userAgent)
  define(navigator, 'onLine', () => phone.network !== '')
  define(document, 'hidden', () => phone.away)
  define(document, 'visibilityState', () => (phone.away ? 'hidden' : 'visible'))
  coverWithKeyboard()
  cutNetwork()
}

function define(owner: object, name: string, read: () => unknown): void {
  Object.defineProperty(owner, name, { configurable: true, get: read })
}

function coverWithKeyboard(): void {
  const view = window.visualViewport
  const height = Object.getOwnPropertyDescriptor(VisualViewport.prototype, 'height')?.get
  if (view && height) define(view, 'height', () => height.call(view) - (phone.keyboardOpen ? keyboardHeight : 0))
}

const sockets = new Set<WebSocket>()

/** Replaced once, before anything else runs: whoever replaces `fetch` for a while later puts this one back. */
function cutNetwork(): void {
  const fetchFromNetwork = window.fetch
  window.fetch = (...request) =>
    phone.network || String(request[0]).startsWith('blob:')
      ? fetchFromNetwork(...request)
      : Promise.reject(new TypeError('Failed to fetch'))
  window.WebSocket = class extends WebSocket {
    constructor(address: string | URL, protocols?: string | string[]) {
      super(address, protocols)
      sockets.add(this)
      this.addEventListener('close', () => sockets.delete(this))
      if (!phone.network) this.close()
    }
  }
}

/** No connection survives the loss or the change of a network. */
export function dropConnections(): void {
  for (const socket of sockets) socket.close()
}
