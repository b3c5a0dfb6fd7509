/** The frame of the pages that stand before the chat: a picture, and a form on its card. */
import logo from '../../art/sign/logo.svg'
import { html, raw, type Markup } from '../../src/core/text.ts'

export const cardPage = (title: string, release: string, card: Markup): string =>
  html`<!doctype html>
    <html lang="hu">
      <head>
        <meta charset="utf-8" />
        <title>${title}</title>
        <meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover" />
        <meta name="color-scheme" content="dark" />
        <meta name="theme-color" content="#3f2b56" />
        <link rel="icon" href="/favicon.ico" />
        <link rel="stylesheet" href="/assets/login.css?v=${encodeURIComponent(release)}" />
      </head>
      <body class="kvdQxLoginModern">
        <main>${card}</main>
      </body>
    </html>`.toString()

/** What a card begins with. */
export const cardHead = (title: string): Markup =>
  html`<div class="loginSign" aria-hidden="true">${raw(logo)}</div>
    <h1>${title}</h1>`
