/** The archive of kept messages, with the faults that devices really have. */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { chat, me } from '../../src/core/chat.ts'
import { storedKeys } from '../../src/core/device/device-store.ts'
import { kvdQxConversationClearStateV766 } from '../../src/core/model/clear-cutoffs.ts'
import { kvdQxDeleteTombstones, kvdQxRememberDeleteTombstones } from '../../src/core/model/delete-tombstones.ts'
import type { Message } from '../../src/core/records.ts'
import { KVD_QXCHAT_ARCHIVE_DB_V741, kvdQxArchiveOpenV741 } from '../../src/store/archive-database.ts'
import { kvdQxArchivePutManyV741, type PutOptions } from '../../src/store/archive-put.ts'
import {
  kvdQxArchiveDeleteMessageIdsV800,
  kvdQxArchiveForgetConversationV741,
  kvdQxArchivePruneThroughV1,
  kvdQxCommitDurableDeleteV800,
} from '../../src/store/archive-removal.ts'
import { kvdQxArchiveGetMetaV741, kvdQxArchiveReadPageV2, readArchiveAfter } from '../../src/store/archive.ts'
import type { HistoryPosition } from '../../src/store/history-record.ts'
import { kvdQxHistoryJournalPrefixV1, kvdQxHistoryLogoutOwnerV1 } from '../../src/store/write-journal.ts'
import { breakDatabases, message, sampleState, startPage } from './fixtures.ts'
import { openSecondPage } from './second-page.ts'
import { expectFailures } from './setup.ts'

/** Every case has a member of its own, since the database outlives it. */
beforeEach(() => {
  // The name goes both to the page and into the state; the archive sorts its messages by this
  // owner, so the two must agree.
  const me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  chat.state = sampleState({ me })
  kvdQxDeleteTombstones.clear()
})

const messages = (...ids: number[]): Message[] => ids.map((id) => message(id))
/**
 * Both ends are included: upTo(452, 499) gives 48 messages.
 */
const upTo = (first: number, last: number): Message[] =>
  Array.from({ length: last - first + 1 }, (_, at) => message(first + at))
/**
 * Writes without the usual delay. Tests that need a write still waiting call
 * kvdQxArchivePutManyV741 themselves.
 */
const put = (list: Message[], options: PutOptions = {}) => kvdQxArchivePutManyV741(1, list, { now: true, ...options })
/**
 * Undefined means that the archive couldn't answer, which is not the same as an empty list. A
 * `before` of 0 asks for the newest page.
 */
const kept = async (before = 0, limit?: number) =>
  (await kvdQxArchiveReadPageV2(1, before, limit))?.rows.map(({ id }) => id)
/**
 * Each write that isn't settled leaves an entry here, so an empty list shows that nothing is still
 * to be caught up.
 */
const journals = () => storedKeys().filter((key) => key.startsWith(kvdQxHistoryJournalPrefixV1))

/**
 * Call it inside a test or a beforeEach, since the owner is read at that moment and changes with
 * each case. In the key, the number after 'm' is the revision and the one after 'c' the cutoff.
 */
const position = (fields: Partial<HistoryPosition> = {}): HistoryPosition => ({
  owner: me(),
  cid: 1,
  key: 'm:12:c:0',
  cutoff: 0,
  lastId: 200,
  floor: 100,
  privacyFloor: 0,
  ...fields,
})

describe('pages', () => {
  test('come in order, as long as the reader asks and at most 160', async () => {
    // The newer half goes in first and the older one backwards, so the order of the pages can't
    // come from the order of writing.
    await put(upTo(301, 600))
    await put(upTo(1, 300).reverse())
    // `before` itself is left out: 48 messages before 500 are 452 to 499.
    expect(await kept(500, 48)).toEqual(upTo(452, 499).map(({ id }) => id))
    // A limit of 3 is raised to 8, and one of 500 is cut to 160.
    expect(await kept(0, 3)).toHaveLength(8)
    expect(await kept(0, 500)).toHaveLength(160)
    expect(await kept(5)).toEqual([1, 2, 3, 4])
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ minId: 1, maxId: 600, complete: 0 })
  })

  // The guesses lie below everything kept, inside it, exactly on the first wanted id and beyond
  // the last. The newest 96 of 100 to 500 begin at 405 in each case.
  test.each([0, 1, 105, 390, 405, 480, 900])(
    'are the same, however good the guess where they begin: %i',
    async (guess) => {
      await put(upTo(100, 500))
      const { rows } = (await kvdQxArchiveReadPageV2(1, 0, 96, guess))!
      expect(rows.map(({ id }) => id)).toEqual(upTo(405, 500).map(({ id }) => id))
    },
  )

  test('belong to one member', async () => {
    await put(messages(1, 2))
    const owner = me()
    // The longer name begins with the whole of the first one, so a comparison by beginnings alone
    // would mix up the two members.
    chat.state!.me = `${owner} 2`
    expect(await kept()).toEqual([])
    // Forgetting succeeds for the second member and leaves the first one's messages alone, as the
    // reading further down shows.
    expect(await kvdQxArchiveForgetConversationV741(1)).toBe(true)
    chat.state!.me = ''
    expect(await put(messages(3))).toBe(0)
    chat.state!.me = owner
    expect(await kept()).toEqual([1, 2])
    // After this the state still names the owner, yet writing stores nothing and reading gives no
    // answer.
    kvdQxHistoryLogoutOwnerV1()
    expect(await put(messages(3))).toBe(0)
    expect(await kept()).toBeUndefined()
  })
})

describe('a message that comes again', () => {
  test('keeps what the newer copy lacks, and is never set back to an older one', async () => {
    await put([message(1, { body: 'régi', file_name: 'a.pdf' })])
    // It has no file name, so the stored one must survive. The field for a pending sending must
    // not be stored at all.
    await put([{ id: 1, sender: 'Bence', body: 'új', created_at: 5, edited_at: 9, _send_pending: 1 } as Message])
    // The late copy counts as dealt with, hence 1, but its edit of 3 is older than the stored 9
    // and changes nothing.
    expect(await put([message(1, { body: 'késő', edited_at: 3 })])).toBe(1)
    const { rows } = (await kvdQxArchiveReadPageV2(1))!
    expect(rows).toMatchObject([{ body: 'új', file_name: 'a.pdf' }])
    expect(rows[0]).not.toHaveProperty('_send_pending')
    expect(rows[0]).not.toHaveProperty('owner')
    // The marker of a deleted message says nothing of edits.
    await put([message(1, { body: '', edited_at: 0, deleted_at: 12 })])
    expect((await kvdQxArchiveReadPageV2(1))!.rows).toMatchObject([{ body: '', deleted_at: 12 }])
  })
})

describe('a confirmed version', () => {
  // Runs after the outer beforeEach, so the position gets the owner of this case. Its floor and
  // last id, 100 and 200, are the ends of the list.
  beforeEach(() => put(messages(100, 150, 200), { position: position() }))

  test.each([
    ['an older revision', 'm:11:c:0', false],
    ['a newer revision', 'm:13:c:0', true],
    ['another cutoff', 'm:20:c:5', false],
    ['another set of visible messages', 'm:20:c:0:v:0123456789abcdef', false],
  ])('meets a page of %s', async (_what, sourceKey, isTaken) => {
    // The key must have the same cutoff and the same visible set, and a higher revision: 13 is
    // taken over 12, while 20 with another cutoff is not.
    expect(await put([message(150, { body: 'más', edited_at: 1 })], { sourceKey })).toBe(isTaken ? 1 : 0)
    expect((await kvdQxArchiveReadPageV2(1))!.rows[1]!.body).toBe(isTaken ? 'más' : 'Üzenet 150')
    // A refused page leaves no entry either, so it isn't tried again later.
    expect(journals()).toEqual([])
  })

  test('gives way to a new position of the member', async () => {
    // An empty list still stores the position, and its cutoff of 5 becomes the cleared id.
    await put([], { position: position({ key: 'm:12:c:5', cutoff: 5 }) })
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ contentChangeKey: 'm:12:c:5', clearedLastId: 5 })
  })

  test('loses what the server no longer has', async () => {
    // The range says that the page covers all from 100 to 200. 150 lies in it but isn't in the
    // list, so it is removed; without a range its absence would prove nothing.
    await put(messages(100, 200), { range: { from: 100, to: 200 }, position: position({ key: 'm:13:c:0' }) })
    expect(await kept()).toEqual([100, 200])
  })

  test('begins its copy anew when a page lies beyond all that is kept', async () => {
    // Between 200 and 900 nothing is known, so the record begins at 900 instead of spanning the
    // gap.
    await put(upTo(900, 910), { range: { from: 900, to: 910 }, position: position({ key: 'm:40:c:0', lastId: 910 }) })
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ minId: 900, maxId: 910, complete: 0 })
  })
})

describe('removal', () => {
  beforeEach(() => put(messages(10, 20, 30), { position: position() }))

  test('of one message also drops what was confirmed', async () => {
    // The same id as text and as a number counts as one message.
    expect(await kvdQxArchiveDeleteMessageIdsV800(1, ['20', 20])).toBe(true)
    expect(await kept()).toEqual([10, 30])
    // After a removal the copy is no longer the one the server confirmed, so the key has to go.
    expect(await kvdQxArchiveGetMetaV741(1)).not.toHaveProperty('contentChangeKey')
  })

  test('for everybody leaves a marker', async () => {
    const deleted = message(20, { body: 'titok', file_url: '/a.png' })
    // The row stays in its place between 10 and 30, with its words and its file emptied.
    expect(await kvdQxCommitDurableDeleteV800(1, [20], 'marker', deleted)).toBe(true)
    expect((await kvdQxArchiveReadPageV2(1))!.rows[1]).toMatchObject({ id: 20, body: '', file_url: '' })
  })

  test('up to a cutoff, and of everything', async () => {
    // The cutoff itself is removed too: 10 and 20 go, 30 stays. After the next one nothing is
    // left, but the cleared id is still remembered.
    expect(await kvdQxArchivePruneThroughV1(1, 20)).toBe(true)
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ minId: 30, maxId: 30, count: 1, clearedLastId: 20 })
    expect(await kvdQxArchivePruneThroughV1(1, 30)).toBe(true)
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ minId: 0, maxId: 0, count: 0, clearedLastId: 30 })
    await put(messages(40))
    expect(await kvdQxArchiveForgetConversationV741(1)).toBe(true)
    expect(await kept()).toEqual([])
  })

  test('wins over a write that still waits', async () => {
    // Without `now` the write is still waiting when the deletion comes. Of 20, 40 and 50 only 50
    // is stored, hence 1; the 20 kept earlier goes as well.
    const waiting = kvdQxArchivePutManyV741(1, messages(20, 40, 50))
    await kvdQxArchiveDeleteMessageIdsV800(1, [20, 40])
    expect(await waiting).toBe(1)
    expect(await kept()).toEqual([10, 30, 50])
    const dropped = kvdQxArchivePutManyV741(1, messages(60))
    await kvdQxArchiveForgetConversationV741(1)
    expect(await dropped).toBe(0)
    expect(await kept()).toEqual([])
    expect(journals()).toEqual([])
  })
})

describe('a page that ends while it writes', () => {
  test.each([0, 1, 2, 4, 8, 16, 32])('loses nothing (%i ms after the write began)', async (ms) => {
    const other = await openSecondPage(me())
    // Not awaited, since the page is killed and the promise may never settle. The delays catch the
    // write at different stages, and at 0 the kill follows with no timer between.
    void other.put(1, upTo(1, 120), { now: true })
    if (ms) await new Promise((done) => setTimeout(done, ms))
    other.kill()
    // Reading in this page first catches up on the other one's journal, which must be empty
    // afterwards.
    expect(await kept()).toEqual(upTo(1, 120).map(({ id }) => id))
    expect(journals()).toEqual([])
  })

  test('does not bring back what has been deleted since', async () => {
    const other = await openSecondPage(me())
    // Without `now` the messages have only reached the journal when the page dies.
    void other.put(1, messages(20, 120, 150))
    other.kill()
    expect(journals()).toHaveLength(1)
    // The confirmed page from 100 to 200 lacks 120 and 150, so they mustn't return. 20 lies
    // outside that range and is held back by its tombstone.
    await put(messages(100, 200), { position: position(), range: { from: 100, to: 200 } })
    kvdQxRememberDeleteTombstones([20], 'remove')
    expect(await kept()).toEqual([100, 200])
    expect(journals()).toEqual([])
  })

  test('two tabs at once keep every message once', async () => {
    const other = await openSecondPage(me())
    // The other tab writes 1–61, 41–101 and 81–141, this one 21–61, 61–101 and 101–141. They
    // overlap within a tab and between the two, and together make 1 to 141.
    const writes = [1, 41, 81].flatMap((first) => [
      other.put(1, upTo(first, first + 60)),
      kvdQxArchivePutManyV741(1, upTo(first + 20, first + 60)),
    ])
    await Promise.all(writes)
    other.kill()
    expect(await kept()).toEqual(upTo(1, 141).map(({ id }) => id))
    expect(journals()).toEqual([])
  })
})

describe('a database that fails', () => {
  // Settles on success and on error alike, but stays open while another connection blocks the
  // deletion.
  const deleted = (name: string) =>
    new Promise((done) => Object.assign(indexedDB.deleteDatabase(name), { onsuccess: done, onerror: done }))

  test('keeps the messages in the journal until it works again', async () => {
    expectFailures()
    await kvdQxArchiveOpenV741()
    // A newer version of the client, in another tab, has changed the database.
    const newer = await new Promise<IDBDatabase>((open) => {
      // While this higher version exists, the client can't open the database with its own lower
      // one.
      const request = indexedDB.open(KVD_QXCHAT_ARCHIVE_DB_V741, 2)
      request.onsuccess = () => open(request.result)
    })
    expect(await put(messages(1, 2))).toBe(0)
    expect(await kept()).toBeUndefined()
    expect(journals()).toHaveLength(1)
    // Closed before the deletion, which would otherwise wait for this connection.
    newer.close()
    await deleted(KVD_QXCHAT_ARCHIVE_DB_V741)
    expect(await kept()).toEqual([1, 2])
    expect(journals()).toEqual([])
  })

  test('that another tab holds up holds up nobody for long', async () => {
    expectFailures()
    ;(await kvdQxArchiveOpenV741()).close()
    // This connection doesn't close itself when a deletion asks for it, so the deletion waits, and
    // later openings queue behind it.
    const holder = await new Promise<IDBDatabase>((open) => {
      const request = indexedDB.open(KVD_QXCHAT_ARCHIVE_DB_V741)
      request.onsuccess = () => open(request.result)
    })
    const removal = deleted(KVD_QXCHAT_ARCHIVE_DB_V741)
    expect(await put(messages(1))).toBe(0)
    // The time covers one reading and one further write. Both must give up by themselves, since
    // the holder is still open.
    const begun = performance.now()
    expect(await kept()).toBeUndefined()
    expect(await put(messages(2))).toBe(0)
    expect(performance.now() - begun).toBeLessThan(2500)
    holder.close()
    await removal
    // Both messages were only in the journal; the reading is repeated until the database can be
    // opened again.
    await vi.waitFor(async () => expect(await kept()).toEqual([1, 2]))
  })

  test('leaves a hole that is never taken for history', async () => {
    expectFailures()
    await put(messages(10, 20), { position: position({ floor: 10, lastId: 20 }), range: { from: 10, to: 20 } })
    // Every store's `put` throws, so neither the messages nor their record get into the database
    // until the mock is restored.
    const puts = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
      throw new DOMException('The disk is full', 'QuotaExceededError')
    })
    expect(await put(messages(30, 40), { position: position({ key: 'm:14:c:0', floor: 10, lastId: 40 }) })).toBe(0)
    puts.mockRestore()
    await put(messages(50), { position: position({ key: 'm:15:c:0', floor: 10, lastId: 50 }) })
    // The failed write reached up to 40, so history counts as complete only from 41. The rows
    // below are still shown, but they are no proof that nothing is missing between them.
    expect(await kvdQxArchiveGetMetaV741(1)).toMatchObject({ trustedHistoryFloor: 41, stateLastId: 50 })
    expect(await kept()).toEqual([10, 20, 30, 40, 50])
  })
})

describe('a connection that breaks', () => {
  // Taken before the spy replaces it, because the mock has to call the real one on the right
  // connection.
  const { transaction } = IDBDatabase.prototype
  /** The next transaction ends before it has answered. */
  function breakNext(): void {
    const begin = vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(function (
      this: IDBDatabase,
      ...by
    ) {
      // Restored on the first call, so just one transaction breaks and the second attempt gets a
      // sound one.
      begin.mockRestore()
      const begun = transaction.apply(this, by)
      // The microtask lets the caller place its requests first; the abort then comes before they
      // are answered.
      queueMicrotask(() => begun.abort())
      return begun
    })
  }

  test.each([
    ['a page', () => kvdQxArchiveReadPageV2(1)],
    ['the messages after one', () => readArchiveAfter(1, 10, 5)],
    ['the record', () => kvdQxArchiveGetMetaV741(1)],
    ['whether a message could be stored', () => put(messages(20))],
  ])('says nothing of %s: a new one answers, and without any nobody does', async (_what, ask) => {
    await put(messages(10, 20, 30))
    const answer = await ask()
    ;(await kvdQxArchiveOpenV741()).close()
    // The connection was closed behind the module's back, so it has to open another one to give
    // the same answer.
    expect(await ask()).toEqual(answer)
    breakNext()
    expect(await ask()).toEqual(answer)
    expectFailures()
    const broken = breakDatabases()
    // A write that fails gives 0 and a reading gives undefined; the `||` makes one check serve
    // both.
    expect((await ask()) || undefined).toBeUndefined()
    broken.mend()
    expect(await ask()).toEqual(answer)
  })
})

test('a clear of the conversation ends a write from before it', async () => {
  const waiting = put(messages(1, 2, 3))
  // Comes before the write is awaited, though it was begun with `now`. The cutoff of 2 takes 1 and
  // 2 out of it, so only 3 is counted and kept.
  kvdQxConversationClearStateV766().observeCutoff(1, 2)
  expect(await waiting).toBe(1)
  expect(await kept()).toEqual([3])
})
