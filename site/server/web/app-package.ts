/**
 * What the Android app carries in its package: a start page and an updater page with their script, and the client files
 * that these put into the phone's cache. Whoever builds the app takes the files from here; its web view then answers
 * the same addresses from the package. The service worker knows only what lies below /chat/, so an app that starts
 * without a network names an address there, URL-encoded in the start page's fragment.
 */
import type { FastifyInstance, FastifyReply } from 'fastify'
import { readFile } from 'node:fs/promises'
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
import { sendPage } from './pages.ts'
import { sendText } from './send-text.ts'

const scriptType = 'text/javascript'
const pageScript = `${packageRoot}/pages.js`

export function installAppPackage(app: FastifyInstance, { buildFolder, release }: Settings): void {
  const read = (name: string) => readFile(join(buildFolder, name))
  const bundleId = async () => bundleIdOf(await Promise.all(packagedFiles.map(({ name }) => read(`assets/${name}`))))

  app.get(`${packageRoot}/`, async (_, reply) => {
    const settings = html`data-release="${release}" data-bundle-id="${await bundleId()}" data-story-trial="false"`
    return sendPage(reply, blankPage(settings))
  })
  app.get(`${packageRoot}/update`, async (_, reply) =>
    sendPage(reply, blankPage(html`data-client-digest="${await sha256(await read('assets/app.js'))}"`)),
  )
  app.get(pageScript, async (_, reply) => sendFile(reply, scriptType, await read('app-pages.js')))
  app.get(`${packageRoot}/bundle-id.txt`, async (_, reply) => reply.send(await bundleId()))

  for (const { name, type } of packagedFiles) {
    app.get(`${packageRoot}/${name}`, async (_, reply) =>
      sendFile(reply.header(bundleHeader, await bundleId()), type, await read(`assets/${name}`)),
    )
  }
  for (const path of [currentScriptPath, androidScriptPath]) {
    app.get(path, async (_, reply) => sendFile(reply, scriptType, await read('assets/app.js')))
  }
}

function sendFile(reply: FastifyReply, type: string, file: Buffer): Promise<FastifyReply> {
  reply.type(`${type}; charset=utf-8`).header('Cache-Control', 'no-cache')
  return sendText(reply, file.toString())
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
