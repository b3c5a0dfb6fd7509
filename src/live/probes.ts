/**
 * Three small questions that are cheap enough to be asked every few seconds: who is there, what is new in the open
 * conversation, and who types in the others. They only ask; when, the loops and the realtime events decide. Failures
 * are silent, since the next question comes soon.
 */
import { kvdQxSyncGiftPermissionsV1 } from '../appearance/gift-catalogue.ts'
import { kvdQxLibraryApplyProbe } from '../appearance/theme-answers.ts'
import { kvdQxChatSoundsV1 } from '../composer/sound/sound-cues.ts'
import { kvdQxThreadHistoryOwnsV1, kvdQxThreadHistoryScopeV1 } from '../conversation/history/confirmed-position.ts'
import { kvdQxThreadHistoryHintV1 } from '../conversation/history/server-check.ts'
import { chat, conversationById } from '../core/chat.ts'
import { sinceMs } from '../core/clock.ts'
import { typingLabel } from '../core/model/conversations.ts'
import { kvdQxPrivateConnectionPending } from '../core/model/friend-gate.ts'
import { homeFolder } from '../core/model/home-folder.ts'
import { aliasName } from '../core/names.ts'
import { inHomeMode, page } from '../core/page.ts'
import type { ApiResult, Conversation, NameMap } from '../core/records.ts'
import { fill, isRecord, num, trimmed } from '../core/text.ts'
import { askBriefly } from '../core/wire/brief-request.ts'
import { loadChangedMessages } from '../core/wire/load-occasions.ts'
import { kvdQxAndroidTypingHotV826, qxCanPoll } from '../core/wire/poll-permission.ts'
import { kvdQxObserveReadLatencyV709, kvdQxReadIsSlowV709 } from '../core/wire/read-speed.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxPatchHomePresenceV722 } from '../home/chat-list.ts'
import { threadSubHtml } from '../home/rows/thread-subtitle.ts'
import { isChatView } from '../message-view/log/log-scroll.ts'
import { refreshSeenStatusFast } from '../message-view/status/newest-statuses.ts'
import { kvdQxThreadHistoryVersionV1 } from '../store/history-record.ts'
import { updateTypingIndicator } from './typing-line.ts'

const betweenPresencesMs = 18_000
const betweenForcedPresencesMs = 1200
const betweenHomeTypingsMs = 3800
const lookAgainMs = 1000

let asksPresence = false
let presenceAskedAt = 0

/** Who is there, and since when others are not. Answers whether it learned anything. */
export async function loadPresenceFastVRoot(force = false): Promise<boolean> {
  if (!qxCanPoll() || !chat.state) return false
  const pause = (force ? betweenForcedPresencesMs : betweenPresencesMs) - sinceMs(presenceAskedAt)
  if (asksPresence || pause > 0) {
    // Somebody has come or gone since that question, and the next one would follow half a minute later.
    if (force) askLater(loadPresenceNow, Math.max(pause, lookAgainMs))
    return false
  }
  asksPresence = true
  presenceAskedAt = Date.now()
  // With the probe the server names only those who were here since the maps that belong to it.
  const { presence_probe: probe, last_seen: lastSeen } = chat.state
  const answer = await api(`presence_overview${probe ? `&presence_probe=${probe}` : ''}`, {}, 'GET')
  asksPresence = false
  if (!answer.ok || !chat.state) return false
  if (answer.partial && lastSeen !== chat.state.last_seen) {
    // A new state has come meanwhile, to which the answer does not belong.
    askLater(loadPresenceNow)
    return false
  }
  chat.state.online = mapIn(answer.online)
  chat.state.last_seen = { ...(answer.partial ? lastSeen : {}), ...mapIn(answer.last_seen) }
  chat.state.presence_probe = trimmed(answer.presence_probe)
  chat.state.server = Math.max(0, num(answer.server)) || chat.state.server
  if (chat.currentConv) updateTypingIndicator()
  else kvdQxPatchHomePresenceV722()
  return true
}

const loadPresenceNow = (): Promise<boolean> => loadPresenceFastVRoot(true)

const mapIn = (value: unknown): NameMap<number> => (isRecord(value) ? (value as NameMap<number>) : {})

/** What the open conversation's header shows has changed. */
export async function loadTypingFast(): Promise<void> {
  void loadPresenceFastVRoot()
  if (isProbing || kvdQxAndroidTypingHotV826()) askLater(loadTypingFast)
  else await loadConversationProbeV695()
}

const laterTimers = new Map<() => unknown, number>()

/** Where events tell of changes, the next poll is a minute away: an end of typing that got lost would show so long. */
function askLater(question: () => unknown, ms = lookAgainMs): void {
  clearTimeout(laterTimers.get(question))
  laterTimers.set(question, window.setTimeout(question, ms))
}

let isProbing = false

/** Who types in the open conversation, and whether it has news; loads them if so. */
export async function loadConversationProbeV695(): Promise<void> {
  if (kvdQxPrivateConnectionPending(chat.currentConv)) return
  const receipt = kvdQxChatSoundsV1.typingRequest()
  if (!qxCanPoll() || !chat.currentConv || !isChatView() || isProbing || kvdQxAndroidTypingHotV826()) return
  const scope = kvdQxThreadHistoryScopeV1(chat.current)
  isProbing = true
  const startedAt = performance.now()
  const answer = await askBriefly(`conversation_probe&conversation_id=${scope.cid}`, limitMs())
  if (answer) kvdQxObserveReadLatencyV709(performance.now() - startedAt)
  isProbing = false

  const conversation = chat.currentConv
  const isOurs = num(answer?.conversation_id) === scope.cid && kvdQxThreadHistoryOwnsV1(scope)
  if (!answer || !isOurs || !conversation) return kvdQxChatSoundsV1.typing(false, receipt)
  conversation.typing = namesIn(answer.typing)
  kvdQxChatSoundsV1.typing(typingLabel(conversation) !== '', receipt)
  updateTypingIndicator()
  kvdQxLibraryApplyProbe(answer)
  kvdQxSyncGiftPermissionsV1(answer)
  const statusesChanged = takeKeys(conversation, answer)
  if (kvdQxThreadHistoryHintV1(kvdQxThreadHistoryVersionV1(answer), num(answer.last_message_id), true)) {
    return loadChangedMessages()
  }
  if (statusesChanged) void refreshSeenStatusFast(true)
}

/** For each conversation the key under which a probe last found its seen marks and reactions. */
const statusKeys = new Map<number, string>()

/** Takes over how far the conversation has come. Answers whether seen marks or reactions have changed. */
function takeKeys(conversation: Conversation, answer: ApiResult): boolean {
  const before = statusKeys.get(conversation.id) || conversation.message_change_key
  for (const field of ['message_change_key', 'content_change_key', 'content_visibility_key'] as const) {
    conversation[field] = trimmed(answer[field]) || conversation[field]
  }
  const key = trimmed(answer.message_change_key)
  if (key) statusKeys.set(conversation.id, key)
  return Boolean(key && before && key !== before)
}

let asksHomeTyping = false
let homeTypingAskedAt = 0

/** Who types in which conversation, for the list. */
export async function loadTypingHomeFast(): Promise<void> {
  if (!qxCanPoll() || !chat.state || chat.current || !inHomeMode()) return
  void loadPresenceFastVRoot()
  const pause = betweenHomeTypingsMs - sinceMs(homeTypingAskedAt)
  if (asksHomeTyping || pause > 0) return askLater(loadTypingHomeFast, Math.max(pause, lookAgainMs))
  asksHomeTyping = true
  homeTypingAskedAt = Date.now()
  const answer = await askBriefly('typing_overview', limitMs())
  asksHomeTyping = false
  if (!answer || !chat.state || chat.current) return
  kvdQxSyncGiftPermissionsV1(answer)
  const typing = isRecord(answer.typing) ? answer.typing : {}
  for (const conversation of chat.state.conversations) conversation.typing = namesIn(typing[conversation.id])
  kvdQxPatchHomeTypingRowsOnly()
}

const namesIn = (names: unknown): string[] => (Array.isArray(names) ? names.map(aliasName) : [])

/**
 * The list leaves typing to us. Its rows are compared with the model as they are: a new state may have changed the
 * model since, without a word to them. In a folder the line says something else.
 */
export function kvdQxPatchHomeTypingRowsOnly(): void {
  const list = page.log.querySelector('.kvdPelorixThreadList')
  if (!list || !inHomeMode() || homeFolder.open) return
  const typing = chat.state?.conversations.filter((conversation) => typingLabel(conversation)) ?? []
  const rows = new Set(list.querySelectorAll<HTMLElement>('.kvdPelorixThreadBtn.is-typing'))
  for (const { id } of typing) {
    const row = list.querySelector<HTMLElement>(`.kvdPelorixThreadBtn[data-cid="${id}"]`)
    if (row) rows.add(row)
  }
  for (const row of rows) showTyping(row, conversationById(num(row.dataset.cid)))
}

function showTyping(row: HTMLElement, conversation?: Conversation): void {
  const subtitle = row.querySelector('.kvdPelorixThreadSub')
  if (!subtitle || !conversation) return
  const next = subtitle.cloneNode() as Element
  fill(next, threadSubHtml(conversation))
  row.classList.toggle('is-typing', typingLabel(conversation) !== '')
  if (!next.isEqualNode(subtitle)) subtitle.replaceChildren(...next.childNodes)
}

const quickMs = 6000
const slowLineMs = 10_000

const limitMs = (): number => (kvdQxReadIsSlowV709() ? slowLineMs : quickMs)
