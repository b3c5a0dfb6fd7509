/**
 * The page is back on screen: what the device has shows at once, then state and messages are loaded anew. The polling
 * loops wait for these two, so that nothing competes with them on a line that has just woken up.
 */
import { kvdQxEntryComposerReflow } from '../composer/box/composer-size.ts'
import { kvdQxDrainCallEndRefreshV690 } from '../conversation/calls/call-events.ts'
import { criticalLoads } from '../conversation/loading/critical-retry.ts'
import { qxRenderCachedMessages } from '../conversation/opening/local-paint.ts'
import { kvdQxWarmBootStateCacheV662 } from '../conversation/opening/offline-view.ts'
import { openingFromOutsideIsQuiet } from '../conversation/opening/opens-from-outside.ts'
import { chat } from '../core/chat.ts'
import { sinceMs } from '../core/clock.ts'
import { guard, guardAsync } from '../core/guard.ts'
import { newestOnly } from '../core/newest-only.ts'
import { inHomeMode, page, qxPageVisible } from '../core/page.ts'
import { fill, html } from '../core/text.ts'
import { isNewPresence, qxNotifyServiceWorkerState } from '../core/wire/client-state.ts'
import { kvdQxLogHasRealChatRows } from '../message-view/rows/row-lookup.ts'
import { refreshPostTimes } from '../message-view/times/post-times.ts'
import { startPolling, startTypingPolling, stopPolling, stopTypingPolling } from './polling.ts'

/** When a rescue looks again whether something is still to be loaded, in ms after its start. */
const looksAgainMs = { fromBackground: [160, 650, 1600, 3200], otherwise: [350, 1200] }
const longestHoldMs = 6500
const abandonedMs = 7000
const recoveringClass = 'kvd-qxchat-foreground-recovering-v708'
const recoveringMs = 700

interface Load {
  isDue(): boolean
  start(): Promise<void>
  /** When a rescue last started it, and how long it is then left alone, in ms. */
  startedAt: number
  pauseMs: number
}

const loads: Load[] = [
  { ...criticalLoads.state, startedAt: 0, pauseMs: 800 },
  {
    ...criticalLoads.messages,
    start: () => criticalLoads.messages.start(!kvdQxLogHasRealChatRows()),
    startedAt: 0,
    pauseMs: 4000,
  },
]

const isDue = (load: Load): boolean => load.isDue() && sinceMs(load.startedAt) > load.pauseMs

const rescues = newestOnly()
/** Since when the loops wait for a rescue, in ms; 0 while none holds them. */
let heldSince = 0
let releaseTimer = 0
let fromBackground = false

/** A rescue loads what the member waits for: whatever else reads from the site may wait. */
export const kvdQxForegroundCriticalReadActiveV709 = (): boolean => heldSince > 0

/** The page goes into the background: a rescue under way ends, and the next one starts from nothing. */
export function endRescue(): void {
  fromBackground = true
  rescues.end()
  clearTimeout(releaseTimer)
  heldSince = 0
  // What it had begun to load is dropped.
  for (const load of loads) load.startedAt = 0
}

export function kvdQxForegroundRescueV708(): void {
  if (heldSince && sinceMs(heldSince) < abandonedMs) return kvdQxRevealForegroundUiV708()
  const isNewest = rescues.begin()
  stopPolling()
  stopTypingPolling()
  heldSince = Date.now()
  clearTimeout(releaseTimer)
  releaseTimer = window.setTimeout(release, longestHoldMs)

  const needed = loads.filter(isDue)
  const unfinished = new Set(needed)
  const unasked = new Set(needed)
  const look = (): void => {
    if (!isNewest() || !qxPageVisible()) return
    guard(kvdQxRevealForegroundUiV708)
    for (const load of [...unasked].filter(isDue)) {
      unasked.delete(load)
      load.startedAt = Date.now()
      void guardAsync(load.start).then(() => {
        unfinished.delete(load)
        if (!unfinished.size && isNewest()) release()
      })
    }
  }
  look()
  for (const ms of looksAgainMs[fromBackground ? 'fromBackground' : 'otherwise']) setTimeout(look, ms)
  fromBackground = false
}

function release(): void {
  clearTimeout(releaseTimer)
  heldSince = 0
  startPolling()
  startTypingPolling()
}

let recoveringTimer = 0

/** What the device has is on screen before anybody is asked. */
function kvdQxRevealForegroundUiV708(): void {
  const root = document.documentElement
  root.classList.add(recoveringClass)
  clearTimeout(recoveringTimer)
  recoveringTimer = window.setTimeout(() => root.classList.remove(recoveringClass), recoveringMs)
  if (!inHomeMode()) showConversation()
  else if (!chat.current) kvdQxWarmBootStateCacheV662()
  chat.qxOpeningConv = false
  kvdQxEntryComposerReflow()
}

function showConversation(): void {
  // It may be another day.
  refreshPostTimes()
  if (!chat.current || kvdQxLogHasRealChatRows() || qxRenderCachedMessages(chat.current)) return
  if (!page.log.hasChildNodes()) fill(page.log, html`<div class="kvdQxThreadNotice">Beszélgetés frissítése…</div>`)
}

const betweenResumesMs = 700

let resumedAt = 0
let resumeTimer = 0

/** Tells that the member is here again, and has the loops run where no rescue does. Once for a burst of events. */
export function kvdQxResumeScreenOnline(): void {
  if (isNewPresence('here')) qxNotifyServiceWorkerState(true)
  resumeTimer ||= window.setTimeout(kvdQxRunResumeScreenOnlineV690, Math.max(0, betweenResumesMs - sinceMs(resumedAt)))
}

function kvdQxRunResumeScreenOnlineV690(): void {
  resumeTimer = 0
  if (!qxPageVisible()) return
  resumedAt = Date.now()
  if (heldSince) return
  startPolling()
  startTypingPolling()
  kvdQxDrainCallEndRefreshV690()
  if (!openingFromOutsideIsQuiet() && criticalLoads.state.isDue()) void guardAsync(criticalLoads.state.start)
}
