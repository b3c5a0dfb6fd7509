/** Sends texts that are made for one request: long ones packed, since they shrink to a tenth. */
import type { FastifyReply } from 'fastify'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'

const worthPackingLength = 4096
/** The usual one takes twice the time for the same size. */
const level = 4

/** Type and status have been set before. Headers and body leave together: clients time the headers. */
export async function sendText(reply: FastifyReply, text: string): Promise<FastifyReply> {
  reply.header('Vary', 'Accept-Encoding')
  const accepted = String(reply.request.headers['accept-encoding'])
  if (text.length < worthPackingLength || !accepted.includes('gzip')) return reply.send(text)
  return reply.header('Content-Encoding', 'gzip').send(await promisify(gzip)(text, { level }))
}
