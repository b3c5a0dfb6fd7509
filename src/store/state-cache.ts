/**
 * The state as the device keeps it for a start without the network, or for the moments before the server answers. What
 * the screen makes of it stands in conversation/opening/offline-view.ts.
 *
 * It belongs to the member for whom the page was made, and to nobody else. Private conversations in it stay readable as
 * long as the last confirmed state allowed them.
 */
import { kvdQxSyncGiftPermissionsV1 } from '../appearance/gift-catalogue.ts'
import { chat } from '../core/chat.ts'
import { whenIdle } from '../core/clock.ts'
import { forget, recall, remember } from '../core/device/device-store.ts'
import { kvdQxObserveConversationCutoffsV766 } from '../core/model/clear-cutoffs.ts'
import { kvdQxCanReadSavedPrivate, kvdQxStateCacheOwns } from '../core/model/friend-gate.ts'
import { fetchFacesOf, kvdQxNormalizeProfileAvatarsV720 } from '../core/model/profile-avatars.ts'
import { kvdQxPublishStateVRoot } from '../core/model/publish-state.ts'
import type { State } from '../core/records.ts'
import { isRecord, parseJson } from '../core/text.ts'
import { forgetStateTokens } from '../core/wire/state-refresh.ts'

export const KVD_QXCHAT_STATE_CACHE_KEY = 'kvd_qxchat_state_cache_v309'

const keptFields = [
  'me',
  'me_display_name',
  'display_names',
  'admins',
  'profiles',
  'conversations',
  'online',
  'last_seen',
  'name_aliases',
  'bubble_colors',
  'chat_font_size',
  'quick_gift_enabled',
  'gift_allowed_ids',
  'gift_catalog_version',
  'gift_catalog',
  'show_self_in_chat_list',
  'stories_supported',
  'story_editor_supported',
  'my_availability_hidden',
  'push_mute_until',
  'web_notify_mute_until',
  'server_time',
  'state_fingerprint',
  'state_probe',
] as const

const betweenWritesMs = 30_000
const idleMs = 1200

/** The state handed over last, or the copy read last. */
let newest: State | undefined
/** It waits to be written. */
let isWaiting = false
let timer = 0
let lastWriteAt = -betweenWritesMs
/** The private conversations that are readable from the written copy. */
let readableIds: number[] = []

const isUsable = (state: State | undefined): state is State =>
  Array.isArray(state?.conversations) && kvdQxStateCacheOwns(state)

/** Keeps a state at the next idle moment, every half a minute at most. */
export function kvdQxWriteStateCache(state: State): boolean {
  if (!Array.isArray(state?.conversations)) return false
  newest = state
  isWaiting = true
  if (kvdQxSaveRestrictedPrivateCache(state)) return true
  // The device's own clock may jump; this one doesn't.
  const wait = Math.max(0, lastWriteAt + betweenWritesMs - performance.now())
  timer ||= window.setTimeout(() => whenIdle(flushStateCache, idleMs), wait)
  return true
}

/** The model was changed here, without a new state: when the page goes, the device keeps it as it is now. */
export function keepStateAsItIs(): void {
  isWaiting = true
}

/** Writes what waits. */
export function flushStateCache(): void {
  clearTimeout(timer)
  timer = 0
  if (isWaiting && isUsable(newest)) write(newest)
  isWaiting = false
}

function write(state: State): boolean {
  const readable = kvdQxStateCachePrivateViewIds(state)
  const kept = Object.fromEntries(keptFields.map((field) => [field, state[field as keyof State]]))
  const text = JSON.stringify({ ok: true, ...kept, _cached_private_view_ids: readable }).slice(0, -1)
  if (!recall(KVD_QXCHAT_STATE_CACHE_KEY).startsWith(text)) {
    const dated = `${text},"_cached_at":${Math.floor(Date.now() / 1000)}}`
    if (!remember(KVD_QXCHAT_STATE_CACHE_KEY, dated)) return false
  }
  readableIds = readable
  lastWriteAt = performance.now()
  return true
}

/** The private conversations that may be read without asking the server. */
const kvdQxStateCachePrivateViewIds = (state: State): number[] =>
  state.conversations
    .filter((conversation) => !conversation.is_self && kvdQxCanReadSavedPrivate(conversation, state))
    .map(({ id }) => id)

/**
 * For every new state and after every change of a friendship: a conversation that is not readable any more must leave
 * the device at once. Answers whether it was so.
 */
export function kvdQxSaveRestrictedPrivateCache(state: State): boolean {
  if (!readableIds.length || !isUsable(state)) return false
  const readable = new Set(kvdQxStateCachePrivateViewIds(state))
  if (readableIds.every((id) => readable.has(id))) return false
  newest = state
  isWaiting = false
  clearTimeout(timer)
  timer = 0
  if (!write(state)) forget(KVD_QXCHAT_STATE_CACHE_KEY)
  return true
}

/** The copy for this member, marked as such; undefined when there is none. */
export function kvdQxReadStateCache(): State | undefined {
  if (isUsable(newest)) {
    return { ...newest, _offline_cached: 1, _cached_private_view_ids: kvdQxStateCachePrivateViewIds(newest) }
  }
  const record = parseJson(recall(KVD_QXCHAT_STATE_CACHE_KEY))
  if (!isRecord(record)) return undefined
  const state = { ...record, ok: true, _offline_cached: 1 } as unknown as State
  if (!isUsable(state)) return undefined
  newest = state
  readableIds = state._cached_private_view_ids ?? []
  return state
}

/** Makes a copy the model. Its names and conversations were brought up to date before it was kept. */
export function kvdQxApplyCachedStateForOffline(copy: State | undefined): boolean {
  if (!isUsable(copy)) return false
  forgetStateTokens()
  // Nobody knows who is online now, nor how late the server has it.
  chat.state = { ...copy, server: 0, online: {}, _offline_cached: 1 }
  kvdQxObserveConversationCutoffsV766(copy.conversations)
  kvdQxNormalizeProfileAvatarsV720(copy.profiles)
  fetchFacesOf(copy.conversations)
  kvdQxSyncGiftPermissionsV1(copy)
  kvdQxPublishStateVRoot()
  return true
}
