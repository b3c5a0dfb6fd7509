/** Links in texts: found, mended and labelled. */
import { beforeEach, expect, test } from 'vitest'
import { publish } from '../../src/core/page.ts'
import { kvdQxSocialPreviewKind, qxYoutubeIdFromUrl } from '../../src/message-view/links/link-hosts.ts'
import {
  firstLinkFromText,
  linkifyText,
  shortUrlLabel,
  stripUrlsForPreview,
  textBesideCard,
} from '../../src/message-view/links/links.ts'

/**
 * Links to this host may hold a song's name with spaces, so they run to the end of the line and
 * are preferred to an earlier link. The name is encoded anew: + becomes %20, a lone % becomes %25,
 * and &t=5 stays. A name of nothing but separators is left as written.
 */
const watch = 'https://zene.hu/watch.php?file='

beforeEach(() => publish('__kvdSite', { musicHost: 'zene.hu', videoHost: 'tv.hu', videoThumbHost: 'kep.tv.hu' }))

test.each([
  ['Nézd (https://a.hu/b).', 'https://a.hu/b'],
  ['Nézd (https://a.hu/Ady_(hajó))! Jó?', 'https://a.hu/Ady_(hajó)'],
  ['„https://a.hu/b”?', 'https://a.hu/b'],
  [`${watch}Hej!`, `${watch}Hej!`],
  ['semmi', ''],
  [`https://a.hu ${watch}Kis kece lányom, élő\nvége`, `${watch}Kis%20kece%20l%C3%A1nyom%2C%20%C3%A9l%C5%91`],
  [`${watch}Egy+kett%C5%91&t=5`, `${watch}Egy%20kett%C5%91&t=5`],
  [`${watch}100%+tiszta`, `${watch}100%25%20tiszta`],
  [`${watch}+ +`, `${watch}+ +`],
  ['https:\\/\\/a.hu\\/b', ''],
  ['https://zene.hu.a.hu/watch.php?file=a b', 'https://zene.hu.a.hu/watch.php?file=a'],
])('the link of %o', (text, link) => {
  expect(firstLinkFromText(text)).toBe(link)
})

test('a text shows its links by their labels and stays text around them', () => {
  const box = document.createElement('div')
  // Parsed as HTML on purpose: were the <b> or the quote not escaped, the text below would lose
  // them.
  box.innerHTML = linkifyText(`<b> https://www.a.hu/b/?x="onclick=1 (https://c.hu).`).toString()
  expect(box.textContent).toBe(`<b> a.hu/b"onclick=1 (c.hu).`)
  const links = [...box.querySelectorAll('a')]
  expect(links.map((link) => link.getAttribute('href'))).toEqual(['https://www.a.hu/b/?x=', 'https://c.hu'])
  expect(links[0]).toMatchObject({ target: '_blank', rel: 'noopener noreferrer' })
})

test.each([
  ['https://a.hu –', ''],
  [`Ez: https://a.hu, és\n ${watch}ez az`, 'Ez: és'],
])('%o without its links', (text, rest) => {
  expect(stripUrlsForPreview(text)).toBe(rest)
})

// A text with a single link loses it, along with its brackets and full stop, and keeps its other
// lines. With two links it stays whole.
test.each([
  ['https://a.hu', ''],
  ['- alma\n- körte\n\nhttps://a.hu\nEz: https:/', '- alma\n- körte\n\nEz: https:/'],
  ['https://a.hu vagy https://b.hu', 'https://a.hu vagy https://b.hu'],
  ['Szállás (https://a.hu/b). Jó?', 'Szállás Jó?'],
])('%o beside the card of its link', (text, rest) => {
  expect(textBesideCard(text)).toBe(rest)
})

// A long path is cut after 30 characters. A label that is no link keeps its first 28 and last 18.
test.each([
  ['https://www.a.hu/?q=1', 'a.hu'],
  ['https://a.hu/%C5%91sz/', 'a.hu/ősz'],
  [`https://a.hu/${'x'.repeat(40)}?q`, `a.hu/${'x'.repeat(30)}…`],
  ['x'.repeat(70), `${'x'.repeat(28)}…${'x'.repeat(18)}`],
])('the label of %s', (link, label) => {
  expect(shortUrlLabel(link)).toBe(label)
})

// An encoded slash ends the id, so abc_-1%2Fx gives abc_-1. Path words match in either case, and a
// host that only begins with youtube.com gives nothing.
test.each([
  ['https://youtu.be/abc_-1?t=3', 'abc_-1'],
  ['https://m.youtube.com/watch?v=abc_-1%2Fx', 'abc_-1'],
  ['https://www.youtube.com/Shorts/abc_-1', 'abc_-1'],
  ['https://www.youtube.com/@valaki', ''],
  ['https://youtube.com.a.hu/watch?v=abc_-1', ''],
  ['https://tv.hu/#/watch?v=abc_-1&t=3', 'abc_-1'],
  ['https://tv.hu/#shorts/abc_-1', 'abc_-1'],
  ['https://tv.hu/#shorts/abc_1', ''],
  ['https://tv.hu/?v=abc_-1', 'abc_-1'],
])('the film of %s', (link, id) => {
  expect(qxYoutubeIdFromUrl(link)).toBe(id)
})

test('networks are known by their hosts only', () => {
  const kinds = [
    'https://www.instagram.com/p/1',
    'https://hu-hu.facebook.com/x',
    'https://fb.watch/x',
    'https://notfacebook.com',
  ]
  expect(kinds.map(kvdQxSocialPreviewKind)).toEqual(['instagram', 'facebook', 'facebook', ''])
})

test('a message full of separators costs no time', () => {
  const start = performance.now()
  // The x after each long run makes a search for separators at the end fail only once the run is
  // scanned. A pattern that began again at each character would need some 200,000 × 200,000 / 2
  // steps, far beyond the two seconds allowed.
  const lines = `${'-'.repeat(200_000)}x https://a.hu/${')'.repeat(200_000)}x`
  stripUrlsForPreview(lines)
  linkifyText(lines)
  expect(performance.now() - start).toBeLessThan(2000)
})
