/**
 * What the Android app carries in its package: a start page and an updater page with their script, and the client files
 * that these put into the phone's cache. Whoever builds the app takes the files from here; its web view then answers
 * the same addresses from the package. The service worker knows only what lies below /chat/, so an app that starts
 * without a network names an address there, URL-encoded in the start page's fragment.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { join } from 'node:path'
import {
  androidScriptPath,
  bundleHeader,
  bundleIdOf,
  currentScriptPath,
  packagedFiles,
  packageRoot,
  sha256,
} from '../../../src/app-pages/packaged-files.ts'
import { html, type Markup } from '../../../src/core/text.ts'
import type { Settings } from '../ground/settings.ts'
import { sendPacked, type PackedFiles } from './packed-files.ts'
import { sendPage } from './pages.ts'

const scriptType = 'text/javascript'
const pageScript = `${packageRoot}/pages.js`

export function installAppPackage(app: FastifyInstance, { buildFolder, release }: Settings, packed: PackedFiles): void {
  const fileOf = (name: string) => packed(join(buildFolder, name))
  const contentOf = async (name: string) => (await fileOf(name)).plain
  const bundleId = once(async () =>
    bundleIdOf(await Promise.all(packagedFiles.map(({ name }) => contentOf(`assets/${name}`)))),
  )
  const clientDigest = once(async () => sha256(await contentOf('assets/app.js')))

  async function sendFile(request: FastifyRequest, reply: FastifyReply, type: string, name: string) {
    reply.type(`${type}; charset=utf-8`).header('Cache-Control', 'no-cache')
    return sendPacked(request, reply, await fileOf(name))
  }

  app.get(`${packageRoot}/`, async (_, reply) => {
    const marks = html`data-release="${release}" data-bundle-id="${await bundleId()}" data-story-trial="false"`
    return sendPage(reply, blankPage(marks))
  })
  app.get(`${packageRoot}/update`, async (_, reply) =>
    sendPage(reply, blankPage(html`data-client-digest="${await clientDigest()}"`)),
  )
  app.get(pageScript, (request, reply) => sendFile(request, reply, scriptType, 'app-pages.js'))
  app.get(`${packageRoot}/bundle-id.txt`, async (_, reply) => reply.send(await bundleId()))

  for (const { name, type } of packagedFiles) {
    app.get(`${packageRoot}/${name}`, async (request, reply) =>
      sendFile(request, reply.header(bundleHeader, await bundleId()), type, `assets/${name}`),
    )
  }
  for (const path of [currentScriptPath, androidScriptPath]) {
    app.get(path, (request, reply) => sendFile(request, reply, scriptType, 'assets/app.js'))
  }
}

/** These files stay as they are, and each look copies them. */
function once<T>(make: () => Promise<T>): () => Promise<T> {
  let made: Promise<T> | undefined
  return () => (made ??= make())
}

/** Seen for a moment while the chat opens, so it has the chat's own darkness. */
const blankPage = (settings: Markup): string =>
  html`<!doctype html>
    <html lang="hu" style="background: #0b1220">
      <head>
        <meta charset="utf-8" />
        <title>Pelorix</title>
        <meta name="viewport" content="width=device-width, initial-scale=1" />
        <meta name="theme-color" content="#0b1220" />
      </head>
      <body>
        <script src="${pageScript}" ${settings}></script>
      </body>
    </html>`.toString()
