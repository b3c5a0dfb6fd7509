/** The sent pictures and links of a conversation as the list shows them. */
import linkDrawing from '../../art/icons/link.svg'
import { icon } from '../core/icons.ts'
import { kvdQxPublicImageName } from '../core/model/message-kinds.ts'
import { displayName } from '../core/names.ts'
import type { Flag } from '../core/records.ts'
import { html, trimmed, type Markup } from '../core/text.ts'
import { harmlessAddress, webAddress } from '../core/web-address.ts'
import { hostOf } from '../message-view/links/link-hosts.ts'
import { shortUrlLabel } from '../message-view/links/links.ts'
import type { Media } from '../message-view/rows/row-actions.ts'
import { postTime } from '../message-view/times/date-words.ts'

interface Sent {
  id: number
  sender: string
  created_at: number
  /** The member has sent it. */
  can_delete: Flag
}

export type SentImage = Sent & Media & { id: number }

export interface SentLink extends Sent {
  url: string
  site?: string
  title?: string
  description?: string
  image?: string
}

const holdHint = 'Hosszan nyomva törölhető'

export const imageGrid = (images: readonly SentImage[]): Markup =>
  html`<div class="kvdQxSentImageGrid">${images.map(imageTile)}</div>`

function imageTile(image: SentImage): Markup {
  const name = kvdQxPublicImageName(image)
  return html`<button
    type="button"
    class="kvdQxSentImageItem ${ownness(image)}"
    data-sent-message-id="${image.id}"
    title="${name} • ${image.can_delete ? holdHint : 'Csak a küldő törölheti'}"
  >
    <img src="${harmlessAddress(image.file_url)}" alt="${name}" loading="lazy" decoding="async" draggable="false" />
    <span class="kvdQxSentImageMeta">${kvdQxSentMeta(image)}</span>
  </button>`
}

export const linkList = (links: readonly SentLink[]): Markup =>
  html`<div class="kvdQxSentLinkList">${links.map(linkItem)}</div>`

function linkItem(link: SentLink): Markup {
  const address = webAddress(link.url)
  const host = link.site || (address ? hostOf(address) : '')
  const description = trimmed(link.description)
  const own = html` · <span class="kvdQxSentLinkOwn" title="${holdHint}">saját</span>`
  return html`<div class="kvdQxSentLinkItem ${ownness(link)}" data-sent-message-id="${link.id}">
    ${thumbnail(harmlessAddress(link.image))}
    <div class="kvdQxSentLinkText">
      <button type="button" class="kvdQxSentLinkTitle">${link.title || host || shortUrlLabel(link.url)}</button>
      ${host && html`<div class="kvdQxSentLinkHost">${host}</div>`}
      ${description && html`<div class="kvdQxSentLinkDesc">${description}</div>`}
      <div class="kvdQxSentLinkMeta">${kvdQxSentMeta(link)}${link.can_delete === 1 && own}</div>
    </div>
    <button type="button" class="kvdQxSentLinkCopy">Másolás</button>
  </div>`
}

const thumbnail = (address: string): Markup =>
  address
    ? html`<img
        class="kvdQxSentLinkThumb"
        src="${address}"
        alt=""
        loading="lazy"
        decoding="async"
        referrerpolicy="no-referrer"
        draggable="false"
      />`
    : html`<span class="kvdQxSentLinkThumb is-empty" aria-hidden="true">${icon(linkDrawing)}</span>`

const ownness = ({ can_delete }: Sent): string => (can_delete ? 'is-own' : 'is-foreign')

function kvdQxSentMeta({ sender, created_at }: Sent): Markup {
  const pieces = [displayName(sender), postTime(created_at)].filter(Boolean)
  return html`${pieces.map((piece) => html`<span>${piece}</span> `)}`
}
