/**
 * Asking for a friendship, answering and ending one. The server keeps who is whose friend; its answer counts here at
 * once, before the next state brings the same.
 */
import { ask } from '../../core/ask.ts'
import { chat, me } from '../../core/chat.ts'
import { kvdChatFriendsEnabled, type FriendRelation } from '../../core/model/friend-gate.ts'
import { kvdQxPublishStateVRoot } from '../../core/model/publish-state.ts'
import { same } from '../../core/names.ts'
import type { State } from '../../core/records.ts'
import { html, type Markup } from '../../core/text.ts'
import { forgetStateTokens, kvdQxInvalidateStateLoadV708 } from '../../core/wire/state-refresh.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxSaveRestrictedPrivateCache } from '../../store/state-cache.ts'
import { kvdChatStoryHidePeer } from '../../stories/lists/story-lists.ts'
import { kvdChatHomeDirectory } from './directory.ts'

export type FriendStep = 'request' | 'cancel' | 'accept' | 'decline' | 'remove' | 'block'

/** Everything that a member can do about a friendship, and how the server is told. */
const friendSteps: Record<FriendStep, { label: string; action: string; accept?: boolean }> = {
  request: { label: 'Ismerősnek jelölés', action: 'request' },
  cancel: { label: 'Visszavonás', action: 'cancel' },
  accept: { label: 'Elfogadás', action: 'respond', accept: true },
  decline: { label: 'Elutasítás', action: 'respond', accept: false },
  remove: { label: 'Ismerős törlése', action: 'remove' },
  block: { label: 'Letiltás', action: 'block' },
}

export const friendFailure = 'A művelet sikertelen. Próbáld újra.'

/** "dropped": another account has signed in meanwhile, or there are no friendships now. */
type FriendOutcome = 'done' | 'dropped' | 'refused'

const relations: readonly unknown[] = ['none', 'incoming', 'outgoing', 'accepted', 'blocked'] satisfies FriendRelation[]

const isRelation = (value: unknown): value is FriendRelation => relations.includes(value)

export async function kvdChatFriendUpdate(peer: string, step: FriendStep): Promise<FriendOutcome> {
  const account = me()
  if (!account || !kvdChatFriendsEnabled()) return 'dropped'
  const { action, accept } = friendSteps[step]
  const { ok, status } = await api(`friend_${action}`, { peer, accept })
  if (!chat.state || !same(me(), account)) return 'dropped'
  if (!ok || !isRelation(status)) return 'refused'

  // A state that was asked for before this change must not undo it, nor one that equals the last before it.
  kvdQxInvalidateStateLoadV708()
  forgetStateTokens()
  setRelation(chat.state, peer, status)
  if (step === 'block') {
    chat.state.people_directory = kvdChatHomeDirectory().filter((name) => !same(name, peer))
    kvdChatStoryHidePeer(peer)
  }
  kvdQxSaveRestrictedPrivateCache(chat.state)
  // Whoever follows the state leaves a conversation that lives between friends only.
  kvdQxPublishStateVRoot()
  if (!chat.current) ask.renderHome()
  void ask.loadState()
  return 'done'
}

function setRelation(state: State, peer: string, relation: FriendRelation): void {
  const others = Object.entries(state.friendships ?? {}).filter(([name]) => !same(name, peer))
  state.friendships = Object.fromEntries([...others, [peer, relation]])
}

/** A button for one step; who draws it hears its presses. */
export const friendButton = (step: FriendStep, classes = ''): Markup =>
  html`<button type="button" class="${classes}" data-friend-step="${step}">${friendSteps[step].label}</button>`

/** The step and its button, when a press has hit one. */
export function pressedStep(target: EventTarget | null): FriendStep | undefined {
  const step = target instanceof Element ? target.closest<HTMLElement>('[data-friend-step]')?.dataset.friendStep : ''
  return step && step in friendSteps ? (step as FriendStep) : undefined
}
