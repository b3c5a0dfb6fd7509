/**
 * Which entries of the main menu show. The page serves all of them, hidden; an entry appears here as soon as
 * something answers its press.
 */
import { kvdQxAllowedGiftIdsV1 } from '../../appearance/gift-choice.ts'
import { kvdQxSoundSettingsV1 } from '../../composer/sound/sound-cues.ts'
import { chat, me } from '../../core/chat.ts'
import { kvdQxPushMenuPlatformV769 } from '../../core/device/device-platform.ts'
import { isWebNotifyConversation, kvdQxConvUnavailable, ownsNotices } from '../../core/model/conversations.ts'
import { kvdQxCanLeaveGroup, kvdQxIsGroupLike } from '../../core/model/flags.ts'
import { same } from '../../core/names.ts'
import { $, inHomeMode, page } from '../../core/page.ts'
import type { Conversation } from '../../core/records.ts'
import { updateFolderBadges } from '../ground/folders.ts'
import { paintToggles } from './menu-toggles.ts'
import { renderRooms } from './rooms-bar.ts'

/** No conversation is on screen. */
export const kvdQxIsHomeView = (): boolean => !chat.current || inHomeMode()

interface Entry {
  id: string
  /** `open` is the conversation on screen, if there is one. */
  shown(open: Conversation | null | undefined): boolean
  display?: string
}

const atHome = (): boolean => kvdQxIsHomeView()
const atHomeOfOwner = (): boolean => atHome() && chat.state?.can_ban_members === 1
const inConversation = (): boolean => !kvdQxIsHomeView()

const withPeer: Entry['shown'] = (open) =>
  open?.type === 'private' && open.is_self !== 1 && !isWebNotifyConversation(open)

/** In a group that the member belongs to, and that still lives, if they have the right. */
const inGroup =
  (hasRight: (group: Conversation) => boolean): Entry['shown'] =>
  (open) =>
    Boolean(open && kvdQxIsGroupLike(open) && open.members?.some((name) => same(name, me()))) &&
    !isWebNotifyConversation(open) &&
    !kvdQxConvUnavailable(open) &&
    hasRight(open!)

const managesMembers = inGroup((group) => group.type === 'group' && group.can_manage_group_members === 1)

const entries: readonly Entry[] = [
  { id: 'kvdQxMenuIdentityTop', shown: atHome, display: 'flex' },
  { id: 'kvdPelorixProfileOpenBtn', shown: atHome, display: 'flex' },
  { id: 'kvdPelorixReminderBtn', shown: atHome },
  { id: 'kvdQxArchivedBtn', shown: atHome },
  { id: 'kvdQxBlockedBtn', shown: atHome },
  { id: 'kvdQxHiddenMembersBtn', shown: atHome },
  { id: 'kvdPelorixGiftBtn', shown: () => inConversation() && kvdQxAllowedGiftIdsV1().length > 0 },
  { id: 'kvdPelorixSentImagesBtn', shown: inConversation },
  { id: 'kvdPelorixSentLinksBtn', shown: inConversation },
  { id: 'kvdQxNewGroupBtn', shown: inConversation },
  { id: 'kvdPelorixWebNotifyVisibilityBtn', shown: ownsNotices },
  { id: 'kvdPelorixAddGroupMemberBtn', shown: managesMembers },
  { id: 'kvdPelorixRemoveGroupMemberBtn', shown: managesMembers },
  { id: 'kvdQxMemberVisibilityBtn', shown: atHome },
  { id: 'kvdQxLoginDevicesBtn', shown: atHome },
  { id: 'kvdPelorixConversationIncomingCallsBtn', shown: withPeer },
  { id: 'kvdPelorixAvailabilityBtn', shown: atHome },
  { id: 'kvdPelorixIncomingCallsBtn', shown: atHome },
  { id: 'kvdPelorixQuickGiftEnabledBtn', shown: () => true },
  { id: 'kvdPelorixPushBtn', shown: () => atHome() && kvdQxPushMenuPlatformV769().webPush },
  { id: 'kvdPelorixAndroidPushBtn', shown: () => atHome() && kvdQxPushMenuPlatformV769().androidPush },
  { id: 'kvdPelorixFontTools', shown: atHome, display: 'grid' },
  { id: 'kvdPelorixSosBtn', shown: atHome },
  { id: 'kvdPelorixSosStatus', shown: atHome, display: 'block' },
  { id: 'kvdPelorixSosPanel', shown: () => atHome() && chat.state?.can_manage_sos === 1, display: 'block' },
  { id: 'kvdQxThemeLibraryBtn', shown: () => atHomeOfOwner() && me() === page.panel.dataset.adminName },
  { id: 'kvdQxGiftPermissionsBtn', shown: atHomeOfOwner },
  { id: 'kvdQxHalvoBanMemberBtn', shown: atHomeOfOwner },
  { id: 'kvdQxHalvoMemberAccessBtn', shown: atHomeOfOwner },
  { id: 'kvdQxHalvoDeviceAuditBtn', shown: atHomeOfOwner },
  { id: 'kvdPelorixClearBtn', shown: inConversation },
  { id: 'kvdPelorixLeaveGroupBtn', shown: inGroup(kvdQxCanLeaveGroup) },
  { id: 'kvdPelorixDeleteGroupBtn', shown: inGroup((group) => group.can_delete_group === 1) },
  { id: 'kvdChatStorySettingsMenu', shown: atHome },
  { id: 'kvdChatStoryArchiveMenu', shown: atHome },
  { id: 'kvdPelorixLogoutBtn', shown: () => true },
]

/** Runs whenever the menu comes on screen, so one that has left the page with its view can wait. */
export function kvdQxUpdateMenuScope(): void {
  const panel = page.menuPanel
  if (!panel?.isConnected) return
  kvdQxSoundSettingsV1()
  const open = kvdQxIsHomeView() ? undefined : chat.currentConv
  for (const { id, shown, display } of entries) kvdQxSetMenuVisible(id, shown(open), display)
  updateFolderBadges()
  renderRooms()
  paintToggles()
  markGroups(panel)
}

/** An entry carries its state in several marks, since page modules and the style sheet read different ones. */
function kvdQxSetMenuVisible(id: string, show: boolean, display = 'inline-flex'): void {
  const entry = $(id)
  if (!entry || entry.dataset.kvdMenuHidden === (show ? '0' : '1')) return
  entry.classList.toggle('kvdQxMenuHidden', !show)
  entry.dataset.kvdMenuHidden = show ? '0' : '1'
  entry.setAttribute('aria-hidden', String(!show))
  entry.hidden = !show
  entry.style.setProperty('display', show ? display : 'none', 'important')
  entry.style.visibility = show ? 'visible' : 'hidden'
  entry.style.pointerEvents = show ? '' : 'none'
}

/** Of each group the first and the last entry that show have its corners. */
function markGroups(panel: Element): void {
  let before: Element | undefined
  for (const child of panel.children as Iterable<HTMLElement>) {
    if ('menuGroup' in child.dataset) {
      before?.classList.add('menuGroupEnd')
      before = undefined
    }
    if (child.hidden || !child.matches('.kvdPelorixMenuItem, .kvdPelorixPushBtn')) continue
    child.classList.toggle('menuGroupStart', !before)
    child.classList.remove('menuGroupEnd')
    before = child
  }
  before?.classList.add('menuGroupEnd')
}
