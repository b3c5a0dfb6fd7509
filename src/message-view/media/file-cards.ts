/**
 * What a message carries besides words: a voice to play, a picture, a film with its first frame, or a file to
 * download. The cards only name their addresses; playing, opening and downloading are done elsewhere.
 */
import downloadDrawing from '../../../art/icons/download.svg'
import { icon } from '../../core/icons.ts'
import {
  costlyPicture,
  isPictureFile,
  kvdQxFinitePositiveNumber,
  kvdQxIsAudioFileMessage,
  kvdQxIsChatSticker,
  kvdQxPublicImageName,
} from '../../core/model/message-kinds.ts'
import { page } from '../../core/page.ts'
import type { Message } from '../../core/records.ts'
import { noMarkup, num, type Markup } from '../../core/text.ts'
import { decoded, harmlessAddress, webAddress } from '../../core/web-address.ts'
import { rowHtml } from '../rows/row-html.ts'
import { kvdQxFormatAudioTime, kvdQxVoiceDurationFromName, kvdQxVoiceIconSvg } from './audio-parts.ts'
import { kvdQxAudioDownloadUrl, kvdQxInitVoiceCard } from './voice-card.ts'

const videoName = /\.(mp4|mov|webm|mkv|avi|3gp|m4v)$/i

/** The card of a message's file, nothing without one. */
export function fileCard(message: Message): Markup {
  if (!message.file_url) return noMarkup
  // An address that would run something is none: its card stands there and opens nothing.
  const file = { ...message, file_url: harmlessAddress(message.file_url) }
  const mime = (message.file_mime ?? '').toLowerCase()
  if (kvdQxIsAudioFileMessage(message)) return voiceCard(file)
  if (isPictureFile(message)) {
    if (!kvdQxIsChatSticker(message)) return pictureCard(file)
    return image('kvdChatStickerImage', file.file_url, 'Matrica')
  }
  if (mime.startsWith('video/') || videoName.test(nameOf(message))) return videoCard(file)
  return downloadCard(file)
}

/** Takes away what the server doesn't have: a film's first frame (the card's own sign shows then), a story's picture. */
export function installVideoThumbs(): void {
  const drop = ({ target }: Event) => {
    if (target instanceof Element && target.matches('.kvdPelorixVideoThumb, .kvdChatStoryReplyPreview > img')) {
      target.remove()
    }
  }
  // Errors don't bubble, but they can be caught on their way down.
  page.log.addEventListener('error', drop, true)
}

/** Makes the voice cards under a root playable. */
export function kvdQxInitVoiceCardsIn(root: ParentNode): void {
  for (const card of root.querySelectorAll<HTMLElement>('.kvdPelorixVoiceMsg')) kvdQxInitVoiceCard(card)
}

const nameOf = (message: Message): string => message.file_name || 'fájl'

function voiceCard(message: Message): Markup {
  const name = nameOf(message)
  // The recorder names its files for the device, not for members. In other names "1980s" is no length.
  const [title, secondsInName] = /^hanguzenet_\d/.test(name)
    ? ['Hangüzenet', kvdQxVoiceDurationFromName(name)]
    : [name, 0]
  const seconds = kvdQxFinitePositiveNumber(message.audio_duration) || secondsInName
  const step = (by: number, text: string, label: string) =>
    rowHtml`<button type="button" class="kvdPelorixVoiceMsgSeekStep" data-seek-step="${by}" aria-label="${label}" disabled>
      ${text}
    </button>`
  return rowHtml`
    <div class="kvdPelorixVoiceMsg" data-audio-url="${message.file_url}" data-audio-name="${name}"
      data-audio-duration="${seconds}">
      <button type="button" class="kvdPelorixVoiceMsgPlay round" aria-label="Lejátszás" aria-pressed="false">
        <span class="kvdBtnIcon" aria-hidden="true">${kvdQxVoiceIconSvg('play')}</span>
      </button>
      <div class="kvdPelorixVoiceMsgMain">
        <span class="kvdPelorixVoiceMsgName oneLine" title="${title}">${title}</span>
        <div class="kvdPelorixVoiceMsgControls">
          ${step(-10, '−10', 'Vissza 10 másodperc')}
          <input type="range" class="kvdPelorixVoiceMsgSeek" min="0" max="${seconds || 100}" step="0.1" value="0"
            aria-label="Lejátszási pozíció" disabled>
          ${step(10, '+10', 'Előre 10 másodperc')}
        </div>
        <span class="kvdPelorixVoiceMsgTime">0:00 / ${kvdQxFormatAudioTime(seconds)}</span>
        <span class="kvdPelorixVoiceMsgError" role="status" hidden></span>
      </div>
      <button type="button" class="kvdPelorixVoiceMsgDownload" title="Letöltés" aria-label="${title} letöltése"
        data-download-url="${message.file_url && kvdQxAudioDownloadUrl(message.file_url, name)}"
        data-download-name="${name}">
        ${icon(downloadDrawing)}
      </button>
      <audio preload="none" data-audio-src="${message.file_url}"></audio>
    </div>`
}

/**
 * A picture, nothing without an address. With its ratio it has its height before it has loaded. Words go before it, also on
 * a first visit, which no service worker attends.
 */
export const image = (className: string, address: string | undefined, name: string, ratio = 0): Markup =>
  address
    ? rowHtml`
        <img class="${className}" src="${address}" alt="${name}" loading="eager" decoding="async" fetchpriority="low"
          draggable="false" ${ratio > 0 && rowHtml`style="aspect-ratio: auto ${ratio}"`}>`
    : noMarkup

function pictureCard(message: Message): Markup {
  const name = kvdQxPublicImageName(message)
  return rowHtml`
    <a class="kvdPelorixFileCard is-image" href="#" draggable="false" data-image-url="${message.file_url}"
      data-image-name="${name}" data-image-mime="${message.file_mime}">
      ${image('kvdPelorixFileImage', message.file_url, name, num(message.file_ratio))}
    </a>`
}

function videoCard(message: Message): Markup {
  const address = webAddress(message.file_url)
  const thumb = address && thumbOf(address)
  return rowHtml`
    <a class="kvdPelorixFileCard kvdPelorixVideoLinkOnly kvdPelorixVideoPreviewCard" aria-label="Videó megnyitása"
      target="_blank" rel="noopener noreferrer"${address && rowHtml` href="${address.href}" data-video-url="${address.href}"`}
      data-video-mime="${message.file_mime || 'video/mp4'}">
      <span class="kvdPelorixVideoPreviewVisual">
        <span class="kvdPelorixVideoFallbackIcon" aria-hidden="true">🎬</span>
        ${
          thumb &&
          rowHtml`<img class="kvdPelorixVideoThumb" src="${thumb}" alt="Videó előnézete" loading="lazy" decoding="async"
            draggable="false">`
        }
        <span class="kvdPelorixVideoPlayBadge" aria-hidden="true">▶\uFE0E</span>
      </span>
    </a>`
}

/** The first frame that the server keeps beside an uploaded film; "" for films from elsewhere. */
function thumbOf({ origin, pathname }: URL): string {
  const [, folder, file] = /^(.*\/)(?:pelorix_db\/uploads|pelorix_uploads)\/([^/]+)$/i.exec(pathname) ?? []
  const name = decoded(file ?? '')
  if (!/^[\w.-]+$/.test(name) || !videoName.test(name)) return ''
  return `${origin}${folder}pelorix_db/video_thumbs/${encodeURIComponent(name)}.jpg`
}

function downloadCard(message: Message): Markup {
  const name = nameOf(message)
  const size = num(message.file_size)
  const mime = message.file_mime ?? ''
  const kind = mime === costlyPicture || mime.startsWith('image/') ? 'kép' : mime
  const about = ['Letöltés', kind, size > 0 && `${Math.round(size / 1024)} KB`]
  return rowHtml`
    <button type="button" class="kvdPelorixFileCard is-download" data-download-url="${downloadAddress(message, name)}"
      data-download-name="${name}" aria-label="${name} letöltése">
      <span class="kvdPelorixFileRow">
        <span class="kvdPelorixFileIcon">📎</span>
        <span class="kvdPelorixFileText">
          <span class="kvdPelorixFileName">${name}</span>
          <span class="kvdPelorixFileMeta">${about.filter(Boolean).join(' · ')}</span>
        </span>
      </span>
    </button>`
}

/** Files of the chat come through the site, which gives them the name that their sender gave them. */
function downloadAddress(message: Message, name: string): string {
  const address = webAddress(message.file_url)
  if (!address) return ''
  const stored = address.pathname
    .split('/')
    .at(-1)!
    .replace(/[^\w.-]/g, '')
  if (!/^msg_\w+\.[a-z0-9]{1,12}$/i.test(stored)) return address.href
  return `?api=download_upload&file=${encodeURIComponent(stored)}&name=${encodeURIComponent(name)}`
}
