import { once } from 'node:events'
import { readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startSite, until, type Answer, type SignedIn, type TestSite } from './server.ts'

let site: TestSite
let anna: SignedIn
let bence: SignedIn
let reka: SignedIn
/** Of Anna and Bence. */
let cid: number
/** Stands for the whole internet, and for what listens on the site's own machine. */
let web: Server
let port: number
let finishSlowPage: (() => void) | undefined
/** Addresses for which the web was asked. */
let asked: string[] = []
/** Requests for pages of "/sok" that wait for their answer. */
let held: ServerResponse[] = []

const picture = Buffer.from('GIF89a, nagyjából')
const openAddress = '93.184.216.34'

const html = (answer: ServerResponse, head: string) =>
  answer
    .writeHead(200, { 'Content-Type': 'text/html; charset=iso-8859-2' })
    .end(Buffer.from(`<html><head>${head}</head>`, 'latin1'))

const pages: Record<string, (answer: ServerResponse) => void> = {
  '/cikk': (answer) =>
    html(
      answer,
      `<title>Másik</title><meta property="og:title" content="K&eacute;pek &amp; sz&#246;vegek"><meta content='Le"írás' name=description>
       <meta property="og:site_name" content="Példa"><meta property="og:image" content="/kep.gif?a=1&amp;b=2">`,
    ),
  '/kep.gif?a=1&b=2': (answer) => answer.writeHead(200, { 'Content-Type': 'image/gif' }).end(picture),
  '/heti%20%C3%A9tlap.pdf': (answer) => answer.writeHead(200, { 'Content-Type': 'application/pdf' }).end('%PDF-1.4'),
  '/rovid': (answer) => answer.writeHead(302, { Location: '/cikk' }).end(),
  '/korbe': (answer) => answer.writeHead(302, { Location: '/korbe' }).end(),
  '/befele': (answer) => answer.writeHead(302, { Location: `http://127.0.0.1:${port}/titok` }).end(),
  '/kep-befele': (answer) =>
    html(answer, `<title>Csapda</title><meta property="og:image" content="http://127.0.0.1:${port}/titok">`),
  '/nem-kep': (answer) => html(answer, `<title>Trükk</title><meta property="og:image" content="/szkript.gif">`),
  '/szkript.gif': (answer) => answer.writeHead(200, { 'Content-Type': 'image/gif' }).end('<script>alert(1)</script>'),
  '/vegtelen': (answer) => {
    answer.writeHead(200, { 'Content-Type': 'text/html' }).write('<title>Vége nincs</title>')
    const more = () => void (answer.destroyed || answer.write(Buffer.alloc(256 * 1024, ' '), () => setImmediate(more)))
    more()
  },
  '/kezdetek': (answer) => html(answer, '<meta <title '.repeat(200_000)),
  '/titok': (answer) => html(answer, '<title>Csak a szomszédoknak</title>'),
  '/hallgat': () => {},
  '/lassu': (answer) => void (finishSlowPage = () => html(answer, '<title>Na végre</title>')),
}

/** Runs in the server's process before it: its look-ups and connections end at the web above. */
const redirectNetwork = `
  import dns from 'node:dns/promises'
  import net from 'node:net'
  const hosts = { 'pelda.hu': ['${openAddress}'], 'belso.hu': ['127.0.0.1'], 'kettos.hu': ['10.0.0.1', '${openAddress}'] }
  dns.Resolver = class {
    async resolve4(name) {
      if (!hosts[name]) throw new Error('ENOTFOUND')
      return hosts[name]
    }
  }
  const connect = net.connect
  net.connect = (options) => connect(options.host === '${openAddress}' ? { host: '127.0.0.1', port: PORT } : options)`

beforeAll(async () => {
  web = createServer((request, answer) => {
    asked.push(request.url ?? '')
    const page = pages[request.url ?? '']
    if (page) page(answer)
    else if (request.url?.startsWith('/sok')) held.push(answer)
    else answer.writeHead(404).end()
  }).listen(0, '127.0.0.1')
  await once(web, 'listening')
  port = (web.address() as AddressInfo).port
  const module = `data:text/javascript,${encodeURIComponent(redirectNetwork.replace('PORT', String(port)))}`
  site = await startSite({ env: { NODE_OPTIONS: `--import=${module}` } })
  ;[anna, bence, reka] = await Promise.all([site.signIn('Anna'), site.signIn('Bence'), site.signIn('Réka')])
  cid = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})
afterAll(async () => {
  await site.stop()
  web.closeAllConnections()
  web.close()
})

const send = (body: string) => anna.api('send', { conversation_id: cid, body })
/** The site is always where the link leads, whatever the page calls itself. */
const article = { title: 'Képek & szövegek', description: 'Le"írás', site: 'pelda.hu' }

test('a message gets the preview of its link, and its conversation a new version', async () => {
  const socket = await bence.socket()
  const { message, link_preview_pending } = await send('Olvasd: http://pelda.hu/rovid.')
  expect([link_preview_pending, message.link_url]).toEqual([1, ''])
  const before = (await bence.api('messages', { conversation_id: cid })).content_change_key

  expect(await reka.api('link_preview_work')).toEqual({ ok: true })
  const { preview, ...work } = await bence.api('link_preview_work')
  expect(work).toEqual({ ok: true, done: 1, conversation_id: cid, message_id: message.id })
  expect(await socket.next('message_edit')).toMatchObject({ cid, mid: message.id })
  expect(await anna.api('link_preview_work')).toEqual({ ok: true })

  const now = await bence.api('messages', {
    conversation_id: cid,
    content_sync: 1,
    after: message.id,
    content_base: before,
  })
  expect(now).toMatchObject({ content_mode: 'reconcile', messages: [{ id: message.id, ...preview }] })
  expect(preview).toMatchObject({
    link_url: 'http://pelda.hu/rovid',
    link_title: article.title,
    link_description: article.description,
    link_site: article.site,
  })
  const name = /^\/chat\/pelorix_db\/link_previews\/([\da-f]{40}\.gif)$/.exec(preview.link_image)?.[1]
  for (const address of [preview.link_image, `/chat/media.php?preview=${name}`]) {
    const shown = await reka.fetch(address)
    expect(shown.headers.get('content-type')).toBe('image/gif')
    expect(Buffer.from(await shown.arrayBuffer())).toEqual(picture)
  }
  expect((await fetch(site.address + preview.link_image)).status).toBe(403)
})

test('a preview that comes after the link has changed is dropped', async () => {
  const { message } = await send('http://pelda.hu/lassu')
  const work = anna.api('link_preview_work')
  await until(() => finishSlowPage)
  // Another member's request finds it in work.
  expect(await bence.api('link_preview_work')).toMatchObject({ retry: 1 })
  await anna.api('edit_message', { message_id: message.id, body: 'inkább semmi' })
  finishSlowPage?.()
  expect(await work).toEqual({ ok: true })
  const { messages } = await anna.api('messages', { conversation_id: cid, limit: 1 })
  expect(messages).toMatchObject([{ id: message.id, body: 'inkább semmi', link_url: '', link_title: '' }])
})

test('a site that cannot be reached is tried again later, one that has nothing is not', async () => {
  await send('http://pelda.hu/nincs')
  expect(await anna.api('link_preview_work')).toEqual({ ok: true })
  expect(await anna.api('link_preview_work')).toEqual({ ok: true })
  await send('http://eltunt.hu/')
  await anna.api('link_preview_work')
  const later = await anna.api('link_preview_work')
  expect(later).toMatchObject({ ok: true, retry: 1 })
  expect(later.retry_after).toBeGreaterThan(10)
})

const metaCases: [url: string, answer: Answer][] = [
  ['http://pelda.hu/cikk', { ...article, image: expect.stringMatching(/\.gif$/) }],
  ['http://kettos.hu/cikk', { ...article, site: 'kettos.hu' }],
  ['http://pelda.hu:8080/titok', {}],
  ['http://pelda.hu/kep.gif?a=1&b=2', { title: 'kep.gif', image: expect.stringMatching(/\.gif$/) }],
  ['http://pelda.hu/heti%20%C3%A9tlap.pdf', { title: 'heti étlap.pdf', site: 'pelda.hu', image: '' }],
  ['http://pelda.hu/nem-kep', { title: 'Trükk', image: '' }],
  ['http://pelda.hu/kep-befele', { title: 'Csapda', image: '' }],
  ['http://pelda.hu/vegtelen', { title: 'Vége nincs' }],
  ['http://pelda.hu/kezdetek', {}],
  ['http://pelda.hu/korbe', {}],
  ['http://pelda.hu/befele', {}],
  ['http://belso.hu:PORT/titok', {}],
  ['http://127.0.0.1:PORT/titok', {}],
  ['http://2130706433:PORT/titok', {}],
  ['http://[::1]:PORT/titok', {}],
  ['http://[::ffff:127.0.0.1]:PORT/titok', {}],
  ['http://localhost:PORT/titok', {}],
  ['file:///etc/passwd', {}],
  ['nem cím', {}],
]

test.each(metaCases)('%s', async (url, expected) => {
  asked = []
  const answer = await reka.api('link_meta', { fast: 1, url: url.replace('PORT', String(port)) })
  if (Object.keys(expected).length) expect(answer).toMatchObject(expected)
  else expect(answer).toEqual({ ok: true })
  expect(asked).not.toContain('/titok')
})

test('one member makes the site ask for two pages at a time', async () => {
  const answers = Array.from({ length: 7 }, (_, n) => reka.api('link_meta', { url: `http://pelda.hu/sok?${n}` }))
  let answered = 0
  while (answered < answers.length) {
    await until(() => held.length)
    expect(held.length).toBeLessThanOrEqual(2)
    const [answer] = held.splice(0, 1)
    html(answer!, `<title>${++answered}</title>`)
  }
  expect((await Promise.all(answers)).map(({ title }) => Number(title)).toSorted()).toEqual([1, 2, 3, 4, 5, 6, 7])
})

test('a member who asks for more than twenty at once is refused, which costs their links no try', async () => {
  let answered = 0
  const asked = Array.from({ length: 23 }, (_, n) =>
    anna.api('link_meta', { url: `http://pelda.hu/sok?a${n}` }).then((answer) => (answered++, answer)),
  )
  expect(await Promise.race(asked)).toEqual({ ok: true })
  await send('http://pelda.hu/cikk#ketto')
  expect(await anna.api('link_preview_work')).toMatchObject({ backfill_pending: 1 })
  // A failure of the page would have meant half a minute.
  expect((await anna.api('link_preview_work')).retry_after).toBeLessThan(10)
  await until(() => {
    for (const answer of held.splice(0)) html(answer, '<title>Végre</title>')
    return answered === asked.length
  })
  expect(await until(async () => (await anna.api('link_preview_work')).preview)).toMatchObject({
    link_title: article.title,
  })
})

test('a site that says nothing is given up', async () => {
  expect(await anna.api('link_meta', { url: 'http://pelda.hu/hallgat' })).toEqual({ ok: true })
})

test('a picture that no message names goes when it is a day old', async () => {
  const folder = join(site.dataFolder, 'link_previews')
  const named = readdirSync(folder)
  expect(named).toHaveLength(1)
  const others = Array.from({ length: 20 }, (_, at) => `${String(at).padStart(40, '0')}.gif`)
  const yesterday = Date.now() / 1000 - 90_000
  await site.restart(() => {
    for (const name of others) writeFileSync(join(folder, name), picture)
    for (const name of [...others.slice(1), ...named]) utimesSync(join(folder, name), yesterday, yesterday)
  })
  await until(() => readdirSync(folder).length <= 2)
  expect(readdirSync(folder).toSorted()).toEqual([others[0], ...named].toSorted())
})
