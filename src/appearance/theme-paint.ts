/**
 * The picture behind the open conversation. It lies on an element of its own under the panel, which lets it through; the
 * style sheet does the rest by the panel's class. An opening shows a picture that is at hand with its first frame, and
 * loads another only after the rows.
 */
import { chat } from '../core/chat.ts'
import { whenIdle } from '../core/clock.ts'
import { kvdQxIsMobileSendLike } from '../core/device/device-platform.ts'
import { isWebNotifyConversation } from '../core/model/conversations.ts'
import { newestOnly } from '../core/newest-only.ts'
import { page, qxPageVisible } from '../core/page.ts'
import type { Conversation } from '../core/records.ts'
import { build, cssUrl, html } from '../core/text.ts'
import { kvdQxThemeCacheGetV239 } from './theme-choice.ts'
import { kvdQxLibraryNoteRevision } from './theme-library.ts'
import {
  isOnDevice,
  kvdQxThemeImageReadyV685,
  kvdQxThemePreloadV240,
  kvdQxThemeVersionedUrlV746,
} from './theme-pictures.ts'

interface ThemeDescriptor {
  cid: number
  key: string
  url: string
}

/** What is on screen. */
let applied: ThemeDescriptor | undefined

export const kvdQxThemeCanUseV238 = (): boolean => chat.current > 0 && !isWebNotifyConversation(chat.currentConv)

export const kvdQxThemeCurrentV238 = (): string => kvdQxThemeCacheGetV239(chat.current)

function kvdQxThemeSpecForConversationV686(
  cid: number,
  conversation: Conversation | null,
): ThemeDescriptor | undefined {
  // The device's copy of the list knows it before any answer comes.
  kvdQxLibraryNoteRevision(conversation?.theme_library_revision)
  const key = isWebNotifyConversation(conversation) ? '' : kvdQxThemeCacheGetV239(cid)
  return key ? { cid, key, url: kvdQxThemeVersionedUrlV746(key) } : undefined
}

const wanted = (): ThemeDescriptor | undefined =>
  chat.current ? kvdQxThemeSpecForConversationV686(chat.current, chat.currentConv) : undefined

/** For the first frame of an opening: nothing is loaded here. */
export function kvdQxThemePrepareOpenV690(): void {
  const theme = wanted()
  if (!theme) kvdQxThemeClearDomV240()
  else if (isAtHand(theme)) kvdQxThemeApplyNowV240(theme)
}

const isAtHand = ({ url }: ThemeDescriptor): boolean =>
  kvdQxThemeImageReadyV685(url) || backdrop?.dataset.kvdThemeUrlV686 === url

/** Brings the background in line with the open conversation's theme; costs nothing when it is. */
export async function kvdQxApplyConversationThemeV238(): Promise<void> {
  const theme = wanted()
  if (!theme) return kvdQxThemeClearDomV240()
  if (isAtHand(theme)) return kvdQxThemeApplyNowV240(theme)
  // The opening asks again when its rows are there.
  if (chat.qxOpeningConv) return
  const isLoaded = await kvdQxThemePreloadV240(theme.url)
  if (wanted()?.url !== theme.url || chat.current !== theme.cid) return
  if (isLoaded) kvdQxThemeApplyNowV240(theme)
  else if (applied?.cid !== theme.cid) kvdQxThemeClearDomV240()
}

let backdrop: HTMLElement | undefined

function kvdQxThemeApplyNowV240(theme: ThemeDescriptor): void {
  const { key, url, cid } = theme
  if (applied?.url !== url) show(key, url)
  applied = { key, url, cid }
}

function show(key: string, url: string): void {
  if (!backdrop?.isConnected) document.body.prepend((backdrop = buildBackdrop()))
  if (backdrop.dataset.kvdThemeUrlV686 !== url) {
    backdrop.style.setProperty('--picture', cssUrl(url))
    Object.assign(backdrop.dataset, { kvdThemeUrlV686: url, kvdThemeKeyV686: key })
  }
  page.panel.dataset.kvdTheme = key
  mark(true)
}

const buildBackdrop = (): HTMLElement =>
  build(html`<div id="kvdQxThemeBackdropV242" class="kvdQxThemeBackdropV242" aria-hidden="true"></div>`)

/** The backdrop keeps its picture: most returns are to the same conversation. */
export function kvdQxThemeClearDomV240(): void {
  if (!applied) return
  applied = undefined
  delete page.panel.dataset.kvdTheme
  mark(false)
}

function mark(isPainted: boolean): void {
  backdrop?.classList.toggle('is-active', isPainted)
  page.panel.classList.toggle('kvdThemeV238Active', isPainted)
  for (const root of [document.documentElement, document.body]) {
    root.classList.toggle('kvdQxThemeBodyActiveV243', isPainted)
  }
}

/** How many conversations from the top of the list count as the likely next ones. */
const likely = 4

/**
 * Once the list is on screen, the pictures behind its first conversations are decoded, so that these don't open on plain
 * dark. They come from the device; only a large computer loads one, the likeliest, that isn't there yet.
 */
export function kvdQxThemeWarmHomeV686(conversations: readonly Conversation[]): void {
  whenIdle(() => void warm(conversations.slice(0, likely)), 1000, 300)
}

const warmings = newestOnly()

async function warm(conversations: Conversation[]): Promise<void> {
  const isNewest = warmings.begin()
  const themes = conversations.flatMap((each) => kvdQxThemeSpecForConversationV686(each.id, each) ?? [])
  for (const [at, theme] of themes.entries()) {
    if (isAtHand(theme)) continue
    const mayLoad = at === 0 && !isFrugal()
    if (!mayLoad && !isOnDevice(theme.url)) continue
    if (chat.current || !qxPageVisible() || !isNewest()) return
    await kvdQxThemePreloadV240(theme.url)
  }
}

function isFrugal(): boolean {
  const { connection, deviceMemory = 8 } = navigator as { connection?: { saveData?: boolean }; deviceMemory?: number }
  return Boolean(connection?.saveData) || deviceMemory <= 4 || kvdQxIsMobileSendLike()
}
