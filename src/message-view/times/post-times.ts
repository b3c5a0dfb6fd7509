/** Keeps the times under the messages, and the captions between them, as old as they are. */
import { chat } from '../../core/chat.ts'
import { inHomeMode, page, qxPageVisible, setText } from '../../core/page.ts'
import { kvdQxNativeScrollingV733 } from '../log/log-scroll.ts'
import { kvdQxSyncDateSeparatorsV1 } from './date-separators.ts'
import { postTime } from './date-words.ts'

const refreshMs = 60_000

/** Writes every post time under the root anew, then the separators of the log. */
export function refreshPostTimes(root: ParentNode | null = page.log): void {
  for (const element of (root ?? document).querySelectorAll<HTMLElement>('[data-post-time-at]')) {
    setText(element, postTime(element.dataset.postTimeAt))
  }
  kvdQxSyncDateSeparatorsV1(page.log)
}

/** Refreshes the open conversation every minute while somebody can see it. */
export function startPostTimes(): void {
  setInterval(() => {
    const isRead = page.log && qxPageVisible() && chat.current && !inHomeMode()
    if (isRead && !kvdQxNativeScrollingV733()) refreshPostTimes()
  }, refreshMs)
}
