/**
 * Keeps the lists of stories current: the device's, the server's while somebody can see them, and what leaves them after
 * a day.
 */
import { chat } from '../../core/chat.ts'
import { sinceMs, wait } from '../../core/clock.ts'
import { followers } from '../../core/followers.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { same } from '../../core/names.ts'
import { newestOnly } from '../../core/newest-only.ts'
import { page, qxPageVisible } from '../../core/page.ts'
import { isAlike } from '../../core/text.ts'
import { type Return } from '../../core/wake.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdQxAfterPaintOrTimeoutV685 } from '../../message-view/log/after-paint.ts'
import { kvdChatStoryTransaction, type StoryOperation } from './device-stories.ts'
import { rememberedStories } from './remembered-stories.ts'
import {
  kvdChatStory,
  kvdChatStoryLifetime,
  kvdChatStoryOnServer,
  kvdChatStoryOwner,
  kvdChatStoryServerItem,
  kvdChatStoryTime,
  type DeviceStory,
  type Story,
} from './story-model.ts'
import { kvdChatStoryPreferenceKey } from './story-preferences.ts'
import { isOwnStory, kvdChatStoryVisible } from './visible-stories.ts'

const pollMs = 15_000
/** For the first list. */
const longestWaitMs = 1000

const changed = followers()
const expired = followers()

/** Follows every change that members can see: repaint, or close what shows a story that is gone. */
export const onStoriesChanged = changed.add
/** Follows the moment at which a story's day is over. */
export const onStoryExpired = expired.add

const serverAnswers = newestOnly()
const deviceAnswers = newestOnly()
const waits = newestOnly()
let pollTimer = 0
let expiryTimer = 0

export function installStories(): void {
  addEventListener('storage', ({ key }) => key === kvdChatStoryPreferenceKey() && takeOtherTabsPreferences())
}

/** Without the network others' stories went away: the state that is loaded after its return brings them back. */
export function wakeStories(reason: Return): void {
  if (reason === 'online') kvdChatStory.refreshedAt = 0
  else kvdChatStorySync()
}

/** Another tab has written them: to write from the copy of this one would take that back. */
function takeOtherTabsPreferences(): void {
  kvdChatStory.preferences = null
  kvdChatStoryRefresh()
}

/**
 * Goes by the account and the mode of now, and asks the server for its list when it is time. To be called whenever
 * another view shows: without a view that has stories the poll rests.
 */
export function kvdChatStorySync(): void {
  clearTimeout(pollTimer)
  followAccount()
  const { owner, server } = kvdChatStory
  if (!owner || !server || !qxPageVisible() || !storiesShow()) return
  // The device's copy of the state doesn't say what can be done with others' stories.
  if (chat.state?._offline_cached) return
  const remaining = pollMs - sinceMs(kvdChatStory.refreshedAt)
  if (remaining <= 0 && !kvdChatStory.saving) void kvdChatStoryLoadList(owner)
  pollTimer = window.setTimeout(kvdChatStorySync, remaining > 0 ? remaining : pollMs)
}

let startsSoon = false

/** The same for whoever paints. At the start of the page the device's memory is enough: the conversations come first. */
export function syncStoriesWithView(): void {
  if (startsSoon) return
  if (kvdChatStory.owner) return kvdChatStorySync()
  followAccount()
  startsSoon = true
  kvdQxAfterPaintOrTimeoutV685(() => {
    startsSoon = false
    kvdChatStorySync()
  })
}

function storiesShow(): boolean {
  if (kvdChatStory.dialog?.open) return true
  if (chat.current) return chat.currentConv?.type === 'private'
  return ['chats', 'people'].includes(page.panel.dataset.chatHomePage ?? '')
}

function followAccount(): void {
  const owner = kvdChatStoryOwner()
  const server = kvdChatStoryOnServer()
  if (owner !== kvdChatStory.owner || server !== kvdChatStory.server) changeAccount(owner, server)
}

function changeAccount(owner: string, server: boolean): void {
  clearTimeout(expiryTimer)
  const { dialog, editor, composer, archive, camera, creator } = kvdChatStory
  for (const open of [dialog, editor, composer, archive?.dialog, camera, creator]) guard(() => open?.close())
  serverAnswers.end()
  deviceAnswers.end()
  const memory = owner ? rememberedStories() : undefined
  Object.assign(kvdChatStory, {
    owner,
    server,
    items: (server && memory?.stories) || [],
    localItems: [],
    loaded: false,
    ownUntil: memory?.ownUntil ?? 0,
    awaited: Boolean(owner),
    isNew: !memory,
    cutOff: false,
    status: '',
    selectionOwner: '',
    refreshedAt: 0,
    preferences: null,
    outroPhotos: null,
  } satisfies Partial<typeof kvdChatStory>)
  if (!owner) return
  void loadFirst(owner, server)
  void endWait()
}

async function endWait(): Promise<void> {
  const isNewest = waits.begin()
  await wait(longestWaitMs)
  if (!isNewest() || !kvdChatStory.awaited) return
  kvdChatStory.awaited = false
  kvdChatStoryRefresh()
}

async function loadFirst(owner: string, server: boolean): Promise<void> {
  const load = async () => {
    await kvdChatStoryLoadLocal(owner)
    return true
  }
  if ((await guardAsync(load, false)) || server || !isCurrent(owner, server)) return
  kvdChatStory.status = 'A helyi történet nem tölthető be.'
  kvdChatStoryRefresh()
}

/** Whether what was begun for an account in one mode still counts. */
export const isCurrent = (owner: string, server: boolean): boolean =>
  same(owner, kvdChatStoryOwner()) && server === kvdChatStoryOnServer()

/** Loads the device's list, after writing to it when there is something to write. Fails as the device does. */
export async function kvdChatStoryLoadLocal(
  owner: string,
  operation: Exclude<StoryOperation, 'archive'> = 'list',
  record?: DeviceStory | { id: string },
): Promise<void> {
  const isNewest = deviceAnswers.begin()
  const stories = await kvdChatStoryTransaction(operation, owner, record)
  if (!isNewest() || owner !== kvdChatStoryOwner()) return
  const { items, loaded, server } = kvdChatStory
  take({ items, localItems: stories, loaded: loaded || !server })
}

interface ListAnswer {
  stories: unknown
  /** The list is the one that the request named. */
  unchanged: unknown
  story_fingerprint: string
}

/** The server's last list and its name. Any change that is made here makes another one of it. */
let told: { items?: Story[]; fingerprint: string } = { fingerprint: '' }

/** Without an answer only the member's own stories stay: whether the others may still be seen, the server knows. */
export async function kvdChatStoryLoadList(owner: string): Promise<void> {
  const isNewest = serverAnswers.begin()
  kvdChatStory.refreshedAt = Date.now()
  const held = told.items === kvdChatStory.items ? told.fingerprint : ''
  const request = held ? `story_list&story_fingerprint=${encodeURIComponent(held)}` : 'story_list'
  const { ok, stories, unchanged, story_fingerprint } = await api<ListAnswer>(request, {}, 'GET')
  if (!isNewest() || !isCurrent(owner, true)) return
  // A page that goes out of sight gives its requests up, which says nothing about the stories.
  if (!ok && !qxPageVisible()) return void (kvdChatStory.refreshedAt = 0)
  const { items, localItems, loaded } = kvdChatStory
  kvdChatStory.cutOff = !ok
  if (ok && unchanged && held) return
  take({
    items: ok && Array.isArray(stories) ? stories.filter(kvdChatStoryServerItem) : items.filter(isOwnStory),
    localItems,
    loaded: loaded || ok,
  })
  told = { items: kvdChatStory.items, fingerprint: (ok && story_fingerprint) || '' }
}

/** Takes lists that were loaded. Mostly they are the known ones, and nobody needs to look again. */
function take(lists: Pick<typeof kvdChatStory, 'items' | 'localItems' | 'loaded'>): void {
  const { items, localItems, loaded } = kvdChatStory
  if (isAlike(lists, { items, localItems, loaded })) return
  Object.assign(kvdChatStory, lists)
  if (lists.loaded) kvdChatStory.awaited = false
  kvdChatStoryRefresh()
  if (lists.loaded) kvdChatStory.isNew = false
}

/** Takes up what the server has stored. A list that was asked for before doesn't know it, and is dropped. */
export function takeStoredStory(story: Story, isNew: boolean): void {
  const { items } = kvdChatStory
  serverAnswers.end()
  kvdChatStory.refreshedAt = Date.now()
  kvdChatStory.items = isNew
    ? [story, ...items.filter(({ id }) => id !== story.id)]
    : items.map((known) => (known.id === story.id ? story : known))
}

/** Takes a member's stories away at once: they are blocked. */
export function kvdChatStoryHidePeer(name: string): void {
  serverAnswers.end()
  kvdChatStory.items = kvdChatStory.items.filter((story) => !same(story.owner, name))
  kvdChatStoryRefresh()
}

/** Tells everybody who shows stories that something is different, now and when the next story's day is over. */
export function kvdChatStoryRefresh(): void {
  clearTimeout(expiryTimer)
  const stories = kvdChatStoryVisible()
  if (stories.length) {
    const left = Math.min(...stories.map(kvdChatStoryTime)) + kvdChatStoryLifetime - Date.now()
    // A clock that is far behind would make it longer than a timer can be.
    expiryTimer = window.setTimeout(expire, Math.min(Math.max(0, left), kvdChatStoryLifetime))
  }
  changed.tell()
}

async function expire(): Promise<void> {
  expired.tell()
  if (!kvdChatStoryOnServer()) await guardAsync(() => kvdChatStoryLoadLocal(kvdChatStoryOwner()))
  kvdChatStoryRefresh()
}
