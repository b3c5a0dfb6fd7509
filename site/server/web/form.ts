/**
 * Reads bodies: texts up to a limit, forms with their files written to a temporary place. What an unfinished request has
 * sent stays in memory, so each member has a few large ones under way at a time, and their others wait unread.
 */
import type { FastifyRequest } from 'fastify'
import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { largestFileBytes } from '../../../src/core/largest-file.ts'
import { forgetCameraNotes } from '../files/camera-notes.ts'
import { hasRoomForFiles } from '../files/disk-room.ts'
import { fewAtOnce } from '../ground/few-at-once.ts'
import { oneEachRound } from '../ground/one-each-round.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Upload } from '../ground/subject.ts'

/** The names of some thousand members. A record of a megabyte can take 50 ms to read. */
const longestTextBytes = 256 * 1024
/** Of whoever is not signed in: anybody can begin hundreds. */
export const longestOfStrangers = 64 * 1024

/** Pieces of a text that came by themselves: each takes some hundred bytes more than it holds. */
const mostPieces = 500

/** What a form may hold. The parser keeps fields in memory. */
export const formLimits = {
  fileSize: largestFileBytes,
  files: 4,
  fields: 30,
  fieldSize: 64 * 1024,
  parts: 34,
  headerPairs: 20,
  headerSize: 8 * 1024,
}
const longestFormText = 128 * 1024

/** The parser would unfold a field that calls itself a record, to many times its size: it is a file like any other. */
export const isPartAFile = (_: unknown, type?: string, fileName?: string): boolean =>
  fileName !== undefined || type !== 'text/plain'

/** Nobody waits for the bodies of others. Photos come one or two at a time from each of a member's devices. */
const fewBodies = fewAtOnce({ atOnce: Infinity, ofOne: 10, waitingOfOne: 50, waiting: Infinity })

/** `read` begins when the member's other bodies leave it room, and never for one that has broken off meanwhile. */
export function afterOwnBodies<T>(memberId: number, body: Readable, read: () => Promise<T>): Promise<T> {
  const end = new AbortController()
  body.once('close', () => end.abort(new Refusal('bad_request')))
  return fewBodies(memberId, read, end.signal)
}

export interface Form {
  fields: Record<string, unknown>
  files: Upload[]
}

/**
 * The whole text. One that is too long is refused, but read to its end first: a connection cut in the middle looks to
 * the sender like a dead network, and it would send the same again.
 */
export async function readText(body: Readable, most = longestTextBytes): Promise<string> {
  const chunks: Buffer[] = []
  let bytes = 0
  try {
    for await (const chunk of body) {
      bytes += chunk.length
      if (bytes <= most) chunks.push(chunk)
      if (chunks.length === mostPieces) chunks.splice(0, mostPieces, Buffer.concat(chunks))
    }
  } catch {
    // It broke off: no failure of ours.
    throw new Refusal('bad_request')
  }
  if (bytes > most) throw new Refusal('too_big')
  return Buffer.concat(chunks).toString('utf8')
}

const lookEveryBytes = 1024 * 1024

/** Many may come in together, and none knows of the others. */
async function* whileThereIsRoom(file: Readable, folder: string): AsyncGenerator<Buffer> {
  let unseenBytes = lookEveryBytes
  for await (const chunk of file as AsyncIterable<Buffer>) {
    unseenBytes += chunk.length
    if (unseenBytes > lookEveryBytes) {
      if (!(await hasRoomForFiles(folder))) throw new Refusal('disk_full')
      unseenBytes = 0
    }
    yield chunk
  }
}

/** Browsers write these three signs so in a name, and no others. */
const asNamed = (name: string): string => name.replace(/%(?:22|0D|0A)/g, decodeURIComponent)

/** To look through a file can take some 30 ms. */
const nextOwnRound = oneEachRound()

/** The caller removes the files with `removeFiles`, whatever became of them. */
export async function readForm(request: FastifyRequest, folder: string): Promise<Form> {
  const form: Form = { fields: {}, files: [] }
  let textLength = 0
  let isTooBig = false
  try {
    for await (const part of request.parts()) {
      if (part.type === 'field') {
        textLength += String(part.value).length
        if (part.valueTruncated || textLength > longestFormText) throw new Refusal('too_big')
        form.fields[part.fieldname] = part.value
        continue
      }
      const file = {
        field: part.fieldname,
        path: join(folder, randomUUID()),
        name: asNamed(part.filename ?? ''),
        mime: part.mimetype,
      }
      form.files.push({ ...file, size: 0 })
      // Flushed: what refers to it may be stored at once.
      await writeFile(file.path, whileThereIsRoom(part.file, folder), { mode: 0o600, flush: true })
      form.files.at(-1)!.size = part.file.bytesRead
      await nextOwnRound()
      forgetCameraNotes(file.path)
      isTooBig ||= part.file.truncated
    }
    if (isTooBig) throw new Refusal('file_too_big')
    return form
  } catch (failure) {
    // The rest is read without the parser, which would keep it.
    request.raw.unpipe()
    await removeFiles(form.files)
    // Only the disk is ours: all else is a form that broke off or was none.
    if (failure instanceof Refusal || (failure instanceof Error && 'errno' in failure)) throw failure
    throw new Refusal('bad_request')
  }
}

export const removeFiles = (files: Upload[]): Promise<unknown> =>
  Promise.all(files.map(({ path }) => rm(path, { force: true })))
