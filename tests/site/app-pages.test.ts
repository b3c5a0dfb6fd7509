import { build } from 'esbuild'
import { createHash } from 'node:crypto'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { startSite, until, type TestSite } from './server.ts'

const packageRoot = '/.talvenor-layout-preview-163'
const markKey = 'talvenor-layout-preview-163'
const bundleHeader = 'x-talvenor-layout-preview'
const earlierScript = 'console.log("earlier")'
const earlierDigest = createHash('sha256').update(earlierScript).digest('hex')

interface PackagedFile {
  status: number
  headers: Record<string, string>
  body: string
}

let site: TestSite
let browser: Browser
let context: BrowserContext
let page: Page
let release = ''
let carried: Record<string, PackagedFile>
/** What the pages have asked the package for. */
let asked: string[]

beforeAll(async () => {
  site = await startSite()
  browser = await chromium.launch({ executablePath: process.env.CHROMIUM })
  release = await (await fetch(`${site.address}/?pwa=release`)).text()
})

afterAll(async () => {
  await browser?.close()
  await site?.stop()
})

beforeEach(async () => {
  context = await browser.newContext({ userAgent: 'PelorixNative/1.0' })
  page = await context.newPage()
  await playWebView()
})

afterEach(() => context.close())

/** The app's web view answers the addresses of the package itself, with what the site gave when the app was built. */
async function playWebView(): Promise<void> {
  const names = ['', 'update', 'bundle-id.txt', 'app.css', 'app.js', 'pages.js']
  const files = names.map(async (name): Promise<[string, PackagedFile]> => {
    const answer = await fetch(`${site.address}${packageRoot}/${name}`)
    const headers = ['content-type', bundleHeader].map((name) => [name, answer.headers.get(name) ?? ''])
    return [name, { status: answer.status, headers: Object.fromEntries(headers), body: await answer.text() }]
  })
  carried = Object.fromEntries(await Promise.all(files))
  carried['pages.js']!.body = await pageScript
  asked = []
  await context.route(`${site.address}${packageRoot}/**`, (route) => {
    const name = new URL(route.request().url()).pathname.slice(packageRoot.length + 1)
    asked.push(name)
    return route.fulfill(carried[name])
  })
}

/** The pages' script as its source is now, with one earlier client script to replace. */
const pageScript = build({
  entryPoints: ['src/app-pages/main.ts'],
  bundle: true,
  write: false,
  plugins: [
    {
      name: 'earlier-scripts',
      setup: ({ onLoad }) =>
        onLoad({ filter: /earlier-scripts\.ts$/ }, () => ({
          contents: `export const earlierScripts = ['${earlierDigest}']`,
        })),
    },
  ],
}).then(({ outputFiles }) => outputFiles[0]!.text)

/** Opens the app's start page; answers the address to which it goes on. */
async function openFromPackage(wanted = ''): Promise<string> {
  const next = page.waitForRequest((request) => request.isNavigationRequest() && !request.url().includes(packageRoot))
  await page.goto(`${site.address}${packageRoot}/#${encodeURIComponent(wanted)}`, { waitUntil: 'commit' })
  const address = (await next).url().replace(site.address, '')
  await page.waitForURL((url) => !url.pathname.startsWith(packageRoot))
  return address
}

const mark = () => page.evaluate((key) => sessionStorage.getItem(key), markKey)

/** Client files in the app's caches, each with the bundle from which it came. */
const stored = () =>
  page.evaluate(async (header) => {
    const names = (await caches.keys()).filter((name) => name.endsWith('-android'))
    const lists = names.map(async (name) => {
      const cache = await caches.open(name)
      const files = (await cache.keys()).map(async ({ url }) => {
        const bundle = (await cache.match(url))?.headers.get(header)
        return [url.replace(location.origin, ''), bundle] as const
      })
      return Promise.all(files)
    })
    return Object.fromEntries((await Promise.all(lists)).flat())
  }, bundleHeader)

test('without a network the chat starts from the files that the app carries', async () => {
  const [name = '', value = ''] = (await site.signIn('Anna')).cookie.split('=')
  await context.addCookies([{ name, value, url: site.address }])
  await page.goto(`${site.address}/chat/`)
  await until(async () => Object.keys(await stored()).some((address) => address.includes('last-shell')))
  const files = [`/assets/app.css?client=android&v=${release}`, `/assets/app.js?client=android&v=${release}`]
  await page.evaluate(
    async ([name, files]) => {
      const cache = await caches.open(name)
      for (const file of files) if (!(await cache.delete(file))) throw new Error(`Not stored: ${file}`)
    },
    [`kvd-pelorix-cache-${release}-android`, files] as const,
  )

  await site.kill()
  expect(await openFromPackage(`${site.address}/chat/`)).toBe('/chat/')
  await until(() => page.evaluate(() => '__kvdSharedRelationshipsClient' in window))
  const bundleId = carried['bundle-id.txt']!.body
  expect(await stored()).toMatchObject(Object.fromEntries(files.map((file) => [file, bundleId])))
  expect(await mark()).toBe(bundleId)
  await site.restart()
})

test('the start page goes only to pages of this site, and asks for a fresh one unless a sign-in is under way', async () => {
  const usual = '?pwa=1&pelorix_app=1&open_pelorix=1'
  const withName = site.address.replace('//', '//anna@')
  const targets = {
    '': `/start${usual}`,
    'https://example.org/': `/start${usual}`,
    [`${withName}/chat/`]: `/start${usual}`,
    [`${site.address}${packageRoot}/app.js`]: `/start${usual}`,
    'javascript:alert(1)': `/start${usual}`,
    [`${site.address}/?force_login=1`]: '/?force_login=1',
    [`${site.address}/chat/?c=1`]: '/chat/?c=1',
  }
  for (const [wanted, target] of Object.entries(targets)) expect(await openFromPackage(wanted), wanted).toBe(target)
  expect(asked.filter((name) => name.startsWith('app.'))).toEqual(['app.css', 'app.js'])

  carried['']!.body = carried['']!.body.replace('data-story-trial="false"', 'data-story-trial="true"')
  expect(await openFromPackage()).toBe(`/start${usual}&auth_transition=story_trial`)
})

test('a package that is damaged or of another release stores nothing, and the chat opens all the same', async () => {
  const startPage = carried['']!
  const script = carried['app.js']!
  const damaged: Record<string, Record<string, PackagedFile>> = {
    'other content': { 'app.js': { ...script, body: `${script.body};alert(1)` } },
    'other type': { 'app.js': { ...script, headers: { ...script.headers, 'content-type': 'text/plain' } } },
    'other bundle': { 'app.js': { ...script, headers: { ...script.headers, [bundleHeader]: earlierDigest } } },
    'missing file': { 'app.js': { ...script, status: 404 } },
    'no bundle id': { '': { ...startPage, body: startPage.body.replace('data-bundle-id', 'data-other') } },
    'other release': { '': { ...startPage, body: startPage.body.replace(release, 'chat-web-000000000001') } },
  }
  const whole = carried
  for (const [kind, files] of Object.entries(damaged)) {
    carried = { ...whole, ...files }
    await page.goto(`${site.address}/chat/`)
    await page.evaluate((key) => sessionStorage.setItem(key, 'from an earlier start'), markKey)
    expect(await openFromPackage(), kind).toBe('/?pwa=1&pelorix_app=1&open_pelorix=1')
    expect([await mark(), await stored()], kind).toEqual([null, {}])
  }
})

test('the updater replaces a known earlier script by the current one, and no other', async () => {
  const address = '/assets/app.js?client=android&v=chat-web-10410cfafe13'
  const putScripts = (scripts: Record<string, string>) =>
    page.evaluate(
      async ([address, scripts]) => {
        for (const [tag, text] of Object.entries(scripts)) {
          const cache = await caches.open(`kvd-pelorix-cache-chat-web-${tag}-android`)
          await cache.put(address, new Response(text, { headers: { 'Content-Type': 'text/javascript' } }))
        }
      },
      [address, scripts] as const,
    )
  const scripts = () =>
    page.evaluate(async (address) => {
      const names = (await caches.keys()).sort()
      return Promise.all(names.map(async (cacheName) => (await caches.match(address, { cacheName }))?.text()))
    }, address)
  const update = async () => {
    await page.goto(`${site.address}${packageRoot}/update`)
    await page.waitForFunction(() => document.title === 'ready')
  }
  await page.addInitScript(() =>
    Object.assign(window, { KVDStoryReactionCache: { postMessage: (word: string) => (document.title = word) } }),
  )
  await page.goto(`${site.address}/chat/`)
  await putScripts({ '10410cfafe13': earlierScript, '20410cfafe13': 'unknown()', '30410cfafe13': earlierScript })

  const current = `${site.address}/.well-known/talvenor-native-reactions-188*`
  for (const wrong of [
    { contentType: 'text/javascript', body: 'other()' },
    { contentType: 'text/html', body: carried['app.js']!.body },
    { status: 500, contentType: 'text/javascript', body: carried['app.js']!.body },
  ]) {
    await page.route(current, (route) => route.fulfill(wrong))
    await update()
    expect(await scripts()).toEqual([earlierScript, 'unknown()', earlierScript])
    await page.unroute(current)
  }

  await update()
  const newest = carried['app.js']!.body
  expect(await scripts()).toEqual([newest, 'unknown()', newest])
})
