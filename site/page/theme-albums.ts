/** The library of backgrounds as members find it, all albums on one page, for whoever looks after the site. */
import back from '../../art/icons/back.svg'
import { kvdQxThemeCategoriesV250, type ThemeCategory } from '../../src/appearance/theme-catalogue.ts'
import { icon } from '../../src/core/icons.ts'
import { html, type Markup } from '../../src/core/text.ts'

export const themeAlbumsPage = (release: string): string =>
  html`<!doctype html>
    <html lang="hu">
      <head>
        <meta charset="utf-8" />
        <title>Háttéralbumok</title>
        <meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover" />
        <meta name="color-scheme" content="dark" />
        <link rel="icon" href="/favicon.ico" />
        ${['app', 'later'].map(
          (name) => html`<link rel="stylesheet" href="/assets/${name}.css?v=${encodeURIComponent(release)}" />`,
        )}
      </head>
      <body class="themeAlbums">
        <header class="kvdThemeHeadV238 sheetTop">
          <a class="kvdThemeBackV238 round" href="?" aria-label="Vissza a chathez">${icon(back)}</a>
          <div class="kvdThemeHeadCopyV250">
            <strong role="heading" aria-level="1">Háttéralbumok</strong>
            <div class="kvdThemeHintV238">Ezekből választanak hátteret a tagok.</div>
          </div>
        </header>
        ${kvdQxThemeCategoriesV250.map(album)}
      </body>
    </html>`.toString()

const album = ({ name, sub, themes }: ThemeCategory): Markup =>
  html`<section>
    <h2>${name}</h2>
    <p class="kvdThemeHintV238">${sub} · ${Object.keys(themes).length} kép</p>
    <div class="kvdThemeGridV238">${Object.entries(themes).map(([key, title]) => picture(key, title))}</div>
  </section>`

const picture = (key: string, name: string): Markup =>
  html`<a class="kvdThemeCardV238" href="?api=theme_library_asset&key=${key}&kind=full">
    <span class="kvdThemeThumbV238"
      ><img src="?api=theme_library_asset&key=${key}&kind=thumb" alt="" loading="lazy" decoding="async"
    /></span>
    <span class="kvdThemeNameV238">${name}</span>
  </a>`
