/** The script of the app's own two pages. Only the updater's element names the digest of the current client script. */
import { openPackagedChat } from './loader.ts'
import { updateStoredScripts } from './updater.ts'

const script = document.currentScript
if (script?.dataset.clientDigest) void updateStoredScripts(script.dataset.clientDigest)
else if (script) void openPackagedChat(script)
