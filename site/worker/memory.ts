/**
 * What the worker must still know after the browser has stopped it, which happens within seconds: what each window
 * shows, what the member has swept away, and whether the app shows the notifications. Messages come several times and in
 * any order, so the newer one wins by its own time. Of mutes it knows nothing: they end, also on other devices, while no
 * page is there to tell it. The server sends no push for a muted conversation.
 */
import { siteWindows } from './scope.ts'

interface Shown {
  /** The conversation on screen, 0 for none. */
  conversation: number
  visible: boolean
  /** In ms. */
  at: number
}

interface Memory {
  windows: Record<string, Shown>
  /** The newest message of each conversation whose notification the member has swept away. */
  swept: Record<string, number>
  /** The Android app receives the pushes: this worker shows none. */
  nativeOnly: boolean
}

const cacheName = 'kvd-pelorix-worker'
const address = 'memory'

const empty = (): Memory => ({ windows: {}, swept: {}, nativeOnly: false })

let loading: Promise<Memory> | undefined

export function memory(): Promise<Memory> {
  loading ??= caches
    .match(address, { cacheName })
    .then(async (stored) => ({ ...empty(), ...(stored && ((await stored.json()) as Memory)) }))
    .catch(empty)
  return loading
}

async function remember(): Promise<void> {
  const cache = await caches.open(cacheName)
  // `Response.json` is missing on iPhones that end with iOS 16.
  await cache.put(address, new Response(JSON.stringify(await memory())))
}

/** Keeps what a window shows, and forgets the windows that are closed. */
export async function rememberWindow(id: string, shown: Shown): Promise<void> {
  const known = await memory()
  if (shown.at < (known.windows[id]?.at ?? 0)) return
  known.windows[id] = shown
  const open = new Set((await siteWindows()).map((window) => window.id))
  known.windows = Object.fromEntries(Object.entries(known.windows).filter(([windowId]) => open.has(windowId)))
  await remember()
}

export async function rememberSwept(conversation: number, message: number): Promise<void> {
  const { swept } = await memory()
  swept[conversation] = Math.max(swept[conversation] ?? 0, message)
  await remember()
}

export async function leaveNotificationsToApp(nativeOnly: boolean): Promise<void> {
  const known = await memory()
  if (known.nativeOnly === nativeOnly) return
  known.nativeOnly = nativeOnly
  await remember()
}
