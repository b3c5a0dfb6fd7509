/**
 * The conversation list, or the folder that stands in its place. Almost every change of the model ends here, so a
 * paint first asks what would look different, and writes only that.
 */
import { kvdQxThemeWarmHomeV686 } from '../appearance/theme-paint.ts'
import { lastQueued } from '../composer/sending/queued-messages.ts'
import { chat } from '../core/chat.ts'
import { kvdQxComposerLayoutSyncV780 } from '../core/layers/phone-layout.ts'
import { patchList, type ListItem } from '../core/list-patch.ts'
import { avatarHtml } from '../core/model/avatars.ts'
import { convOtherMembers, typingLabel } from '../core/model/conversations.ts'
import { kvdChatFriendStatus } from '../core/model/friend-gate.ts'
import { homeFolder, type HomeFolder } from '../core/model/home-folder.ts'
import { isOnlineName } from '../core/model/presence.ts'
import { displayName, nameKey } from '../core/names.ts'
import { inHomeMode, page } from '../core/page.ts'
import type { Conversation, HiddenMember } from '../core/records.ts'
import { build, html, num, trimmed, type Markup } from '../core/text.ts'
import { ringClass, storyAuthors } from '../stories/lists/story-authors.ts'
import { kvdQxPrepareHomeShellV685 } from './frame/enter-home.ts'
import { folderTexts } from './ground/folders.ts'
import {
  kvdQxActiveConversations,
  kvdQxArchivedConversations,
  kvdQxBlockedConversations,
  kvdQxHiddenMembers,
} from './ground/list-filters.ts'
import { kvdChatHomeRender, pageOf } from './home-shell.ts'
import { kvdChatHomeActiveStrip, kvdChatHomeSyncStrip } from './rail/story-rail.ts'
import { lookOf, sharedLook, signatureOf, type RowPlace } from './rows/row-look.ts'
import { threadRow } from './rows/thread-row.ts'

/** The list and each folder keep their element while a conversation covers them, so that the way back is short. */
const lists = new Map<HomeFolder, HTMLElement>()

/** No row is lower. */
const leastRowPx = 60
const rowsOnScreen = (): number => Math.ceil(screen.height / leastRowPx)
/** So many screens of rows follow the model at once. Those below keep their look until somebody scrolls there. */
const screensAhead = 4
let rowsInReach = 0

/** Has the rows that come near the screen follow the model. */
export function installChatList(): void {
  page.log.addEventListener('scroll', reachFurther, { passive: true })
}

function reachFurther(): void {
  const wanted = page.log.scrollTop / leastRowPx + 2 * rowsOnScreen()
  if (chat.current || wanted < rowsInReach) return
  rowsInReach = wanted + screensAhead * rowsOnScreen()
  kvdQxPatchHomePresenceV722()
}

/** A new list that is much longer than the screen has only as many rows as fit there until its first frame is drawn. */
let unfinished: HTMLElement | undefined

/** Shows the home view as the model has it now. With `bootPatchOnly` an opening under way is not disturbed. */
export function renderHome(options: { bootPatchOnly?: boolean } = {}): void {
  const active = kvdQxActiveConversations(chat.state?.conversations)
  if (kvdChatHomeRender(options, active)) return
  if (options.bootPatchOnly) page.panel.classList.add('home-mode')
  else kvdQxPrepareHomeShellV685()
  paintList(active)
  kvdQxThemeWarmHomeV686(active)
}

/** Brings the home view up to date where it is on screen, and answers whether it is. */
export function kvdQxPatchHomePresenceV722(): boolean {
  if (chat.current || !inHomeMode() || !chat.state) return false
  const active = kvdQxActiveConversations(chat.state.conversations)
  if (kvdChatHomeRender({}, active)) return true
  if (!lists.get(homeFolder.open)?.isConnected) return false
  paintList(active)
  return true
}

function paintList(active: readonly Conversation[]): void {
  const list = listElement(homeFolder.open)
  if (!list.hasChildNodes() && active.length > 2 * rowsOnScreen()) beginList(list)
  const appears = list.parentElement !== page.log
  if (appears) rowsInReach = screensAhead * rowsOnScreen()
  const most = list === unfinished ? rowsOnScreen() : Infinity
  const listChanged = patchList(list, homeFolder.open ? folderItems(homeFolder.open) : listItems(active.slice(0, most)))
  const stripChanged = kvdChatHomeSyncStrip(list)
  if (appears) showList(list)
  if (appears || listChanged || stripChanged) kvdQxComposerLayoutSyncV780('home-list-safe-reflow')
}

function beginList(list: HTMLElement): void {
  unfinished = list
  requestAnimationFrame(() =>
    setTimeout(() => {
      unfinished = undefined
      kvdQxPatchHomePresenceV722()
    }),
  )
}

function listElement(folder: HomeFolder): HTMLElement {
  const known = lists.get(folder)
  if (known) return known
  const list = build(html`<div class="kvdPelorixThreadList"></div>`)
  lists.set(folder, list)
  return list
}

function showList(list: HTMLElement): void {
  list.querySelector('.is-opening')?.classList.remove('is-opening')
  page.log.replaceChildren(list)
  page.log.scrollTop = 0
}

function listItems(active: readonly Conversation[]): ListItem[] {
  const listed = active.filter((conversation) => pageOf(conversation) === 'chats')
  const rows = rowItems(listed, 'list')
  return [fixed('top', kvdChatHomeActiveStrip), ...(rows.length ? rows : [notice('Még nincs beszélgetés.', true)])]
}

function folderItems(folder: Exclude<HomeFolder, ''>): ListItem[] {
  const { heading, empty, backClass } = folderTexts[folder]
  const rows = folderRows(folder)
  return [
    fixed(
      'back',
      html`<button type="button" class="${backClass}">
        <span aria-hidden="true">‹</span> <b>Vissza a beszélgetésekhez</b>
      </button>`,
    ),
    fixed('title', html`<div class="kvdQxThreadSection">${heading}</div>`),
    ...(rows.length ? rows : [notice(empty)]),
  ]
}

function folderRows(folder: Exclude<HomeFolder, ''>): ListItem[] {
  const conversations = chat.state?.conversations
  if (folder === 'archive') return rowItems(kvdQxArchivedConversations(conversations), 'archive')
  if (folder === 'blocked') return rowItems(kvdQxBlockedConversations(conversations), 'blocked')
  return kvdQxHiddenMembers().map(hiddenMemberItem)
}

function rowItems(conversations: readonly Conversation[], place: RowPlace): ListItem[] {
  const shared = sharedLook()
  const authors = storyAuthors()
  const queued = lastQueued()
  const lookNow = (conversation: Conversation) => {
    const ring = authors.size ? ringClass(authors.get(peerKey(conversation))) : ''
    const waiting = queued.get(conversation.id)
    // A film may go up for minutes, while others write.
    const isLast = waiting && waiting.created_at >= num(conversation.last?.created_at)
    return lookOf(isLast ? { ...conversation, last: waiting, seen: [] } : conversation, place, ring)
  }
  return conversations.map((conversation, index) => {
    const key = `conv:${conversation.id}`
    if (index > rowsInReach) return { key, markup: () => threadRow(lookNow(conversation), typingLabel(conversation)) }
    const look = lookNow(conversation)
    return {
      key,
      signature: `${shared}|${signatureOf(look)}`,
      markup: () => threadRow(look, typingLabel(conversation)),
    }
  })
}

const peerKey = (conversation: Conversation): string =>
  conversation.type === 'private' ? nameKey(convOtherMembers(conversation)[0]) : ''

const fixed = (key: string, markup: Markup): ListItem => ({ key, signature: key, markup: () => markup })

const notice = (text: string, error = false): ListItem =>
  fixed(`notice:${text}`, html`<div class="kvdQxThreadNotice${error && ' is-error'}">${text}</div>`)

function hiddenMemberItem(member: HiddenMember): ListItem {
  const name = trimmed(member.name)
  const online = isOnlineName(name)
  const isBlocked = kvdChatFriendStatus(name) === 'blocked'
  const hint = isBlocked ? 'Letiltva' : 'Elrejtve · kattintásra visszahozod a listába'
  return {
    key: `member:${nameKey(name)}`,
    signature: `${sharedLook()}|${online}|${isBlocked}`,
    markup: () =>
      html`<button type="button" class="kvdPelorixThreadBtn kvdQxContactBtn kvdQxHiddenMemberBtn" data-member="${name}">
        ${avatarHtml(name, online ? 'is-online-ring' : '')}<span class="kvdPelorixThreadText"
          ><span class="kvdPelorixThreadTitleRow"
            ><span class="kvdPelorixThreadTitle oneLine">${displayName(name)}</span></span
          ><span class="kvdPelorixThreadSub oneLine">${hint}</span></span
        ><span class="kvdQxHiddenRestorePill">Visszahoz</span>
      </button>`,
  }
}
