/**
 * What the page itself brings along for the chat client: it runs in the head, before the client, which takes its
 * handles once and never sees a module that comes later.
 */
import { installChatWorker } from './chat-worker.ts'
import { installConversationClear } from './conversation-clear.ts'
import { installDevice } from './device.ts'
import { installEmojiCatalog } from './emoji-catalog.ts'
import { installEntryGift } from './entry-gift.ts'
import { installIdentityDisplay } from './identity-display.ts'
import { installImageUpload } from './image-upload.ts'
import { installInstallOffer } from './install-offer.ts'
import { installMobileLayout } from './mobile-layout.ts'
import { installNativeBack } from './native-back.ts'
import { installProfileNameEditor } from './profile-name-editor.ts'
import { installPushReconciler } from './push-reconciler.ts'
import { installStickerKeyboard } from './sticker-keyboard.ts'

installDevice()
installConversationClear()
installIdentityDisplay()
installImageUpload()
installEmojiCatalog()
installStickerKeyboard()
installEntryGift()
installProfileNameEditor()
installMobileLayout()
installNativeBack()
installInstallOffer()
installPushReconciler()
installChatWorker()
