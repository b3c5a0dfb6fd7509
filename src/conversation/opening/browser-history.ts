/**
 * The chat's entries in the browser's history. Below every conversation lies the home view's entry, so that a step
 * back from a conversation always leads to the list. Who answers the steps is the home view's business.
 */
import { chat } from '../../core/chat.ts'
import { hasMouse } from '../../core/device/device-platform.ts'
import { guard } from '../../core/guard.ts'
import { watchBackPresses } from '../../core/layers/back-press.ts'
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

export function kvdQxHistorySetHome(mode: 'push' | 'replace' = 'replace'): boolean {
  releaseBack()
  return write(mode, homeState, `${kvdQxHistoryBasePath()}#pelorix`)
}

/** Puts the conversation in the place of the current entry, and keeps what is known of the one below. */
export function kvdQxHistoryReplaceConversation(cid: number): boolean {
  if (!(cid > 0)) return false
  const current = chatHistoryState()
  const aboveHome = current?.view === 'conversation' && Boolean(current.parentHome)
  return write('replace', kvdQxHistoryConversationState(cid, aboveHome), conversationAddress(cid))
}

/**
 * The entry of a conversation that opens: above the home view's, or in place of the conversation before. Browsers' way
 * back passes over entries that were made, or left, before anybody pressed anything. So a conversation that the page
 * opens by itself takes the place of the only entry there is, until the first press lays the home view's below it.
 */
export function kvdQxHistoryOpenConversation(cid: number): boolean {
  if (!(cid > 0)) return false
  if (wasPressed && chatHistoryState()?.view !== 'conversation') return pushAboveHome(cid)
  const isWritten = kvdQxHistoryReplaceConversation(cid)
  if (!chatHistoryState()?.parentHome) takeFirstBack()
  return isWritten
}

const pushAboveHome = (cid: number): boolean =>
  kvdQxHistorySetHome('replace') && write('push', kvdQxHistoryConversationState(cid, true), conversationAddress(cid))

let wasPressed = false

export function installBrowserHistory(): void {
  wasPressed = false
  for (const press of ['pointerup', 'click', 'keydown']) addEventListener(press, notePress, true)
}

function notePress(): void {
  // To the browser, Escape is no press, and neither is the end of a scroll.
  if (navigator.userActivation?.isActive === false) return
  wasPressed = true
  const entry = chatHistoryState()
  if (entry?.view === 'conversation' && !entry.parentHome) pushAboveHome(entry.cid)
}

let releaseBack = (): void => {}

/** Before that press a phone's Back would leave the chat. Where the browser tells of it, it is a step to the list. */
function takeFirstBack(): void {
  releaseBack()
  if (!hasMouse())
    releaseBack = watchBackPresses(() => dispatchEvent(new PopStateEvent('popstate', { state: homeState })))
}

/** A browser may refuse, for example after too many writes in a row. */
const write = (mode: 'push' | 'replace', state: ChatHistoryState, address: string): boolean =>
  guard(() => {
    if (mode === 'push') history.pushState(state, '', address)
    else history.replaceState(state, '', address)
    return true
  }, false)
