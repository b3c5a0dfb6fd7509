/**
 * Words overtake files: on a slow line a photo would hold back an answer for minutes. Only what was written without a
 * network arrives as it was written, each photo with its caption: such words name the files before them, and let those go
 * first for some seconds when the line is back.
 */
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { waitingPictures } from '../../message-view/media/media-grouping.ts'
import { isOver } from './confirmed-nonces.ts'
import { kvdQxOfflineQueueLoad, kvdQxOfflineQueueSave, ownQueue, type OfflineQueueItem } from './send-queue.ts'

/** For one file. On a line where photos take longer, words go first. */
const longestWaitMs = 4000
/** Films of phones are larger. No word waits for one, or all photos after it would lose their captions. */
const largestAhead = 5_000_000

/** What goes before words that are written now. On line that is nothing, and those before them there wait no longer. */
export function filesAhead(conversation: number): string[] | undefined {
  const isThere = ({ conversation_id }: { conversation_id?: number }) => conversation_id === conversation
  if (navigator.onLine && !kvdQxIsDefinitelyOfflineV537()) {
    letWordsGo(isThere)
    return undefined
  }
  const files = ownQueue().filter(({ kind, file_size }) => kind === 'media' && file_size! < largestAhead)
  return [...files, ...waitingPictures.values()].filter(isThere).map(({ client_nonce }) => client_nonce!)
}

/** Those that are still on their way. */
export const filesBefore = ({ after_files: files = [] }: Pick<OfflineQueueItem, 'after_files'>): string[] =>
  files.filter((nonce) => !isOver(nonce))

/**
 * The site answers, and no words are left that may go: the next file has its time from now on, and if the line breaks
 * again it has had it all the same.
 */
export function limitWaitForFiles(): void {
  const next = ownQueue().flatMap(filesBefore)[0]
  if (next) setTimeout(() => letWordsGo((item) => filesBefore(item).includes(next)), longestWaitMs)
}

function letWordsGo(which: (item: OfflineQueueItem) => boolean): void {
  const queue = kvdQxOfflineQueueLoad()
  kvdQxOfflineQueueSave(queue.map((item) => (which(item) ? { ...item, after_files: undefined } : item)))
}
