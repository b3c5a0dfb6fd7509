/**
 * The page comes back before the member, or leaves them: browsers and phones tell of it by half a dozen events, often by
 * several for one return, and only here they are heard. Who follows, and in which order, stands in connections.ts. What
 * lives only as long as a dialog listens by itself.
 */
import { whenIdle } from './clock.ts'
import { followers } from './followers.ts'
import { publish, qxPageVisible } from './page.ts'

/** "online" is the network's return, "native_resume" the phone app's own word. */
export type Return = 'visible' | 'focus' | 'pageshow' | 'online' | 'native_resume'

/** After "blur" the page may still be in view. */
export type Departure = 'visibility_hidden' | 'blur' | 'pagehide' | 'freeze'

const returns = followers<[reason: Return]>()
export const onReturn = returns.add

const departures = followers<[reason: Departure]>()
export const onDeparture = departures.add

const firstShowMs = 1000

const waiting = new Set<() => void>()

export function installWake(): void {
  const back = (reason: Return) => {
    for (const look of waiting) look()
    returns.tell(reason)
  }
  for (const reason of ['online', 'focus'] as const) addEventListener(reason, () => back(reason))
  // A page that has just been loaded shows, too: what a return sets going would hold up the first press there.
  addEventListener('pageshow', ({ persisted }) => {
    if (persisted === false) whenIdle(() => back('pageshow'), firstShowMs)
    else back('pageshow')
  })
  for (const reason of ['blur', 'pagehide'] as const) addEventListener(reason, () => departures.tell(reason))
  document.addEventListener('visibilitychange', () => {
    if (qxPageVisible()) back('visible')
    else departures.tell('visibility_hidden')
  })
  const resume = () => back('native_resume')
  // These come to the document and don't rise to the window, where some apps send theirs.
  addEventListener('freeze', () => departures.tell('freeze'), { capture: true })
  addEventListener('resume', resume, { capture: true })
  publish('kvdQxChatResumeV708', resume)
}

/** Waits until the page shows, but not longer than this. Answers whether it does. */
export function pageShows(longestMs: number): Promise<boolean> {
  if (qxPageVisible()) return Promise.resolve(true)
  return new Promise((resolve) => {
    const settle = () => {
      clearTimeout(limit)
      waiting.delete(look)
      resolve(qxPageVisible())
    }
    const look = () => qxPageVisible() && settle()
    const limit = setTimeout(settle, longestMs)
    waiting.add(look)
  })
}
