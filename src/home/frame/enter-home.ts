/**
 * Entering the home view: no conversation is open any more, and nothing of the one before shows through. Every paint
 * of the list comes through here, so a home view that was entered already costs nothing.
 */
import { kvdQxThemeClearDomV240 } from '../../appearance/theme-paint.ts'
import { kvdQxSetHeaderTitle } from '../../conversation/frame/header.ts'
import { kvdQxHistorySetHome } from '../../conversation/opening/browser-history.ts'
import { qxRememberView } from '../../conversation/opening/remembered-view.ts'
import { kvdQxResidentCaptureThreadV738 } from '../../conversation/opening/resident-threads.ts'
import { ask } from '../../core/ask.ts'
import { chat, setCurrent } from '../../core/chat.ts'
import { guard } from '../../core/guard.ts'
import { doors } from '../../core/later.ts'
import { watchBackPresses } from '../../core/layers/back-press.ts'
import { homeFolder, type HomeFolder } from '../../core/model/home-folder.ts'
import { inHomeMode, page } from '../../core/page.ts'
import { qxNotifyServiceWorkerState } from '../../core/wire/client-state.ts'
import { kvdQxRtOpen } from '../../core/wire/realtime-channel.ts'
import { closeHomeFolder, folderTexts } from '../ground/folders.ts'

/** Set while the home view stands; an opening ends it. */
let entered = false
/** Address and memory say so, too. */
let remembered = false

/** Safe to call at any time. */
export function kvdQxPrepareHomeShellV685(): void {
  if (!entered || chat.current || !inHomeMode()) enterHome()
  titleHome()
  takeBackFromFolder()
  if (!remembered) rememberHome()
}

/** The same for a return, which may have ended the conversation already. */
export function enterHome(): void {
  if (chat.current && !inHomeMode()) guard(() => kvdQxResidentCaptureThreadV738(chat.current))
  setCurrent(0, null)
  page.panel.classList.add('home-mode')
  kvdQxThemeClearDomV240()
  entered = true
  remembered = false
  qxNotifyServiceWorkerState()
  // Without events the list is polled far more often than what lies behind a conversation.
  if (!kvdQxRtOpen()) ask.restartPolling()
  ask.restartTypingPolling()
  guard(() => doors.kvdQxCloseHeaderThreadMenu?.())
  clearHeader()
}

/** While the page still opens the conversation that its address names, address and memory are left to it. */
function rememberHome(): void {
  if (chat.qxInitialRestorePending) return
  remembered = true
  qxRememberView('home')
  kvdQxHistorySetHome()
}

let folderWithBack: HomeFolder = ''
let releaseBack = (): void => {}

/** A phone's Back leads from a folder to the list, and not out of the chat. */
function takeBackFromFolder(): void {
  if (folderWithBack === homeFolder.open) return
  releaseBack()
  folderWithBack = homeFolder.open
  if (folderWithBack) releaseBack = watchBackPresses(closeHomeFolder)
}

/** For a conversation that opens over the folder: there Back leads to the home view. */
export function leaveBackToHistory(): void {
  releaseBack()
  folderWithBack = ''
}

/** Setting a title measures it, so the same one is not set again. */
function titleHome(): void {
  const title = homeFolder.open ? folderTexts[homeFolder.open].name : 'Chatlista'
  if (page.mainTitle?.textContent !== title) kvdQxSetHeaderTitle(title)
}

function clearHeader(): void {
  if (page.roomStatus) page.roomStatus.textContent = ''
  if (page.privateNotice) page.privateNotice.textContent = ''
  for (const button of [page.headerRenameBtn, page.headerMenuBtn]) {
    if (!button) continue
    button.style.display = 'none'
    button.setAttribute('aria-hidden', 'true')
  }
  hideTypingLine()
}

/** Its own styles are important ones, so the home view's rules can't hide it. */
function hideTypingLine(): void {
  const line = page.typingBox
  if (!line) return
  line.classList.add('is-idle')
  line.setAttribute('aria-hidden', 'true')
  line.style.setProperty('display', 'none', 'important')
}
