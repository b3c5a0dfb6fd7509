/**
 * The two taps in the log that lead out of the page: fetching a file, and opening a film. They are caught before the
 * row under them sees them.
 */
import { bridges, chatBridges, kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { html, build } from '../../core/text.ts'
import { webAddress } from '../../core/web-address.ts'
import { rowActions } from '../rows/row-actions.ts'

export function installDownloads(): void {
  document.addEventListener('click', fetchFile, true)
  document.addEventListener('click', openFilm, true)
}

const hit = (click: MouseEvent, selector: string): HTMLElement | null =>
  click.target instanceof Element ? click.target.closest<HTMLElement>(selector) : null

function consume(click: MouseEvent): void {
  click.preventDefault()
  click.stopImmediatePropagation()
}

function fetchFile(click: MouseEvent): void {
  const control = hit(click, '.kvdPelorixFileCard.is-download, .kvdPelorixVoiceMsgDownload')
  const { downloadUrl, downloadName = 'fájl' } = control?.dataset ?? {}
  if (!downloadUrl) return
  consume(click)
  const address = webAddress(new URL(downloadUrl, location.href).href)
  if (!address) return
  if (inAndroidWebView()) return void setTimeout(() => location.assign(address))
  const link = build<HTMLAnchorElement>(
    html`<a href="${address.href}" download="${downloadName}" rel="noopener noreferrer" hidden></a>`,
  )
  document.body.append(link)
  link.click()
  setTimeout(() => link.remove())
}

/** There the app fetches what the page goes to; a link with a file name does nothing. */
function inAndroidWebView(): boolean {
  const { classList } = document.documentElement
  if (classList.contains('kvd-pelorix-app') || classList.contains('kvd-qxchat-native-android-app')) return true
  const { userAgent } = navigator
  const isAndroid = /Android/i.test(userAgent)
  return kvdQxNativeAndroidRuntimeV800() || (isAndroid && (/\bwv\b/.test(userAgent) || bridges(chatBridges).length > 0))
}

/** Without the large view the card is a link like any other. */
function openFilm(click: MouseEvent): void {
  const card = hit(click, 'a.kvdPelorixVideoLinkOnly')
  const { videoUrl, videoMime } = card?.dataset ?? {}
  if (!videoUrl || !rowActions.openMediaViewer) return
  consume(click)
  const film = { file_url: videoUrl, file_name: 'Videót küldött', file_mime: videoMime || 'video/mp4' }
  rowActions.openMediaViewer([film], 0)
}
