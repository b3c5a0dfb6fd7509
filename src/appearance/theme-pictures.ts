/**
 * Where the pictures of themes lie, and those that are in memory: one that is shown has been loaded and decoded before,
 * so no frame waits for it.
 */
import { wait } from '../core/clock.ts'
import { recall, tryRemember } from '../core/device/device-store.ts'
import { pageGlobal } from '../core/page.ts'
import { trimmed } from '../core/text.ts'
import { privateThemeKey } from './theme-catalogue.ts'
import { themeLibrary } from './theme-library.ts'

/** The folder that holds the client's assets, else that of the page. A script knows its address only while it is read. */
const script = document.currentScript as HTMLScriptElement | null
const kvdQxThemeAssetBaseV238 =
  /^.*\/(?=assets\/app[\w.]*\.js)/.exec(script?.src ?? '')?.[0] ?? new URL('.', location.href)

export function themePicture(key: string, kind: 'full' | 'thumb'): string {
  const asked = key === privateThemeKey ? 'conversation_theme_asset&theme_key' : 'theme_library_asset&key'
  return new URL(`?api=${asked}=${encodeURIComponent(key)}&kind=${kind}`, kvdQxThemeAssetBaseV238).href
}

/** The address of a whole picture, a new one with every build and library: browsers keep what lies behind it for ever. */
export function kvdQxThemeVersionedUrlV746(key: string): string {
  const address = themePicture(key, 'full')
  const version = kvdQxThemeVersionV746(key, address)
  const library = key === privateThemeKey ? '' : `.acl${themeLibrary.kvdQxLibraryRevision}`
  return `${address}&kvd_theme_v=${version}${library}`
}

/** 32-bit FNV-1a. */
function kvdQxThemeVersionV746(key: string, address: string): string {
  const text = [key, address, trimmed(pageGlobal('__kvdPelorixBuild'))].join('|')
  let hash = 2166136261
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16777619)
  return (hash >>> 0).toString(36)
}

const longestWaitMs = 2400
const mostKept = 5

/** By their addresses, the one used last at the end. */
const pictures = new Map<string, HTMLImageElement>()

const isLoaded = (picture: HTMLImageElement): boolean => picture.complete && picture.naturalWidth > 0

/** Whether a picture can be shown at once. */
export function kvdQxThemeImageReadyV685(address: string): boolean {
  const picture = pictures.get(address)
  if (!picture || !isLoaded(picture)) return false
  // It is about to be shown: the others go first.
  pictures.delete(address)
  pictures.set(address, picture)
  return true
}

/** Addresses of the last ones that have loaded. Asked itself, the browser notes a failure for each that it lacks. */
const loadedKey = 'kvd_qxchat_conv_theme_v239_pictures'
const mostOnDevice = 20

const onDevice = (): string[] => recall(loadedKey).split(' ')

/** Whether the browser has kept a picture, so that it costs no request. */
export const isOnDevice = (address: string): boolean => onDevice().includes(address)

function noteOnDevice(address: string): void {
  if (!isOnDevice(address)) tryRemember(loadedKey, [address, ...onDevice()].slice(0, mostOnDevice).join(' '))
}

/** Answers whether the picture can be shown. A slow one goes on loading: it is there the next time. */
export async function kvdQxThemePreloadV240(address: string): Promise<boolean> {
  const picture = pictures.get(address) ?? new Image()
  pictures.delete(address)
  pictures.set(address, picture)
  picture.src ||= address
  const decoded = picture.decode().catch(() => {})
  await Promise.race([decoded, wait(longestWaitMs)])
  if (isLoaded(picture)) {
    noteOnDevice(address)
    forgetOldest()
  }
  // The next time it is asked for again.
  else if (picture.complete) pictures.delete(address)
  return isLoaded(picture)
}

function forgetOldest(): void {
  const loaded = [...pictures].filter(([, picture]) => isLoaded(picture))
  for (const [address] of loaded.slice(0, -mostKept)) pictures.delete(address)
}
