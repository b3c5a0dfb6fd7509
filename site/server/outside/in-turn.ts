/**
 * Lets only a few pieces of work run at a time, and of them only some for one member: nobody makes the site ask others
 * a hundred times at once, or holds up everybody else.
 */
const mostAtOnce = 6
const mostOfMember = 2

interface Piece {
  memberId: number
  begin(): void
}

const running: Piece[] = []
const waiting: Piece[] = []

/** Fails when its turn has not come before the signal ends it. */
export async function inTurn<T>(memberId: number, signal: AbortSignal, work: () => Promise<T>): Promise<T> {
  const piece = { memberId, begin: () => {} }
  try {
    await new Promise<void>((resolve, reject) => {
      piece.begin = resolve
      signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true })
      waiting.push(piece)
      beginNext()
    })
    return await work()
  } finally {
    for (const list of [running, waiting]) if (list.includes(piece)) list.splice(list.indexOf(piece), 1)
    beginNext()
  }
}

function beginNext(): void {
  const countOf = (memberId: number) => running.filter((piece) => piece.memberId === memberId).length
  const next = waiting.findIndex(({ memberId }) => countOf(memberId) < mostOfMember)
  if (next < 0 || running.length >= mostAtOnce) return
  const [piece] = waiting.splice(next, 1)
  running.push(piece!)
  piece!.begin()
}
