/**
 * Opens the chat from the app's start page. Before that it puts the client files of the app's package into the cache
 * from which the service worker serves them, so that the first start needs no download. Whatever fails here, the chat
 * opens all the same.
 */
import { guard, guardAsync } from '../core/guard.ts'
import { sessionSteps } from '../core/wire/session-steps.ts'
import { bundleHeader, bundleIdOf, entryPath, packagedFiles, packageRoot, plainGet } from './packaged-files.ts'
import type { PackagedFile } from './packaged-files.ts'

interface LoaderSettings {
  release: string
  bundleId: string
  storyTrial: boolean
}

/** Tells the pages of this tab that they run from the package. */
const markKey = 'talvenor-layout-preview-163'

const releasePatienceMs = 1000

/** The settings stand on the script element of the start page, the wanted address in the page's fragment. */
export async function openPackagedChat({ dataset }: HTMLOrSVGElement): Promise<void> {
  const settings = {
    release: dataset.release || 'chat-web-4f35954ab9e6',
    bundleId: dataset.bundleId ?? '',
    storyTrial: dataset.storyTrial === 'true',
  }
  const target = wantedTarget()
  await prepare(settings, target).catch((failure) =>
    console.error('Unable to prepare the Android chat layout preview', failure),
  )
  location.replace(target)
}

/** Only pages of this site are opened, and not this one again. */
function wantedTarget(): URL {
  const fragment = location.hash.slice(1)
  const wanted = fragment ? guard(() => new URL(decodeURIComponent(fragment))) : undefined
  // An address with a user name, or of another kind than the site's, begins differently.
  const isOurs = wanted?.href.startsWith(`${location.origin}/`) && !wanted.pathname.startsWith(packageRoot)
  return wanted && isOurs ? wanted : new URL('/?pwa=1&pelorix_app=1&open_pelorix=1', location.origin)
}

async function prepare(settings: LoaderSettings, target: URL): Promise<void> {
  sessionStorage.removeItem(markKey)
  const onlineRelease = await askRelease()
  if (onlineRelease && onlineRelease !== settings.release) return
  if (!/^[0-9a-f]{64}$/.test(settings.bundleId)) return
  await fillCache(settings)
  sessionStorage.setItem(markKey, settings.bundleId)
  if (onlineRelease) askForFreshPage(target, settings.storyTrial)
}

/** The release that the site delivers now; '' when it can't be reached at once. */
async function askRelease(): Promise<string> {
  if (!navigator.onLine) return ''
  return guardAsync(async () => {
    const answer = await plainGet('/?pwa=release', AbortSignal.timeout(releasePatienceMs))
    return answer.ok ? (await answer.text()).trim() : ''
  }, '')
}

/** Stores what is missing once both files are there and make up the bundle; else nothing. */
async function fillCache({ release, bundleId }: LoaderSettings): Promise<void> {
  const cache = await caches.open(`kvd-pelorix-cache-${release}-android`)
  const found = await Promise.all(
    packagedFiles.map(async (file) => {
      // The address by which the page names the file: what a style sheet refers to lies beside it.
      const address = `/assets/${file.name}?client=android&v=${release}`
      const kept = await cache.match(address, { ignoreVary: true })
      if (kept && isOfBundle(kept, file, bundleId)) return { file, address, response: kept, isNew: false }
      return { file, address, response: await fetchPackaged(file, bundleId), isNew: true }
    }),
  )
  if (!found.some(({ isNew }) => isNew)) return

  const bodies = await Promise.all(found.map(({ response }) => response.arrayBuffer()))
  if ((await bundleIdOf(bodies)) !== bundleId) throw new Error('Preview assets are not those of the bundle')
  await Promise.all(
    found.map(async ({ file, address, response, isNew }, index) => {
      if (!isNew) return
      const headers = new Headers(response.headers)
      headers.set('Content-Type', `${file.type}; charset=utf-8`)
      await cache.put(address, new Response(bodies[index], { headers }))
    }),
  )
}

async function fetchPackaged(file: PackagedFile, bundleId: string): Promise<Response> {
  const response = await plainGet(`${packageRoot}/${file.name}`)
  if (isOfBundle(response, file, bundleId)) return response
  const type = response.headers.get('Content-Type') ?? ''
  throw new Error(`Preview asset unavailable: ${file.name} (${response.status}, ${type})`)
}

function isOfBundle({ ok, headers }: Response, { type }: PackagedFile, bundleId: string): boolean {
  const [answeredType = ''] = (headers.get('Content-Type') ?? '').split(';')
  return ok && headers.get(bundleHeader) === bundleId && answeredType.trim() === type
}

/** Passes by copies of the page that an earlier release may have left on the device. */
function askForFreshPage(target: URL, storyTrial: boolean): void {
  if (sessionSteps.some((key) => target.searchParams.has(key))) return
  if (target.pathname === '/') target.pathname = entryPath
  if (storyTrial) target.searchParams.set('auth_transition', 'story_trial')
}
