/** Films of the large portal, told by their links. The site looks for their pictures, the client marks their cards. */
const hostOf = ({ hostname }: URL): string => hostname.replace(/^www\./, '')

const isShort = (url: URL): boolean => hostOf(url) === 'youtu.be'

export const isYoutube = (url: URL): boolean => isShort(url) || /(^|\.)youtube\.com$/.test(url.hostname)

/** The film's id, "" for every other page. */
export function youtubeFilm(url: URL): string {
  const [, kind = '', id] = url.pathname.split('/')
  if (isShort(url)) return filmIdIn(kind)
  if (!isYoutube(url)) return ''
  return filmIdIn(url.searchParams.get('v')) || (/^(?:shorts|embed|live)$/i.test(kind) ? filmIdIn(id) : '')
}

export const filmIdIn = (text: string | null | undefined): string => /^[\w-]*/.exec(text ?? '')![0]
