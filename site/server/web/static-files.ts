/**
 * The files that the build made: client, style sheets, sounds, pictures. Texts and programs are compressed once and
 * kept; an address that names the release may be kept by browsers for ever.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join, normalize, sep } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import type { Settings } from '../ground/settings.ts'

const packedTypes: Record<string, string> = {
  js: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  map: 'application/json; charset=utf-8',
  json: 'application/json; charset=utf-8',
  svg: 'image/svg+xml',
  txt: 'text/plain; charset=utf-8',
  wasm: 'application/wasm',
}

interface Packed {
  changedAt: number
  tag: string
  plain: Buffer
  br: Buffer
  gzip: Buffer
}

/** The first modules of the stories are asked for without their endings. */
const endings = new Map([
  ['modules/story-camera-v1/camera-story', '.js'],
  ['modules/story-camera-v1/create-story', '.css'],
  ['modules/sticker-model-4/worker', '.js'],
])

/** Best for most; from there on the first reader of a large file would wait for seconds. */
const packingQuality = (size: number) => (size < 2_000_000 ? 9 : 5)

/**
 * A page of another release gets the file of this one. Workers keep only what comes with 200: under the address of that
 * release it would still be there when the site has gone back to it.
 */
const ofAnotherRelease = 203

const forEver = 'public, max-age=31536000, immutable'
const revalidated = 'no-cache'

export function installStaticFiles(app: FastifyInstance, settings: Settings): void {
  const assets = join(settings.buildFolder, 'assets')
  const programs = readPrograms(assets)
  const packed = new Map<string, Promise<Packed>>()

  /** The file in all its forms; made anew only after the file itself changed. */
  async function packedFile(path: string): Promise<Packed> {
    const program = programs.get(path)
    const changedAt = program ? 0 : (await stat(path)).mtimeMs
    const known = packed.get(path)
    if (known && (await known).changedAt === changedAt) return known
    const packing = pack(program ?? (await readFile(path)), changedAt)
    packed.set(path, packing)
    packing.catch(() => packed.delete(path))
    return packing
  }

  async function send(name: string, request: FastifyRequest, reply: FastifyReply): Promise<FastifyReply> {
    const { v } = request.query as { v?: unknown }
    reply.header('X-Content-Type-Options', 'nosniff')
    // Gifts have versions of their own.
    const isLasting = v === settings.release || (v && name.startsWith('gifts/'))
    reply.header('Cache-Control', isLasting ? forEver : revalidated)
    const type = packedTypes[name.slice(name.lastIndexOf('.') + 1)]
    const path = normalize(join(assets, name))
    if (!type || !path.startsWith(assets + sep)) return reply.sendFile(name, assets, { cacheControl: false })
    const file = await packedFile(path).catch(() => null)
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

/**
 * Scripts and style sheets as they are now. A newer build may take their place while this server runs, and under the
 * address of one release nobody may ever get those of another.
 */
function readPrograms(folder: string): Map<string, Buffer> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name))
  return new Map(paths.filter((path) => /\.(js|css)$/.test(path)).map((path) => [path, readFileSync(path)]))
}

function sendPacked(request: FastifyRequest, reply: FastifyReply, file: Packed): FastifyReply {
  reply.headers({ ETag: file.tag, Vary: 'Accept-Encoding' })
  if (request.headers['if-none-match'] === file.tag) return reply.code(304).send()
  const accepted = String(request.headers['accept-encoding'] ?? '')
  const encoding = /\bbr\b/.test(accepted) ? 'br' : /\bgzip\b/.test(accepted) ? 'gzip' : 'plain'
  if (encoding !== 'plain') reply.header('Content-Encoding', encoding)
  return reply.send(file[encoding])
}

async function pack(plain: Buffer, changedAt: number): Promise<Packed> {
  const [br, zipped] = await Promise.all([
    promisify(brotliCompress)(plain, {
      params: {
        [constants.BROTLI_PARAM_QUALITY]: packingQuality(plain.length),
        [constants.BROTLI_PARAM_SIZE_HINT]: plain.length,
      },
    }),
    promisify(gzip)(plain),
  ])
  const tag = `"${createHash('sha256').update(plain).digest('base64url').slice(0, 22)}"`
  return { changedAt, tag, plain, br, gzip: zipped }
}
