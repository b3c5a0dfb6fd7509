/**
 * What is known of the messages above the log's first row: whether a page of them is being read, and whether any are
 * left. Others look it up here, and say by the functions below what has happened to the log's beginning.
 */
import { newestOnly } from '../../core/newest-only.ts'

const known = { qxOlderMessagesBusy: false, qxOlderMessagesDone: false }
export const olderHistory: Readonly<typeof known> = known

const reads = newestOnly()

/** Another conversation has the log. */
export function beginOlderHistory(): void {
  dropOlderPage()
  noteBeginning(false)
}

/** Reads a page; only one is read at a time. */
export async function whileReadingOlder<Answer>(read: () => Promise<Answer>): Promise<Answer> {
  const isNewest = reads.begin()
  known.qxOlderMessagesBusy = true
  const answer = await read()
  if (isNewest()) known.qxOlderMessagesBusy = false
  return answer
}

/** Nobody waits for the page any more. */
export function dropOlderPage(): void {
  reads.end()
  known.qxOlderMessagesBusy = false
}

/** Whether the log now begins with the conversation's first message. */
export const noteBeginning = (isReached: boolean): void => void (known.qxOlderMessagesDone = isReached)

/** Rows have left the beginning of the log, or those above it have changed: the member may want them again. */
export const olderRowsHaveGone = (): void => noteBeginning(false)
