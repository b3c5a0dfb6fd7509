/** The card of a link: drawn from what is known, completed by the site, and the taps that fetch files. */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page, publish } from '../../src/core/page.ts'
import type { Message } from '../../src/core/records.ts'
import { hydrateQxLinkPreviews, installLinkPreviews } from '../../src/message-view/links/link-previews.ts'
import { kvdQxLogBottomGap } from '../../src/message-view/log/log-place.ts'
import { loadPhotosAgain } from '../../src/message-view/media/broken-photos.ts'
import { installDownloads } from '../../src/message-view/media/downloads.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { rowActions } from '../../src/message-view/rows/row-actions.ts'
import { message, sampleState, site, startPage } from './fixtures.ts'

beforeAll(installDownloads)

beforeEach(() => {
  startPage()
  publish('__kvdSite', { musicHost: 'zene.hu', videoHost: 'tv.hu', videoThumbHost: 'kep.tv.hu' })
  chat.state = sampleState()
  chat.current = 1
  page.panel.classList.remove('home-mode')
})

let links = 0
/** The client asks about a link once in a page's life, so each case has links of its own. */
const newLink = () => `https://oldal${++links}.hu/cikk`

/** What the card of a message shows. */
function cardOf(fields: Partial<Message>) {
  // The card is looked up in the new row alone, since earlier rows stay in the log. A row without
  // a card gives undefined classes and words instead of an error.
  const card = addMsg(message(1, fields), page.log).querySelector<HTMLElement>('.kvdPelorixLinkPreview')
  const part = (name: string) => card?.querySelector(`.kvdPelorixPreview${name}`)
  return {
    classes: card?.className.replace('kvdPelorixLinkPreview', '').trim(),
    words: ['Host', 'Title', 'Desc'].map((name) => part(name)?.textContent),
    picture: part('Thumb')?.getAttribute('src'),
    isFilm: Boolean(card?.querySelector('.kvdPelorixYoutubePlay')),
  }
}

test('a card shows what its message and its link tell by themselves', () => {
  const stored = `/chat/pelorix_db/link_previews/${'a'.repeat(40)}.webp`
  // The title carries tags on purpose: reading them back through textContent shows that they were
  // put in as text and not parsed as HTML.
  const told = { link_title: '<i>Cím</i>', link_description: 'Leírás', link_image: stored, link_site: 'Oldal' }
  expect(cardOf({ body: 'https://a.hu/b', ...told })).toEqual({
    classes: 'has-thumb',
    words: ['Oldal', '<i>Cím</i>', 'Leírás'],
    picture: new URL(`media.php?preview=${'a'.repeat(40)}.webp`, location.href).href,
    isFilm: false,
  })
  // A foreign picture would tell its site who reads the message.
  expect(cardOf({ body: 'https://a.hu/b.webp' })).toMatchObject({
    picture: undefined,
    words: ['a.hu', 'a.hu', undefined],
  })
  // The picture's address is made from the file name in the link, with its space encoded: "Egy
  // dal" becomes Egy%20dal.jpg.
  expect(cardOf({ body: 'https://zene.hu/watch.php?file=Egy dal' }).picture).toBe(
    'https://zene.hu/videok1/thumbnails/Egy%20dal.jpg',
  )
  expect(cardOf({ body: 'https://youtu.be/abc' })).toMatchObject({
    picture: undefined,
    classes: 'needs-meta is-youtube',
  })
  expect(cardOf({ body: 'https://tv.hu/#/watch?v=abc' }).picture).toBe('https://kep.tv.hu/vi/abc/hqdefault.jpg')
  // For such a link the title and picture that came with the message give way to fixed words and
  // the fallback style.
  const instagram = { link_title: 'Bejelentkezés', link_image: '/assets/social_preview_instagram.svg?2' }
  expect(cardOf({ body: 'https://instagram.com/p/1', ...instagram })).toMatchObject({
    classes: 'is-social-fallback is-instagram',
    words: ['Instagram', 'Instagram linket osztott', undefined],
  })
  // An address that is not a web link gets no card at all, so there are no classes to read.
  expect(cardOf({ link_url: 'javascript:alert(1)' }).classes).toBeUndefined()
})

const cards = () => [...page.log.querySelectorAll('.kvdPelorixLinkPreview')]
const titles = () => cards().map((card) => card.querySelector('.kvdPelorixPreviewTitle')?.textContent)

test('the site completes the cards one link at a time, and is asked about each once', async () => {
  let running = 0
  site.answer('link_meta', async ({ query }) => {
    // Fails as soon as a second request starts before the first has ended; the 20 ms wait below
    // gives an overlap time to show itself.
    expect(++running).toBe(1)
    await new Promise((done) => setTimeout(done, 20))
    running--
    return { title: `Cím: ${new URL(query.get('url')!).host}` }
  })
  const [one, two] = [newLink(), newLink()]
  addMessages(
    [one, two, one, one, one].map((body, at) => message(at + 1, { body })),
    page.log,
  )
  // The first two rows are asked for one by one and then the whole log, so the same cards are
  // requested more than once. Five cards with two different links must still lead to two
  // questions, in the order of the links.
  for (const card of cards().slice(0, 2)) hydrateQxLinkPreviews(card.closest<HTMLElement>('.kvdPelorixMsg'))
  hydrateQxLinkPreviews()
  await vi.waitFor(() => expect(page.log.querySelector('.needs-meta')).toBeNull())
  const [first, second] = [one, two].map((link) => `Cím: ${new URL(link).host}`)
  expect(titles()).toEqual([first, second, first, first, first])
  expect(site.asked('link_meta').map(({ query }) => query.get('url'))).toEqual([one, two])
})

test('an answer without news leaves the card as it was, and one that comes too late changes nothing', async () => {
  const link = newLink()
  // There is no title in this answer, so the card keeps the host as its title, but it must stop
  // counting as incomplete.
  site.answer('link_meta', { description: 'Csak ennyi' })
  addMsg(message(1, { body: link }), page.log)
  hydrateQxLinkPreviews()
  await vi.waitFor(() => expect(page.log.querySelector('.needs-meta')).toBeNull())
  expect(titles()).toEqual([new URL(link).host])

  site.answer('link_meta', () => {
    // The reader moves to another conversation while the answer is on its way, so it arrives for a
    // log that is no longer current.
    chat.current = 2
    return { title: 'Másik beszélgetés' }
  })
  addMsg(message(2, { body: newLink() }), page.log)
  hydrateQxLinkPreviews()
  await vi.waitFor(() => expect(site.asked('link_meta')).toHaveLength(2))
  // The site's answer function has run once this holds; the title is checked only after that.
  await vi.waitFor(() => expect(chat.current).toBe(2))
  expect(titles()[1]).not.toContain('Másik')
})

test('a card that grows under a reader leaves the log where it is', async () => {
  page.log.style.cssText = 'height: 100px; overflow: auto'
  // Assigning a string to style sets the element's whole inline style.
  const filler = Object.assign(document.createElement('div'), { style: 'height: 2000px' })
  page.log.append(filler)
  site.answer('link_meta', { title: 'Cím', description: 'Hosszú leírás' })
  addMsg(message(1, { body: newLink(), sender: 'Anna' }), page.log)
  // The log shows 100 px of more than 2000 px. At 900 the reader has about 1000 px below the
  // visible part, so is not at the end, where a log might be expected to follow its growth.
  page.log.scrollTop = 900
  hydrateQxLinkPreviews()
  await vi.waitFor(() => expect(titles()).toEqual(['Cím']))
  // Two frames are waited for, so that a scroll correction put off to the next frame has happened
  // before the position is checked.
  await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  expect(page.log.scrollTop).toBe(900)
  expect(kvdQxLogBottomGap()).toBeGreaterThan(900)
})

test('a picture that does not load makes way for the icon, until it is there', async () => {
  installLinkPreviews()
  // The address is on the page's own origin, since a picture from a foreign site would not be put
  // into the card. No such file exists, so loading it fails.
  const row = addMsg(message(1, { body: `${location.origin}/nincs.png` }), page.log)
  const media = row.querySelector('.kvdPelorixPreviewMedia')
  await vi.waitFor(() => expect(media).toHaveClass('is-broken'))
  const picture = media!.querySelector('img')!
  const tries = vi.fn<() => void>()
  // Added after the first failure, so it counts the second try alone.
  picture.addEventListener('error', tries)
  loadPhotosAgain()
  await vi.waitFor(() => expect(tries).toHaveBeenCalledOnce())
  // A data address loads without the site, and its success has to take the broken mark away again.
  picture.src = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='
  await vi.waitFor(() => expect(media).not.toHaveClass('is-broken'))
})

test('a file is fetched under the name that its sender gave it', () => {
  const row = addMsg(
    message(1, {
      file_url: '/chat/pelorix_db/uploads/msg_1.pdf',
      file_name: 'Számla.pdf',
      file_mime: 'application/pdf',
    }),
    page.log,
  )
  const followed = vi.fn<(address: string, name: string) => void>()
  // Clicks on other elements pass through, the tap on the button among them if it is no link
  // itself. A click on a link is recorded and its default prevented, so that the browser does not
  // start a real download.
  const catchLink = (click: MouseEvent) => {
    if (!(click.target instanceof HTMLAnchorElement)) return
    click.preventDefault()
    followed(click.target.search, click.target.download)
  }
  document.body.addEventListener('click', catchLink)
  row.querySelector<HTMLElement>('.is-download')!.click()
  // The listener goes right after the tap, so the link has to be clicked within the tap and not
  // later.
  document.body.removeEventListener('click', catchLink)
  // The upload's path is cut down to msg_1.pdf, while the sender's name travels encoded in the
  // query and plainly in the download attribute.
  expect(followed).toHaveBeenCalledExactlyOnceWith(
    '?api=download_upload&file=msg_1.pdf&name=Sz%C3%A1mla.pdf',
    'Számla.pdf',
  )
})

test('a film opens in the large view', () => {
  const openMediaViewer = vi.fn<(items: readonly Message[], index: number) => void>()
  // rowActions is shared between modules, so the mock is deleted again after the tap and does not
  // reach later tests.
  Object.assign(rowActions, { openMediaViewer })
  const film = { file_url: '/film.mp4', file_name: 'film.mp4', file_mime: 'video/mp4' }
  addMsg(message(1, film), page.log).querySelector<HTMLElement>('.kvdPelorixVideoLinkOnly')!.click()
  delete rowActions.openMediaViewer
  const [[item], index] = openMediaViewer.mock.calls[0]!
  // The viewer gets an absolute address, and a general caption in place of the file's own name.
  expect(item).toMatchObject({
    file_url: `${location.origin}/film.mp4`,
    file_name: 'Videót küldött',
    file_mime: 'video/mp4',
  })
  expect(index).toBe(0)
})
