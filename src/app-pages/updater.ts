/**
 * Replaces client scripts that a known earlier release has left in the app's caches by the current one, then tells the
 * app that the chat may open. Every other stored script stays as it is.
 */
import { guardAsync } from '../core/guard.ts'
import { pageGlobal } from '../core/page.ts'
import { earlierScripts } from './earlier-scripts.ts'
import { androidScriptPath, currentScriptPath, plainGet, sha256 } from './packaged-files.ts'

interface StoredScript {
  cache: Cache
  request: Request
}

const release = 'chat-web-10410cfafe13'
const scriptAddresses = [`/assets/app.js?client=android&v=${release}`, `${androidScriptPath}?v=${release}`]
const cacheName = /^kvd-pelorix-cache-chat-web-[0-9a-f]{12}-android$/

const versionHeader = 'X-Kvd-Story-UI'
const version = '188'

/** `currentDigest` is the SHA-256 of the client script that may take the place of the earlier ones. */
export async function updateStoredScripts(currentDigest: string): Promise<void> {
  // The app waits for the word in any case: with the old script the chat still opens.
  await guardAsync(async () => {
    const outdated = await findEarlierScripts()
    if (outdated.length) await replace(outdated, currentDigest)
  })
  pageGlobal<{ postMessage(message: string): void }>('KVDStoryReactionCache')?.postMessage('ready')
}

async function findEarlierScripts(): Promise<StoredScript[]> {
  const found: StoredScript[] = []
  for (const name of (await caches.keys()).filter((name) => cacheName.test(name))) {
    const cache = await caches.open(name)
    for (const address of scriptAddresses) {
      for (const request of await cache.keys(address, { ignoreVary: true })) {
        if (await isEarlierScript(await cache.match(request))) found.push({ cache, request })
      }
    }
  }
  return found
}

async function isEarlierScript(stored: Response | undefined): Promise<boolean> {
  if (!stored?.ok || stored.headers.get(versionHeader) === version) return false
  if (!/javascript/i.test(stored.headers.get('Content-Type') ?? '')) return false
  return earlierScripts.includes(await sha256(await stored.arrayBuffer()))
}

async function replace(outdated: StoredScript[], currentDigest: string): Promise<void> {
  const current = await plainGet(currentScriptPath)
  if (!current.ok || !/^text\/javascript/i.test(current.headers.get('Content-Type') ?? '')) return
  const body = await current.arrayBuffer()
  if ((await sha256(body)) !== currentDigest) return
  const headers = {
    'Content-Type': 'text/javascript; charset=utf-8',
    'X-Content-Type-Options': 'nosniff',
    [versionHeader]: version,
  }
  // Under its old address the script still finds the files beside it.
  for (const { cache, request } of outdated) await cache.put(request, new Response(body, { headers }))
}
