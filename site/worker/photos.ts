/**
 * The photos of conversations come a few at a time: first those that the member looks at, then in the order in which they
 * are asked for. Browsers have six lines to a site, or one that all requests share: on a slow one, forty photos at once
 * would keep every word waiting until they are there. Other pictures are small, or few.
 */
import { isInFolder, worker, type RequestEvent } from './scope.ts'

const atOnce = 4
/** Browsers give a worker five minutes for an answer. */
const longestWaitMs = 200_000
/** After so long without a word from the site, the line has gone. */
const longestSilenceMs = 60_000

let underWay = 0
/** How each begins, and its address. Oldest first. */
const waiting = new Map<() => void, string>()
let inSight: unknown[] = []

/** Pages tell where the member has come to rest. */
export function bringFirst(addresses: unknown): void {
  if (Array.isArray(addresses)) inSight = addresses
}

export const isPhoto = (address: URL, { destination }: Request): boolean =>
  destination === 'image' && isInFolder(address, 'pelorix_db/uploads/')

export async function answerPhoto({ request, clientId }: RequestEvent): Promise<Response> {
  if (underWay === atOnce) {
    // What the browser has kept needs no line.
    const kept = await fetch(request.url, { mode: 'same-origin', cache: 'only-if-cached' }).catch(() => undefined)
    if (kept?.ok) return kept
  }
  // Who has waited too long is sent here once more.
  if (!(await turn(request.url))) return Response.redirect(request.url)
  try {
    // Browsers go on asking for a page that is closed.
    if (!(await worker.clients.get(clientId))) throw new Error('Nobody waits for the photo any more')
    return await load(request)
  } catch (failure) {
    endTurn()
    throw failure
  }
}

/** The turn ends when all of it is here, the page wants no more of it, or the line has gone. */
async function load(request: Request): Promise<Response> {
  const abort = new AbortController()
  let limit = 0
  const hear = () => {
    clearTimeout(limit)
    limit = self.setTimeout(() => abort.abort(), longestSilenceMs)
  }
  hear()
  const answer = await fetch(request, { signal: abort.signal })
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, page) {
      hear()
      page.enqueue(piece)
    },
  })
  void answer.body!.pipeTo(writable).then(endTurn, endTurn)
  return new Response(readable, answer)
}

const turn = (address: string): Promise<boolean> =>
  new Promise((resolve) => {
    const begin = () => resolve(true)
    if (underWay < atOnce) {
      underWay++
      return begin()
    }
    waiting.set(begin, address)
    setTimeout(() => waiting.delete(begin) && resolve(false), longestWaitMs)
  })

function endTurn(): void {
  const all = [...waiting]
  const [next] = all.find(([, address]) => inSight.includes(address)) ?? all[0] ?? []
  if (!next) return void underWay--
  waiting.delete(next)
  next()
}
