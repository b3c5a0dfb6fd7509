/**
 * Who is there. A member is present while one of their devices has the chat on screen and says so at least every 65
 * seconds; a device that leaves properly ends that at once. What others were last seen at outlives the server.
 */
import { nowSeconds } from '../ground/clock.ts'
import type { Database } from '../ground/database.ts'
import type { Hub } from '../ground/hub.ts'
import { guarded } from '../ground/report.ts'
import type { Presence } from '../ground/site.ts'
import { blindTo } from './members.ts'

interface Device {
  /** Unix seconds; 0 after it has left. */
  seenAt: number
  /** When it left, by its own clock. */
  leftAtMs: number
  /** The conversation that it said it shows, 0 for the list. */
  conversationId: number
  /** When anything came from it, in Unix seconds. */
  heardAt: number
}

const presentSeconds = 65
/** A page that has died must not keep news from its member for long: a living one speaks at least every 15 seconds. */
const showingSeconds = 30
const sweepMs = 5000
const storeEverySweeps = 12
/** Coming and going is told at most this often. */
const announceEveryMs = 5000

export function createPresence(db: Database, hub: Hub): Presence {
  const devices = new Map<number, Map<string, Device>>()
  const present = new Set<number>()
  const lastSeen = new Map<number, number>()
  const unstored = new Set<number>()
  let announcing: NodeJS.Timeout | undefined
  /** Members of whom the others have not heard yet. */
  const untold = new Set<number>()
  let sweeps = 0
  let changes = 0

  function announce(memberId: number): void {
    untold.add(memberId)
    if (!announcing) tellOthers()
  }

  /** Whoever does not meet a member must not learn either that somebody came whom they can't see. */
  function tellOthers(): void {
    const listening = new Set([...hub.connections()].map(({ memberId }) => memberId))
    const receivers = new Set<number>()
    for (const id of untold) {
      const blind = blindTo(db, id)
      for (const listener of listening) if (!blind.has(listener)) receivers.add(listener)
    }
    untold.clear()
    hub.announce({ kind: 'presence' }, receivers)
    const next = guarded('presence', () => {
      announcing = undefined
      if (untold.size) tellOthers()
    })
    announcing = setTimeout(next, announceEveryMs).unref()
  }

  /** Looks at a member's devices anew; tells the others when the member came or went. */
  function judge(memberId: number): void {
    const limit = nowSeconds() - presentSeconds
    const isHere = [...(devices.get(memberId)?.values() ?? [])].some(({ seenAt }) => seenAt > 0 && seenAt >= limit)
    if (isHere === present.has(memberId)) return
    if (isHere) present.add(memberId)
    else present.delete(memberId)
    if (!db.get('SELECT 1 FROM members WHERE id = ? AND availability_hidden = 1', memberId)) announce(memberId)
  }

  function sweep(): void {
    const forgotten = nowSeconds() - 2 * presentSeconds
    for (const [memberId, ofMember] of devices) {
      judge(memberId)
      for (const [key, { heardAt }] of ofMember) if (heardAt < forgotten) ofMember.delete(key)
      if (!ofMember.size) devices.delete(memberId)
    }
    if (++sweeps % storeEverySweeps === 0) store()
  }

  function store(): void {
    if (!unstored.size) return
    db.write(() => {
      for (const id of unstored) db.run('UPDATE members SET last_seen = ? WHERE id = ?', lastSeen.get(id) ?? 0, id)
    })
    unstored.clear()
  }

  const sweeping = setInterval(guarded('presence', sweep), sweepMs).unref()

  function deviceOf(memberId: number, key: string): Device {
    const ofMember = devices.get(memberId) ?? new Map<string, Device>()
    devices.set(memberId, ofMember)
    const device = ofMember.get(key) ?? { seenAt: 0, leftAtMs: 0, conversationId: 0, heardAt: 0 }
    ofMember.set(key, device)
    device.heardAt = nowSeconds()
    return device
  }

  return {
    seen(memberId, key, sentAtMs, conversationId) {
      const device = deviceOf(memberId, key)
      if (sentAtMs && sentAtMs <= device.leftAtMs) return
      device.conversationId = conversationId ?? device.conversationId
      device.seenAt = nowSeconds()
      lastSeen.set(memberId, device.seenAt)
      unstored.add(memberId)
      judge(memberId)
    },
    left(memberId, key, sentAtMs) {
      const device = deviceOf(memberId, key)
      device.seenAt = 0
      device.leftAtMs = Math.max(device.leftAtMs, sentAtMs || Date.now())
      judge(memberId)
    },
    isPresent: (memberId) => present.has(memberId),
    showing(memberId, wanted) {
      const limit = nowSeconds() - showingSeconds
      const showing = [...(devices.get(memberId) ?? [])].filter(
        ([, { conversationId, seenAt }]) => conversationId === wanted && seenAt >= limit,
      )
      return new Set(showing.map(([key]) => key))
    },
    lastSeen: (memberId) => lastSeen.get(memberId),
    activeSince: (seconds) => [
      ...new Set([...present, ...[...lastSeen].filter(([, at]) => at >= seconds).map(([id]) => id)]),
    ],
    changed(memberId) {
      changes++
      announce(memberId)
    },
    changes: () => changes,
    stop() {
      clearInterval(sweeping)
      clearTimeout(announcing)
      store()
    },
  }
}
