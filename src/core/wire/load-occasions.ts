/**
 * The occasions on which the open conversation's messages are loaded, by name. How that is done, and what is made up for
 * later, stands in conversation/loading/load-messages.ts.
 */
import { ask } from '../ask.ts'

/** Somebody has written. */
export const loadNewMessages = (): Promise<void> => ask.loadMessages(false, false)

/** The same for an own message: the log goes to it. */
export const loadAndShowNewest = (): Promise<void> => ask.loadMessages(true, false)

/** The site has another version of the conversation than this device. */
export const loadChangedMessages = (): Promise<void> => ask.loadMessages(false, false, { historySync: true })

/** Others may have written while this device sent something: `after` was the newest message before. */
export const loadMessagesSince = (after: number): Promise<void> =>
  ask.loadMessages(false, false, { afterOverride: after, tailDrain: true })

/** Something has gone, or looks different: the newest page as a whole. */
export const reloadMessages = (): Promise<void> => ask.loadMessages(false, true)

/** The member has emptied the conversation for themselves. */
export const loadAfterClear = (): Promise<void> => ask.loadMessages(true, true, { clearReloadV766: true })
