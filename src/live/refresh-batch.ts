/**
 * Events of the realtime channel say only that something has changed somewhere. Here each becomes the smallest reload
 * that shows the change, and a burst of them becomes one: they gather for a moment, longer in large groups, so that
 * not all members ask at once.
 */
import { loadCallModule } from '../conversation/calls/call-bridge.ts'
import { kvdQxRefreshMessageByIdV796 } from '../conversation/loading/message-patches.ts'
import { dropResidentThread } from '../conversation/opening/resident-threads.ts'
import { chat, conversationById } from '../core/chat.ts'
import { guardAsync } from '../core/guard.ts'
import { loadNewMessages, reloadMessages } from '../core/wire/load-occasions.ts'
import { kvdQxChatListVisibleV1 } from '../core/wire/poll-permission.ts'
import type { RealtimeEvent } from '../core/wire/realtime-socket.ts'
import { kvdQxLoadStateSoon, stateLoad } from '../core/wire/state-refresh.ts'
import { tellTakenBack } from '../message-view/rows/taken-back.ts'
import { refreshSeenStatusFast } from '../message-view/status/newest-statuses.ts'
import { kvdQxArchiveDeleteMessageIdsV800 } from '../store/archive-removal.ts'
import { qxInvalidateMsgL1CacheV800 } from '../store/message-cache.ts'
import { loadPresenceFastVRoot, loadTypingFast, loadTypingHomeFast } from './probes.ts'

/** What an event can ask for, in the order in which a batch does it. */
const reloads = {
  typing: () => loadTypingFast(),
  homeTyping: () => loadTypingHomeFast(),
  presence: () => loadPresenceFastVRoot(true),
  allMessages: reloadMessages,
  newMessages: loadNewMessages,
  statuses: () => refreshSeenStatusFast(true),
  state: () => kvdQxLoadStateSoon(55),
}

type Reload = keyof typeof reloads

const aboutMessages = new Set(['message', 'message_edit', 'message_delete', 'reaction', 'seen'])

const waiting = new Set<Reload>()
let timer = 0

/** Does what one event asks for, at once or with the next batch. */
export function followRealtimeEvent({ kind, cid, mid }: RealtimeEvent): void {
  const inOpenConversation = cid > 0 && cid === chat.current
  const isForCoveredList = aboutMessages.has(kind) && cid > 0 && !kvdQxChatListVisibleV1()
  // The return to the list then brings it up to date.
  stateLoad.kvdQxHomeStateDirtyV770 ||= isForCoveredList
  if (kind === 'message_delete') {
    tellTakenBack([mid])
    if (!inOpenConversation) forgetCopies(cid, mid)
  }
  if (kind === 'call') void loadCallModule('realtime-incoming-call')
  else if (inOpenConversation && kind === 'message_edit' && mid > 0) {
    void guardAsync(() => kvdQxRefreshMessageByIdV796(cid, mid))
  } else if (inOpenConversation || !isForCoveredList) {
    for (const reload of wanted(kind, inOpenConversation)) waiting.add(reload)
    if (waiting.size) timer ||= window.setTimeout(reloadAll, gatheringTime(cid, inOpenConversation))
  }
}

/** An opening shows what the device has kept before the site answers, and without a network for as long as that lasts. */
function forgetCopies(cid: number, mid: number): void {
  dropResidentThread(cid)
  qxInvalidateMsgL1CacheV800(cid)
  void kvdQxArchiveDeleteMessageIdsV800(cid, [mid])
}

/**
 * The socket listens. What happened since the last state was not told, however short that is ago: the next look at the
 * state is two minutes away, and an answer that says "unchanged" is cheap.
 */
export function catchUpOnceListening(again: boolean): void {
  kvdQxLoadStateSoon(80)
  if (again && chat.current) void guardAsync(() => loadTypingFast())
}

function wanted(kind: string, inOpenConversation: boolean): Reload[] {
  if (kind === 'presence') return ['presence']
  if (kind === 'state') return ['state']
  if (kind === 'typing_on' || kind === 'typing_off') {
    if (inOpenConversation) return ['typing']
    return chat.current ? [] : ['homeTyping']
  }
  if (!inOpenConversation) return ['state']
  if (kind === 'reaction' || kind === 'seen') return ['statuses']
  if (kind === 'message_edit' || kind === 'message_delete') return ['allMessages']
  return kind === 'message' && kvdQxChatListVisibleV1() ? ['newMessages', 'state'] : ['newMessages']
}

/** Milliseconds to gather; the larger the conversation, the more pages would ask at the same moment. */
function gatheringTime(cid: number, inOpenConversation: boolean): number {
  const conversation = inOpenConversation ? chat.currentConv : conversationById(cid)
  const members = conversation?.members?.length ?? 0
  if (members < 30) return between(70, 190)
  if (members < 80) return inOpenConversation ? between(140, 420) : between(320, 1000)
  return inOpenConversation ? between(240, 900) : between(650, 2500)
}

const between = (least: number, most: number): number => least + Math.floor(Math.random() * (most - least + 1))

function reloadAll(): void {
  timer = 0
  if (waiting.has('allMessages')) waiting.delete('newMessages')
  const due = (Object.keys(reloads) as Reload[]).filter((reload) => waiting.has(reload))
  waiting.clear()
  for (const reload of due) void guardAsync<unknown>(reloads[reload])
}
