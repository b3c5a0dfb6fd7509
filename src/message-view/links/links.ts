/**
 * Links in what members write: which pieces of a text are links, how a link is mended and how it is shown. Pure
 * functions on text; the card that a message shows for its link is made in link-previews.ts.
 */
import { siteSettings } from '../../core/site-settings.ts'
import { trimmed, withoutSentenceSigns, type Markup } from '../../core/text.ts'
import { decoded, webAddress } from '../../core/web-address.ts'
import { bearable } from '../rows/bearable-text.ts'
import { rowHtml } from '../rows/row-html.ts'

const longestPath = 34
const longestText = 58

const generalLink = `https?://[^\\s<>'"]+`

const separators = /[\s:–—-]/

/**
 * Links to the music site's players name their file in plain words, blanks and all, so they run to the end of the
 * line.
 */
function watchLink(): string {
  const host = siteSettings().musicHost
  return host ? `https?://(?:[^/\\s<>'"]*\\.)?${literally(host)}/watch\\.php\\?file=[^\\r\\n<>'"]+` : ''
}

const literally = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')

/** Finds links; where both kinds begin at the same place, the watch link is taken whole. */
const anyLink = (): RegExp => new RegExp([watchLink(), generalLink].filter(Boolean).join('|'), 'giu')

/** The link without the signs of the sentence around it; a watch link's file name is made fit for an address. */
export function kvdNormalizeWatchUrl(link: string | undefined): string {
  const url = withoutSentenceSigns(trimmed(link).replaceAll('\\/', '/'))
  const watch = watchLink()
  if (!watch || !new RegExp(`^(?:${watch})$`, 'iu').test(url)) return url
  const [, page, query] = /^(.*?\/watch\.php)\?file=(.*)$/isu.exec(url)!
  const [, name, rest] = /^([^&]*)(.*)$/su.exec(query!.trim())!
  const spaced = name!.replaceAll('+', ' ')
  const file = (decoded(spaced) || spaced).replace(/\s+/g, ' ').trim()
  return file ? `${page}?file=${encodeURIComponent(file)}${rest}` : url
}

/** The link that a text is about: a watch link before any other, "" for none. */
export function firstLinkFromText(text: string | undefined): string {
  const watch = watchLink()
  const found = (watch && new RegExp(watch, 'iu').exec(text ?? '')) || new RegExp(generalLink, 'iu').exec(text ?? '')
  return found ? kvdNormalizeWatchUrl(found[0]) : ''
}

/**
 * Nobody writes so many in the message box. Hundreds in each of some messages held a conversation for seconds: those that
 * follow are mere text.
 */
const mostLinks = 150

/** The text with its links to follow. */
export function linkifyText(text: string | undefined): Markup {
  const body = text ?? ''
  const pieces: (Markup | string)[] = []
  let at = 0
  for (const { 0: found, index } of body.matchAll(anyLink())) {
    const link = withoutSentenceSigns(found)
    pieces.push(body.slice(at, index), inlineLink(kvdNormalizeWatchUrl(link)))
    at = index + link.length
    if (pieces.length === 2 * mostLinks) break
  }
  return bearable([...pieces, body.slice(at)])
}

const inlineLink = (address: string): Markup =>
  rowHtml`<a class="kvdPelorixInlineLink" href="${address}" target="_blank" rel="noopener noreferrer">${shortUrlLabel(address)}</a>`

/** What a text says beside its links, "" when it says nothing. */
export function stripUrlsForPreview(text: string | undefined): string {
  const linkInBracket = new RegExp(`[([{„]?(?:${anyLink().source})`, 'giu')
  const words = (text ?? '').replace(linkInBracket, ' ').replace(/\s+/g, ' ')
  let start = 0
  let end = words.length
  while (start < end && separators.test(words[start]!)) start++
  while (end > start && separators.test(words[end - 1]!)) end--
  return words.slice(start, end)
}

/**
 * What a text says beside the card of its link. Its lines stay lines; and with several links all of it stays, since the
 * card shows only one of them.
 */
export function textBesideCard(text: string): string {
  if ((text.match(anyLink())?.length ?? 0) > 1) return text
  const lines = text.split('\n').flatMap((line) => (anyLink().test(line) ? stripUrlsForPreview(line) || [] : line))
  return lines.join('\n').trim()
}

/** A link as members read it: where it leads, without what only machines need. */
export function shortUrlLabel(link: string | undefined): string {
  const text = link ?? ''
  const url = /^https?:/i.test(text) && webAddress(text)
  if (!url) return text.length > longestText ? `${text.slice(0, 28)}…${text.slice(-18)}` : text
  const words = decoded(url.pathname)
  // Blanks and signs that turn the direction of a text could show another site.
  const path = (/^[^\p{C}\p{Z}]+$/u.test(words) ? words : url.pathname).replace(/\/$/, '')
  return url.host.replace(/^www\./, '') + (path.length > longestPath ? `${path.slice(0, 31)}…` : path)
}
