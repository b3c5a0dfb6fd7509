/** What stands in the two galleries: the creator's, and the one that invites to a new story after the last one. */
import back from '../../../art/icons/back.svg'
import lock from '../../../art/icons/lock.svg'
import pictures from '../../../art/icons/pictures.svg'
import play from '../../../art/icons/play.svg'
import { icon } from '../../core/icons.ts'
import { displayName } from '../../core/names.ts'
import { build, html, type Markup } from '../../core/text.ts'
import { kvdQxFormatAudioTime } from '../../message-view/media/audio-parts.ts'

/**
 * Both surfaces take their grid from here, so the same class names find it and its button in
 * either one; only the text on the button differs.
 */
const grid = (chooseText: string): Markup =>
  html`<div class="kvdChatStoryOutroGrid" role="group" aria-label="Saját fényképeid és videóid">
    <button type="button" class="kvdChatStoryOutroChoose">${icon(pictures)}<span>${chooseText}</span></button>
  </div>`

/**
 * Hidden, since a script opens it: `open` in file-chooser.ts clicks the input that it is given.
 * `accept` is only a hint to the system's chooser, so what comes back still has to be checked for
 * its kind.
 */
const fileInput = html`<input type="file" accept="image/*,video/*" hidden />`

/**
 * `lens` is a constant declared further down. That works because it is read when this function
 * runs, so nothing may call it while the module is still loading.
 */
export const creatorSurface = (hasCamera: boolean): HTMLElement =>
  build(
    html`<section class="kvdChatStoryCreateSurface">
      <header class="storyTop">
        <button type="button" aria-label="Vissza">${icon(back)}</button>
        <h2>Új történet</h2>
      </header>
      <div class="kvdChatStoryOutroGallery ${hasCamera && 'has-camera'}">
        ${grid('Fotó vagy videó választása')}
        ${hasCamera && html`<button type="button" class="kvdChatStoryCreateCamera" aria-label="Kamera">${lens}</button>`}
      </div>
      ${fileInput}
    </section>`,
  )

/** The creator's sheet draws it. */
const lens = html`<span aria-hidden="true"></span>`

export const outroSurface = (member: string): HTMLElement =>
  build(
    html`<section class="kvdChatStoryOutro">
      <div class="kvdChatStoryOutroProgress" aria-hidden="true"><i></i></div>
      <button type="button" class="kvdChatStoryOutroClose round" aria-label="Vissza a chathez">×</button>
      <header>
        <h2>${displayName(member)}, történetet hozhatsz létre.</h2>
        <p>Csak válassz egy fényképet.</p>
      </header>
      <div class="kvdChatStoryOutroGallery">
        <div class="kvdChatStoryOutroHandle" aria-hidden="true"></div>
        ${grid('Galéria megnyitása')}
        <p class="kvdChatStoryOutroPrivate">${icon(lock)}A galériádat csak te látod.</p>
      </div>
      ${fileInput}
    </section>`,
  )

/** `address` is "" for a video without a picture; only videos have a length. */
export function photoTile(address: string, videoMs?: number): HTMLButtonElement {
  // An undefined length means a picture. A video whose length isn't known must therefore come with
  // 0, not with nothing, or it gets the label of a photo.
  const isVideo = videoMs !== undefined
  // The placeholder is a play sign, so a photo must come with an address.
  const picture = address
    ? html`<img src="${address}" alt="" decoding="async" />`
    : html`<span class="kvdChatStoryOutroVideoPlaceholder">${icon(play)}</span>`
  // Under a second, or with NaN, there is no text. 65,000 ms goes to the formatter as 65 seconds,
  // and an answer such as "1:05" is filled up to "01:05".
  const length = videoMs && videoMs >= 1000 ? kvdQxFormatAudioTime(videoMs / 1000).padStart(5, '0') : ''
  // A video without a length shows the play sign here instead, but only over a picture: without
  // one the placeholder already shows it. A photo gets no badge.
  const badge = length || (isVideo && address && icon(play))
  return build<HTMLButtonElement>(
    html`<button
      type="button"
      class="kvdChatStoryOutroPhoto"
      aria-label="${isVideo ? 'Videó kiválasztása' : 'Fénykép kiválasztása'}"
    >
      ${picture}${badge && html`<span class="kvdChatStoryOutroDuration" aria-hidden="true">${badge}</span>`}
    </button>`,
  )
}
