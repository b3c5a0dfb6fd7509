/** Leaving the account: what the server must say first, and what stays on a device that several members share. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { kvdQxClearLocalAccountCaches, kvdQxPurgeAuthShellCacheV697 } from '../../src/account/local-traces.ts'
import { installLogout, qxLogout } from '../../src/account/logout.ts'
import { kvdQxOfflineMediaPut, KVD_QXCHAT_OFFLINE_MEDIA_DB } from '../../src/composer/sending/media-files.ts'
import { chat } from '../../src/core/chat.ts'
import { page, publish } from '../../src/core/page.ts'
import { api } from '../../src/core/wire/transport.ts'
import { kvdQxFlushHistoryCacheV1 } from '../../src/store/history-flush.ts'
import { qxQueueMsgCacheFromStoreV639 } from '../../src/store/message-cache.ts'
import { kvdQxWriteStateCache } from '../../src/store/state-cache.ts'
import { kvdQxHistoryTrackWriteV1 } from '../../src/store/write-journal.ts'
import { message, sampleState, site, startPage } from './fixtures.ts'

let left: URL[] = []
const stay = (event: NavigateEvent) => {
  left.push(new URL(event.destination.url))
  event.preventDefault()
}

beforeEach(() => {
  left = []
  navigation.addEventListener('navigate', stay)
})

afterEach(() => {
  navigation.removeEventListener('navigate', stay)
  vi.restoreAllMocks()
  publish('PelorixNative', undefined)
})

function signIn(name: string): void {
  startPage(name)
  chat.state = sampleState({ me: name })
}

const dialogText = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogBody')?.textContent
const pressOk = () => document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()

test('only a logout that the server has confirmed clears and leaves; what the member wrote stays for them', async () => {
  signIn('Anna')
  installLogout()
  const endAppSession = vi.fn()
  publish('PelorixNative', { clearNativeAuthSession: endAppSession })
  const kept = [
    'kvd_qxchat_offline_queue_v532',
    'kvdQxChatDraft:1',
    'kvdQxChatMsgCacheV5_Anna_1_',
    'kvdPelorixFontSize',
  ]
  const gone = ['kvd_qxchat_reg_wait', 'kvd_qxchat_pending_login_device_wait_v460']
  for (const key of [...kept, ...gone]) localStorage.setItem(key, '1')
  kvdQxHistoryTrackWriteV1('Anna', 1, [message(1)])
  const before = Object.keys(localStorage)
  const entry = document.getElementById('kvdPelorixLogoutBtn')!

  site.answer('logout', new Error('no network'))
  entry.click()
  entry.click()
  await vi.waitFor(() => expect(dialogText()).toMatch(/^A biztonságos kijelentkezés most nem menthető/))
  expect(site.asked('logout')).toHaveLength(1)
  expect(Object.keys(localStorage)).toEqual(expect.arrayContaining(before))
  expect(endAppSession).not.toHaveBeenCalled()
  pressOk()
  await vi.waitFor(() => expect(entry.ariaDisabled).toBeNull())

  site.answer('logout', { ok: true })
  entry.click()
  await vi.waitFor(() => expect(left).toHaveLength(1))
  expect(left[0]!.pathname).toBe(location.pathname)
  expect(left[0]!.search).toMatch(/^\?logout=1&auth_transition=logout&_=\d+$/)
  expect(left[0]!.hash).toBe('#pelorix')
  expect(endAppSession).toHaveBeenCalledOnce()
  const after = Object.keys(localStorage)
  expect(after).toEqual(expect.arrayContaining(kept))
  expect(after.filter((key) => gone.includes(key) || key.startsWith('kvd_qxchat_history_pending_v1:'))).toEqual([])

  // While the login is still on its way, the session's end is no news.
  site.answer('state', { ok: false, err: 'session_expired' })
  await api('state', {}, 'GET')
  expect(page.log.textContent).not.toContain('A munkamenet lejárt')
})

test('a deleted account takes everything along, also what was just waiting to be written', async () => {
  signIn('Dóra')
  const subscription = { unsubscribe: vi.fn() }
  const registration = { pushManager: { getSubscription: async () => subscription } }
  vi.spyOn(navigator.serviceWorker, 'ready', 'get').mockResolvedValue(registration as never)
  await kvdQxOfflineMediaPut('photo', new File(['x'], 'kép.png'))
  const kept = ['kvd_qxchat_login_device_id_v456', 'talvenor-story-settings:bence']
  const own = ['talvenor-story-settings:dóra', 'talvenor-stories:dóra']
  for (const key of [...kept, ...own, 'kvdQxChatDraft:7', 'kvdQxChatDraft:7:owner', 'kvdQxChatLastView']) {
    localStorage.setItem(key, '1')
    sessionStorage.setItem(key, '1')
  }
  kvdQxWriteStateCache(chat.state!)
  qxQueueMsgCacheFromStoreV639(1, new Map([['1', message(1)]]))

  kvdQxClearLocalAccountCaches({ hard: true })
  kvdQxFlushHistoryCacheV1()
  expect(Object.keys(localStorage).sort()).toEqual(kept)
  expect(sessionStorage.getItem('kvdQxChatLastView')).toBeNull()
  await vi.waitFor(async () => {
    const databases = await indexedDB.databases()
    expect(databases.map(({ name }) => name)).not.toContain(KVD_QXCHAT_OFFLINE_MEDIA_DB)
    expect(subscription.unsubscribe).toHaveBeenCalledOnce()
  })
})

test('of the stored files only signed-in pages go', async () => {
  signIn('Anna')
  const address = location.href
  navigation.removeEventListener('navigate', stay)
  history.replaceState(null, '', '/chat/')
  const worker = { postMessage: vi.fn() }
  vi.spyOn(navigator.serviceWorker, 'controller', 'get').mockReturnValue(worker as never)
  const pages = ['/chat/', '/chat', '/chat/?x=1', '/chat/?pwa=release', '/chat/kvd-pelorix-last-shell-chat']
  const files = ['/chat/?api=state', '/chat/?pwa=manifest', '/chat/?pwa=ICON192', '/chat/assets/app.js', '/']
  const cache = await caches.open('kvd-pelorix-cache-test')
  const foreign = await caches.open('test-of-others')
  for (const path of [...pages, ...files]) await cache.put(path, new Response())
  await foreign.put('/chat/', new Response())

  await kvdQxPurgeAuthShellCacheV697()
  const stored = (await cache.keys()).map(({ url }) => url.slice(location.origin.length))
  expect(stored.sort()).toEqual(files.sort())
  expect(await foreign.keys()).toHaveLength(1)
  expect(worker.postMessage).toHaveBeenCalledWith({ type: 'KVD_QXCHAT_CLEAR_AUTH_SHELL' })
  for (const name of ['kvd-pelorix-cache-test', 'test-of-others']) await caches.delete(name)
  history.replaceState(null, '', address)
})

// The last one: from here on the session has ended.
test('who logs out of a session that is over reads only that it is over', async () => {
  signIn('Anna')
  site.answer('logout', { ok: false, err: 'session_expired' })
  await qxLogout()
  expect(dialogText()).toBeUndefined()
})
