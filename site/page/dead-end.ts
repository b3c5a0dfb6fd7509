/** What somebody sees who has opened an address that leads nowhere, or one that isn't for them. */
import { html } from '../../src/core/text.ts'
import { cardHead, cardPage } from './card-page.ts'

export const deadEndPage = (title: string, hint = '', release = ''): string =>
  cardPage(
    title,
    release,
    html`<form class="deadEnd" action="/chat/">
      ${cardHead(title)}
      <p id="message" class="isNote">${hint}</p>
      <button type="submit">Vissza a chathez</button>
    </form>`,
  )
