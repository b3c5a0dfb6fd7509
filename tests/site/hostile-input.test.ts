/**
 * What one member sends must cost the others nothing. Each of these is small, and once took as much of the site's time
 * or memory as its sender liked.
 */
import type { FastifyReply } from 'fastify'
import { createECDH, randomBytes } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { readdirSync } from 'node:fs'
import { get, type ServerResponse } from 'node:http'
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { takeRoom } from '../../site/server/files/disk-room.ts'
import { createPushDelivery } from '../../site/server/push/push-delivery.ts'
import type { PushKeys } from '../../site/server/push/push-keys.ts'
import { testPush } from '../../site/server/subjects/push.ts'
import { afterOwnAnswers } from '../../site/server/web/answers-of-member.ts'
import { sendText } from '../../site/server/web/send-text.ts'
import { anna, bence, reka, shareSite, site, startSite, until, type Answer, type SignedIn } from './server.ts'

/**
 * Runs in the server's process: tells how much processor time it has used, the most memory that it ever had, and how many
 * files it has open.
 */
const meter = `
  import { readdirSync } from 'node:fs'
  import { createServer } from 'node:http'
  createServer((_, answer) => {
    const { userCPUTime, systemCPUTime, maxRSS } = process.resourceUsage()
    const files = readdirSync('/dev/fd').length
    answer.end(JSON.stringify({ ms: (userCPUTime + systemCPUTime) / 1000, mb: maxRSS / 1024, files }))
  }).listen(process.env.CHAT_DATA + '/meter').unref()`

shareSite({ env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(meter)}` } })

/** Of Anna and Bence. */
let conversation_id: number

beforeAll(async () => {
  conversation_id = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})

async function used(): Promise<{ ms: number; mb: number; files: number }> {
  const [answer] = await once(get({ socketPath: join(site.dataFolder, 'meter') }), 'response')
  return JSON.parse((await answer.toArray()).join(''))
}

/** Whatever has been sent is done with. */
const siteRests = () =>
  until(async () => {
    const before = await used()
    await wait(100)
    return (await used()).ms - before.ms < 20
  })

const number = (bytes: number, value: number) => {
  const written = Buffer.alloc(bytes)
  written.writeUIntBE(value, 0, bytes)
  return written.toString('latin1')
}
const box = (kind: string, ...inside: string[]) => number(4, 8 + inside.join('').length) + kind + inside.join('')

function sendPhoto(content: string, name = 'kép.heic'): Promise<Answer> {
  const form = new FormData()
  form.set('conversation_id', String(conversation_id))
  form.set('file', new File([new Uint8Array(Buffer.from(content, 'latin1'))], name))
  return anna.api('send', form)
}

/** 3 kB: its list of places names pieces of no bytes. */
const endlessPlaces =
  box('ftyp', 'heic\0\0\0\0') +
  box(
    'meta',
    '\0\0\0\0',
    box('iinf', '\0\0\0\0\0\x01', box('infe', '\x02\0\0\0\0\x07\0\0Exif\0')),
    box('iloc', `${'\0'.repeat(6)}\x01\xf4${'\0\x07\0\0\xff\xff'.repeat(500)}`),
  )
/** Requests that never end. */
function hang(address: string, cookie: string, count: number, headers: string, body: string): Socket[] {
  const { port, hostname, host } = new URL(address)
  const head = `POST /chat/?api=send HTTP/1.1\r\nHost: ${host}\r\nOrigin: ${address}\r\nCookie: ${cookie}\r\n`
  const sockets = Array.from({ length: count }, () => connect(Number(port), hostname).on('error', () => {}))
  for (const socket of sockets) socket.write(`${head}${headers}\r\n\r\n${body}`)
  return sockets
}
const ask = (path: string, headers = '') =>
  `GET ${path} HTTP/1.1\r\nHost: x\r\nCookie: ${anna.cookie}\r\n${headers}\r\n`
const sendRecords = () =>
  Promise.all(
    Array.from({ length: 60 }, () => anna.fetch('/chat/?api=send', { method: 'POST', body: '['.repeat(1_000_000) })),
  )
const smallBoxes = box('ftyp', 'isom....') + box('free', 'x').repeat(49_000)
const sendFilms = () => Promise.all(Array.from({ length: 10 }, () => sendPhoto(smallBoxes, 'film.mp4')))
/** Each would be renamed, with a new checksum. */
const emptyNotes = `\x89PNG\r\n\x1a\n${'\0\0\0\0tEXt....'.repeat(100_000)}`
const sendNotes = () => Promise.all(Array.from({ length: 30 }, () => sendPhoto(emptyNotes, 'kép.png')))
/** Nobody takes the answers. */
async function askInOneGo(lines: number, requests: string): Promise<void> {
  const { port, hostname } = new URL(site.address)
  const sockets = Array.from({ length: lines }, () => connect(Number(port), hostname).on('error', () => {}))
  for (const socket of sockets) socket.write(requests)
  await siteRests()
  for (const socket of sockets) socket.destroy()
  await siteRests()
}
async function askForPhotoInOneGo(): Promise<void> {
  const { message } = await sendPhoto('GIF89a'.padEnd(3_000_000), 'kép.gif')
  const photo = ask(message.file_url)
  const { files } = await used()
  await askInOneGo(50, photo.repeat(10))
  // Its first answer ends the line.
  await askInOneGo(50, `${ask('/', 'Transfer-Encoding: chunked\r\n')}0\r\n\r\n${photo}`)
  await askInOneGo(50, photo + ask('/', 'Connection: Upgrade\r\nUpgrade: websocket\r\n'))
  expect((await used()).files).toBeLessThan(files + 20)
}
/** The site has to keep what they have sent. */
async function beginRequests(count: number, headers: string, body: string, cookie = ''): Promise<void> {
  const sockets = hang(site.address, cookie, count, headers, body)
  await siteRests()
  for (const socket of sockets) socket.destroy()
}
const form = 'Content-Type: multipart/form-data; boundary=b\r\nContent-Length: 9000000'
/** To be unfolded to many times its size. */
const record = `Content-Type: application/json\r\n\r\n[${'[],'.repeat(20_000)}0]\r\n`
const records = Array.from(
  { length: 15 },
  (_, at) => `--b\r\nContent-Disposition: form-data; name="f${at}"\r\n${record}`,
)

const openSocket = ({ cookie }: SignedIn, address = site.address) =>
  new WebSocket(`${address.replace('http', 'ws')}/chat/realtime`, { headers: { cookie, origin: address } })

async function speak(member: SignedIn, frame: Answer, times: number): Promise<number> {
  const socket = openSocket(member)
  let answers = 0
  // Events of other members may come between.
  socket.on('message', (data) => (answers += String(data).includes('pong') ? 1 : 0))
  await once(socket, 'open')
  for (let time = 0; time < times; time++) socket.send(JSON.stringify(frame))
  await until(() => socket.bufferedAmount === 0)
  await siteRests()
  socket.close()
  return answers
}
async function loadAppScript(): Promise<void> {
  const load = async () => (await fetch(`${site.address}/assets/clients/android/app.js`)).arrayBuffer()
  await Promise.all(Array.from({ length: 200 }, load))
}
const channels = Array.from({ length: 512 }, (_, id) => `${id + 1}-${'x'.repeat(43)}`)

const costly: [name: string, attack: () => Promise<unknown>][] = [
  ['a photo in pieces of nothing', () => sendPhoto(endlessPlaces)],
  ['films in many small boxes', sendFilms],
  ['pictures full of empty notes', sendNotes],
  ['unfinished forms', () => beginRequests(60, form, records.join(''), anna.cookie)],
  ['bodies in splinters', () => beginRequests(30, 'Transfer-Encoding: chunked', '1\r\nx\r\n'.repeat(60_000))],
  ['records in one another without an end', sendRecords],
  ['a large script, 200 times', loadAppScript],
  ['thousands of requests in one go', () => askInOneGo(25, ask('/chat/').repeat(2000))],
  ['a large photo again and again over a line that breaks', askForPhotoInOneGo],
  ['a socket that subscribes without an end', () => speak(anna, { type: 'subscribe', channels }, 5000)],
]

test.each(costly)('%s', async (_, attack) => {
  const before = await used()
  await attack()
  expect(await bence.api('state')).toMatchObject({ ok: true })
  const after = await used()
  expect(after.ms - before.ms).toBeLessThan(2000)
  expect(after.mb - before.mb).toBeLessThan(200)
})

async function sendLinks(): Promise<number> {
  const body = Array.from({ length: 800 }, (_, at) => `http://a${at}`).join(' ')
  for (let time = 0; time < 8; time++) await anna.api('send', { conversation_id, body: `${time}: ${body}` })
  const { links } = await bence.api('conversation_media_list', { conversation_id, kind: 'links', limit: 1000 })
  return links.length
}

/** How often something works before it is refused. */
async function goOn(step: (time: number) => Promise<Answer>): Promise<number> {
  for (let time = 0; ; time++) if (!(await step(time)).ok) return time
}

async function tellStories(): Promise<number> {
  const { stories_csrf } = await anna.api('state')
  const overlays = JSON.stringify([{ kind: 'text', text: 'a\0\x01b', x: 0, y: 0, scale: 1, rotation: 0 }])
  const form = () => {
    const story = new FormData()
    story.set('file', new File(['GIF89a'], 'kép.gif'))
    story.set('overlays', overlays)
    return story
  }
  const tell = () =>
    anna.fetch('/chat/?api=story_create', {
      method: 'POST',
      body: form(),
      headers: { 'X-Chat-Story-CSRF': stories_csrf },
    })
  const told = await goOn(async () => (await tell()).json())
  const { stories } = await anna.api('story_list')
  expect(stories[0].overlays[0].text).toBe('ab')
  return told
}

function addBrowsers(): Promise<number> {
  const keys = {
    p256dh: createECDH('prime256v1').generateKeys('base64url'),
    auth: Buffer.alloc(16).toString('base64url'),
  }
  return goOn((time) => anna.api('push_subscribe', { sub: { endpoint: `https://10.0.0.1/${time}`, keys } }))
}

async function editWithoutEnd(): Promise<number> {
  const { message } = await anna.api('send', { conversation_id, body: 'Szia' })
  return goOn((time) => anna.api('edit_message', { message_id: message.id, body: `${time}` }))
}

async function writeWithoutEnd(): Promise<number> {
  const { conversation } = await reka.api('create_self')
  return goOn(() => reka.api('send', { conversation_id: conversation.id, body: 'x'.repeat(10_000) }))
}

async function renameWithoutEnd(): Promise<number> {
  const { conversation_id: group } = await bence.api('create_group', { members: ['Anna', 'Réka'] })
  return goOn((time) => bence.api('rename_conversation', { conversation_id: group, name: `Csapat ${time}` }))
}

const limited: [what: string, most: number, ask: () => Promise<number>][] = [
  ['links in a list', 1000, sendLinks],
  ['answers to pings', 200, () => speak(bence, { type: 'ping' }, 1000)],
  ['stories of a member', 50, tellStories],
  ['pushes that a member tries in a minute', 10, () => goOn(() => anna.api('push_test'))],
  ['edits of a member in ten seconds', 30, editWithoutEnd],
  ['overlong messages of a member in ten seconds', 50, writeWithoutEnd],
  ['browsers that a member adds in a day', 100, addBrowsers],
  [
    'groups that a member makes in a week',
    50,
    () => goOn((time) => anna.api('create_group', { name: `${time}`, members: ['Bence', 'Réka'] })),
  ],
  ['names that a member gives to groups in an hour', 200, renameWithoutEnd],
]

test.each(limited)('%s: %i', async (_, most, ask) => expect(await ask()).toBe(most))

test('whoever asks for much at once is served between others, and loses what they do not take in', async () => {
  const order: string[] = []
  const ask = async (member: number, name: string, megabytes = 0) => {
    const answer = Object.assign(new EventEmitter(), {
      writableLength: megabytes * 2 ** 20,
      destroy: () => order.push('x'),
    })
    await afterOwnAnswers(member, answer as unknown as ServerResponse)
    order.push(name)
  }
  await Promise.all([...Array.from({ length: 8 }, () => ask(1, 'Anna')), ask(2, 'Bence')])
  expect(order.indexOf('Bence')).toBeLessThan(3)
  order.length = 0
  for (const name of ['first', 'second', 'third', 'fourth']) await ask(3, name, 12)
  expect(order).toEqual(['first', 'second', 'third', 'x', 'fourth'])
})

test('of the long answers to one member a few are packed at a time, and the others not begun', async () => {
  const text = randomBytes(500_000).toString('hex')
  let [packing, most] = [0, 0]
  const ask = async () => {
    const reply = {
      raw: Object.assign(new EventEmitter(), { writableLength: 0 }),
      request: { headers: { 'accept-encoding': 'gzip' } },
      header: () => reply,
      send: () => void packing--,
    }
    await afterOwnAnswers(4, reply.raw as unknown as ServerResponse)
    most = Math.max(most, ++packing)
    await sendText(reply as unknown as FastifyReply, text)
  }
  await Promise.all(Array.from({ length: 20 }, ask))
  expect(most).toBeLessThan(4)
})

test('hundreds of reminders for one time go to a device one after the other, and an alarm waits for none', async () => {
  const { send } = createPushDelivery({} as PushKeys, () => {})
  const tried: string[] = []
  for (const about of ['reminder-1', 'reminder-2', 'sos-1']) {
    const compose = () => (tried.push(about), testPush)
    send({ endpoint: 'app:off', p256dh: '', auth: '' }, about, compose, { isAlarm: about === 'sos-1' })
  }
  await until(() => tried.includes('sos-1'))
  expect(tried).toEqual(['reminder-1', 'sos-1'])
})

test('one member fills a part of the disk in a day, and nobody else notices', () => {
  const film = 50 * 2 ** 20
  for (let sent = 0; sent < 100; sent++) takeRoom(1, film)
  expect(() => takeRoom(1, film)).toThrow('disk_full')
  takeRoom(2, film)
  // The smallest files take room, too.
  for (let sent = 0; sent < 320_000; sent++) takeRoom(3, 1)
  expect(() => takeRoom(3, 1)).toThrow('disk_full')
})

test('short texts without an end fill no disk, and their member can still do everything else', async () => {
  // Its kilobytes are megabytes.
  const swell = `
    import { createRequire } from 'node:module'
    const { prototype } = createRequire(process.cwd() + '/')('libsql')
    const { prepare } = prototype
    prototype.prepare = function (sql) {
      return prepare.call(this, sql.replace('page_count * page_size', '1000 * page_count * page_size'))
    }`
  const swollen = await startSite({
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(swell)}` },
  })
  const [sender, other] = await Promise.all(['Anna', 'Bence'].map(swollen.signIn))
  const { conversation_id: id } = await sender!.api('create_private', { target: 'Bence' })
  const send = (member: SignedIn) => member.api('send', { conversation_id: id, body: 'a'.repeat(3500) })
  expect(await goOn(() => send(sender!))).toBeLessThan(100)
  expect(await send(sender!)).toMatchObject({ err: 'disk_full' })
  expect(await send(other!)).toMatchObject({ ok: true })
  expect(await sender!.api('save_reminder', { note: 'Később', date: '2099-01-01', time: '08:00' })).toMatchObject({
    ok: true,
  })
  await swollen.stop()
})

test('uploads that break off while they wait for their turn leave it to others', async () => {
  const sending = hang(site.address, anna.cookie, 10, form, '--b\r\n')
  await siteRests()
  const waiting = hang(site.address, anna.cookie, 30, form, '--b\r\n')
  await siteRests()
  for (const socket of [...waiting, ...sending]) socket.destroy()
  expect(await sendPhoto('GIF89a', 'kép.gif')).toMatchObject({ ok: true })
})

test('a phone that loses its line again and again can go on sending photos, and the site can stop', async () => {
  // Its minutes are seconds.
  const hurry = `
    import { Server } from 'node:http'
    const { setTimeout } = Server.prototype
    Server.prototype.setTimeout = function (ms) { return setTimeout.call(this, ms / 60) }`
  const hurried = await startSite({
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(hurry)}` },
  })
  const member = await hurried.signIn('Anna')
  const { conversation } = await member.api('create_self')
  const photoBegins = `--b\r\nContent-Disposition: form-data; name="file"; filename="kép.jpg"\r\n\r\nGIF89a`
  const lost = hang(hurried.address, member.cookie, 12, form, photoBegins)
  await until(() => readdirSync(join(hurried.dataFolder, 'temporary')).length === 10)
  const photo = new FormData()
  photo.set('conversation_id', conversation.id)
  photo.set('file', new File(['GIF89a'], 'kép.gif'))
  await until(async () => (await member.api('send', photo).catch(() => null))?.ok)
  for (const socket of lost) socket.destroy()

  const deaf = openSocket(member, hurried.address)
  await once(deaf, 'open')
  deaf.pause()
  const stopsAt = Date.now()
  await hurried.stop()
  expect(Date.now() - stopsAt).toBeLessThan(20_000)
})
