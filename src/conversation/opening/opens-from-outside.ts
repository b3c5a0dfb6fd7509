/**
 * Openings that begin outside the chat: a tapped notification, the page's address, the last visit. One at a time; it
 * waits until the page shows and the conversation is known, and gives way to whatever the member does meanwhile.
 */
import { ask } from '../../core/ask.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { sinceMs, stretch, wait } from '../../core/clock.ts'
import { recall } from '../../core/device/device-store.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { conversationIn } from '../../core/model/conversations.ts'
import { kvdQxAndroidHomePinnedV829, kvdQxAndroidReleaseHomePinV829 } from '../../core/model/home-pin.ts'
import { kvdQxConversationIntentGeneration, kvdQxConversationIntentOwnedV791 } from '../../core/model/intent.ts'
import { inHomeMode, publish } from '../../core/page.ts'
import { isRecord, num } from '../../core/text.ts'
import { pageShows } from '../../core/wake.ts'
import { webAddress } from '../../core/web-address.ts'
import { loadNewMessages } from '../../core/wire/load-occasions.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../../core/wire/network.ts'
import { qxCanPoll } from '../../core/wire/poll-permission.ts'
import { kvdQxHomeStateChangedV770, stateLoad } from '../../core/wire/state-refresh.ts'
import { loadCallModule } from '../calls/call-bridge.ts'
import { kvdQxArmReadForConversation } from '../reading/read-marks.ts'
import { historyLock, kvdQxHistorySetHome, kvdQxTurnedBackHome } from './browser-history.ts'
import {
  qxCleanDeepLinkUrl,
  qxCleanVoiceLaunchUrl,
  qxConvIdFromHash,
  qxConvIdFromUrlSearch,
  qxIsVoiceLaunchPayload,
  qxIsVoiceLaunchUrl,
} from './page-address.ts'
import { qxLastRememberedConversationId } from './remembered-view.ts'

type Payload = Readonly<Record<string, unknown>>

interface Opening {
  conversation: number
  /** The newest message that was asked for; a later notification may raise it. */
  message: number
  /** False once the member has wished for something else. */
  isWanted(): boolean
  result?: Promise<boolean>
}

const quietMs = 5200
const repeatMs = 1800
/** Phones tell of the tap before they show the page. */
const longestHiddenMs = 3200
const longestUnknownMs = 12_000
const lookAgainMs = 35
const freshStateMs = 1000

let running: Opening | undefined
let last = { conversation: 0, message: 0, at: 0 }
const quiet = stretch()

/** It loads what it needs: others don't load state and messages beside it. */
export const openingFromOutsideIsQuiet = (): boolean => quiet.runs()

export function installOpensFromOutside(): void {
  publish('qxHandlePushOpenMessage', qxHandlePushOpenMessage)
  addEventListener('message', qxHandlePushOpenMessage)
  navigator.serviceWorker?.addEventListener('message', (event) => {
    qxHandlePushOpenMessage(event)
    kvdQxRefreshListOnPushV1(event)
  })
  addEventListener('hashchange', followAddress)
}

/** Takes the service worker's messages and those of a page around this one; the phone app calls it with a record. */
export function qxHandlePushOpenMessage(given: unknown): void {
  if (!isRecord(given)) return
  const isEvent = given instanceof MessageEvent || (given.type === 'message' && 'origin' in given && 'data' in given)
  if (isEvent && given.origin !== location.origin) return
  const message = String(given.type).startsWith('KVD_QXCHAT_') ? given : given.data
  if (!isRecord(message)) return
  const data = isRecord(message.data) ? message.data : {}
  if (message.type === 'KVD_QXCHAT_VOICE_LIFECYCLE_CONTROL') passToCallModule(message, data)
  if (message.type === 'KVD_QXCHAT_PUSH_OPEN') openFromPush(data)
}

function openFromPush(data: Payload): void {
  if (qxIsVoiceLaunchPayload(data)) {
    void loadCallModule('push-incoming-call')
    return qxCleanVoiceLaunchUrl()
  }
  const conversation = conversationIn(data)
  if (conversation) kvdQxArmReadForConversation(conversation)
  void qxOpenConversationFromPush(data, true, true)
}

function passToCallModule(message: Payload, detail: Payload): void {
  void loadCallModule('voice-lifecycle').then(() =>
    dispatchEvent(new CustomEvent('KVDQxChatVoiceLifecycleControl', { detail })),
  )
  for (let at = 0; at < frames.length; at++) guard(() => frames[at]!.postMessage(message, location.origin))
}

function kvdQxRefreshListOnPushV1({ data }: MessageEvent): void {
  if (isRecord(data) && data.type === 'KVD_QXCHAT_LIST_CHANGED' && qxCanPoll()) kvdQxHomeStateChangedV770(0)
}

function followAddress(): void {
  if (qxIsVoiceLaunchUrl() || kvdQxTurnedBackHome()) return
  const conversation = qxConvIdFromHash()
  if (conversation) void qxOpenConversationFromPush({ conversation_id: conversation }, true)
}

let firstOpening: Promise<unknown> | undefined

/** What the page was opened for: its address, else the conversation that was on screen last. */
export function kvdQxOpenInitialConversationOnceV722(): Promise<unknown> {
  return (firstOpening ??= Promise.resolve().then(openInitial))
}

async function openInitial(): Promise<void> {
  // A link may have been opened in a background tab, and be looked at much later.
  while (!(await pageShows(longestHiddenMs))) continue
  if (qxIsVoiceLaunchUrl()) return qxCleanVoiceLaunchUrl()
  const named = qxConvIdFromHash() || qxConvIdFromUrlSearch()
  if (recall('kvdQxChatDebugPush') === '1') {
    console.info('[Pelorix PUSH DEBUG] initial open, cid=', named, location.search, location.hash)
  }
  const conversation = named || qxLastRememberedConversationId()
  if (conversation) await qxOpenConversationFromPush({ conversation_id: conversation }, named > 0)
}

/**
 * Answers whether the conversation is open in the end. `cleanUrl` then rewrites the address; `explicit` means that the
 * member has tapped a notification, which ends the pin that holds the home view.
 */
export async function qxOpenConversationFromPush(
  payload: Payload,
  cleanUrl = false,
  explicit = false,
): Promise<boolean> {
  if (qxIsVoiceLaunchPayload(payload)) {
    qxCleanVoiceLaunchUrl()
    return false
  }
  if (explicit) freeTheWay()
  if (kvdQxAndroidHomePinnedV829()) {
    kvdQxHistorySetHome('replace')
    return false
  }
  const opening = openingFor(payload)
  const { conversation } = opening
  if (!conversation) return false
  quiet.begin(quietMs)

  for (let other = running; other; other = running) {
    if (other.conversation === conversation) {
      other.message = Math.max(other.message, opening.message)
      return other.result!
    }
    await other.result
  }
  if (wasJustOpened(opening)) {
    if (cleanUrl) qxCleanDeepLinkUrl()
    return true
  }
  running = opening
  opening.result = guardAsync(() => open(opening, explicit), false)
  const isOpen = await opening.result
  if (running === opening) running = undefined
  if (isOpen && cleanUrl) qxCleanDeepLinkUrl()
  return isOpen
}

function freeTheWay(): void {
  kvdQxAndroidReleaseHomePinV829()
  historyLock.home = false
  if (running && !running.isWanted()) running = undefined
}

function openingFor(payload: Payload): Opening {
  const url = webAddress(payload.url)
  const named = conversationIn(payload)
  const inUrl = url ? qxConvIdFromHash(url) || qxConvIdFromUrlSearch(url) : 0
  const message =
    payload.message_id || payload.msg_id || url?.searchParams.get('message_id') || url?.searchParams.get('msg_id')
  const generation = kvdQxConversationIntentGeneration()
  return {
    conversation: Math.max(0, named || inUrl || qxConvIdFromHash() || qxConvIdFromUrlSearch()),
    message: Math.max(0, num(message)),
    isWanted: () => kvdQxConversationIntentOwnedV791(generation),
  }
}

const isPainted = (message: number): boolean => message > 0 && message <= chat.lastId

/** The same notification may arrive by two ways. */
const wasJustOpened = ({ conversation, message }: Opening): boolean =>
  last.conversation === conversation &&
  sinceMs(last.at) < repeatMs &&
  (!message || message === last.message || isPainted(message))

const isOnScreen = (conversation: number): boolean => chat.current === conversation && !inHomeMode()

async function open(opening: Opening, explicit: boolean): Promise<boolean> {
  const { conversation, isWanted } = opening
  if (!(await pageShows(longestHiddenMs))) {
    quiet.end()
    return false
  }
  if (!isWanted()) return false
  if (isOnScreen(conversation)) await kvdQxRefreshCurrentConversationFromPushV672(conversation, opening.message)
  else {
    if (!(await becomesKnown(conversation, explicit)) || !isWanted()) return false
    await ask.selectConv(conversation, { source: 'push', allowPinnedOpenV829: explicit })
  }
  if (isWanted() && opening.message && !isPainted(opening.message)) {
    await kvdQxRefreshCurrentConversationFromPushV672(conversation, opening.message)
  }
  if (!isWanted() || chat.current !== conversation) return false
  last = { conversation, message: opening.message, at: Date.now() }
  return true
}

/**
 * A new conversation may be missing from the state in hand: one load of it decides. An address is older than the page,
 * so for one the state that has just come will do.
 */
async function becomesKnown(conversation: number, explicit: boolean): Promise<boolean> {
  const askedAt = Date.now()
  let hasAsked = !explicit && sinceMs(stateLoad.qxLastStateAt) < freshStateMs
  while (!conversationById(conversation) && sinceMs(askedAt) < longestUnknownMs) {
    // A failed load decides nothing, and is tried again while there is a network.
    const isTriedAgain = hasAsked && stateLoad.qxStateFailCount > 0 && !kvdQxIsDefinitelyOfflineV537()
    if (stateLoad.qxStateBusy || isTriedAgain) await wait(lookAgainMs)
    else if (hasAsked) return false
    else {
      hasAsked = true
      await guardAsync(() => ask.loadState())
    }
  }
  return conversationById(conversation) !== undefined
}

/** Brings the newest messages into the conversation on screen. */
async function kvdQxRefreshCurrentConversationFromPushV672(conversation: number, message: number): Promise<boolean> {
  if (!(conversation > 0) || !isOnScreen(conversation)) return false
  kvdQxArmReadForConversation(conversation)
  // Its first load brings most of it; a load that runs makes this one wait by itself.
  while (chat.qxOpeningConv && isOnScreen(conversation)) await wait(lookAgainMs)
  if (isOnScreen(conversation) && !isPainted(message)) await loadNewMessages()
  return true
}
