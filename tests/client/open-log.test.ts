/**
 * Whatever comes, is changed or is taken back while a conversation is open, in whatever order and portions: its log is
 * then what an opening would draw. A walk by chance finds the orders that nobody thinks of. Longer ones:
 *   VITE_SEED=1 VITE_SEEDS=50 VITE_STEPS=1000 npm test -- tests/client/open-log.test.ts
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { showDeletion } from '../../src/actions/deleted-rows.ts'
import { takeOverSend } from '../../src/composer/sending/confirmed-sends.ts'
import { forgetHistoryPosition } from '../../src/conversation/history/confirmed-position.ts'
import { trimLog } from '../../src/conversation/history/log-window.ts'
import { beginOlderHistory, olderHistory } from '../../src/conversation/history/older-history.ts'
import { kvdQxArchiveHydrateCurrentThreadV741 } from '../../src/conversation/history/older-rows.ts'
import { installMessageLoading, loadMessages } from '../../src/conversation/loading/load-messages.ts'
import { resetMessageLoad } from '../../src/conversation/loading/load-turns.ts'
import { kvdQxRefreshMessageByIdV796 } from '../../src/conversation/loading/message-patches.ts'
import { paintFromDevice } from '../../src/conversation/opening/first-paint.ts'
import { kvdQxApplyLocalMessageDiffV800 } from '../../src/conversation/opening/local-paint.ts'
import { openings } from '../../src/conversation/opening/opening.ts'
import { kvdQxResidentCaptureThreadV738 } from '../../src/conversation/opening/resident-threads.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdQxDeletedMarkerClone, kvdQxDeleteTombstones } from '../../src/core/model/delete-tombstones.ts'
import { isQxChatMediaMsg } from '../../src/core/model/message-kinds.ts'
import { page } from '../../src/core/page.ts'
import { messagesIn, type Message } from '../../src/core/records.ts'
import { scrollToEnd } from '../../src/message-view/log/log-place.ts'
import { dropWaitingPicture, showWaitingPicture } from '../../src/message-view/media/confirmed-media.ts'
import { waitingPictures } from '../../src/message-view/media/media-grouping.ts'
import { addMsg } from '../../src/message-view/rows/message-row.ts'
import { kvdQxOldestVisibleMessageId } from '../../src/message-view/rows/row-lookup.ts'
import { connectUnsentMessages } from '../../src/message-view/rows/unsent-messages.ts'
import { kvdQxSyncDateSeparatorsV1 } from '../../src/message-view/times/date-separators.ts'
import { group, message, now, sampleState, startPage } from './fixtures.ts'
import { add, beginConversation, change, there } from './message-site.ts'
import { connectRooms } from './rooms.ts'

declare global {
  interface ImportMeta {
    env: Record<string, string | undefined>
  }
}
const { VITE_SEED = 1, VITE_SEEDS = 3, VITE_STEPS = 50 } = import.meta.env
const seeds = Array.from({ length: Number(VITE_SEEDS) }, (_, at) => Number(VITE_SEED) + at)

let seed = 0
/** A whole number below the limit, the same for the same seed. */
function below(limit: number): number {
  seed = (seed + 0x6d2b79f5) | 0
  let mixed = Math.imul(seed ^ (seed >>> 15), 1 | seed)
  mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
  return ((mixed ^ (mixed >>> 14)) >>> 0) % limit
}
const oneOf = <Thing>(things: readonly Thing[]): Thing => things[below(things.length)]!

let me = ''
let id = 0
let seconds = 0
/** Photos on their way to the site, those of one send in their order. */
let sends: Message[][] = []
/** Own photos that the site has not taken for good. They wait for what the member decides. */
let refused: Message[] = []

beforeAll(installMessageLoading)

beforeEach(() => {
  // The device remembers what others have read on it.
  me = `Anna ${crypto.randomUUID()}`
  startPage(me)
  connectRooms({ loadMessages })
  beginConversation()
  connectUnsentMessages({
    find: () => null,
    confirm(items) {
      const taken = items.flatMap(messagesIn).filter((each) => Number(each.id) > 0)
      for (const { client_nonce: nonce } of taken) waitingPictures.delete(nonce ?? '')
    },
    remove: () => {},
  })
  chat.state = sampleState({ me, conversations: [group(1, ['Bence', 'Réka'])] })
  Object.assign(chat, { current: 1, currentConv: chat.state.conversations[0] })
  kvdQxDeleteTombstones.clear()
  vi.spyOn(HTMLImageElement.prototype, 'decode').mockResolvedValue()
  waitingPictures.clear()
  page.panel.classList.remove('home-mode')
  const styles = `
    #kvdPelorixLog { position: fixed; inset: 0 0 auto; height: 400px; overflow: auto; overflow-anchor: none }
    .kvdPelorixMsg { height: 50px; overflow: hidden }`
  document.body.append(Object.assign(document.createElement('style'), { textContent: styles }))
  id = 100
  seconds = now() - 400_000
  sends = []
  refused = []
})

function beginOpening(): void {
  openings.end()
  resetMessageLoad()
  forgetHistoryPosition()
  beginOlderHistory()
  Object.assign(chat, { msgStore: new Map(), lastId: 0 })
  page.log.replaceChildren()
}

const pause = () => oneOf([0, 1, 5, 15, 25, 1000])

/** The site has taken it. */
function arrives(fields: Partial<Message>): Message {
  const taken = message((id += 1 + below(2)), { created_at: (seconds += pause()), ...fields })
  add(taken)
  return taken
}

const writes = (sender = oneOf([me, 'Bence', 'Réka'])) => arrives({ sender })

function picks(sender = oneOf([me, 'Bence', 'Réka'])): void {
  seconds += 1 + pause()
  const batch = below(4) ? `media_batch_${below(1e9).toString(36)}` : ''
  const photos = Array.from({ length: 1 + below(4) }, (_, at): Partial<Message> => {
    const nonce = batch ? `${batch}_${at}` : `p${below(1e9)}`
    return { sender, body: '', client_nonce: nonce, file_url: `/media/${nonce}.jpg`, file_mime: 'image/jpeg' }
  })
  sends.push(photos.map((photo) => message(0, { ...photo, id: photo.client_nonce!, created_at: seconds })))
  if (sender === me) for (const photo of sends.at(-1)!) showWaitingPicture({ ...photo, _send_pending: 1, _slow: 1 })
}

/** The next photo of one of those who send some. The answer to an own one may get lost. */
function photoArrives(): void {
  const send = oneOf(sends)
  const photo = send?.shift()
  sends = sends.filter(({ length }) => length)
  if (!photo) return
  const { id: _, created_at: __, ...fields } = photo
  const taken = arrives(fields)
  if (taken.sender === me && below(4)) confirm(taken)
}

function confirm(taken: Message): void {
  waitingPictures.delete(taken.client_nonce ?? '')
  takeOverSend({ ok: true, message: { ...taken } }, 1, taken.client_nonce ?? '')
}

/** An answer had got lost, and the photo was sent again. */
function repeats(): void {
  const waits = oneOf([...waitingPictures.keys()])
  const taken = there.messages.find(({ client_nonce: nonce }) => nonce === waits)
  if (taken) confirm(taken)
}

/** A photo after the other is refused, all for the same reason. */
function photosAreRefused(): void {
  const send = oneOf(sends.filter(([photo]) => photo?.sender === me))
  if (!send) return
  for (const photo of send) {
    dropWaitingPicture(photo.client_nonce!)
    addMsg(photo)
  }
  refused.push(...send)
  sends = sends.filter((other) => other !== send)
}

function decidesOnRefused(): void {
  const photo = oneOf(refused)
  if (!photo) return
  refused = refused.filter((other) => other !== photo)
  if (below(2)) return dropWaitingPicture(photo.client_nonce!)
  sends.push([photo])
  showWaitingPicture({ ...photo, _send_pending: 1, _slow: 1 })
}

const loadedOnes = () => there.messages.filter((each) => chat.msgStore.has(String(each.id)) && !each.deleted_at)

async function edits(): Promise<void> {
  const edited = oneOf(loadedOnes())
  if (!edited || edited.client_nonce?.startsWith('media_batch')) return
  const next = { ...edited, body: `Átírva ${below(1e6)}`, edited_at: now() }
  change(there.messages.map((each) => (each === edited ? next : each)))
  if (below(3)) await kvdQxRefreshMessageByIdV796(1, Number(edited.id))
}

/** For everybody, by whoever wrote it. Of an album's photo nothing is left. */
function takesBack(): void {
  const gone = oneOf(loadedOnes())
  if (!gone) return
  const marker = isQxChatMediaMsg(gone) && below(2) ? [] : [kvdQxDeletedMarkerClone(gone)]
  change(there.messages.flatMap((each) => (each === gone ? marker : each)))
  if (gone.sender === me && below(2)) showDeletion(1, [Number(gone.id)], marker[0])
}

function deletesForMe(): void {
  const gone = oneOf(loadedOnes())
  if (!gone) return
  change(there.messages.filter((each) => each !== gone))
  showDeletion(1, [Number(gone.id)])
}

async function leavesAndReturns(): Promise<void> {
  kvdQxResidentCaptureThreadV738(1)
  beginOpening()
  await paintFromDevice(1)
  await load(false)
}

/** Whoever stands at the end needs few of the rows above. */
function rests(): void {
  scrollToEnd()
  trimLog()
}

const readsBack = () => kvdQxArchiveHydrateCurrentThreadV741(1, true)

async function load(full: boolean): Promise<void> {
  const answered = loadMessages(false, full)
  // The answer knows nothing of this.
  if (below(2)) await oneOf([photoArrives, repeats, edits, deletesForMe])()
  await answered
  await loadMessages(false, false)
  // Another load may have had its turn first.
  await vi.waitFor(() => {
    const oldest = kvdQxOldestVisibleMessageId()
    const expected = there.messages.map((each) => Number(each.id)).filter((each) => each >= oldest)
    expect([...chat.msgStore.keys()].map(Number).sort((one, other) => one - other)).toEqual(expected)
  })
}

const steps: [often: number, name: string, step: () => unknown][] = [
  [5, 'somebody writes', () => void writes()],
  [1, 'an own text is confirmed', () => confirm(writes(me))],
  [4, 'somebody picks photos', () => picks()],
  [9, 'a photo arrives', photoArrives],
  [1, 'a photo is sent again', repeats],
  [2, 'photos are refused', photosAreRefused],
  [2, 'one is sent again or given up', decidesOnRefused],
  [2, 'a message is edited', edits],
  [2, 'a message is taken back', takesBack],
  [1, 'a message is deleted for me', deletesForMe],
  [1, 'older ones come above', readsBack],
  [1, 'the log rests', rests],
  [1, 'I leave and return', leavesAndReturns],
  [7, 'what is new is loaded', () => load(false)],
  [1, 'all is loaded', () => load(true)],
]
const chances = steps.flatMap(([often, ...step]) => Array.from({ length: often }, () => step))

/** What the member sees, row by row. */
const shown = (): string[] =>
  [...page.log.children].map((row) => {
    const names = row
      .getAttributeNames()
      .filter((name) => /^data-(mid|date-for|media-item|run|.*target|sender)/.test(name))
    const photos = [...row.querySelectorAll('img')].map(({ src }) => src.split('/').at(-1)!)
    const marks = names.sort().map((name) => `${name.slice(5)}=${row.getAttribute(name)}`)
    return [...marks, row.textContent.replace(/\s+/g, ' '), ...photos].join(' ')
  })

/** The same messages in an empty log. */
function drawnAnew(): string[] {
  const { log } = page
  const { msgStore, lastId } = chat
  page.log = log.cloneNode(false) as HTMLElement
  log.replaceWith(page.log)
  chat.msgStore = new Map()
  kvdQxApplyLocalMessageDiffV800(1, structuredClone([...msgStore.values()]))
  for (const photo of waitingPictures.values()) showWaitingPicture(photo)
  for (const photo of refused) addMsg(photo)
  kvdQxSyncDateSeparatorsV1(page.log, false)
  const anew = shown()
  page.log.replaceWith(log)
  page.log = log
  Object.assign(chat, { msgStore, lastId })
  return anew
}

test.each(seeds)('an open log is what an opening would draw, on walk %i', async (first) => {
  seed = first
  for (let count = 0; count < 250; count++) oneOf([writes, picks, photoArrives, photoArrives])()
  beginOpening()
  for (const photo of waitingPictures.values()) showWaitingPicture(photo)
  await loadMessages(false, true, { openInitial: true, historySync: true })
  const walked: string[] = []
  for (let count = 0; count < Number(VITE_STEPS); count++) {
    const [name, step] = oneOf(chances)
    walked.push(`${name} (${id})`)
    const told = `seed ${first}, step ${count}: ${walked.slice(-12).join(', ')}`
    try {
      await step()
    } catch (failure) {
      throw new Error(told, { cause: failure })
    }
    // Older ones join over some frames, and a picture that comes in the place of another waits until it can be seen.
    await vi.waitFor(() => expect(olderHistory.qxOlderMessagesBusy).toBe(false))
    kvdQxSyncDateSeparatorsV1(page.log, false)
    expect(shown(), told).toEqual(drawnAnew())
  }
})
