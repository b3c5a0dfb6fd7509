/** Message rows of every kind. */
import download from '../../art/icons/download.svg'
import pause from '../../art/icons/pause.svg'
import play from '../../art/icons/play.svg'
import { icon } from '../../src/core/icons.ts'
import { html, type Markup } from '../../src/core/text.ts'
import { avatar, colours, picture, seenBy } from './people.ts'

/**
 * Only the sender is required. Each other field adds its part to the row, and when it is missing
 * that part is not written.
 */
interface Message {
  /**
   * Anna is the member who looks at the page: her messages get the class mine, and have no avatar
   * and no name. The name also picks the bubble's colours, so it should be one that people.ts has
   * a gradient for.
   */
  from: string
  /**
   * When missing, the row shows 14:31.
   */
  time?: string
  text?: Markup | string
  /** What stands in the bubble under the text. */
  card?: Markup
  /**
   * Stands after the bubble but before the footer, so the time still comes last.
   */
  outside?: Markup
  /** The whole pack, for albums. */
  pack?: Markup
  /**
   * The line above the quote, the quoted member, and the quoted words. The member's name picks the
   * quote's colours, so it too needs a gradient in people.ts.
   */
  answers?: [line: string, name: string, words: string]
  /**
   * Emoji written one after another without separators; each becomes its own pill.
   */
  reactions?: string
  source?: string
  /**
   * One of the delivery marks exported below. Those with data-delivery-state are compared by
   * markRuns in states.ts.
   */
  status?: Markup
  /**
   * Names of those whose small faces stand under the message as having read it.
   */
  seen?: string[]
  rowClasses?: string
  bubbleClasses?: string
  edited?: boolean
}

/**
 * The reaction button that message puts in each bubble and album puts after its pictures.
 */
const tools = html`<span class="kvdPelorixWebTools"
  ><button type="button" tabindex="-1" class="kvdPelorixWebTool react" data-msg-more="1" aria-label="Reakció">
    <span class="kvdPelorixReactEmoji">🙂</span>
  </button></span
>`

/**
 * Cuts the text by grapheme, so an emoji of several code points, such as a red heart with its
 * variation selector, stays one pill. Nothing is merged: the same emoji twice gives two pills.
 */
const pills = (emoji: string): Markup =>
  html`<div class="kvdPelorixReacts">
    ${[...new Intl.Segmenter().segment(emoji)].map(
      ({ segment }) =>
        html`<button type="button" tabindex="-1" class="kvdPelorixReactPill">
          <span class="kvdPelorixReactEmoji">${segment}</span>
        </button>`,
    )}
  </div>`

/**
 * Puts a row together from its parts: the name, the quote, the bubble or album, the footer. The
 * row's data-sender is what markRuns in states.ts compares to find messages by the same member in
 * sequence. All rows share one data-mid, so it cannot serve to find a certain message.
 */
export function message(of: Message): Markup {
  const mine = of.from === 'Anna'
  // Others' messages always have this line, for the name. Anna's have it only when edited, and
  // then it holds just the word módosítva.
  const meta =
    (!mine || of.edited) &&
    html`<div class="kvdPelorixMeta">
      ${!mine && html`<span>${of.from}</span>`}${of.edited && html` <span>módosítva</span>`}
    </div>`
  // The quote takes the colours of the member who is quoted, while the bubble below has those of
  // the writer. Different prefixes keep the two sets of variables apart.
  const reply =
    of.answers &&
    html`<div class="kvdPelorixReplyAbove">
      <div class="kvdPelorixReplyInfo">${of.answers[0]}</div>
      <div class="kvdPelorixReplyQuote" data-reply-sender="${of.answers[1]}" style="${colours(of.answers[1], 'reply')}">
        <span>${of.answers[2]}</span>
      </div>
    </div>`
  // A pack replaces the whole bubble, so text, card and bubbleClasses have no effect beside it,
  // and the pack must bring its own tools, as album does.
  const bubble =
    of.pack ??
    html`<div class="kvdPelorixBubble ${of.bubbleClasses}">
      ${of.text && html`<span class="kvdPelorixText">${of.text}</span>`}${of.card}${tools}
    </div>`
  return html`<div
    class="kvdPelorixMsg ${mine && 'mine'} ${of.rowClasses}"
    data-mid="1"
    data-sender="${of.from}"
    style="${colours(of.from, 'row')}"
  >
    <div class="kvdPelorixMsgInner">
      ${!mine && avatar(of.from, '', true)}
      <div class="kvdPelorixMsgBody">
        ${meta}${reply}
        <div class="kvdPelorixBubblePack">
          ${bubble}${of.outside && html`<div class="kvdPelorixLinkPreviewOut">${of.outside}</div>`}
          <div class="kvdPelorixBubbleFooter">
            ${of.reactions && pills(of.reactions)}${
              of.source && html`<span class="kvdPelorixSourceInBubble">${of.source}</span>`
            }${of.status}<span class="kvdPelorixTimeInBubble">${of.time ?? '14:31'}</span>
          </div>
        </div>
        ${of.seen && html`<div class="kvdPelorixSeenUnder kvdPelorixSeenAvatars" style="display:flex">${seenBy(...of.seen)}</div>`}
      </div>
    </div>
  </div>`
}

/**
 * The state is for code and styles, the label for the reader. The state values also decide whether
 * markRuns sees two messages as having the same status.
 */
const sent = (state: string, label: string): Markup =>
  html`<span class="kvdQxDeliverySent" data-delivery-state="${state}">${label}</span>`
const dots = html`<span class="kvdQxSendingDots"><i></i><i></i><i></i></span>`

export const read = sent('read', 'Olvasott')
export const delivered = sent('delivered', 'Kézbesítve')
export const onServer = sent('sent', 'Elküldve')
/**
 * Has no data-delivery-state, since the message has not reached the server; the same goes for
 * failed.
 */
export const sending = html`<span class="kvdQxDeliveryPending"
  ><span class="kvdQxDeliveryPendingLabel">Küldés</span>${dots}</span
>`
export const failed = html`<span class="kvdQxDeliveryPending is-failed">nem ment el</span>`

export const separator = (label: string): Markup =>
  html`<div class="kvdQxDateSeparatorV1" role="separator"><time>${label}</time></div>`

/**
 * Shows at most four tiles, whatever the count. For 7, the fourth tile carries +3 and the badge
 * says 7; for 4 there is a badge but no plus; for 1 there is neither.
 */
export function album(count: number): Markup {
  const names = ['lake-sunset-square', 'misty-hills-square', 'tent-night-square', 'red-hills']
  const tiles = names
    .slice(0, count)
    .map(
      (name, i) =>
        html`<button type="button" class="kvdPelorixMediaGroupItem">
          <img class="kvdPelorixMediaGroupImg" src="${picture(name)}" alt="Képet küldött" />${
            i === 3 && count > 4 && html`<span class="kvdPelorixMediaGroupMore">+${count - 4}</span>`
          }
        </button>`,
    )
  return html`<div class="kvdPelorixMediaGroupPack">
    <div class="kvdPelorixMediaGroup" data-media-group-count="${count}">
      ${tiles}${count > 1 && html`<span class="kvdPelorixMediaGroupCountBadge">${count}</span>`}
    </div>
    ${tools}
  </div>`
}

/**
 * Playing or at the start. The numbers belong together: 9 of 24 seconds is about 38 percent, which
 * is given to both the progress variable and the slider. Whoever changes one must change the
 * others.
 */
export const voice = (playing: boolean, error = ''): Markup =>
  html`<div class="kvdPelorixVoiceMsg" style="--kvd-audio-progress:${playing ? '38%' : '0%'}">
    <button type="button" class="kvdPelorixVoiceMsgPlay" aria-label="Lejátszás">
      <span class="kvdBtnIcon" aria-hidden="true">${icon(playing ? pause : play)}</span>
    </button>
    <div class="kvdPelorixVoiceMsgMain">
      <span class="kvdPelorixVoiceMsgName">Hangüzenet</span>
      <div class="kvdPelorixVoiceMsgControls">
        <button type="button" class="kvdPelorixVoiceMsgSeekStep">−10</button
        ><input type="range" class="kvdPelorixVoiceMsgSeek" min="0" max="100" value="${playing ? 38 : 0}" /><button
          type="button"
          class="kvdPelorixVoiceMsgSeekStep"
        >
          +10
        </button>
      </div>
      <span class="kvdPelorixVoiceMsgTime">${playing ? '0:09' : '0:00'} / 0:24</span>
      <span class="kvdPelorixVoiceMsgError" role="status" ${error || 'hidden'}>${error}</span>
    </div>
    <button type="button" class="kvdPelorixVoiceMsgDownload" aria-label="letöltése">${icon(download)}</button>
  </div>`

/**
 * Takes the file's name without folder or ending, as picture adds both.
 */
export const photo = (name: string): Markup =>
  html`<a class="kvdPelorixFileCard is-image" href="#"
    ><img class="kvdPelorixFileImage" src="${picture(name)}" alt="Képet küldött"
  /></a>`

/**
 * The film icon is in the markup together with the preview picture, so the styles decide which of
 * them is seen.
 */
export const video = html`<a class="kvdPelorixFileCard kvdPelorixVideoLinkOnly kvdPelorixVideoPreviewCard" href="#"
  ><span class="kvdPelorixVideoPreviewVisual"
    ><span class="kvdPelorixVideoFallbackIcon">🎬</span
    ><img class="kvdPelorixVideoThumb" src="${picture('lights')}" alt="Videó előnézete" /><span
      class="kvdPelorixVideoPlayBadge"
      >▶</span
    ></span
  ></a
>`

/**
 * In this module the name hides the browser's global document, so code added here that needs the
 * DOM must reach it through globalThis. The long file name tests how the card cuts or wraps it.
 */
export const document = html`<button type="button" class="kvdPelorixFileCard is-download">
  <span class="kvdPelorixFileRow"
    ><span class="kvdPelorixFileIcon">📎</span
    ><span class="kvdPelorixFileText"
      ><span class="kvdPelorixFileName">Balatonfelvidéki_nyári_táborozás_költségvetése.pdf</span
      ><span class="kvdPelorixFileMeta">Letöltés · application/pdf · 248 KB</span></span
    ></span
  >
</button>`

interface LinkCard {
  host: string
  title: string
  description?: string
  /**
   * A picture's name as picture takes it. Without it the card shows the link symbol instead.
   */
  image?: string
  /**
   * Marks the preview as failed to load. Like film, it has an effect only together with an image.
   */
  broken?: boolean
  film?: boolean
}

/**
 * The link symbol stands alone when there is no image, and beside the image when there is one.
 * That second copy is there so that a broken picture can be replaced by styles alone, through
 * is-broken.
 */
export const linkCard = ({ host, title, description, image, broken, film }: LinkCard): Markup => {
  const fallback = html`<span class="kvdPelorixPreviewNoThumb" aria-hidden="true">🔗</span>`
  return html`<a class="kvdPelorixLinkPreview ${image && 'has-thumb'}" href="#"
    >${
      image
        ? html`<span class="kvdPelorixPreviewMedia ${broken && 'is-broken'}"
            ><img class="kvdPelorixPreviewThumb" src="${picture(image)}" alt="" />${fallback}${
              film && html`<span class="kvdPelorixYoutubePlay">▶</span>`
            }</span
          >`
        : fallback
    }<span class="kvdPelorixPreviewBody"
      ><span class="kvdPelorixPreviewHost">${host}</span
      ><span class="kvdPelorixPreviewTitle">${title}</span
      >${description && html`<span class="kvdPelorixPreviewDesc">${description}</span>`}</span
    ></a
  >`
}

/**
 * Counts as a message row for markRuns, but its sender is no member, so it ends a run of messages
 * on both sides.
 */
export const systemNotice = html`<div class="kvdPelorixMsg kvdPelorixSystemNotice" data-mid="1" data-sender="Pelorix">
  <div class="kvdPelorixSystemPill">
    <strong>Pelorix</strong><span>Bence elnevezte a chatet: Balatoni hétvége</span><em>14:02</em>
  </div>
</div>`

/**
 * Has neither the message class nor a sender, so no run starts at it or continues into it.
 */
export const readOnlyNotice = html`<div class="kvdPelorixSystemNotice kvdQxBlockedUnavailableNotice is-readonly">
  <div class="kvdPelorixSystemPill">Ebben a beszélgetésben most csak olvasni tudsz.</div>
</div>`
