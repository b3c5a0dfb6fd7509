/**
 * Costly work is done a few pieces at a time, of which only some are one member's, and few wait: nobody holds up
 * everybody else, however much they ask for.
 */
import { Refusal } from './refusal.ts'

interface Limits {
  atOnce: number
  /** Of one member, address or whoever else asks. */
  ofOne: number
  /** More are refused, of one and of all together. */
  waitingOfOne: number
  waiting: number
}

interface Piece {
  who: number | string
  begin(): void
  refuse(): void
}

/** Runs `work` when its turn comes. Fails when nobody else may wait, and when the signal ends it first. */
type FewAtOnce = <T>(who: number | string, work: () => Promise<T>, signal?: AbortSignal) => Promise<T>

export function fewAtOnce({ atOnce, ofOne, waitingOfOne, waiting: mostWaiting }: Limits): FewAtOnce {
  const running = new Set<Piece>()
  const waiting = new Set<Piece>()
  const countOf = (pieces: Set<Piece>, who: Piece['who']) => [...pieces].filter((piece) => piece.who === who).length

  function beginNext(): void {
    if (running.size >= atOnce) return
    const next = [...waiting].find(({ who }) => countOf(running, who) < ofOne)
    if (!next) return
    waiting.delete(next)
    running.add(next)
    next.begin()
  }

  /** Whoever has most there gives way, or a few could keep out all others by waiting. */
  function makeRoom(): void {
    const counts = new Map<Piece['who'], number>()
    for (const { who } of waiting) counts.set(who, (counts.get(who) ?? 0) + 1)
    const most = Math.max(...counts.values())
    const last = [...waiting].findLast(({ who }) => counts.get(who) === most)
    last?.refuse()
  }

  return async (who, work, signal) => {
    signal?.throwIfAborted()
    const piece = { who, begin: () => {}, refuse: () => {} }
    try {
      await new Promise<void>((resolve, reject) => {
        piece.begin = resolve
        piece.refuse = () => {
          waiting.delete(piece)
          reject(new Refusal('db_busy'))
        }
        signal?.addEventListener('abort', () => reject(signal.reason as Error), { once: true })
        waiting.add(piece)
        beginNext()
        if (waiting.has(piece) && countOf(waiting, who) > waitingOfOne) piece.refuse()
        if (waiting.size > mostWaiting) makeRoom()
      })
      return await work()
    } finally {
      running.delete(piece)
      waiting.delete(piece)
      beginNext()
    }
  }
}
