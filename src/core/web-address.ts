/** Addresses from outside: only what opens a page or a file may become a link, a picture or a download. */
import { siteSettings } from './site-settings.ts'

const harmless = ['http:', 'https:', 'blob:']

/** The address made whole against this site; null for none, a broken one, or one that would run something. */
export function webAddress(address: unknown): URL | null {
  const text = String(address ?? '').trim()
  if (!text) return null
  try {
    const url = new URL(text, location.origin)
    return harmless.includes(url.protocol) ? url : null
  } catch {
    return null
  }
}

/** The address as it was written, "" when it is none to follow. */
export const harmlessAddress = (address: unknown): string => (webAddress(address) ? String(address).trim() : '')

/** What members know the site as. */
export const siteDomain = (): string => siteSettings().domain ?? location.hostname

/** A piece of an address as text; "" for one that is no such piece. */
export function decoded(piece: string): string {
  try {
    return decodeURIComponent(piece)
  } catch {
    return ''
  }
}
