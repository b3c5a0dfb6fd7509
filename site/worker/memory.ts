/**
 * What the worker must still know after the browser has stopped it, which happens within seconds: what each window
 * shows, which conversations are muted, and whether the app shows the notifications. Messages come several times and
 * in any order, so the newer one wins by its own time.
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
  /** The muted conversations as the state listed them last. */
  mutes: { ids: number[]; at: number }
  /** Single mutes and unmutes since then. */
  muteChanges: Record<number, { muted: boolean; at: number }>
  /** The Android app receives the pushes: this worker shows none. */
  nativeOnly: boolean
}

const cacheName = 'kvd-pelorix-worker'
const address = 'memory'

const empty = (): Memory => ({ windows: {}, mutes: { ids: [], at: 0 }, muteChanges: {}, nativeOnly: false })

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

export async function rememberMutes(ids: number[], at: number): Promise<void> {
  const known = await memory()
  if (at < known.mutes.at) return
  known.mutes = { ids, at }
  for (const [id, change] of Object.entries(known.muteChanges)) if (change.at < at) delete known.muteChanges[Number(id)]
  await remember()
}

export async function rememberMute(id: number, muted: boolean, at: number): Promise<void> {
  const { muteChanges } = await memory()
  if (at < (muteChanges[id]?.at ?? 0)) return
  muteChanges[id] = { muted, at }
  await remember()
}

export async function isMuted(id: number): Promise<boolean> {
  const { mutes, muteChanges } = await memory()
  const change = muteChanges[id]
  return change && change.at >= mutes.at ? change.muted : mutes.ids.includes(id)
}

export async function leaveNotificationsToApp(): Promise<void> {
  const known = await memory()
  known.nativeOnly = true
  await remember()
}
