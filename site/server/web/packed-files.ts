/** Texts and programs that the build made, compressed once and kept: anybody may ask for them, as often as they like. */
import type { FastifyReply, FastifyRequest } from 'fastify'
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'

interface Packed {
  changedAt: number
  tag: string
  plain: Buffer<ArrayBuffer>
  br: Buffer
  gzip: Buffer
}

/** By its path the file in all its forms; made anew only after the file itself changed. */
export type PackedFiles = (path: string) => Promise<Packed>

/** Best for most; from there on the first reader of a large file would wait for seconds. */
const packingQuality = (size: number) => (size < 2_000_000 ? 9 : 5)

export function openPackedFiles(folder: string): PackedFiles {
  const programs = readPrograms(folder)
  const packed = new Map<string, Promise<Packed>>()

  return async (path) => {
    const program = programs.get(path)
    const changedAt = program ? 0 : (await stat(path)).mtimeMs
    const known = packed.get(path)
    if (known && (await known).changedAt === changedAt) return known
    const packing = pack(program ?? (await readFile(path)), changedAt)
    packed.set(path, packing)
    packing.catch(() => packed.delete(path))
    return packing
  }
}

/**
 * Scripts and style sheets as they are now. A newer build may take their place while this server runs, and under the
 * address of one release nobody may ever get those of another.
 */
function readPrograms(folder: string): Map<string, Buffer<ArrayBuffer>> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) => join(folder, name))
  return new Map(paths.filter((path) => /\.(js|css)$/.test(path)).map((path) => [path, readFileSync(path)]))
}

export function sendPacked(request: FastifyRequest, reply: FastifyReply, file: Packed): FastifyReply {
  reply.headers({ ETag: file.tag, Vary: 'Accept-Encoding' })
  if (request.headers['if-none-match'] === file.tag) return reply.code(304).send()
  const accepted = String(request.headers['accept-encoding'] ?? '')
  const encoding = /\bbr\b/.test(accepted) ? 'br' : /\bgzip\b/.test(accepted) ? 'gzip' : 'plain'
  if (encoding !== 'plain') reply.header('Content-Encoding', encoding)
  return reply.send(file[encoding])
}

async function pack(plain: Buffer<ArrayBuffer>, changedAt: number): Promise<Packed> {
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
