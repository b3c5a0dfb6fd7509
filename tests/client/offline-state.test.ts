/** Without the server members see what the device has kept, and only what it may show them. */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { kvdQxOpenSavedThreadV1 } from '../../src/conversation/opening/first-load.ts'
import {
  kvdQxKeepUiOnTransientStateErrorV662,
  kvdQxUseCachedStateOffline,
  kvdQxWarmBootStateCacheV662,
} from '../../src/conversation/opening/offline-view.ts'
import { openings } from '../../src/conversation/opening/opening.ts'
import { chat } from '../../src/core/chat.ts'
import { nowSeconds } from '../../src/core/chat.ts'
import { recall } from '../../src/core/device/device-store.ts'
import { friendGate, kvdChatFriendListHidden } from '../../src/core/model/friend-gate.ts'
import { page } from '../../src/core/page.ts'
import type { State } from '../../src/core/records.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { kvdQxPatchHomePresenceV722, renderHome } from '../../src/home/chat-list.ts'
import { kvdQxArchivePutManyV741 } from '../../src/store/archive-put.ts'
import { flushMessageCache, qxQueueMsgCacheFromStoreV639 } from '../../src/store/message-cache.ts'
import {
  flushStateCache,
  kvdQxReadStateCache,
  kvdQxSaveRestrictedPrivateCache,
  kvdQxWriteStateCache,
  KVD_QXCHAT_STATE_CACHE_KEY,
} from '../../src/store/state-cache.ts'
import { breakDatabases, group, loseNetwork, message, now, privateWith, sampleState, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { expectFailures } from './setup.ts'

/**
 * Each case gets a member with a random name. What an earlier case left on the device belongs to
 * somebody else and can't be mistaken for this one's.
 */
let me = ''

beforeEach(() => {
  me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  connectRooms({ renderHome })
  kvdQxNetMark(true)
  // This flag outlives the page that `startPage` builds, so a case that sets it would otherwise
  // affect the next.
  friendGate.kvdChatFriendAwaitingState = false
})

/** A private conversation of this case's own member. */
const withPeer = (peer: string, id: number) => privateWith(peer, id, { members: [me, peer] })
/**
 * A function rather than a constant, because the member's name changes with each case. Ids 1 to 3
 * stand in order, which `open` relies on when it takes the entry at `id - 1`.
 */
const stateOf = (fields: Partial<State> = {}) =>
  sampleState({ me, conversations: [withPeer('Bence', 1), withPeer('Réka', 2), group(3, ['Bence'])], ...fields })

/** As the next start of the page finds it. */
function keep(state: State): void {
  // Writing may be put off, so it is flushed here to be on the device before the case reads it.
  kvdQxWriteStateCache(state)
  flushStateCache()
}

/**
 * This reads the stored text directly, past the checks that `kvdQxReadStateCache` makes, so a case
 * can see what is really there. Nothing stored gives null.
 */
const written = () => JSON.parse(recall(KVD_QXCHAT_STATE_CACHE_KEY) || 'null')
const listed = () =>
  [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixThreadBtn')].map((row) => Number(row.dataset.cid))

describe('the copy', () => {
  test('shows the list at once, with nobody online and the device clock', () => {
    // Réka's friendship is "none", so conversation 2 is left out of the list. The server time of
    // 1000 seconds is far in the past: were it still used, `nowSeconds` would fall short of the
    // device clock.
    keep(stateOf({ friendships: { Bence: 'accepted', Réka: 'none' }, server: 1000, last_seen: { Réka: 900 } }))
    expect(kvdQxWarmBootStateCacheV662()).toBe(true)
    expect(listed()).toEqual([1, 3])
    expect(chat.state).toMatchObject({ _offline_cached: 1, online: {}, last_seen: { Réka: 900 } })
    expect(nowSeconds()).toBeGreaterThanOrEqual(now() - 1)
    expect(kvdChatFriendListHidden(chat.state!.conversations[1])).toBe(true)
  })

  test('knows where stories are kept: else the whole state would close the one that is being made', () => {
    keep(stateOf({ stories_supported: 1, story_editor_supported: 1 }))
    expect(written()).toMatchObject({ stories_supported: 1, story_editor_supported: 1 })
  })

  test('belongs to one member', () => {
    keep(stateOf())
    // The page now belongs to Bence, so the copy is not handed out. A state for Réka is not
    // written either, since it doesn't match the page's member, and the first copy stays as it
    // was.
    page.panel.dataset.adminName = 'Bence'
    expect(kvdQxReadStateCache()).toBeUndefined()
    keep(stateOf({ me: 'Réka' }))
    expect(written()).toMatchObject({ me })
  })

  test('loses an ended friendship at once, and then what it lists', () => {
    keep(stateOf())
    expect(written()._cached_private_view_ids).toEqual([1, 2])
    const state = stateOf({ friendships: { Bence: 'accepted', Réka: 'none' } })
    // True means that the copy was narrowed. Conversation 2 drops out of the private ids, and the
    // same call again finds nothing more to take away and returns false.
    expect(kvdQxSaveRestrictedPrivateCache(state)).toBe(true)
    expect(written()._cached_private_view_ids).toEqual([1])
    expect(kvdQxSaveRestrictedPrivateCache(state)).toBe(false)
  })

  test('that can not be written is removed rather than left too open', () => {
    keep(stateOf())
    // Storing fails as with a full device. The old copy would still show private conversations
    // whose friendship has ended, so it has to be removed, which needs no writing.
    const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('', 'QuotaExceededError')
    })
    kvdQxSaveRestrictedPrivateCache(stateOf({ friendships: {} }))
    full.mockRestore()
    expect(written()).toBeNull()
  })

  test('goes on being written when the clock jumps back', async () => {
    keep(stateOf())
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'requestIdleCallback'] })
    // The last write now lies a day in the future. A wait counted simply from that moment would
    // hold the next write back for a whole day.
    vi.setSystemTime(Date.now() - 86_400_000)
    kvdQxWriteStateCache(stateOf({ me_display_name: 'Annus' }))
    kvdQxWriteStateCache(stateOf({ me_display_name: 'Annuska' }))
    // Neither name is stored at once, as the writes are spaced out. After 32 seconds the later one
    // is there, so the newest state wins.
    expect(written().me_display_name).toBeUndefined()
    await vi.advanceTimersByTimeAsync(32_000)
    vi.useRealTimers()
    expect(written().me_display_name).toBe('Annuska')
  })
})

describe('without the network', () => {
  test('an empty page says so, and keeps a list that it has', () => {
    // Nothing is kept for this member yet, so the given sentence fills the page. Once a copy
    // exists, the second call shows its list instead.
    expect(kvdQxUseCachedStateOffline('Nincs internetkapcsolat.')).toBe(true)
    expect(page.log.textContent).toBe('Nincs internetkapcsolat.')
    keep(stateOf())
    kvdQxUseCachedStateOffline()
    expect(listed()).toEqual([1, 2, 3])
    expect(kvdQxPatchHomePresenceV722()).toBe(true)
  })

  test('a live state stays, and its private conversations can only be read', () => {
    chat.state = stateOf()
    kvdQxUseCachedStateOffline()
    // The state was loaded live and stays, but friendships can't be checked now. This flag marks
    // that and is what limits the private conversations.
    expect(friendGate.kvdChatFriendAwaitingState).toBe(true)
    expect(listed()).toEqual([1, 2, 3])
  })

  // Rows, store and last id are emptied first, as for a conversation opened afresh. What appears
  // afterwards can then have come only from the device.
  async function open(id: number): Promise<unknown> {
    Object.assign(chat, { current: id, currentConv: chat.state!.conversations[id - 1], msgStore: new Map(), lastId: 0 })
    openings.end()
    page.panel.classList.remove('home-mode')
    page.log.replaceChildren()
    return kvdQxOpenSavedThreadV1(id, chat.currentConv, false, 0, false)
  }

  const shown = () =>
    [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')].map((row) => Number(row.dataset.mid))

  test('a conversation shows all that the device has, also what the small cache missed', async () => {
    chat.state = stateOf()
    const messages = Array.from({ length: 120 }, (_, at) => message(at + 1, { conversation_id: 3 }))
    // The small cache gets messages 1 to 118, the archive all 120. The rows must end up complete
    // and in order, with the last two taken from the archive.
    qxQueueMsgCacheFromStoreV639(3, new Map(messages.slice(0, 118).map((one) => [String(one.id), one])))
    flushMessageCache()
    await kvdQxArchivePutManyV741(3, messages, { now: true })
    await loseNetwork()
    expect(await open(3)).toBe(true)
    await vi.waitFor(() => expect(shown()).toEqual(messages.map(({ id }) => id)))
  })

  test('a conversation of which nothing is kept says so, once the loss is certain', async () => {
    chat.state = stateOf({ _offline_cached: 1 })
    await open(1)
    // The loss is not certain yet, so the page stays empty rather than claim that nothing is
    // there.
    expect(page.log.textContent).toBe('')
    await loseNetwork()
    await open(3)
    // The group can still be written to, so its text promises to send later. The private
    // conversation just says that nothing is saved on this device.
    expect(page.log.textContent).toBe('Nincs internetkapcsolat. Írni tudsz, elküldöm ha visszajött a net.')
    await open(1)
    expect(page.log.textContent).toContain('Ezen az eszközön nincs mentett üzenet ebből a beszélgetésből.')
  })

  test('a conversation that the device could not read at first comes later', async () => {
    expectFailures()
    chat.state = stateOf()
    await kvdQxArchivePutManyV741(3, [message(5, { conversation_id: 3 })], { now: true })
    await loseNetwork()
    const broken = breakDatabases()
    // The failed read gives false, but the conversation is not given up. Once the database works
    // again, the message appears without a second call to `open`.
    expect(await open(3)).toBe(false)
    broken.mend()
    await vi.waitFor(() => expect(shown()).toEqual([5]))
  })
})

test('while the server stumbles, a conversation keeps its rows or takes them from the device', () => {
  chat.state = stateOf()
  Object.assign(chat, { current: 3, currentConv: chat.state.conversations[2] })
  // With no rows on the page and nothing kept for conversation 3, there is nothing to hold on to,
  // so the answer is false.
  expect(kvdQxKeepUiOnTransientStateErrorV662()).toBe(false)
  // The store is keyed by the id as a string. After the flush the same call finds this message,
  // draws its row and reports true, with no loss of the network involved.
  qxQueueMsgCacheFromStoreV639(3, new Map([['5', message(5, { conversation_id: 3 })]]))
  flushMessageCache()
  expect(kvdQxKeepUiOnTransientStateErrorV662()).toBe(true)
  expect(page.log.querySelectorAll('.kvdPelorixMsg')).toHaveLength(1)
})
