/**
 * The client's second script, later.js, with a style sheet of its own: what a member opens only with a press. It comes
 * by itself when the start is over. Who presses earlier waits for it, and then gets what the press was meant for.
 */
import { wait, whenIdle } from './clock.ts'
import { guard, guardAsync } from './guard.ts'
import { laterAddress } from './later-address.ts'
import { kvdAlert } from './layers/dialogs.ts'
import { kvdChatHomeGuardHoldRelease } from './layers/held-release.ts'
import { onNewIntent } from './model/intent.ts'
import { newestOnly } from './newest-only.ts'
import { isLaidOut } from './page.ts'

/** Buttons of the page whose presses only rooms of the second script hear. */
const openers = [
  '#kvdPelorixHeaderMenuBtn',
  '#kvdPelorixSmile',
  '#kvdPelorixVoiceRecordBtn',
  '#kvdPelorixGiftBtn',
  '#kvdPelorixClearBtn',
  '#kvdPelorixLeaveGroupBtn',
  '#kvdPelorixDeleteGroupBtn',
  '#kvdPelorixProfileOpenBtn',
  '#kvdPelorixReminderBtn',
  '#kvdPelorixInstallBtn',
  '#kvdPelorixPushBtn',
  '#kvdPelorixAndroidPushBtn',
  '#kvdPelorixSentImagesBtn',
  '#kvdPelorixSentLinksBtn',
  '#kvdPelorixWebNotifyVisibilityBtn',
  '#kvdPelorixWebNotifyToggleBtn',
  '[data-push-mute-hours]',
  '#kvdQxMemberVisibilityBtn',
  '#kvdQxLoginDevicesBtn',
  '#kvdQxGiftPermissionsBtn',
  '#kvdQxNewGroupBtn',
  '#kvdPelorixAddGroupMemberBtn',
  '#kvdPelorixRemoveGroupMemberBtn',
  '#kvdQxHalvoMemberAccessBtn',
  '#kvdQxHalvoDeviceAuditBtn',
  '#kvdQxHalvoBanMemberBtn',
].join()

/** The one that works for as long as a finger holds it. */
const held = '#kvdPelorixVoiceRecordBtn'

const afterStartMs = 2000
const idleWithinMs = 4000
const againAfterMs = 30_000

/** The second script lies beside the first, which knows its own address only while it is being read. */
const address = (document.currentScript as HTMLScriptElement | null)?.src

/** What rooms of the first script ask of the second. An entry may be missing until its room is there. */
interface Doors {
  /** A new group, with some people picked already. */
  openGroup(picked?: readonly string[]): void
  /** The menu of a conversation in the list, for its row. */
  openThreadMenu(row: HTMLElement, held?: boolean): void
  /** Friend requests, one friend, or somebody to be blocked. */
  kvdChatFriendDialog(name: 'received' | 'sent' | 'friend' | 'block', about?: { peer?: string; held?: boolean }): void
  kvdQxOpenThemePickerV238(): void
  /** Lets a gift fly over the page. */
  kvdQxPlayBeerGift(sender: string, key: string, giftId: string): void
  preloadGift(gift: { id: string }): void
  kvdQxCloseHeaderThreadMenu(): void
  kvdQxScheduleLocationRefreshV667(reason: string, delay: number): void
  /** Shows a story; without one the member's own newest. */
  kvdChatStoryOpen(story?: { id: string; owner: string }): void
  /** Begins a new story. */
  kvdChatStoryPick(): void
  kvdChatStoryOpenSettings(): void
  kvdChatStoryOpenArchive(): void
}

export const doors: Partial<Doors> = {}

let startRooms: (() => void) | undefined
let loading: Promise<boolean> | undefined
/** The site has a newer release since this page was opened, and no longer the second script that belongs to it. */
let isOutdated = false
/** Of several presses that wait, the last one counts; none does once the member has gone elsewhere. */
const presses = newestOnly()

/** The second script offers its rooms. They start when their style sheet is there, too. */
export function offerRooms(start: () => void): void {
  startRooms = start
}

export function installLater(): void {
  if (!address) return
  // Before everybody else, as long as the rooms are missing.
  addEventListener('click', holdPress, true)
  addEventListener('pointerdown', holdFinger, true)
  onNewIntent(presses.end)
}

/** Also without a press: some of the rooms work by themselves, too. */
export async function loadLaterWhenIdle(delay = afterStartMs): Promise<void> {
  if (!address) return
  await wait(delay)
  const load = async () => (await loadRooms()) || isOutdated || loadLaterWhenIdle(againAfterMs)
  whenIdle(() => void load(), idleWithinMs)
}

/** Fills entries of a table until their rooms do: whoever calls one waits for its room, and then gets there. */
export function openLater<Table extends object>(table: Table, ...names: (keyof Table)[]): void {
  for (const name of names) {
    const door = (...args: unknown[]) => {
      // The finger that called may still have to lift.
      kvdChatHomeGuardHoldRelease(() => true)
      void whenLoaded(() => {
        const open = table[name]
        if (open !== door && typeof open === 'function') open(...args)
      })
    }
    table[name] = door as Table[keyof Table]
  }
}

/** For what happens without a press: as soon as its room is there, and without a word when it doesn't come. */
export async function enterLater<Name extends keyof Doors>(
  name: Name,
  ...args: Parameters<Doors[Name]>
): Promise<void> {
  if (!doors[name] && address) await loadRooms()
  const open = doors[name] as ((...args: Parameters<Doors[Name]>) => void) | undefined
  open?.(...args)
}

function holdPress(press: MouseEvent): void {
  const { target } = press
  if (!(target instanceof Element) || !target.closest(openers)) return
  press.preventDefault()
  press.stopImmediatePropagation()
  void whenLoaded(() => isLaidOut(target) && target.dispatchEvent(new MouseEvent('click', press)))
}

/** A finger that still holds the button when its room is there has pressed it then. */
async function holdFinger(press: PointerEvent): Promise<void> {
  const { target, pointerType, pointerId } = press
  if (!(target instanceof Element) || !target.closest(held) || pointerType === 'mouse') return
  const lifted = new AbortController()
  const lift = (release: PointerEvent) => release.pointerId === pointerId && lifted.abort()
  for (const end of ['pointerup', 'pointercancel'] as const) {
    addEventListener(end, lift, { capture: true, signal: lifted.signal })
  }
  if ((await loadRooms()) && !lifted.signal.aborted) target.dispatchEvent(new PointerEvent('pointerdown', press))
  lifted.abort()
}

async function whenLoaded(step: () => void): Promise<void> {
  const isNewest = presses.begin()
  const areThere = await loadRooms()
  if (!isNewest()) return
  if (areThere) return guard(step)
  await kvdAlert(
    isOutdated ? 'Megújult a chat. Újratöltöm az oldalt.' : 'Ezt most nem sikerült betölteni. Próbáld újra.',
  )
  if (isOutdated) location.reload()
}

/** Answers whether they are there. After a failure the next press tries again. */
async function loadRooms(): Promise<boolean> {
  loading ??= guardAsync(fetchRooms, false)
  const areThere = await loading
  if (!areThere) loading = undefined
  return areThere
}

async function fetchRooms(): Promise<boolean> {
  const script = document.createElement('script')
  const sheet = document.createElement('link')
  script.src = laterAddress(address!)
  sheet.rel = 'stylesheet'
  sheet.href = script.src.replace('.js', '.css')
  await Promise.all([add(script), add(sheet)])
  isOutdated = !startRooms
  if (!startRooms) {
    sheet.remove()
    return false
  }
  removeEventListener('click', holdPress, true)
  removeEventListener('pointerdown', holdFinger, true)
  startRooms()
  return true
}

function add(element: HTMLElement): Promise<void> {
  return new Promise((resolve, reject) => {
    element.onload = () => resolve()
    element.onerror = () => {
      element.remove()
      reject(new Error('Failed to fetch the second script'))
    }
    document.head.append(element)
  })
}
