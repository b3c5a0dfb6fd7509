/**
 * However much one member asks for at once, everybody else is served in between. What the member then doesn't take in
 * stays in memory, so there is an end to that, too.
 */
import type { ServerResponse } from 'node:http'
import { setImmediate as nextRound } from 'node:timers/promises'
import { fewAtOnce } from '../ground/few-at-once.ts'
import { whenPacked } from './send-text.ts'

/** A page of pictures asks for some hundred. */
const fewAnswers = fewAtOnce({ atOnce: Infinity, ofOne: 2, waitingOfOne: 500, waiting: Infinity })

/** The longest answers have a few megabytes. */
const mostUntakenBytes = 30 * 1024 * 1024

/** Of each member, oldest first, those that are not sent to their end. */
const unfinished = new Map<number, Set<ServerResponse>>()

/** Wait for it before the work on an answer begins. */
export async function afterOwnAnswers(memberId: number, answer: ServerResponse): Promise<void> {
  // Each begins at once, and keeps its place until whatever others have asked is answered, and itself is packed.
  await new Promise<void>((begin, refuse) => {
    const keepPlace = async () => {
      begin()
      await nextRound()
      await whenPacked(answer)
    }
    fewAnswers(memberId, keepPlace).catch(refuse)
  })
  // Nobody waits for it any more, and it would never be said to have ended.
  if (answer.destroyed) return
  const answers = unfinished.get(memberId) ?? new Set()
  let untaken = 0
  for (const { writableLength } of answers) untaken += writableLength
  for (const oldest of answers) {
    if (untaken <= mostUntakenBytes) break
    untaken -= oldest.writableLength
    oldest.destroy()
  }
  unfinished.set(memberId, answers.add(answer))
  answer.once('close', () => {
    answers.delete(answer)
    if (!answers.size) unfinished.delete(memberId)
  })
}
