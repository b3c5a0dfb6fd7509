/**
 * Pictures come a few at a time, in the order in which they are asked for. Browsers have six lines to a site, or one that
 * all share: on a slow one, forty photos at once would keep every word waiting until they are there.
 */
import { worker } from './scope.ts'

const atOnce = 3
/** Browsers give a worker five minutes for an answer. */
const longestWaitMs = 200_000

let running = 0
/** In the order in which they were asked for. */
const waiting = new Set<() => void>()

/** `page`: the client's id, for a picture that a page has asked for. */
export async function fetchPicture(request: Request, page = ''): Promise<Response> {
  // Who has waited too long is sent here once more.
  if (running >= atOnce && !(await turn())) return Response.redirect(request.url)
  running++
  try {
    // Browsers go on with what was asked for by a page that is closed.
    if (page && !(await worker.clients.get(page))) throw new Error('Nobody waits for the picture any more')
    const answer = await fetch(request)
    // The turn lasts until all of it is here.
    void answer.clone().arrayBuffer().then(end, end)
    return answer
  } catch (failure) {
    end()
    throw failure
  }
}

const turn = (): Promise<boolean> =>
  new Promise((resolve) => {
    const begin = () => resolve(true)
    waiting.add(begin)
    setTimeout(() => waiting.delete(begin) && resolve(false), longestWaitMs)
  })

function end(): void {
  running--
  const [begin] = waiting
  if (!begin) return
  waiting.delete(begin)
  begin()
}
