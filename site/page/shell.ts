/**
 * The page in which the chat client lives. The markup stands complete before the client starts, since the client looks
 * its elements up once; every region has a file of its own beside this one.
 */
import type { SiteSettings } from '../../src/core/site-settings.ts'
import { html, noMarkup, raw, type Markup } from '../../src/core/text.ts'
import { composer, replyBar, typingLine } from './shell-composer.ts'
import { accountDialogs, groupDialog, profileDialog } from './shell-dialogs.ts'
import { header } from './shell-header.ts'
import { messageOverlay } from './shell-message-overlay.ts'

interface ChatPageOptions {
  /** The signed-in member's account name, in the letter case that the `state` answer gives as `me`. */
  account: string
  /** Tag of the built files: it names the scripts and the style sheet that belong together. */
  release: string
  /** Address of the realtime socket; without one the client polls. */
  realtimeUrl?: string
  /** Public key of the site's web push, base64url. */
  vapidPublicKey?: string
  /** Name of this session for the photo outbox. */
  photoOutboxScope?: string
  /** What the installation says of itself: domain, hosts of the link rules. */
  site?: SiteSettings
  /** The page is asked for by the Android app. */
  android?: boolean
  /** The app is played by a script, for trying its paths in an ordinary browser. */
  simulatedPhone?: boolean
}

/** What stands in the body: the panel first, then the layers that lie above it. */
export const chatBody = (account: string): string =>
  html`${panel(account)}${groupDialog}${accountDialogs}${messageOverlay}`.toString()

const panel = (account: string): Markup =>
  html`<div id="kvdPelorixPanel" class="open home-mode" data-admin-name="${account}">
    ${header}
    <div id="kvdPelorixLog" role="main"><div class="kvdQxThreadNotice is-loading">Betöltés…</div></div>
    ${typingLine}${replyBar}${composer}${profileDialog}
  </div>`

/** The whole document. */
export function chatPage(options: ChatPageOptions): string {
  const { account, android = false, simulatedPhone = false } = options
  const version = `${android ? 'client=android&' : ''}v=${encodeURIComponent(options.release)}`
  const script = (name: string) => html`<script src="/assets/${name}.js?${version}"></script>`
  return html`<!doctype html>
    <html lang="hu" class="${rootClasses(android)}">
      <head>
        <meta charset="utf-8" />
        <title>Pelorix</title>
        <meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover" />
        <meta name="color-scheme" content="dark" />
        <meta name="theme-color" content="#121316" />
        <link rel="icon" href="/favicon.ico" />
        <link rel="manifest" href="?pwa=manifest" />
        <link rel="apple-touch-icon" href="?pwa=icon180" />
        <link rel="stylesheet" href="/assets/app.css?${version}" />
        <link rel="expect" href="#kvdPelorixStarted" blocking="render" />
        <script>
          ${bootSettings(options, version)}
          ${firstFrameAtLatest}
        </script>
        ${simulatedPhone ? script('phone') : noMarkup} ${script('page')}
      </head>
      <body>
        ${raw(chatBody(account))} ${script('app')}
        <template id="kvdPelorixStarted"></template>
      </body>
    </html>`.toString()
}

/** The first frame waits for the list, but not for a client that has a slow line before it. */
const firstFrameAtLatest = raw(`setTimeout(() => document.querySelector('[rel=expect]')?.remove(), 300)`)

const rootClasses = (android: boolean): string =>
  android ? 'kvd-client-android kvd-pelorix-app kvd-qxchat-native-android-app' : 'kvd-client-web'

/**
 * What the client reads from the window before anything else. Inside a script element only "<" could end the text
 * early, so it is written as an escape.
 */
function bootSettings(options: ChatPageOptions, version: string): Markup {
  const settings = {
    __kvdPelorixPwaScope: '/chat/',
    __kvdPelorixBuild: options.release,
    __kvdPelorixRealtimeUrl: options.realtimeUrl ?? '',
    __kvdPelorixRealtimeDisabled: !options.realtimeUrl,
    __kvdPelorixVapidPublicKey: options.vapidPublicKey,
    __kvdPhotoOutboxScope: options.photoOutboxScope,
    __kvdSite: { ...options.site, logo: `/assets/sign/logo.svg?${version}` },
    KVD_QXCHAT_ME: options.account,
  }
  return raw(`Object.assign(window, ${JSON.stringify(settings).replaceAll('<', '\\u003c')})`)
}
