/**
 * Browsers wait for an answer before they ask again on the same line. Whoever doesn't is answered one by one: Node would
 * begin with all, and tell only the first of them when the line breaks, so that the others kept their files open for ever.
 */
import type { FastifyInstance } from 'fastify'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Socket } from 'node:net'

/** A browser's next request may overtake the word that its last answer has gone out. */
const mostWaiting = 10

const lines = new WeakMap<Socket, { newest: ServerResponse; waiting: number }>()

/** Call it before anything else that requests go through. */
export function answerEachLineInOrder(app: FastifyInstance): void {
  app.addHook('onRequest', ({ raw }, reply) => afterAnswerBefore(raw, reply.raw))
  // A line that becomes a WebSocket in the middle of an answer tells it neither of room nor of its end.
  app.server.prependListener('upgrade', ({ socket }) => {
    if (lines.get(socket)?.newest.destroyed === false) socket.destroy()
  })
}

/** Never ends on a line that has gone, or goes with the answer before. */
async function afterAnswerBefore({ socket }: IncomingMessage, answer: ServerResponse): Promise<void> {
  const line = lines.get(socket)
  if (!line) return void lines.set(socket, { newest: answer, waiting: 0 })
  const before = line.newest
  line.newest = answer
  if (before.destroyed) return
  // Node is still reading what has come with it, and takes longer over that on a line that has gone.
  if (++line.waiting > mostWaiting) setImmediate(() => socket.destroy())
  await new Promise<void>((begin) => before.once('close', () => socket.writable && begin()))
  line.waiting--
}
