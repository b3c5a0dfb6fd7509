/**
 * The card under a message that shows where its link leads. It is drawn at once, from what the message brings and the
 * link itself tells; what is missing then is asked of the site, one link at a time and each only once.
 */
import { onHydration } from '../../appearance/row-colours.ts'
import { chat } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import { page } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import { fill, noMarkup, num, trimmed, type Markup } from '../../core/text.ts'
import { harmlessAddress, webAddress } from '../../core/web-address.ts'
import { kvdQxDeleteCriticalActive } from '../../core/wire/poll-permission.ts'
import { api } from '../../core/wire/transport.ts'
import { rowHtml } from '../rows/row-html.ts'
import {
  directThumbnail,
  hostOf,
  kvdQxIsSocialPreviewPlaceholderImage,
  kvdQxSocialPreviewCleanDesc,
  kvdQxSocialPreviewCleanTitle,
  kvdQxSocialPreviewKind,
  qxIsTalvenorTvUrl,
  qxIsYoutubeUrl,
  qxYoutubeIdFromUrl,
  socialSite,
  type SocialKind,
} from './link-hosts.ts'
import { firstLinkFromText, kvdNormalizeWatchUrl, shortUrlLabel } from './links.ts'

const restBetweenRequestsMs = 80

/** What the site says about a page, as far as it found out. */
interface LinkMeta {
  image?: string
  thumb?: string
  title?: string
  site?: string
  host?: string
  description?: string
}

interface Preview {
  link: string
  kind: SocialKind
  site: string
  title: string
  description: string
  picture: string
  isFilm: boolean
  hasPlaySign: boolean
  /** The site may know more. */
  needsMeta: boolean
}

/** The card as markup, nothing for a message without a link. */
export function linkPreviewCard(message: Message): Markup {
  const named = trimmed(message.link_url) || firstLinkFromText(message.body)
  const link = named && harmlessAddress(kvdNormalizeWatchUrl(named))
  if (!link) return noMarkup
  const preview = firstPreview(message, link)
  return rowHtml`
    <a class="${classesOf(preview)}" data-preview-url="${link}" href="${link}" target="_blank"
      rel="noopener noreferrer">${cardContent(preview)}</a>`
}

function firstPreview(message: Message, link: string): Preview {
  const site = trimmed(message.link_site) || hostOf(webAddress(link)!)
  const film = qxYoutubeIdFromUrl(link) !== ''
  const picture = trimmed(message.link_image) || directThumbnail(link)
  const preview = previewOf(link, site, message.link_title, message.link_description, picture)
  return {
    ...preview,
    isFilm: film || qxIsYoutubeUrl(link) || qxIsTalvenorTvUrl(link),
    hasPlaySign: film,
    needsMeta: !message.link_title || !message.link_image || (!preview.picture && !preview.kind),
  }
}

/** What a card shows. The networks' own titles and stand-in pictures say nothing, so they are left out. */
function previewOf(link: string, site: string, title = '', description = '', picture = ''): Preview {
  const kind = kvdQxSocialPreviewKind(link)
  const name = socialSite(kind, site)
  const isFilm = qxYoutubeIdFromUrl(link) !== '' || qxIsYoutubeUrl(link)
  return {
    link,
    kind,
    site: name,
    title: kvdQxSocialPreviewCleanTitle(kind, trimmed(title) || name || shortUrlLabel(link)),
    description: kvdQxSocialPreviewCleanDesc(kind, trimmed(description)),
    picture: kind && kvdQxIsSocialPreviewPlaceholderImage(picture) ? '' : kvdQxPreviewImageUrlV796(picture),
    isFilm,
    hasPlaySign: isFilm,
    needsMeta: false,
  }
}

/** Pictures that the site keeps of other pages come through its door for media. */
function kvdQxPreviewImageUrlV796(address: string | undefined): string {
  const stored = /(?:^|\/)pelorix_db\/link_previews\/([\da-f]{40}\.(?:jpg|png|webp|gif|avif))(?:$|[?#])/i
  const [, file] = stored.exec(trimmed(address)) ?? []
  return file ? new URL(`media.php?preview=${encodeURIComponent(file)}`, location.href).href : trimmed(address)
}

const classesOf = ({ kind, picture, isFilm, needsMeta }: Preview): string =>
  [
    'kvdPelorixLinkPreview',
    picture && 'has-thumb',
    kind && !picture && 'is-social-fallback',
    needsMeta && 'needs-meta',
    isFilm && 'is-youtube',
    kind && `is-${kind}`,
  ]
    .filter(Boolean)
    .join(' ')

function cardContent({ kind, site, title, description, picture, hasPlaySign }: Preview): Markup {
  const sign = { instagram: '', facebook: 'f', '': '🔗' }[kind]
  const icon = rowHtml`<span class="kvdPelorixPreviewNoThumb${kind && ` is-${kind}`}" aria-hidden="true">${sign}</span>`
  const media =
    picture &&
    rowHtml`
      <span class="kvdPelorixPreviewMedia">
        <img class="kvdPelorixPreviewThumb" src="${picture}" alt="${title}" loading="eager" decoding="async"
          referrerpolicy="no-referrer" draggable="false">
        ${icon}
        ${hasPlaySign && rowHtml`<span class="kvdPelorixYoutubePlay">▶\uFE0E</span>`}
      </span>`
  return rowHtml`
    ${media || icon}
    <span class="kvdPelorixPreviewBody">
      ${site && rowHtml`<span class="kvdPelorixPreviewHost oneLine">${site}</span>`}
      <span class="kvdPelorixPreviewTitle">${title}</span>
      ${description && rowHtml`<span class="kvdPelorixPreviewDesc">${description}</span>`}
    </span>`
}

/** Completes the cards of rows that are hydrated, and shows the icon where a picture does not load. */
export function installLinkPreviews(): void {
  onHydration((scope) => hydrateQxLinkPreviews(scope))
  const showIcon = ({ type, target }: Event) => {
    if (target instanceof Element && target.matches('.kvdPelorixPreviewThumb')) {
      target.parentElement?.classList.toggle('is-broken', type === 'error')
    }
  }
  // Neither event bubbles, but both can be caught on their way down.
  for (const outcome of ['error', 'load']) page.log.addEventListener(outcome, showIcon, true)
}

/** The answers of this page's life, by link, the empty ones too. */
const answers = new Map<string, LinkMeta>()
const waiting = new Set<HTMLElement>()
let isCompleting = false

/** Asks the site about the links whose cards lack something. */
export function hydrateQxLinkPreviews(root: HTMLElement | null = page.log): void {
  const cards = root?.querySelectorAll<HTMLElement>('.kvdPelorixLinkPreview.needs-meta')
  if (!cards?.length || kvdQxDeleteCriticalActive()) return
  for (const card of cards) waiting.add(card)
  if (!isCompleting) void completeCards()
}

async function completeCards(): Promise<void> {
  isCompleting = true
  for (const card of waiting) {
    const link = card.dataset.previewUrl!
    if (!answers.has(link)) await wait(restBetweenRequestsMs)
    waiting.delete(card)
    if (!kvdQxLinkPreviewStillAlive(card) || kvdQxDeleteCriticalActive()) continue
    if (!answers.has(link)) {
      answers.set(link, await api<LinkMeta>(`link_meta&fast=1&url=${encodeURIComponent(link)}`, {}, 'GET'))
    }
    complete(card, answers.get(link)!)
  }
  isCompleting = false
}

/** The card stands in a row of the open conversation that is not about to go. */
function kvdQxLinkPreviewStillAlive(card: HTMLElement): boolean {
  const row = card.isConnected && card.closest<HTMLElement>('.kvdPelorixMsg[data-mid]')
  if (!row) return false
  const { deleteBusy, msgDeleted, cid } = row.dataset
  return deleteBusy !== '1' && msgDeleted !== '1' && (!num(cid) || !chat.current || num(cid) === chat.current)
}

function complete(card: HTMLElement, meta: LinkMeta): void {
  if (!card.classList.contains('needs-meta') || !kvdQxLinkPreviewStillAlive(card)) return
  const picture = trimmed(meta.image) || trimmed(meta.thumb)
  const site = trimmed(meta.site) || trimmed(meta.host)
  if (!picture && !site && !trimmed(meta.title)) return card.classList.remove('needs-meta')

  const preview = previewOf(card.dataset.previewUrl!, site, meta.title, meta.description, picture)
  card.className = classesOf(preview)
  fill(card, cardContent(preview))
}
