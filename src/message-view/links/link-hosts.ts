/**
 * The sites whose links are more than addresses: films have an id and a picture of their own, and the large networks
 * tell strangers nothing about a page, so its card says only where it leads. The community's own sites are named by
 * the page.
 */
import { filmIdIn, isYoutube, youtubeFilm } from '../../core/model/youtube.ts'
import { siteSettings } from '../../core/site-settings.ts'
import { trimmed } from '../../core/text.ts'
import { webAddress } from '../../core/web-address.ts'

export type SocialKind = 'instagram' | 'facebook' | ''

const networks: Record<Exclude<SocialKind, ''>, { name: string; hosts: string[]; title: string }> = {
  instagram: { name: 'Instagram', hosts: ['instagram.com', 'instagr.am'], title: 'Instagram linket osztott' },
  facebook: {
    name: 'Facebook',
    hosts: ['facebook.com', 'fb.com', 'fb.me', 'fb.watch'],
    title: 'Facebook linket osztott',
  },
}

const placeholderPicture = /(?:^|\/)assets\/social_preview_(?:instagram|facebook)\.svg$/

/** The host by which a site is known. */
export const hostOf = (url: URL): string => url.hostname.replace(/^www\./, '')

const isOrBelow = (host: string, site: string | undefined): boolean =>
  Boolean(site) && (host === site || host.endsWith(`.${site}`))

const isVideoSite = (url: URL): boolean => hostOf(url) === siteSettings().videoHost

export function qxIsYoutubeUrl(link: string | undefined): boolean {
  const url = webAddress(link)
  return url !== null && isYoutube(url)
}

export function qxIsTalvenorTvUrl(link: string | undefined): boolean {
  const url = webAddress(link)
  return url !== null && isVideoSite(url)
}

/** The id of a film of either portal, "" for every other link. */
export function qxYoutubeIdFromUrl(link: string | undefined): string {
  const url = webAddress(link)
  if (!url) return ''
  if (isVideoSite(url)) return idInFragment(url.hash) || filmIdIn(url.searchParams.get('v'))
  return youtubeFilm(url)
}

/** The site's own portal keeps its pages behind the "#". */
function idInFragment(hash: string): string {
  const [route = '', ...parameters] = hash.replace(/^#\/{0,2}/, '').split('?')
  const id = route.toLowerCase() === 'watch' ? filmIdIn(new URLSearchParams(parameters.join('?')).get('v')) : ''
  return id || (/(?:^#|\/)shorts\/([\w-]{6,32})(?=$|[?&/])/i.exec(hash)?.[1] ?? '')
}

/**
 * The picture that a link to this site or the community's own has by itself, "" for none. Foreign ones come through the
 * site alone: whoever sent the link would learn from where, and when, each member reads it.
 */
export function directThumbnail(link: string): string {
  const url = webAddress(link)
  if (!url) return ''
  if (url.origin === location.origin && /\.(?:png|jpe?g|gif|webp|avif)$/i.test(url.pathname)) return link
  const { musicHost, videoThumbHost } = siteSettings()
  if (isOrBelow(hostOf(url), musicHost) && url.pathname === '/watch.php') {
    const file = (url.searchParams.get('file') ?? '').replace(/\s+/g, ' ').trim()
    if (file) return `${url.origin}/videok1/thumbnails/${encodeURIComponent(file)}.jpg`
  }
  const id = isVideoSite(url) && qxYoutubeIdFromUrl(link)
  return id && videoThumbHost ? `https://${videoThumbHost}/vi/${encodeURIComponent(id)}/hqdefault.jpg` : ''
}

export function kvdQxSocialPreviewKind(link: string | undefined): SocialKind {
  const url = webAddress(link)
  const host = url ? hostOf(url) : ''
  if (networks.instagram.hosts.includes(host)) return 'instagram'
  return networks.facebook.hosts.includes(host) || isOrBelow(host, 'facebook.com') ? 'facebook' : ''
}

/** The site's own stand-in for a picture that a network does not give away. */
export const kvdQxIsSocialPreviewPlaceholderImage = (address: string | undefined): boolean =>
  placeholderPicture.test(trimmed(address).toLowerCase().split(/[?#]/, 1)[0]!)

export const kvdQxSocialPreviewCleanTitle = (kind: SocialKind, title: string): string =>
  kind ? networks[kind].title : title.trim()

export const kvdQxSocialPreviewCleanDesc = (kind: SocialKind, description: string): string =>
  kind ? '' : description.trim()

/** A network's own name in place of the address that stands for it. */
export function socialSite(kind: SocialKind, site: string): string {
  if (!kind) return site
  const { name, hosts } = networks[kind]
  const said = site.toLowerCase()
  return !said || said.includes(kind) || hosts.includes(said) ? name : site
}
