/**
 * A real chat site for one test: the built server on a port of its own, with fresh data. The server is bundled as its
 * source is now; the client's files are those that `npm test` has built before.
 */
import { build } from 'esbuild'
import { spawn, type ChildProcess } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterAll, beforeAll } from 'vitest'
import { WebSocket } from 'ws'

const password = 'titok'
const deadlineMs = 30_000

export interface SiteOptions {
  /** Members and friends of one another; their password is the same for all. */
  members?: string[]
  /** Starts with the demo community, as `npm start` does. */
  demo?: boolean
  env?: Record<string, string>
}

// What tests read from answers may be anything.
// oxlint-disable-next-line typescript/no-explicit-any
export type Answer = Record<string, any>

export interface SignedIn {
  name: string
  cookie: string
  /** GET for what the client reads, POST for the rest; a FormData goes as a form. Answers the parsed record. */
  api(action: string, fields?: Record<string, unknown> | FormData, method?: 'GET' | 'POST'): Promise<Answer>
  /** Any other request with this member's cookie. */
  fetch(path: string, init?: RequestInit): Promise<Response>
  socket(): Promise<Socket>
}

export interface Socket {
  /** All events so far, oldest first. */
  events: Answer[]
  /** The first event of this kind that came after the last one that `next` answered. */
  next(kind: string): Promise<Answer>
  send(frame: Record<string, unknown>): void
  closed: Promise<number>
  close(): void
}

export interface TestSite {
  /** "http://127.0.0.1:<port>" */
  address: string
  dataFolder: string
  /** Everything that the server has written to its output. */
  output(): string
  signIn(name: string): Promise<SignedIn>
  /** Stops it as a service manager does. */
  stop(): Promise<void>
  /** Ends it as a power cut does. */
  kill(): Promise<void>
  /** Starts it again at the same address, after stopping it if it still runs. `between` may change its data. */
  restart(between?: () => void): Promise<void>
}

const reads = new Set(
  `state ping presence_overview conversation_probe typing_overview typing messages seen_status link_meta
   download_upload story_list story_archive story_viewers story_reactions`.split(/\s+/),
)

export let site: TestSite
export let anna: SignedIn
export let bence: SignedIn
export let reka: SignedIn

/** For the top of a test file: one site for all its tests, on which these three are signed in. */
export function shareSite(options?: SiteOptions): void {
  beforeAll(async () => {
    site = await startSite(options)
    ;[anna, bence, reka] = await Promise.all([site.signIn('Anna'), site.signIn('Bence'), site.signIn('Réka')])
  })
  afterAll(() => site?.stop())
}

export async function startSite(options: SiteOptions = {}): Promise<TestSite> {
  const { members = ['Anna', 'Bence', 'Réka'], demo = false, env = {} } = options
  const built = await buildFolder()
  const dataFolder = mkdtempSync(join(tmpdir(), 'chat-site-'))
  let output = ''
  let server: ChildProcess
  let port = 0

  async function start(): Promise<string> {
    server = spawn(process.execPath, ['--enable-source-maps', join(built, 'server.mjs')], {
      env: {
        ...process.env,
        CHAT_BUILD: built,
        CHAT_DATA: dataFolder,
        CHAT_DEMO: demo ? '1' : '0',
        CHAT_PHONE: '1',
        CHAT_MEMBERS: members.map((name) => `${name}:${password}`).join(','),
        HOST: '127.0.0.1',
        PORT: String(port),
        ...env,
      },
    })
    const startedAt = output.length
    for (const stream of [server.stdout, server.stderr]) stream?.on('data', (text) => (output += text))
    const found = await until(() => {
      if (server.exitCode !== null) throw new Error(`The site has stopped:\n${output}`)
      return /http:\/\/127\.0\.0\.1:(\d+)/.exec(output.slice(startedAt))
    })
    port = Number(found[1])
    return found[0]
  }

  async function end(signal: NodeJS.Signals): Promise<void> {
    if (server.exitCode !== null || server.signalCode !== null) return
    const ended = once(server, 'exit')
    server.kill(signal)
    if (signal === 'SIGKILL') return void (await ended)
    // Service managers tell every process of the site, and its parent passes it on.
    server.kill(signal)
    const [code] = await ended
    if (code !== 0) throw new Error(`The site has not stopped properly:\n${output}`)
  }

  const address = await start()
  return {
    address,
    dataFolder,
    output: () => output,
    signIn: (name) => signIn(address, name),
    async stop() {
      await end('SIGTERM')
      rmSync(dataFolder, { recursive: true, force: true })
    },
    kill: () => end('SIGKILL'),
    async restart(between) {
      await end('SIGTERM')
      between?.()
      await start()
    },
  }
}

async function signIn(address: string, name: string): Promise<SignedIn> {
  const login = await fetch(`${address}/chat/`, {
    method: 'POST',
    headers: { Origin: address, 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams({ name, password }),
    redirect: 'manual',
  })
  const cookie = login.headers.getSetCookie()[0]?.split(';')[0]
  if (login.status !== 303 || !cookie) throw new Error(`${name} cannot log in: ${login.status}`)

  const ask = (path: string, init: RequestInit = {}) =>
    fetch(address + path, {
      redirect: 'manual',
      ...init,
      headers: { Cookie: cookie, Origin: address, ...init.headers },
    })
  const api: SignedIn['api'] = async (action, fields = {}, method = reads.has(action) ? 'GET' : 'POST') => {
    const query = new URLSearchParams({ api: action, _: String(Date.now()) })
    const init: RequestInit = { method, headers: { 'X-KVD-Client-Visible': '1' } }
    if (fields instanceof FormData) init.body = fields
    else if (method === 'GET') for (const [key, value] of Object.entries(fields)) query.set(key, String(value))
    else {
      init.body = JSON.stringify(fields)
      init.headers = { ...init.headers, 'Content-Type': 'application/json' }
    }
    return (await ask(`/chat/?${query}`, init)).json()
  }
  return { name, cookie, api, fetch: ask, socket: () => openSocket(address, cookie, api) }
}

/** A socket as the client keeps it: greeted and subscribed to all of the member's channels. */
async function openSocket(address: string, cookie: string, api: SignedIn['api']): Promise<Socket> {
  const socket = new WebSocket(`${address.replace('http', 'ws')}/chat/realtime`, {
    headers: { cookie, origin: address },
  })
  const events: Answer[] = []
  let read = 0
  let answered = false
  socket.on('message', (data) => {
    const frame = JSON.parse(String(data))
    if (frame.type === 'event') events.push(frame)
    answered ||= frame.type === 'pong'
  })
  const closed = new Promise<number>((resolve) => socket.on('close', resolve))
  const send = (frame: Record<string, unknown>) => socket.send(JSON.stringify(frame))
  await once(socket, 'open')
  send({ type: 'hello' })
  const { realtime_channels: channels } = await api('state')
  send({ type: 'subscribe', channels: Object.values(channels) })
  // The answer to a ping comes after everything before it has been taken in.
  send({ type: 'ping', ts: Date.now() })
  await until(() => answered)
  return {
    events,
    async next(kind) {
      const found = await until(() => {
        const index = events.findIndex((event, at) => at >= read && event.kind === kind)
        return index >= 0 && { index }
      })
      read = found.index + 1
      return events[found.index]!
    },
    send,
    closed,
    close: () => socket.close(),
  }
}

/** Waits for a condition: the answer is the first value that counts as true. */
export async function until<T>(condition: () => T | Promise<T>): Promise<NonNullable<Exclude<T, false>>> {
  const deadline = Date.now() + deadlineMs
  for (;;) {
    const value = await condition()
    if (value) return value as NonNullable<Exclude<T, false>>
    if (Date.now() > deadline) throw new Error(`Waited in vain for: ${condition}`)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
}

let building: Promise<string> | undefined

/**
 * A folder as the build makes it: the client as it was built last, the server and the pictures as they are now. Files
 * that run at the same time share it, since it is named for what it holds and appears complete.
 */
function buildFolder(): Promise<string> {
  building ??= (async () => {
    // Below the packages that the server imports.
    const caches = resolve('node_modules/.cache')
    mkdirSync(caches, { recursive: true })
    removeOldFolders(caches)
    const server = await bundledServer()
    const isBuilt = existsSync('build/release.txt')
    // The release names what pages load; the worker belongs to none.
    const parts = isBuilt ? ['build/release.txt', 'build/worker.js'].map((path) => readFileSync(path)) : []
    const hash = createHash('sha256').update(Buffer.concat([server, ...parts]))
    const folder = join(caches, `site-${hash.digest('hex').slice(0, 16)}`)
    if (existsSync(folder)) return folder

    const unfinished = mkdtempSync(join(caches, 'site-'))
    if (isBuilt) cpSync('build', unfinished, { recursive: true })
    for (const name of ['portraits', 'pictures'])
      cpSync(`art/${name}`, `${unfinished}/demo/${name}`, { recursive: true })
    for (const name of ['sign', 'music']) cpSync(`art/${name}`, `${unfinished}/assets/${name}`, { recursive: true })
    cpSync('art/themes', `${unfinished}/themes`, { recursive: true })
    writeFileSync(join(unfinished, 'server.mjs'), server)
    try {
      renameSync(unfinished, folder)
    } catch (failure) {
      // Another test file was faster.
      if (!existsSync(folder)) throw failure
      rmSync(unfinished, { recursive: true })
    }
    return folder
  })()
  return building
}

async function bundledServer(): Promise<Uint8Array> {
  const { outputFiles } = await build({
    entryPoints: ['site/server/main.ts'],
    write: false,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    sourcemap: 'inline',
    loader: { '.svg': 'text' },
  })
  return outputFiles[0]!.contents
}

function removeOldFolders(caches: string): void {
  const anHourAgo = Date.now() - 3_600_000
  for (const name of readdirSync(caches).filter((entry) => entry.startsWith('site-'))) {
    const folder = join(caches, name)
    if ((statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? 0) < anHourAgo)
      rmSync(folder, { recursive: true, force: true })
  }
}
