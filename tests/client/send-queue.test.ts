import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { KVD_QXCHAT_OFFLINE_ACK_KEY } from '../../src/composer/sending/confirmed-nonces.ts'
import { followSends } from '../../src/composer/sending/confirmed-sends.ts'
import {
  deleteMediaFiles,
  KVD_QXCHAT_OFFLINE_MEDIA_DB,
  kvdQxOfflineMediaGet,
  kvdQxOfflineMediaPut,
} from '../../src/composer/sending/media-files.ts'
import { kvdQxScheduleOfflineFlush } from '../../src/composer/sending/queue-flush.ts'
import { kvdQxOfflineMarkRetry } from '../../src/composer/sending/queue-order.ts'
import { installSendQueue } from '../../src/composer/sending/queue-wakeups.ts'
import { kvdQxOfflineQueueMediaFile, kvdQxScheduleOfflineMediaGc } from '../../src/composer/sending/queued-media.ts'
import { kvdQxOfflineReconcileConfirmedMessages } from '../../src/composer/sending/queued-messages.ts'
import { kvdQxOfflineQueueAdd, kvdQxRenderOfflineQueueForConversation } from '../../src/composer/sending/queued-rows.ts'
import {
  KVD_QXCHAT_OFFLINE_QUEUE_KEY,
  kvdQxOfflineQueueLoad,
  putBackLostItems,
  type OfflineQueueItem,
} from '../../src/composer/sending/send-queue.ts'
import { sendMsg } from '../../src/composer/sending/send-text.ts'
import { connect, type Ask } from '../../src/core/ask.ts'
import { chat } from '../../src/core/chat.ts'
import { noteSiteTime, wait } from '../../src/core/clock.ts'
import { page, publish } from '../../src/core/page.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { group, message, now, sampleState, site, startPage, type SentRequest } from './fixtures.ts'
import { expectFailures } from './setup.ts'

const lockBar = vi.fn()
const loadMessages = vi.fn()
const loadState = vi.fn()

beforeAll(installSendQueue)

beforeEach(() => {
  startPage()
  vi.clearAllMocks()
  connect({ kvdQxEnsureBlockedNotice: lockBar, loadMessages, loadState } as unknown as Ask)
  chat.state = sampleState({ conversations: [group(1, ['Bence']), group(2, ['Réka'])] })
  open(1)
  site.answer('send', stores)
})

/** What a case has left unsent must not turn up in the next one. */
afterEach(() => putBackLostItems(Infinity))

function open(id: number): void {
  chat.current = id
  chat.currentConv = group(id, ['Bence'])
  page.panel.classList.remove('home-mode')
}

let lastId = 1000

/** A server that stores every message once for each nonce. */
const stores = ({ body }: SentRequest) => ({
  ok: true,
  message: message(++lastId, {
    conversation_id: Number(body.conversation_id),
    sender: 'Anna',
    body: String(body.body),
    client_nonce: String(body.client_nonce),
    source_device: String(body.source_device),
    reply_to: Number(body.reply_to),
    created_at: now(),
  }),
})

async function send(text: string): Promise<void> {
  composerInput()!.value = text
  await sendMsg()
}

const waiting = () => kvdQxOfflineQueueLoad().map((item) => item.body)
const sentTexts = () => site.asked('send').map(({ body }) => body.body)
const rows = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')]
const dialog = () => document.body.textContent

const networkIsBack = () => kvdQxNetMark(true)

describe('a queued text', () => {
  test('goes out once, in its row, when the network is back, and those after it in their order', async () => {
    site.answer('send', new Error('no network'))
    await send('egy')
    await vi.waitFor(() => expect(sentTexts()).toEqual(['egy']))
    await send('kettő')
    await send('három')
    expect(rows().map((row) => row.dataset.offlinePending)).toEqual(['1', '1', '1'])
    const [first] = rows()
    site.answer('send', stores)
    site.requests = []
    networkIsBack()
    await vi.waitFor(() => expect(waiting()).toEqual([]))
    expect(sentTexts()).toEqual(['egy', 'kettő', 'három'])
    expect(rows().map((row) => Number(row.dataset.mid) > 0)).toEqual([true, true, true])
    expect(rows()[0]).toBe(first)
  })

  test('is kept while the trouble may pass, and holds back what was written after it there', async () => {
    const troubles = [{ ok: false, err: 'db_busy' }, { ok: false, err: 'later', retry: 1 }, new Response('<html>')]
    site.answer('send', () => troubles.shift() ?? { ok: false, err: 'server_error' })
    await send('a')
    await vi.waitFor(() => expect(kvdQxOfflineQueueLoad()[0]?.err).toBe('db_busy'))
    site.requests = []
    site.answer('send', stores)
    await send('b')
    open(2)
    await send('máshova')
    await vi.waitFor(() => expect(sentTexts()).toEqual(['máshova']))
    await vi.waitFor(() => expect(waiting()).toEqual(['a', 'b']))
    await vi.waitFor(() => expect(sentTexts()).toEqual(['máshova', 'a', 'b']))
  })

  test('keeps its place when the site takes none for minutes, and then holds up nobody for ever', async () => {
    site.answer('send', { ok: false, err: 'db_busy' })
    for (const text of ['a', 'b', 'c']) await send(text)
    const later = () => {
      vi.setSystemTime(Date.now() + 2000)
      kvdQxScheduleOfflineFlush(0)
    }
    await vi.waitFor(() => {
      later()
      expect(sentTexts()).toContain('b')
    })
    site.requests = []
    site.answer('send', stores)
    await vi.waitFor(() => {
      later()
      expect(waiting()).toEqual([])
    })
    vi.useRealTimers()
    expect(sentTexts()).toEqual(['a', 'b', 'c'])
  })

  test('waits for its writer when another member has signed in, and the page learns of it', async () => {
    publish('__kvdPhotoOutboxScope', 'anna-1')
    site.answer('send', { ok: false, err: 'photo_account_changed' })
    await send('a')
    await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
    expect(site.asked('send')[0]!.body.photo_outbox_scope).toBe('anna-1')
    networkIsBack()
    expect(kvdQxOfflineQueueLoad()).toMatchObject([{ body: 'a', err: 'photo_account_changed' }])
    expect(kvdQxOfflineQueueLoad()[0]!.next_retry_at, 'other answers do not help').toBeGreaterThan(0)
    publish('__kvdPhotoOutboxScope', undefined)
  })

  test('written before a fresh page has heard from the server waits until the friendship is confirmed', async () => {
    const fresh = sampleState()
    chat.state = sampleState({ _offline_cached: 1, _cached_private_view_ids: [1] })
    chat.currentConv = chat.state.conversations[0]!
    await send('a')
    expect([composerInput()!.value, waiting(), rows().length]).toEqual(['', ['a'], 1])
    await vi.waitFor(() => expect(kvdQxOfflineQueueLoad()[0]!.err).toBe('friendship_unverified'))
    chat.state = fresh
    chat.currentConv = fresh.conversations[0]!
    networkIsBack()
    await vi.waitFor(() => expect(waiting()).toEqual([]))
    expect(sentTexts()).toEqual(['a'])
  })

  test('stands last on a device whose clock is late, and is kept when that is put right', async () => {
    const late = 30 * 86_400
    site.answer('send', new Error('no network'))
    noteSiteTime(now() + late)
    addMsg(message(5, { created_at: now() + late - 10 }))
    await send('egy')
    expect(rows().at(-1)!.textContent).toContain('egy')
    vi.setSystemTime(Date.now() + late * 1000)
    expect(waiting()).toEqual(['egy'])
    vi.useRealTimers()
    noteSiteTime(now())
  })

  test('is kept although the device thought itself weeks back, without a network to learn better', async () => {
    const late = 30 * 86_400
    site.answer('send', new Error('no network'))
    chat.state!.last_seen = { Bence: now() + late - 3600 }
    await send('egy')
    vi.setSystemTime(Date.now() + late * 1000)
    noteSiteTime(now())
    expect(waiting()).toEqual(['egy'])
    vi.useRealTimers()
    noteSiteTime(now())
  })

  test('is kept although the clock of the open page jumps weeks ahead', async () => {
    site.answer('send', new Error('no network'))
    noteSiteTime(now())
    await send('egy')
    vi.setSystemTime(Date.now() + 30 * 86_400_000)
    expect(waiting()).toEqual(['egy'])
    vi.useRealTimers()
  })

  test('goes after what was written before it, also when the clock says otherwise, and another tab wrote that', async () => {
    site.answer('send', new Error('no network'))
    noteSiteTime(now() + 3600)
    await send('egy')
    // Another page, without a network from its start: it knows only the clock of the device, which is behind.
    noteSiteTime(now())
    const [first] = kvdQxOfflineQueueLoad()
    await send('kettő')
    await send('három')
    localStorage.setItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY, JSON.stringify(kvdQxOfflineQueueLoad().toReversed()))
    expect(first!.created_at).toBeGreaterThan(now() + 3000)
    site.requests = []
    site.answer('send', stores)
    networkIsBack()
    await vi.waitFor(() => expect(waiting()).toEqual([]))
    expect(sentTexts()).toEqual(['egy', 'kettő', 'három'])
  })

  test('waits longer after each failure', () => {
    const { client_nonce: nonce } = kvdQxOfflineQueueAdd({ body: 'a' })!
    for (const least of [2800, 4900, 8575]) {
      const wait = kvdQxOfflineMarkRetry(nonce, 'server_timeout', 2800)
      expect(wait).toBeGreaterThanOrEqual(least)
      expect(wait).toBeLessThan(least + 500)
    }
    expect(kvdQxOfflineMarkRetry('unknown')).toBe(0)
  })

  test('is not sent on and on while the network is there and something else answers for the site', async () => {
    site.answer('send', () => new Response('<h1>502 Bad Gateway</h1>', { status: 502 }))
    await send('egy')
    await vi.waitFor(() => expect(kvdQxOfflineQueueLoad()[0]?.retry_count).toBe(1))
    networkIsBack()
    expect(kvdQxOfflineQueueLoad()[0]!.next_retry_at).toBeGreaterThan(Date.now())
  })

  test('that is refused leaves with its row, and the member gets the text and the reason', async () => {
    site.answer('send', ({ body }) =>
      body.body === 'a' ? { ok: false, err: 'forbidden', detail: 'nem tag' } : { ok: false, err: 'blocked' },
    )
    const sending = send('a')
    composerInput()!.value = 'új'
    await sending
    await vi.waitFor(() => expect(dialog()).toContain('Nem ment el: nincs jogosultság — nem tag'))
    expect([waiting(), rows().length, composerInput()!.value]).toEqual([[], 0, 'a\núj'])
    await send('b')
    await vi.waitFor(() => expect(lockBar).toHaveBeenCalled())
    expect([waiting(), rows().length, chat.currentConv?.my_blocked_by_other]).toEqual([[], 0, 1])
  })

  test.each([
    ['forbidden', 'open', 1, 'egy\nkettő\nhárom\núj'],
    ['forbidden', 'no longer open', 2, ''],
    ['readonly', 'no longer open', 2, ''],
  ])('of a closed conversation comes back with all others, in their order: %s, %s', async (err, _, at, box) => {
    site.answer('send', new Error('no network'))
    for (const text of ['egy', 'kettő', 'három']) await send(text)
    await vi.waitFor(() => expect(kvdQxOfflineQueueLoad()[0]!.err).toBeTruthy())
    open(at)
    if (box) composerInput()!.value = 'új'
    site.requests = []
    site.answer('send', { ok: false, err })
    networkIsBack()
    await vi.waitFor(() => expect(waiting()).toEqual([]))
    expect([sentTexts(), composerInput()!.value]).toEqual([['egy'], box])
    const told = document.querySelector('.kvdPelorixDialogBody')!.textContent!
    expect(told).toContain('Nem ment el: ')
    expect(told.includes('egy\nkettő\nhárom'), 'nobody looks for the draft of a closed conversation').toBe(!box)
  })

  test('that the device has no room for goes out after those before it, or comes back', async () => {
    const arrived: unknown[] = []
    site.answer('send', async (request) => {
      await wait({ a: 100, b: 50 }[String(request.body.body)] ?? 0)
      arrived.push(request.body.body)
      return stores(request)
    })
    await send('a')
    const put = Storage.prototype.setItem
    const setItem = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
      if (value.length > (this.getItem(key) ?? '').length) throw new DOMException('full', 'QuotaExceededError')
      put.call(this, key, value)
    })
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    await Promise.all([send('b'), send('c')])
    expect(arrived).toEqual(['a', 'b', 'c'])
    expect(rows().map((row) => Number(row.dataset.mid) > 0)).toEqual([true, true, true])
    site.answer('send', new Error('no network'))
    await send('d')
    expect([rows().length, composerInput()!.value]).toEqual([3, 'd'])
    expect(dialog()).toContain('Nem ment el: ')
    setItem.mockRestore()
    vi.restoreAllMocks()
  })

  test('tells the rooms above when the server has it', async () => {
    const follower = { stored: vi.fn(), shown: vi.fn(), previewFollows: vi.fn() }
    followSends(follower)
    chat.lastId = 55
    site.answer('send', (request) => ({ ...stores(request), link_preview_pending: 1 }))
    await send('a')
    await vi.waitFor(() => expect(follower.previewFollows).toHaveBeenCalledWith(1, lastId))
    expect(follower.shown).toHaveBeenCalledWith(1, 55)
    expect(chat.msgStore.get(String(lastId))?.body).toBe('a')
  })
})

describe('two tabs', () => {
  test('never send files at the same moment, while texts go on', async () => {
    let release = () => {}
    await new Promise<void>((taken) => {
      void navigator.locks.request('kvd-chat-send-queue', () => {
        taken()
        return new Promise<void>((done) => (release = done))
      })
    })
    await kvdQxOfflineQueueMediaFile(new File(['1'], 'a.jpg', { type: 'image/jpeg' }), 1, 0, 'kép', 'kep')
    await send('a')
    await vi.waitFor(() => expect(waiting()).toEqual(['kép']))
    expect(sentTexts()).toEqual(['a'])
    release()
    await vi.waitFor(() => expect(waiting()).toEqual([]))
    expect(sentTexts()).toEqual(['a', 'kép'])
  })

  test('can undo again and again what the other has just stored: it is put back', async () => {
    site.answer('send', (request) => {
      localStorage.setItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY, '[]')
      return stores(request)
    })
    for (const text of ['a', 'b', 'c']) await send(text)
    await vi.waitFor(() => expect(sentTexts()).toEqual(['a', 'b', 'c']))
    // A late answer would draw its message in the next case.
    await vi.waitFor(() => expect(rows().every((row) => Number(row.dataset.mid) > 0)).toBe(true))
  })

  test('agree also when neither sends: what one has lost, it puts back when it hears of the other', async () => {
    site.answer('send', new Error('no network'))
    await send('a')
    localStorage.setItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY, '[]')
    dispatchEvent(new StorageEvent('storage', { key: KVD_QXCHAT_OFFLINE_QUEUE_KEY }))
    await vi.waitFor(() => expect(waiting()).toEqual(['a']))
    expect(rows()).toHaveLength(1)
  })

  test('have a refused text given back by the one that learns of it first', async () => {
    const refused = { ok: false, err: 'forbidden' }
    site.answer('send', ({ body }) => {
      localStorage.setItem(KVD_QXCHAT_OFFLINE_ACK_KEY, JSON.stringify({ [String(body.client_nonce)]: -Date.now() }))
      return refused
    })
    await send('a')
    await vi.waitFor(() => expect(rows()).toHaveLength(0))
    expect([waiting(), composerInput()!.value]).toEqual([[], ''])
    site.answer('send', refused)
    await send('b')
    await vi.waitFor(() => expect(composerInput()!.value).toBe('b'))
    // The send has its last look at the box in the next frame.
    await new Promise(requestAnimationFrame)
    expect(composerInput()!.value).toBe('b')
  })

  test('that show the same conversation both lose the row of a dropped item', () => {
    kvdQxOfflineQueueAdd({ body: 'a' })
    localStorage.removeItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY)
    expect(rows()).toHaveLength(1)
    expect(kvdQxRenderOfflineQueueForConversation()).toBe(0)
    expect(rows()).toHaveLength(0)
  })
})

describe('the stored queue', () => {
  const item = (fields: Partial<OfflineQueueItem>) => ({
    kind: 'text',
    conversation_id: 1,
    body: 'a',
    created_at: now(),
    sender: 'Anna',
    client_nonce: 'c1',
    ...fields,
  })
  const load = (...items: unknown[]) => {
    localStorage.setItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY, JSON.stringify(items))
    return kvdQxOfflineQueueLoad().length
  }

  test.each([
    ['a good text', {}, 1],
    ['no conversation', { conversation_id: 0 }, 0],
    ['a nonce that is none', { client_nonce: 'a b' }, 0],
    ['an empty text', { body: ' ' }, 0],
    ['a file without its key', { kind: 'media' as const, file_name: 'a.jpg' }, 0],
    ['one given up', { failed: 1 }, 0],
    ['older than a week', { created_at: now() - 7 * 86_400 - 1 }, 0],
    ['written before the clock was put right', { created_at: now() + 36_000 }, 1],
  ])('keeps what can be sent: %s', (_name, fields, kept) => {
    noteSiteTime(now())
    expect(load(item(fields))).toBe(kept)
    expect(JSON.parse(localStorage.getItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY)!)).toHaveLength(kept)
  })

  test('reads as empty when it is broken', () => {
    localStorage.setItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY, '{"a":')
    expect(kvdQxOfflineQueueLoad()).toEqual([])
    expect(load(null, 5, 'x')).toBe(0)
  })

  test("leaves another member's messages for that member", async () => {
    load(item({ sender: 'Bence', client_nonce: 'c2' }), item({ client_nonce: 'c3' }))
    expect(kvdQxRenderOfflineQueueForConversation()).toBe(1)
    kvdQxScheduleOfflineFlush(0)
    await vi.waitFor(() => expect(kvdQxOfflineQueueLoad().map((left) => left.sender)).toEqual(['Bence']))
    expect(site.asked('send')).toHaveLength(1)
  })

  test('drops what a message from the server confirms, and never sends it', async () => {
    const picture = { kind: 'media' as const, file_key: 'k', file_name: 'IMG.JPG', file_size: 77, client_nonce: 'm1' }
    load(item({ client_nonce: 'c4' }), item(picture), item({ client_nonce: 'c5', body: 'marad' }))
    const photo = { sender: 'Anna', file_url: 'x.jpg', file_mime: 'image/jpeg', file_size: 77, created_at: now() - 500 }
    const confirmed = kvdQxOfflineReconcileConfirmedMessages([message(5, { client_nonce: 'c4' }), message(6, photo)])
    expect([confirmed, waiting()]).toEqual([2, ['marad']])
    expect(load(item({ client_nonce: 'c4' })), 'not even when it turns up again').toBe(0)
  })
})

describe('a queued file', () => {
  const file = () => new File(['hang'], 'hangüzenet.webm', { type: 'audio/webm' })

  test('is stored, shown, and sent with all that belongs to it', async () => {
    const voice = Object.assign(file(), { _kvdVoiceDuration: 2.6 })
    const item = await kvdQxOfflineQueueMediaFile(voice, 1, 7, '', 'media_batch_a_0')
    expect(item).toMatchObject({ file_key: 'media_media_batch_a_0', file_size: 4, audio_duration: 2.6 })
    expect(rows()[0]?.dataset.blobUrl).toMatch(/^blob:/)
    site.answer('send', { ok: false, err: 'session_expired' })
    kvdQxScheduleOfflineFlush(0)
    await vi.waitFor(() => expect(kvdQxOfflineQueueLoad()[0]?.err).toBe('session_expired'))
    site.answer('send', stores)
    networkIsBack()
    await vi.waitFor(() => expect(waiting()).toEqual([]))
    const { body } = site.asked('send')[1]!
    expect(body).toMatchObject({
      conversation_id: '1',
      reply_to: '7',
      audio_duration: '3',
      client_nonce: 'media_batch_a_0',
    })
    expect(await (body.file as File).text()).toBe('hang')
    await vi.waitFor(async () => expect(await kvdQxOfflineMediaGet(item!.file_key!)).toBeUndefined())
  })

  test('is shown again after a restart', async () => {
    site.answer('send', { ok: false, err: 'db_busy' })
    await kvdQxOfflineMediaPut('media_x', file())
    const record = {
      kind: 'media',
      conversation_id: 1,
      created_at: now(),
      sender: 'Anna',
      client_nonce: 'x',
      body: '',
      file_key: 'media_x',
    }
    localStorage.setItem(
      KVD_QXCHAT_OFFLINE_QUEUE_KEY,
      JSON.stringify([{ ...record, file_name: 'a.webm', file_mime: 'audio/webm' }]),
    )
    kvdQxRenderOfflineQueueForConversation()
    await vi.waitFor(() => expect(rows()[0]?.dataset.blobUrl).toMatch(/^blob:/))
  })

  test('that the device has lost is reported and dropped, not sent', async () => {
    kvdQxOfflineQueueAdd({ kind: 'media', file_key: 'nowhere', file_name: 'a.jpg', client_nonce: 'y' })
    kvdQxScheduleOfflineFlush(0)
    await vi.waitFor(() => expect(dialog()).toContain('Fájl küldés hiba: '))
    expect([waiting(), rows().length, site.asked('send').length]).toEqual([[], 0, 0])
  })

  test('goes all the same when the browser has thrown their damaged database away under the page', async () => {
    site.answer('send', new Error('no network'))
    await kvdQxOfflineQueueMediaFile(file(), 1, 0, '', 'media_batch_b_0')
    kvdQxScheduleOfflineFlush(0)
    await vi.waitFor(() => expect(site.asked('send')).toHaveLength(1))
    await new Promise((gone) => (indexedDB.deleteDatabase(KVD_QXCHAT_OFFLINE_MEDIA_DB).onsuccess = gone))
    site.answer('send', stores)
    networkIsBack()
    await vi.waitFor(() => expect(waiting()).toEqual([]))
    expect(site.asked('send')).toHaveLength(2)
    expect(dialog()).not.toContain('Fájl küldés hiba')
  })

  test('is stored anew when their database is thrown away: another tab may be the one that sends it', async () => {
    site.answer('send', new Error('no network'))
    await kvdQxOfflineQueueMediaFile(file(), 1, 0, '', 'media_batch_c_0')
    for (const _ of ['once', 'and again']) {
      await new Promise((gone) => (indexedDB.deleteDatabase(KVD_QXCHAT_OFFLINE_MEDIA_DB).onsuccess = gone))
      await vi.waitFor(async () => {
        const stored: string[] = []
        await deleteMediaFiles(({ key }) => stored.push(key) === 0)
        expect(stored).toContain('media_media_batch_c_0')
      })
    }
  })

  test('that another tab has sent is no longer held by this one', async () => {
    site.answer('send', new Error('no network'))
    const { file_key: key } = (await kvdQxOfflineQueueMediaFile(file(), 1, 0, '', 'media_batch_d_0'))!
    localStorage.setItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY, '[]')
    const opening = indexedDB.open(KVD_QXCHAT_OFFLINE_MEDIA_DB)
    await new Promise((done) => (opening.onsuccess = done))
    opening.result.transaction('files', 'readwrite').objectStore('files').clear()
    opening.result.close()
    kvdQxScheduleOfflineMediaGc(0, true)
    await new Promise((done) => setTimeout(done, 0))
    expect(await kvdQxOfflineMediaGet(key!)).toBeUndefined()
  })

  test('that the device cannot read holds up the texts after it for a while only', async () => {
    expectFailures()
    const read = vi.spyOn(IDBObjectStore.prototype, 'get').mockImplementation(() => {
      throw new DOMException('broken', 'UnknownError')
    })
    kvdQxOfflineQueueAdd({ kind: 'media', file_key: 'k', file_name: 'a.jpg', client_nonce: 'z' })
    await send('a')
    await vi.waitFor(() => {
      networkIsBack()
      expect(sentTexts()).toEqual(['a'])
    })
    read.mockRestore()
  })

  test('goes with the next attempt when a phone has broken the connection to it', async () => {
    expectFailures()
    const begin = vi.spyOn(IDBDatabase.prototype, 'transaction')
    await kvdQxOfflineMediaPut('media_kept', file())
    ;(begin.mock.contexts.at(-1) as IDBDatabase).close()
    begin.mockRestore()
    kvdQxOfflineQueueAdd({ kind: 'media', file_key: 'media_kept', file_name: 'a.webm', client_nonce: 'w' })
    kvdQxScheduleOfflineFlush(0)
    await vi.waitFor(() => {
      networkIsBack()
      expect(waiting()).toEqual([])
    })
    expect(site.asked('send')).toHaveLength(1)
  })

  test('is cleaned up only when nothing needs it any more', async () => {
    vi.spyOn(Date, 'now').mockReturnValue(1)
    await kvdQxOfflineMediaPut('media_old', file())
    vi.restoreAllMocks()
    await kvdQxOfflineMediaPut('media_new', file())
    kvdQxScheduleOfflineMediaGc(0, true)
    await vi.waitFor(async () => expect(await kvdQxOfflineMediaGet('media_old')).toBeUndefined())
    expect(await kvdQxOfflineMediaGet('media_new')).toBeDefined()
  })
})
