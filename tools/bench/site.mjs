// The real site with its test community, and visitors in a Chromium that is slowed down.
import * as esbuild from 'esbuild'
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium } from 'playwright'
import { root } from '../setup.mjs'
import { installStopwatch } from './stopwatch.mjs'

const slowdown = 4

const phone = {
  viewport: { width: 412, height: 892 },
  hasTouch: true,
  isMobile: true,
  userAgent: 'Mozilla/5.0 (Linux; Android 14) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0 Mobile Safari/537.36',
}
const devices = {
  phone,
  /** The phone app, which keeps only a part of a long conversation in its page. */
  app: { ...phone, userAgent: `${phone.userAgent} PelorixNative/1.0` },
  desktop: { viewport: { width: 1280, height: 800 } },
}

/** `buildFolder` holds the built client and server, `executablePath` is a Chromium. */
export async function openSite(buildFolder, executablePath) {
  const dataFolder = mkdtempSync(join(tmpdir(), 'chat-bench-'))
  const { makeCommunity } = await bundled('tools/bench/community.ts')
  const community = makeCommunity(dataFolder, buildFolder)
  const { address, close: closeServer } = await serve(buildFolder, dataFolder)
  const browser = await chromium.launch({ executablePath, args: ['--disable-quic', '--disable-background-networking'] })

  /**
   * The page of a signed-in member on a device of their own. `client: false` is the same page without the chat client,
   * for what the browser itself needs; with `worker` it can start without a network; `slow: false` is for what takes no
   * time; `init` are functions that run in each page before its own scripts; `on` is another site's address.
   */
  async function visit(options = {}) {
    const {
      device = 'phone',
      on = address,
      member = community.reader,
      client = true,
      worker = false,
      slow = true,
      init = [],
    } = options
    const context = await browser.newContext({ ...devices[device], serviceWorkers: worker ? 'allow' : 'block' })
    const cookies = { pelorix_session: member, ...(device === 'app' && { pelorix_phone: '1' }) }
    await context.addCookies(Object.entries(cookies).map(([name, value]) => ({ name, value, url: on })))
    for (const script of [installStopwatch, ...init]) await context.addInitScript(script)
    if (!client) await context.route('**/assets/app.js*', (route) => route.abort())
    const page = await context.newPage()
    const devtools = await context.newCDPSession(page)
    const slowDown = () => devtools.send('Emulation.setCPUThrottlingRate', { rate: slowdown })
    if (slow) await slowDown()
    await page.goto(`${on}/chat/`)
    return Object.assign(page, { devtools, slowDown, leave: () => context.close() })
  }

  /** The friend says something in a conversation. */
  const say = ({ id }, body) =>
    fetch(`${address}/chat/?api=send`, {
      method: 'POST',
      headers: { Cookie: `pelorix_session=${community.writer}`, Origin: address, 'Content-Type': 'application/json' },
      body: JSON.stringify({ conversation_id: id, body, client_nonce: `bench.${Math.random()}` }),
    })

  async function close() {
    await browser.close()
    closeServer()
  }

  return { ...community, buildFolder, address, visit, say, close }
}

/** The server's own modules are TypeScript. The bundle lies below the packages that they import. */
export async function bundled(entry) {
  const outfile = join(root, `node_modules/.cache/${basename(entry)}-${process.pid}.mjs`)
  await esbuild.build({
    absWorkingDir: root,
    entryPoints: [entry],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    loader: { '.svg': 'text' },
  })
  const module = await import(pathToFileURL(outfile))
  rmSync(outfile)
  return module
}

/** `close` ends it and takes the folder away. */
export function serve(buildFolder, dataFolder, settings = {}) {
  const server = spawn(process.execPath, [join(buildFolder, 'server.mjs')], {
    env: {
      ...process.env,
      HOST: '127.0.0.1',
      PORT: '0',
      CHAT_BUILD: buildFolder,
      CHAT_DATA: dataFolder,
      CHAT_DEMO: '0',
      ...settings,
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const close = () => {
    server.kill()
    rmSync(dataFolder, { recursive: true, force: true })
  }
  // Also when a measurement fails.
  process.once('exit', close)
  return new Promise((resolve, reject) => {
    server.once('exit', (code) => reject(new Error(`The site has stopped: ${code}`)))
    server.stdout.on('data', (text) => {
      const [address] = /http:\/\/127\.0\.0\.1:\d+/.exec(text) ?? []
      if (address) resolve({ address, pid: server.pid, close })
    })
  })
}
