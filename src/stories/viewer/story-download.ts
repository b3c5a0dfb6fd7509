/** A story's file for the member: into the phone's gallery where the app takes it, else as a download. */
import { type Bridge, bridges, callBridge } from '../../core/device/android-app.ts'
import { guardAsync } from '../../core/guard.ts'
import { same } from '../../core/names.ts'
import { build, html, trimmed } from '../../core/text.ts'
import { isDeviceStory, kvdChatStoryOwner, type DeviceStory, type Story } from '../lists/story-model.ts'

/** Divides by three: every piece but the last then encodes without padding. */
const pieceBytes = 24_576

/** The app, when it takes files into the phone's gallery. */
export const galleryApp = (): Bridge | undefined =>
  bridges(['PelorixNative']).find((app) => typeof app.beginStoryFileExport === 'function')

/**
 * `address` is where the viewer shows it from, `local` tells that this is the device's own file. Answers whether the
 * download began, or the gallery has the file. Closing the viewer ends it.
 */
export async function kvdChatStoryDownload(
  story: Story,
  address: string,
  local: boolean,
  dialog: HTMLDialogElement,
): Promise<boolean> {
  const app = galleryApp()
  if (app && local && isDeviceStory(story)) {
    const isWanted = () => dialog.open && same(story.owner, kvdChatStoryOwner())
    return guardAsync(() => exportFile(app, story, isWanted), false)
  }
  const name = story.name || (story.kind === 'video' ? 'tortenet.mp4' : 'tortenet.jpg')
  const link = build(html`<a href="${local ? address : `${address}&download=1`}" download="${name}" hidden></a>`)
  dialog.append(link)
  link.click()
  link.remove()
  return true
}

/** The app takes texts only, so the file goes over in pieces. */
async function exportFile(app: Bridge, { file }: DeviceStory, isWanted: () => boolean): Promise<boolean> {
  const token = trimmed(callBridge(app, 'beginStoryFileExport', file.type, file.size))
  if (!token) return false
  let isDone = false
  try {
    for (let at = 0; at < file.size; at += pieceBytes) {
      const piece = new Uint8Array(await file.slice(at, at + pieceBytes).arrayBuffer())
      if (!isWanted() || !callBridge(app, 'writeStoryFileExport', token, btoa(String.fromCharCode(...piece))))
        return false
    }
    isDone = callBridge(app, 'finishStoryFileExport', token, true) === true
    return isDone
  } finally {
    if (!isDone) callBridge(app, 'finishStoryFileExport', token, false)
  }
}
