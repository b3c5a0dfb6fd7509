/** What somebody sees who has opened an address that leads nowhere, or one that isn't for them. */
import logo from '../../art/sign/logo.svg'
import { html, raw } from '../../src/core/text.ts'

export const deadEndPage = (title: string, hint = '', release = ''): string =>
  html`<!doctype html>
    <html lang="hu">
      <head>
        <meta charset="utf-8" />
        <title>${title}</title>
        <meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover" />
        <meta name="color-scheme" content="dark" />
        <link rel="icon" href="/favicon.ico" />
        <link rel="stylesheet" href="/assets/login.css?v=${encodeURIComponent(release)}" />
      </head>
      <body class="kvdQxLoginModern">
        <main>
          <form class="deadEnd" action="/chat/">
            <div class="loginSign" aria-hidden="true">${raw(logo)}</div>
            <h1>${title}</h1>
            <p id="message" class="isNote">${hint}</p>
            <button type="submit">Vissza a chathez</button>
          </form>
        </main>
      </body>
    </html>`.toString()
