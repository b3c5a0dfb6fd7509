/**
 * The chat's entries in the browser's history. Below every conversation lies the home view's entry, so that a step
 * back from a conversation always leads to the list. Who answers the steps is the home view's business.
 */
import { chat } from '../../core/chat.ts'
import { guard } from '../../core/guard.ts'
import { kvdQxAndroidHomePinnedV829 } from '../../core/model/home-pin.ts'
import { inHomeMode } from '../../core/page.ts'

export interface ChatHistoryState {
  kvdQxChat: 1
  view: 'home' | 'conversation'
  /** 0 on the home entry. */
  cid: number
  /** On conversation entries: 1 when the entry right below is the home view's. */
  parentHome?: 0 | 1
}

/**
 * After a return to the list the history leads into no conversation any more, until a notification opens one:
 * late pops of the phone's browser would pull the member back into the conversation just left.
 */
export const historyLock = { home: false }

/** True when a step towards a conversation must not be taken; the address then reads home again. */
export function kvdQxTurnedBackHome(): boolean {
  const locked = historyLock.home && !chat.current && inHomeMode()
  if (!locked && !kvdQxAndroidHomePinnedV829()) return false
  kvdQxHistorySetHome('replace')
  return true
}

/** The current entry, when it is one of the chat's. */
export function chatHistoryState(state: unknown = history.state): ChatHistoryState | undefined {
  const entry = state as Partial<ChatHistoryState> | null
  return entry?.kvdQxChat ? (entry as ChatHistoryState) : undefined
}

export const kvdQxHistoryBasePath = (): string => location.pathname || '/chat/'

const kvdQxHistoryConversationState = (cid: number, aboveHome: boolean): ChatHistoryState => ({
  kvdQxChat: 1,
  view: 'conversation',
  cid,
  parentHome: aboveHome ? 1 : 0,
})

const homeState: ChatHistoryState = { kvdQxChat: 1, view: 'home', cid: 0 }
const conversationAddress = (cid: number): string => `${kvdQxHistoryBasePath()}#c=${cid}`

export const kvdQxHistorySetHome = (mode: 'push' | 'replace' = 'replace'): boolean =>
  write(mode, homeState, `${kvdQxHistoryBasePath()}#pelorix`)

/** Puts the conversation in the place of the current entry, and keeps what is known of the one below. */
export function kvdQxHistoryReplaceConversation(cid: number): boolean {
  if (!(cid > 0)) return false
  const current = chatHistoryState()
  const aboveHome = current?.view === 'conversation' && Boolean(current.parentHome)
  return write('replace', kvdQxHistoryConversationState(cid, aboveHome), conversationAddress(cid))
}

/** The entry of a conversation that opens: above the home view's, or in place of the conversation before. */
export function kvdQxHistoryOpenConversation(cid: number): boolean {
  if (!(cid > 0)) return false
  if (chatHistoryState()?.view === 'conversation') return kvdQxHistoryReplaceConversation(cid)
  if (skipsUntouchedEntries()) addAfterFirstPress()
  return pushAboveHome(cid)
}

const pushAboveHome = (cid: number): boolean =>
  kvdQxHistorySetHome('replace') && write('push', kvdQxHistoryConversationState(cid, true), conversationAddress(cid))

/**
 * Firefox's way back passes over entries on which nobody has pressed anything, such as the home view's below a
 * conversation that the page has opened by itself: it would lead out of the chat.
 */
const skipsUntouchedEntries = (): boolean =>
  /firefox\//i.test(navigator.userAgent) && navigator.userActivation?.hasBeenActive === false

/** The entry that has now been pressed on becomes the home view's, and the conversation gets a new one above it. */
function addAfterFirstPress(): void {
  const waiting = new AbortController()
  const add = (): void => {
    waiting.abort()
    const entry = chatHistoryState()
    if (entry?.parentHome) pushAboveHome(entry.cid)
  }
  for (const press of ['pointerup', 'keydown']) addEventListener(press, add, { capture: true, signal: waiting.signal })
}

/** A browser may refuse, for example after too many writes in a row. */
const write = (mode: 'push' | 'replace', state: ChatHistoryState, address: string): boolean =>
  guard(() => {
    if (mode === 'push') history.pushState(state, '', address)
    else history.replaceState(state, '', address)
    return true
  }, false)
