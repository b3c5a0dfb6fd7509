/**
 * Photos that wait to be sent. Each is stored on the device as soon as it is picked, and shown once it is. It goes up
 * when its turn comes: one at a time, again and again, until the server has it or refuses it for good. A page that ends
 * leaves the rest to the next one.
 */
import type { PhotoOutbox, PhotoOutboxHooks, PhotoOutboxJob } from '../../../src/composer/media/image-runtime.ts'
import { mediaBatchNonces } from '../../../src/composer/sending/client-nonce.ts'
import { wait } from '../../../src/core/clock.ts'
import { guardAsync } from '../../../src/core/guard.ts'
import type { Message } from '../../../src/core/records.ts'
import { num } from '../../../src/core/text.ts'
import { isUnseen, prepareImageFile } from './photo-size.ts'
import { forgetPhoto, isTakenOut, onPhotosLost, storedPhotos, storePhoto } from './photo-store.ts'

const mostWaiting = 60
/** Nobody expects such a photo to go out by itself any more. */
const longUnsentMs = 7 * 24 * 60 * 60 * 1000
/** Photos that take longer to store are shown without. They say so only when the device refuses them. */
const storeMs = 1000
const waitMs = { first: 2000, longest: 60_000 }
/** A photo that has failed more often holds back no others. */
const troublesThatHoldBack = 2

interface Job extends PhotoOutboxJob {
  /** The device has stored it. When another tab takes it out there, that one has sent it. */
  isKept: boolean
  isShown: boolean
  troubles: number
  /** Others have got through right after it had not: it goes last. */
  isStuck: boolean
}

/** The account's name for what is stored, and the client; undefined while nobody may send. */
let client: { scope: string; hooks: PhotoOutboxHooks } | undefined
const jobs = new Map<string, Job>()
/** What earlier pages have left is among them. */
let isRestored = false
let isRunning = false
let failures = 0
let timer = 0

export function createPhotoOutbox(scope: string, hooks: PhotoOutboxHooks): PhotoOutbox {
  client = { scope, hooks }
  onPhotosLost(storeAnew)
  addEventListener('beforeunload', askBeforeLoss)
  return { restore, enqueue, settle, wake, paint, stop, retry, dismiss }
}

/** What the device has not stored would go with the page: the browser asks the member first. */
function askBeforeLoss(leaving: Event): void {
  if ([...jobs.values()].some(({ isKept }) => !isKept)) leaving.preventDefault()
}

async function restore(): Promise<void> {
  isRestored = true
  // What goes out while the device answers is no news.
  const known = new Set(jobs.keys())
  const photos = await guardAsync(storedPhotos)
  // A device that is busy with its start may not answer: the next return of the page or the network asks again.
  if (!photos) isRestored = false
  for (const { scope, ...photo } of photos ?? []) {
    if (scope !== client?.scope || known.has(photo.id) || jobs.has(photo.id)) continue
    // The clock may have been wrong then, or be wrong now: the member decides.
    const error = photo.error || (Date.now() - photo.at > longUnsentMs ? 'régóta vár' : '')
    add({ ...photo, error, isKept: true, isShown: true })
  }
  void run()
}

const enqueue: PhotoOutbox['enqueue'] = (files, meta) => {
  if (jobs.size >= mostWaiting) return false
  const nonces = mediaBatchNonces(files.length)
  // After what waits, whatever the clock says now.
  const last = inOrder().findLast(({ error }) => !error)
  const at = Math.max(Date.now(), last ? last.at + 1 : 0)
  const photo = { ...meta, at, error: '', isKept: false, isShown: false }
  const added = files.map((file, at) => add({ ...photo, id: nonces[at]!, file }))
  void keepAndShow(added).then(run)
  return true
}

/** As they were picked. Those of an album have one time, and numbers. */
const inOrder = (): Job[] =>
  [...jobs.values()].sort((one, other) => one.at - other.at || one.id.localeCompare(other.id, 'en', { numeric: true }))

/** Together: an album that grew picture by picture would flicker. */
async function keepAndShow(added: readonly Job[]): Promise<void> {
  await Promise.race([Promise.all(added.map(store)), wait(storeMs)])
  for (const job of added) {
    if (!jobs.has(job.id)) continue
    job.isShown = true
    client?.hooks.paint(job)
  }
}

function add(photo: Omit<Job, 'preview' | 'storageUnavailable' | 'troubles' | 'isStuck'>): Job {
  const preview = isUnseen(photo.file) ? '' : URL.createObjectURL(photo.file)
  const job = { ...photo, preview, storageUnavailable: false, troubles: 0, isStuck: false }
  jobs.set(job.id, job)
  if (job.isShown) client?.hooks.paint(job)
  return job
}

async function store(job: Job): Promise<void> {
  const { id, cid, sender, at, written, file, reply, source, error } = job
  const record = { id, cid, sender, at, written, file, reply, source, error, scope: client?.scope ?? '' }
  const isSaved = await guardAsync(() => storePhoto(record).then(() => true), false)
  // A member who has left finds it again.
  if (client && !jobs.has(id)) return void guardAsync(() => forgetPhoto(id))
  const isNews = job.isShown && job.storageUnavailable === isSaved
  job.isKept = isSaved
  job.storageUnavailable = !isSaved
  if (isNews) client?.hooks.paint(job)
}

/** The device has lost what it had stored, but this page holds it. */
function storeAnew(): void {
  for (const job of jobs.values()) {
    if (!job.isKept) continue
    job.isKept = false
    void store(job)
  }
}

function drop(job: Job): void {
  if (!jobs.delete(job.id)) return
  void guardAsync(() => forgetPhoto(job.id))
  URL.revokeObjectURL(job.preview)
}

/** Sends what waits; of several tabs one at a time. */
async function run(): Promise<void> {
  if (isRunning) return
  clearTimeout(timer)
  isRunning = true
  const sendAll = async () => {
    const failed = new Set<Job>()
    while (await sendNext(failed));
  }
  // Only pages with https have locks.
  await guardAsync(() => (navigator.locks ? navigator.locks.request('kvd-photo-outbox', sendAll) : sendAll()))
  isRunning = false
}

/** Answers whether another photo may follow at once. `failed` are those that this pass leaves to the next one. */
async function sendNext(failed: Set<Job>): Promise<boolean> {
  const hooks = client?.hooks
  const waiting = inOrder().filter((job) => !job.error && hooks?.owns(job))
  if (!hooks || !waiting.length || !hooks.canRun()) return false
  const untried = waiting.filter((job) => !failed.has(job))
  const job = hooks.next(untried.toSorted((one, other) => Number(one.isStuck) - Number(other.isStuck)))
  if (!job) return tryLater()
  if (job.isKept && (await guardAsync(() => isTakenOut(job.id), false))) {
    hooks.remove(job)
    drop(job)
    return true
  }
  const file = (await guardAsync(() => prepareImageFile(job.file))) ?? job.file
  const answer = await guardAsync(() => hooks.send(job, file))
  if (!client) return false
  if (answer?.ok && num(answer.message?.id) > 0) {
    hooks.confirmed(job)
    // The message may have come before this answer, or gone before it.
    if (jobs.has(job.id)) hooks.confirm(job, answer.message!)
    drop(job)
    for (const other of failed) other.isStuck = true
  } else if (answer?.duplicate_deleted) {
    hooks.remove(job)
    drop(job)
  } else if (!jobs.has(job.id)) {
    return true
  } else if (hooks.temporary(answer)) {
    failed.add(job)
    return ++job.troubles > troublesThatHoldBack || tryLater()
  } else {
    job.error = hooks.error(answer)
    hooks.paint(job)
    void store(job)
    hooks.refused(job, answer)
  }
  failures = 0
  return true
}

function tryLater(): false {
  timer = window.setTimeout(run, Math.min(waitMs.longest, waitMs.first * 2 ** failures++))
  return false
}

/** The server has this message, however it got there. */
function settle(message: Message): void {
  const job = jobs.size > 0 && num(message.id) > 0 && jobs.get(message.client_nonce ?? '')
  if (job) drop(job)
}

function wake(): void {
  failures = 0
  if (!isRestored) void restore()
  else if (jobs.size) void run()
}

function paint(conversation: number): void {
  for (const job of inOrder()) if (job.cid === conversation && job.isShown) client?.hooks.paint(job)
}

function stop(): void {
  client = undefined
  clearTimeout(timer)
  jobs.clear()
}

function retry(id: string): void {
  const job = jobs.get(id)
  if (!job) return
  job.error = ''
  client?.hooks.paint(job)
  void store(job)
  void run()
}

function dismiss(id: string): void {
  const job = jobs.get(id)
  if (!job) return
  client?.hooks.remove(job)
  drop(job)
}
