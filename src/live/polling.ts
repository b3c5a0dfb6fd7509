/**
 * The two loops that keep the chat current: one reloads the state, one looks who types and whether the open
 * conversation has news. They ask often while nothing else tells of changes, and seldom while the realtime channel
 * does. Both end by themselves where polling is not allowed; whoever ends that condition starts them again.
 */
import { ask } from '../core/ask.ts'
import { chat } from '../core/chat.ts'
import { guardAsync } from '../core/guard.ts'
import { inHomeMode } from '../core/page.ts'
import { kvdQxNetMark } from '../core/wire/network.ts'
import { kvdQxChatListVisibleV1, qxCanPoll } from '../core/wire/poll-permission.ts'
import { kvdQxReadIsSlowV709, readProfile } from '../core/wire/read-speed.ts'
import { kvdQxRtOpen } from '../core/wire/realtime-channel.ts'
import { kvdQxLoadStateSoon, takeRefusedStateLoad } from '../core/wire/state-refresh.ts'
import { loadConversationProbeV695, loadPresenceFastVRoot, loadTypingHomeFast } from './probes.ts'

/** What the second loop has to look at. */
type Mode = 'conversation' | 'home' | ''

interface Period {
  ms: number
  /** By which part of it the wait may be shorter or longer. */
  ratio: number
}

const stateLoop = loop(
  () => ({ ms: kvdQxRtStatePollMs(), ratio: 0.22 }),
  () => ask.loadState(),
)

const typingLoop = loop(typingPeriod, () => {
  const mode = kvdQxTypingPollModeV670()
  if (mode === 'conversation') {
    // A state that brings only changed conversations says nothing of it, and an open channel asks with its pings.
    if (!kvdQxRtOpen()) void loadPresenceFastVRoot()
    return loadConversationProbeV695()
  }
  return mode === 'home' ? loadTypingHomeFast() : undefined
})

export const { start: startPolling, stop: stopPolling, restart: restartPolling } = stateLoop
export const { start: startTypingPolling, stop: stopTypingPolling, restart: restartTypingPolling } = typingLoop

/** The realtime channel opened or closed: both loops go on at the pace that fits. */
export function kvdQxRtTimersChanged(): void {
  if (kvdQxRtOpen()) kvdQxNetMark(true)
  restartPolling()
  restartTypingPolling()
}

/** A deletion is over that had held polling back. */
export function resumePollingAfterDelete(): void {
  startPolling()
  startTypingPolling()
  if (takeRefusedStateLoad()) kvdQxLoadStateSoon(0)
}

/** A wait near the given one, so that the pages of many members don't ask in step. */
function kvdQxJitter(ms: number, ratio = 0.18): number {
  const spread = Math.max(80, Math.floor(ms * ratio))
  return Math.max(650, Math.floor(ms - spread + Math.random() * 2 * spread))
}

function kvdQxRtStatePollMs(): number {
  if (kvdQxRtOpen()) return 120_000
  // Whoever hears of SOS alarms must not hear of one a minute later.
  if (!kvdQxChatListVisibleV1() && !chat.state?.can_manage_sos) return 60_000
  return kvdQxReadIsSlowV709() ? 5000 : 2600
}

function typingPeriod(first: boolean): Period {
  const mode = kvdQxTypingPollModeV670()
  if (!mode) return { ms: 1200, ratio: 0.3 }
  if (first) return { ms: mode === 'conversation' ? 650 : 1600, ratio: 0.45 }
  return { ms: mode === 'conversation' ? kvdQxRtTypingPollMs() : kvdQxRtTypingHomePollMs(), ratio: 0.25 }
}

function kvdQxRtTypingPollMs(): number {
  if (kvdQxRtOpen()) return 60_000
  return kvdQxReadIsSlowV709() ? 6500 : 2200
}

function kvdQxRtTypingHomePollMs(): number {
  if (kvdQxRtOpen()) return 60_000
  return kvdQxReadIsSlowV709() ? 9000 : 5000
}

/** How fast the site answers and how often it is asked, for diagnosis. */
export const kvdQxReadProfileSnapshotV709 = () => ({
  ...readProfile(),
  conversationProbeInterval: kvdQxRtTypingPollMs(),
  homeProbeInterval: kvdQxRtTypingHomePollMs(),
})

function kvdQxTypingPollModeV670(): Mode {
  if (!qxCanPoll()) return ''
  if (chat.current) return chat.currentConv && !inHomeMode() ? 'conversation' : ''
  return chat.state && inHomeMode() ? 'home' : ''
}

/** Work that repeats, measured from start to start. Starting a loop that runs changes nothing. */
function loop(period: (first: boolean) => Period, work: () => unknown) {
  let timer = 0

  const wait = (first: boolean) => {
    const { ms, ratio } = period(first)
    timer = window.setTimeout(tick, kvdQxJitter(ms, ratio))
  }
  const tick = () => {
    timer = 0
    if (!qxCanPoll()) return
    wait(false)
    void guardAsync(work)
  }
  const start = () => {
    if (!timer && qxCanPoll()) wait(true)
  }
  const stop = () => {
    clearTimeout(timer)
    timer = 0
  }
  const restart = () => {
    stop()
    start()
  }
  return { start, stop, restart }
}
