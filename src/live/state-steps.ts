/**
 * What a new state of the server changes, in its fixed order: the model first, then everything that follows it, the
 * view last. A subject that wants to follow the state adds its line here.
 */
import { kvdQxSyncBubbleColors } from '../appearance/bubble-colours.ts'
import { kvdQxSyncGiftPermissionsV1 } from '../appearance/gift-catalogue.ts'
import { takeThemesOfState } from '../appearance/theme-answers.ts'
import { kvdQxApplyCallEndQuietToState } from '../conversation/calls/call-events.ts'
import { noteNews } from '../conversation/opening/news.ts'
import { closeWhatWasRead } from '../conversation/reading/clear-notifications.ts'
import { chat } from '../core/chat.ts'
import { guard } from '../core/guard.ts'
import { updateAvatarMenuPreview } from '../core/model/avatars.ts'
import { kvdQxObserveConversationCutoffsV766 } from '../core/model/clear-cutoffs.ts'
import { kvdQxSilenceCallEndUnreadV131 } from '../core/model/conversations.ts'
import { friendGate } from '../core/model/friend-gate.ts'
import { fetchFacesOf, kvdQxNormalizeProfileAvatarsV720 } from '../core/model/profile-avatars.ts'
import { kvdQxPublishStateVRoot } from '../core/model/publish-state.ts'
import { aliasName, kvdAliasMsg, same } from '../core/names.ts'
import { page } from '../core/page.ts'
import type { Conversation, NameMap, State } from '../core/records.ts'
import { KVDPelorixRealtime } from '../core/wire/realtime-channel.ts'
import { leaveToOtherMember } from '../core/wire/session-end.ts'
import { stateLoad } from '../core/wire/state-refresh.ts'
import { kvdQxSyncConversationMutesV635 } from '../notify/conversation-mutes.ts'
import { showNewAlarms } from '../notify/sos-news.ts'
import { kvdRenderSosPanel } from '../notify/sos-panel.ts'
import { kvdQxWriteStateCache } from '../store/state-cache.ts'
import { showState } from './state-views.ts'

/**
 * Makes an answer the model, unless it is for somebody else than the page. `listFromDevice`: the list on screen shows
 * the copy that the device had kept.
 */
export function applyState(state: State, listFromDevice: boolean): void {
  if (isForOther(state)) return leaveToOtherMember()
  const before = chat.state
  stateLoad.qxStateFingerprintV661 = state.state_fingerprint ?? ''
  stateLoad.qxStateProbe = state.state_probe ?? ''
  chat.state = state
  friendGate.kvdChatFriendAwaitingState = false
  for (const follow of followers) guard(() => follow(state, before))
  showState({ before, listFromDevice, renamed: aliases(before) !== aliases(state) })
}

/** A page that names nobody is for whoever is signed in. */
function isForOther({ me }: State): boolean {
  const { adminName } = page.panel.dataset
  return Boolean(me && adminName) && !same(me, adminName)
}

/**
 * One that fails costs the member its own subject, not the list. What belongs to the whole site is the same record as
 * before unless the server has sent a new one.
 */
const followers: ((state: State, before: State | null) => void)[] = [
  (state) => kvdQxObserveConversationCutoffsV766(state.conversations),
  (state, before) => state.profiles === before?.profiles || kvdQxNormalizeProfileAvatarsV720(state.profiles),
  (state) => fetchFacesOf(state.conversations),
  kvdQxSyncGiftPermissionsV1,
  () => kvdQxPublishStateVRoot(),
  (state) => KVDPelorixRealtime?.updateChannels(state.realtime_channels ?? {}),
  useCurrentNames,
  (state) => noteNews(state.conversations),
  (state) => kvdQxSyncConversationMutesV635(state.conversations),
  (state) => kvdQxWriteStateCache(state),
  (state) => closeWhatWasRead(state.conversations),
  () => kvdQxApplyCallEndQuietToState(),
  () => kvdRenderSosPanel(),
  () => void showNewAlarms(),
  forgetListedPrivateConversations,
  (state, before) => state.bubble_colors === before?.bubble_colors || kvdQxSyncBubbleColors(state.bubble_colors ?? {}),
  takeThemesOfState,
  () => updateAvatarMenuPreview(),
]

const aliases = (state: State | null): string => JSON.stringify(state?.name_aliases ?? {})

/** Members who were renamed appear under their current names everywhere in the model. */
function useCurrentNames(state: State): void {
  for (const conversation of state.conversations) kvdQxSilenceCallEndUnreadV131(conversation)
  if (aliases(state) === '{}') return
  for (const conversation of state.conversations) renameMembers(conversation)
  state.online = withCurrentKeys(state.online)
  state.last_seen = withCurrentKeys(state.last_seen)
}

function renameMembers(conversation: Conversation): void {
  kvdAliasMsg(conversation.last)
  for (const field of ['members', 'avatar_members', 'typing'] as const) {
    const names = conversation[field]
    if (Array.isArray(names)) conversation[field] = names.map(aliasName)
  }
  conversation.seen = conversation.seen?.map((mark) => (mark?.name ? { ...mark, name: aliasName(mark.name) } : mark))
}

const withCurrentKeys = (map: NameMap<number> = {}): NameMap<number> =>
  Object.fromEntries(Object.entries(map).map(([name, at]) => [aliasName(name), at]))

/** A private conversation made here is listed by the server once it has a message. */
function forgetListedPrivateConversations(state: State): void {
  if (!chat.qxPendingPrivateConvs.size) return
  for (const { id, last } of state.conversations) if (last) chat.qxPendingPrivateConvs.delete(id)
}
