/**
 * Locks the composer of a conversation that takes no messages, and says at the end of its log why. What stood in the
 * box is kept as the conversation's draft and comes back when the lock goes.
 */
import { refreshComposer } from '../../composer/box/composer-size.ts'
import { putTextAway, qxRestoreDraftFor } from '../../composer/box/drafts.ts'
import { focusComposer } from '../../composer/box/keyboard.ts'
import { composerInput, kvdQxMoveCaretToEnd, type ComposerInput } from '../../composer/box/rich-input.ts'
import { chat } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { kvdQxThreadIsBlocked } from '../../core/model/conversations.ts'
import { isBeingConfirmed, kvdQxCanWrite, kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import { page } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { forceLogBottom } from '../../message-view/log/log-end.ts'

const unavailable = 'Ez a felhasználó nem elérhető.'
const readonly = 'Csak olvasás'
const writable = 'Üzenet'

const buttons = ['send', 'imageSendBtn', 'fileBtn', 'cameraBtn', 'micBtn', 'voiceRecBtn'] as const

const openRecord = () => (chat.current ? chat.currentConv : null)

/** One of the two has ended it. */
const kvdQxIsCurrentBlocked = (): boolean => kvdQxThreadIsBlocked(openRecord())

const kvdQxIsCurrentReadonly = (): boolean =>
  openRecord() !== null && !kvdQxIsCurrentBlocked() && !kvdQxCanWrite(openRecord())

const showsReadonly = (): boolean => kvdQxIsCurrentReadonly() && !isBeingConfirmed(openRecord())

/**
 * Brings the composer in line with what the open conversation allows; safe to call at any time. An edit that runs keeps
 * its words, and its end calls this again.
 */
export function kvdQxSyncBlockedComposer(): void {
  if (chat.kvdPelorixEditTarget) return
  const isBlocked = kvdQxIsCurrentBlocked()
  const isReadonly = showsReadonly()
  page.panel.classList.toggle('kvdQxChatUnavailable', isBlocked)
  page.panel.classList.toggle('kvdQxChatReadonly', isReadonly)
  for (const name of buttons) {
    const button = page[name] as HTMLButtonElement | null
    if (button && button.disabled !== (isBlocked || isReadonly)) button.disabled = isBlocked || isReadonly
  }
  const box = composerInput()
  if (!box) return
  if (isBlocked || isReadonly) lock(box, isBlocked ? unavailable : readonly)
  else if (box.readOnly) unlock(box)
}

/** Whom the lock interrupted while they wrote. A network that fails for a moment lets them go on. */
let interrupted = { conversation: 0, at: 0 }
const momentMs = 5000

function lock(box: ComposerInput, placeholder: string): void {
  if (!box.readOnly) {
    interrupted = { conversation: document.activeElement === page.inp ? chat.current : 0, at: Date.now() }
    putTextAway()
    box.readOnly = true
    refreshComposer()
  }
  if (box.placeholder !== placeholder) box.placeholder = placeholder
}

function unlock(box: ComposerInput): void {
  box.readOnly = false
  if ([unavailable, readonly].includes(box.placeholder)) box.placeholder = writable
  qxRestoreDraftFor(chat.current)
  const { conversation, at } = interrupted
  interrupted = { conversation: 0, at: 0 }
  if (!conversation || conversation !== chat.current || sinceMs(at) > momentMs) return
  if (document.activeElement !== document.body) return
  focusComposer()
  kvdQxMoveCaretToEnd(page.inp!)
}

interface Notice {
  kind: 'blocked' | 'readonly'
  classes: string
  text: string
}

/** The lock and its notice, which stays the last thing in the log. */
export function kvdQxEnsureBlockedNotice(): void {
  kvdQxSyncBlockedComposer()
  const wanted = noticeOfLock()
  let stands = false
  for (const notice of Array.from(page.log.getElementsByClassName('kvdQxBlockedUnavailableNotice'))) {
    if (!stands && wanted && notice.textContent?.includes(wanted.text)) stands = true
    else notice.remove()
  }
  if (!wanted || stands) return
  page.log.append(noticeElement(wanted))
  forceLogBottom()
}

function noticeOfLock(): Notice | undefined {
  if (kvdQxIsCurrentBlocked()) return { kind: 'blocked', classes: 'is-blocked', text: unavailable }
  if (!showsReadonly()) return undefined
  const text = kvdQxPrivateConnectionPending(chat.currentConv)
    ? 'Offline módban a mentett üzenetek olvashatók.'
    : 'Ebben a beszélgetésben csak olvasási jogod van.'
  return { kind: 'readonly', classes: 'is-readonly', text }
}

function noticeElement({ kind, classes, text }: Notice): HTMLElement {
  const notice = build(
    html`<div class="kvdPelorixSystemNotice kvdQxBlockedUnavailableNotice">
      <div class="kvdPelorixSystemPill ${classes}"><strong>Pelorix</strong> <span>${text}</span></div>
    </div>`,
  )
  notice.setAttribute(`data-kvd-${kind}-notice`, '1')
  return notice
}
