/** Sends texts that are made for one request: long ones packed, since they shrink to a tenth. */
import type { FastifyReply } from 'fastify'
import type { ServerResponse } from 'node:http'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'

const worthPackingLength = 4096
/** The usual one takes twice the time for the same size. */
const level = 4

const beingPacked = new WeakMap<ServerResponse, Promise<unknown>>()

/** Texts are made faster than they are packed: whoever asks for many must wait, or all of them would stand in memory. */
export const whenPacked = (answer: ServerResponse): Promise<unknown> | undefined => beingPacked.get(answer)

/** Type and status have been set before. Headers and body leave together: clients time the headers. */
export async function sendText(reply: FastifyReply, text: string): Promise<FastifyReply> {
  reply.header('Vary', 'Accept-Encoding')
  const accepted = String(reply.request.headers['accept-encoding'])
  if (text.length < worthPackingLength || !accepted.includes('gzip')) return reply.send(text)
  const packing = promisify(gzip)(text, { level })
  beingPacked.set(reply.raw, packing)
  return reply.header('Content-Encoding', 'gzip').send(await packing)
}
