/**
 * When the client may ask the site for news by itself: not after the session's end, not for a page that nobody sees, and
 * not while a message is being deleted, since an answer from before the deletion would bring it back. Also what the loops
 * go by: whether the list is on screen, and whether a phone is busy with typing.
 */
import { chat } from '../chat.ts'
import { stretch } from '../clock.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../device/android-app.ts'
import { followers } from '../followers.ts'
import { inHomeMode, page, qxPageVisible } from '../page.ts'
import { sessionHasEnded } from './session-end.ts'

const shortestWindowMs = 250
const typingHotMs = 900

/** Deletions that the site has yet to answer. */
let deletions = 0
const deletion = stretch()
let deleteTimer = 0
const typingHot = stretch()
const deleteEnd = followers()

export const qxCanPoll = (): boolean => qxPageVisible() && !sessionHasEnded() && !kvdQxDeleteCriticalActive()

export const kvdQxDeleteCriticalActive = (): boolean => deletions > 0 || deletion.runs()

/** Holds polling back until a deletion is answered. */
export async function duringDeletion<Answer>(answer: Promise<Answer>): Promise<Answer> {
  deletions++
  return answer.finally(() => deletions--)
}

/** Holds polling back for a while, and tells the followers when it is free again. */
export function kvdQxArmDeleteCritical(ms = 1200): void {
  deletion.begin(Math.max(shortestWindowMs, ms))
  clearTimeout(deleteTimer)
  deleteTimer = window.setTimeout(endDeleteWindow, deletion.leftMs())
}

/** Called when a deletion no longer holds polling back, on a visible page: the loops have stopped meanwhile. */
export const onDeleteCriticalEnd = deleteEnd.add

function endDeleteWindow(): void {
  if (kvdQxDeleteCriticalActive()) {
    deleteTimer = window.setTimeout(endDeleteWindow, shortestWindowMs)
  } else if (qxPageVisible()) {
    deleteEnd.tell()
  }
}

/** The member has just typed. */
export function markTypingHot(): void {
  typingHot.begin(typingHotMs)
}

/** Phones stutter when answers are worked in while the member types: what can wait then does. */
export const kvdQxAndroidTypingHotV826 = (): boolean =>
  typingHot.runs() && document.activeElement === page.inp && kvdQxNativeAndroidRuntimeV800()

/** The conversation list is on screen, alone or beside a conversation. */
export const kvdQxChatListVisibleV1 = (): boolean =>
  !chat.current || inHomeMode() || document.documentElement.classList.contains('kvd-desktop-reference')
