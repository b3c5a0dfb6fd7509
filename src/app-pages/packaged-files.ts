/**
 * The client files that the Android app carries in its package, and the addresses and checks on which the app's pages
 * and the site agree. The bundle id is made from the files themselves, so whoever knows it can tell their content.
 */
import { hexOf } from '../core/text.ts'

/** The app's web view answers everything below this path from its package. */
export const packageRoot = '/.talvenor-layout-preview-163'

/** Carries the bundle id with every packaged file. */
export const bundleHeader = 'X-Talvenor-Layout-Preview'

/** In the order in which they make the bundle id. */
export const packagedFiles = [
  { name: 'app.css', type: 'text/css' },
  { name: 'app.js', type: 'text/javascript' },
] as const

export type PackagedFile = (typeof packagedFiles)[number]

/** Leads to the chat as "/" does, but no copy of an earlier page is kept for it. */
export const entryPath = '/start'

export const currentScriptPath = '/.well-known/talvenor-native-reactions-188.js'

/** The client script under the address of its own that apps may name. */
export const androidScriptPath = '/assets/clients/android/app.js'

export async function bundleIdOf(files: BufferSource[]): Promise<string> {
  const digests = await Promise.all(files.map(sha256))
  return sha256(new TextEncoder().encode(digests.join()))
}

/** 64 lower-case hexadecimal characters. */
export async function sha256(data: BufferSource): Promise<string> {
  return hexOf(new Uint8Array(await crypto.subtle.digest('SHA-256', data)))
}

/** Asks the site itself, as nobody in particular. */
export const plainGet = (address: string, signal?: AbortSignal): Promise<Response> =>
  fetch(address, { credentials: 'omit', cache: 'no-store', signal })
