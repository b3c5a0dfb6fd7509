/**
 * The rooms of the second script, later.js: what members open with a press, and what may begin a little later. A room
 * belongs here when no file of the first script imports it. How presses reach it stands in core/later.ts.
 */
import { installAccountDeletion } from './account/account-deletion.ts'
import { startLocationReports } from './account/device-location.ts'
import { installGiftPermissions } from './account/gift-permissions.ts'
import { installLoginDevices } from './account/login-devices.ts'
import { installAccessCodes } from './account/owner-access-codes.ts'
import { installDeviceAudit } from './account/owner-device-audit.ts'
import { installMemberRemoval } from './account/owner-member-removal.ts'
import { installProfile } from './account/profile.ts'
import { installActionSheet } from './actions/action-sheet.ts'
import { installConversationPhotos } from './actions/conversation-photos.ts'
import { installDeleteSheet } from './actions/delete-sheet.ts'
import { installMarkerMenu } from './actions/marker-menu.ts'
import { installMediaViewer } from './actions/media-viewer.ts'
import { installMessageOverlay } from './actions/message-overlay.ts'
import { installReactionSheet } from './actions/reaction-sheet.ts'
import { installReactions } from './actions/reactions.ts'
import { installSentList } from './actions/sent-list.ts'
import { installGiftFlights } from './appearance/gift-flight.ts'
import { installGiftPicker } from './appearance/gift-picker.ts'
import { installThemePicker } from './appearance/theme-picker.ts'
import { installEmojiPanel } from './composer/box/emoji-panel.ts'
import { installGiftSounds } from './composer/sound/gift-sounds.ts'
import { installVoiceMessages } from './composer/sound/voice-messages.ts'
import { installHeaderMenu } from './conversation/frame/header-menu.ts'
import { guardEach } from './core/guard.ts'
import { offerRooms } from './core/later.ts'
import { installGroupDialog } from './home/beginning/group-dialog.ts'
import { installWaysOut } from './home/menu/ways-out.ts'
import { installFriendDialog } from './home/people/friend-dialog.ts'
import { installThreadMenu } from './home/row-menu/thread-menu.ts'
import { installVisibilityEditor } from './home/row-menu/visibility-editor.ts'
import { installMediaGallery } from './message-view/media/media-gallery.ts'
import { installAndroidPush } from './notify/android-push.ts'
import { installInstallButton } from './notify/install-app.ts'
import { installNoticeVisibility } from './notify/notice-visibility.ts'
import { installPushBell } from './notify/push-bell.ts'
import { installPushMutes } from './notify/push-mutes.ts'
import { installPushUpkeep } from './notify/push-upkeep.ts'
import { installReminders } from './notify/reminder-panel.ts'
import { installStorySettings } from './stories/audience/audience-dialog.ts'
import { installStoryCreator } from './stories/making/story-creator.ts'
import { installCoverPreviews } from './stories/rail/cover-previews.ts'
import { installStoryArchive } from './stories/viewer/story-archive.ts'
import { installStoryViewer } from './stories/viewer/story-viewer.ts'

offerRooms(() =>
  guardEach(
    installMessageOverlay,
    installActionSheet,
    installDeleteSheet,
    installMarkerMenu,
    installReactions,
    installReactionSheet,
    installMediaGallery,
    installMediaViewer,
    installConversationPhotos,
    installSentList,
    installThreadMenu,
    installWaysOut,
    installGroupDialog,
    installFriendDialog,
    installHeaderMenu,
    installVisibilityEditor,
    installThemePicker,
    installGiftFlights,
    installGiftSounds,
    installGiftPicker,
    installGiftPermissions,
    installProfile,
    installAccountDeletion,
    installLoginDevices,
    installDeviceAudit,
    installAccessCodes,
    installMemberRemoval,
    installInstallButton,
    installPushBell,
    installAndroidPush,
    installPushUpkeep,
    installPushMutes,
    installNoticeVisibility,
    installReminders,
    installEmojiPanel,
    installVoiceMessages,
    installCoverPreviews,
    installStorySettings,
    installStoryViewer,
    installStoryCreator,
    installStoryArchive,
    startLocationReports,
  ),
)
