/**
 * The files that the build made: client, style sheets, sounds, pictures. An address that names the release may be kept by
 * browsers for ever.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { join, normalize, sep } from 'node:path'
import type { Settings } from '../ground/settings.ts'
import { sendPacked, type PackedFiles } from './packed-files.ts'

const packedTypes: Record<string, string> = {
  js: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  map: 'application/json; charset=utf-8',
  json: 'application/json; charset=utf-8',
  svg: 'image/svg+xml',
  txt: 'text/plain; charset=utf-8',
  wasm: 'application/wasm',
}

/** The first modules of the stories are asked for without their endings. */
const endings = new Map([
  ['modules/story-camera-v1/camera-story', '.js'],
  ['modules/story-camera-v1/create-story', '.css'],
  ['modules/sticker-model-4/worker', '.js'],
])

/**
 * A page of another release gets the file of this one. Workers keep only what comes with 200: under the address of that
 * release it would still be there when the site has gone back to it.
 */
const ofAnotherRelease = 203

const forEver = 'public, max-age=31536000, immutable'
const revalidated = 'no-cache'

export function installStaticFiles(app: FastifyInstance, settings: Settings, packed: PackedFiles): void {
  const assets = join(settings.buildFolder, 'assets')
  async function send(name: string, request: FastifyRequest, reply: FastifyReply): Promise<FastifyReply> {
    const { v } = request.query as { v?: unknown }
    reply.header('X-Content-Type-Options', 'nosniff')
    // Gifts have versions of their own.
    const isLasting = v === settings.release || (v && name.startsWith('gifts/'))
    reply.header('Cache-Control', isLasting ? forEver : revalidated)
    const type = packedTypes[name.slice(name.lastIndexOf('.') + 1)]
    const path = normalize(join(assets, name))
    if (!type || !path.startsWith(assets + sep)) return reply.sendFile(name, assets, { cacheControl: false })
    const file = await packed(path).catch(() => null)
    const isOther = String(v).startsWith('chat-web-') && v !== settings.release
    if (file) return sendPacked(request, reply.type(type).code(isOther ? ofAnotherRelease : 200), file)
    reply.callNotFound()
    return reply
  }

  // Pages name these files from the root and from their own folder.
  for (const folder of ['/assets/', '/chat/assets/']) {
    app.get(`${folder}*`, (request, reply) => {
      const { '*': name } = request.params as { '*': string }
      return send(name + (endings.get(name) ?? ''), request, reply)
    })
  }
  app.get('/story-music.php', (request, reply) => send('music/tracks.json', request, reply))
  app.get('/favicon.ico', (_, reply) => reply.sendFile('favicon.ico', join(assets, 'sign'), { maxAge: '7d' }))
}
