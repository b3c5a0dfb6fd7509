/*
 * Asks a running site how its addresses answer, and judges by status, headers and text. Most
 * requests go without a session, many through `ask`, which leaves redirects unfollowed; the last
 * test needs Anna's session, because it looks at the chat page itself. No test builds on what
 * another has left behind.
 */
import { expect, test } from 'vitest'
import { anna, shareSite, site } from './server.ts'

shareSite()

/**
 * If `fetch` followed the redirect, its `location` header would be lost.
 */
const ask = (path: string) => fetch(site.address + path, { redirect: 'manual' })

test('the root leads to the chat, query and all, and tells the release itself', async () => {
  expect((await ask('/?pwa=1&open_pelorix=1')).headers.get('location')).toBe('/chat/?pwa=1&open_pelorix=1')
  const release = await ask('/?pwa=release')
  expect(release.headers.get('content-type')).toMatch('text/plain')
  expect(await release.text()).toMatch(/^chat-web-[0-9a-f]{12}$/)
})

test('whoever looks at a wrong address gets a way back, a picture that is missing only a word', async () => {
  const answer = (accept: string) => fetch(`${site.address}/nowhere`, { headers: { accept } })
  const looked = await answer('text/html,*/*')
  expect([looked.status, looked.headers.get('content-type')]).toEqual([404, 'text/html; charset=utf-8'])
  expect(await looked.text()).toContain('action="/chat/"')
  expect(await (await answer('image/webp')).text()).toBe('Nincs ilyen oldal.')
})

test('an address names only parts that the app has', async () => {
  // Every plain JavaScript object inherits these names, so a careless lookup would find something
  // under them. The login card shows that they count as no part.
  for (const part of ['constructor', '__proto__', 'valueOf']) {
    expect(await (await ask(`/chat/?pwa=${part}`)).text(), part).toContain('kvdQxLoginCard')
  }
})

test('files are found from the root and from the page, and nothing beside them', async () => {
  for (const path of ['/assets/sign/logo.svg', '/chat/assets/sign/logo.svg', '/favicon.ico', '/chat/?pwa=icon192']) {
    expect((await ask(path)).status, path).toBe(200)
  }
  // The slashes are encoded because `fetch` resolves a plain `..` itself, and the server would
  // never see it.
  for (const path of [
    '/assets/..%2fserver.mjs',
    '/assets/%2e%2e%2fserver.mjs',
    '/assets/..%5cserver.mjs',
    '/assets/',
  ]) {
    expect((await ask(path)).status, path).toBeGreaterThanOrEqual(400)
  }
})

test('only an address that names this release is kept for ever, and texts travel packed', async () => {
  const release = await (await ask('/?pwa=release')).text()
  const kept = async (query: string) =>
    (await fetch(`${site.address}/assets/sign/logo.svg${query}`, { headers: { 'Accept-Encoding': 'gzip, br' } }))
      .headers
  expect((await kept(`?client=android&v=${release}`)).get('cache-control')).toContain('immutable')
  // A file under another release's name may change, so the browser has to ask again each time.
  expect((await kept('?v=chat-web-000000000001')).get('cache-control')).toBe('no-cache')
  const headers = await kept('')
  expect(headers.get('content-encoding')).toBe('br')
  // Sends back the tag just received: as the file is the same, 304 comes without a body.
  const again = await fetch(`${site.address}/assets/sign/logo.svg`, {
    headers: { 'If-None-Match': headers.get('etag') ?? '' },
  })
  expect(again.status).toBe(304)
})

test('only its own page makes a browser the simulated phone', async () => {
  expect((await anna.fetch('/chat/?app=android')).headers.getSetCookie().join()).not.toContain('pelorix_phone')
  const asks = (Origin: string) =>
    anna.fetch('/phone/', { method: 'POST', body: new URLSearchParams({ app: 'android' }), headers: { Origin } })
  // The same form from a foreign origin sets no cookie at all.
  expect((await asks('https://elsewhere.example')).headers.getSetCookie()).toEqual([])
  // Keeps only the name and value, the part before the first semicolon, which is what a browser
  // sends back.
  const phone = (await asks(site.address)).headers.getSetCookie()[0]?.split(';')[0]
  const page = async (cookie: string) => (await anna.fetch('/chat/', { headers: { Cookie: cookie } })).text()
  expect(await page(`${anna.cookie}; ${phone}`)).toContain('client=android')
  expect(await page(anna.cookie)).not.toContain('client=android')
})
