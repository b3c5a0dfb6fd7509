/**
 * The signed-in chat page as it came last, so that the chat opens without a network. It is stored together with the
 * files that it names, replaced by every newer one, and gone as soon as nobody is signed in.
 */
import { guardAsync } from '../../src/core/guard.ts'
import { laterAddress } from '../../src/core/later-address.ts'
import { newestOnly } from '../../src/core/newest-only.ts'
import { oneAfterAnother } from '../../src/core/one-after-another.ts'
import { sessionSteps } from '../../src/core/wire/session-steps.ts'
import { closePrivate } from './notifications.ts'
import { dropOldReleases, keepFiles, releaseCacheOf } from './releases.ts'
import { home, worker, type RequestEvent } from './scope.ts'

/** The server sets it on the chat page and on nothing else. */
const signedInMark = 'X-KVD-Signed-In'

/** Longer than this, in ms, nobody looks at an empty page while a copy lies on the device. */
const networkPatience = 4000

/** The client finds the copy by this part of its address when it signs the member out. */
const shellAddress = (): string => new URL('kvd-pelorix-last-shell-chat', home()).href

/** Whether a navigation asks for the chat page. Members' files can be opened as pages too; they are not it. */
export function asksForChatPage({ pathname, searchParams }: URL): boolean {
  if (pathname !== home().pathname || sessionSteps.some((step) => searchParams.has(step))) return false
  // "1" is the start of the installed app; every other value names a file of it, such as its icon.
  return (searchParams.get('pwa') ?? '1') === '1'
}

/** The page from the network, unless that takes too long or fails while a copy is there. */
export async function answerChatPage(event: RequestEvent): Promise<Response> {
  const isNewest = visits.begin()
  const network = fetch(event.request)
  event.waitUntil(guardAsync(() => network.then((page) => learnFrom(page, isNewest), noNetwork)))
  const answer = await inTime(network)
  if (answer && answer.status < 500) return answer
  return (await guardAsync(() => caches.match(shellAddress()))) ?? network
}

function inTime(network: Promise<Response>): Promise<Response | undefined> {
  return new Promise((resolve) => {
    setTimeout(resolve, networkPatience)
    network.then(resolve, () => resolve(undefined))
  })
}

/** Fetches the page for the first copy: the visit that registers this worker had none to pass it through. */
export async function keepFirstShell(): Promise<void> {
  const isNewest = visits.begin()
  await learnFrom(await fetch(home()), isNewest)
}

const noNetwork = (): void => {}

/** An answer that was asked for before a newer visit or a sign-out tells nothing any more. */
const visits = newestOnly()

async function learnFrom(answer: Response, isNewest: () => boolean): Promise<void> {
  if (answer.status !== 200 || answer.redirected || !isNewest()) return
  if (answer.headers.get(signedInMark) === '1') await keepShell(answer.clone(), isNewest)
  else await forgetMember()
}

/** Writing and deleting take turns, so that a page on its way to the disk can't outlive the sign-out behind it. */
const afterLastChange = oneAfterAnother()

async function keepShell(page: Response, isNewest: () => boolean): Promise<void> {
  const files = addressesIn(await page.clone().text()).filter(releaseCacheOf)
  const [first] = files
  if (!first) return
  const release = releaseCacheOf(first)
  await keepFiles(files, release)
  // Without its second script the chat still opens.
  await guardAsync(() => keepFiles(laterFiles(files), release))
  await afterLastChange(async () => {
    if (!isNewest()) return
    await deleteShells()
    await (await caches.open(release)).put(shellAddress(), page)
  })
  await dropOldReleases(release)
}

/** Nobody is signed in any more: what was private goes, also from the screen. */
export async function forgetMember(): Promise<void> {
  visits.end()
  await Promise.all([afterLastChange(deleteShells), closePrivate()])
}

async function deleteShells(): Promise<void> {
  const address = shellAddress()
  for (const name of await caches.keys()) await (await caches.open(name)).delete(address)
}

/** The client's second script and its style sheet, which no page names. */
const laterFiles = (named: readonly URL[]): URL[] =>
  named.filter(({ pathname }) => /\/app\.(js|css)$/.test(pathname)).map(({ href }) => new URL(laterAddress(href)))

/** The site's own addresses in a page, be they in its markup or in its settings. */
const addressesIn = (page: string): URL[] =>
  [...page.matchAll(/"(\/[^"\s]+)"/g)].map(
    ([, address = '']) => new URL(address.replaceAll('&amp;', '&'), worker.location.origin),
  )
