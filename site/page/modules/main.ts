/**
 * What the page itself brings along for the chat client: it runs in the head, before the client, which takes its
 * handles once and never sees a module that comes later.
 */
import { installChatWorker } from './chat-worker.ts'
import { installConversationClear } from './conversation-clear.ts'
import { installDevice } from './device.ts'
import { installEmojiCatalog } from './emoji-catalog.ts'
import { installIdentityDisplay } from './identity-display.ts'
import { installInstallOffer } from './install-offer.ts'
import { installMobileLayout } from './mobile-layout.ts'
import { installNativeBack } from './native-back.ts'

installDevice()
installConversationClear()
installIdentityDisplay()
installEmojiCatalog()
installMobileLayout()
installNativeBack()
installInstallOffer()
installChatWorker()
