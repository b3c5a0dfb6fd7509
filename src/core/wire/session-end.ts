/**
 * The end of a session that the site has ended: the member reads why, the account's traces go, and the page leaves
 * for the login. What has to be cleared belongs to other rooms, which main.ts names here in order.
 */
import { chat } from '../chat.ts'
import { subjectFollowers } from '../followers.ts'
import { guard, guardAsync } from '../guard.ts'
import { page } from '../page.ts'
import { fill, html } from '../text.ts'

const leaveAfterMs = 750

const end = subjectFollowers<(text: string) => unknown>()
/** What happens at a session's end, in order; each step is given the text that the member reads. */
export const onSessionEnd = end.add
let ended = false

export const sessionHasEnded = (): boolean => ended

/** The member leaves by their own wish: that the session is over is no news, and the loops don't start again. */
export function markLeaving(): void {
  ended = true
}

/** Ends the session once, however many answers report its end. */
export function kvdQxHandleSessionExpired(message = ''): void {
  if (ended) return
  ended = true
  const text = message || 'A munkamenet lejárt. Jelentkezz be újra.'
  end.tell((step) => guardAsync(() => step(text)))
  chat.current = 0
  fill(page.log, html`<div class="kvdQxThreadNotice is-error">${text}</div>`)
  setTimeout(() => {
    leaveFor(`${location.pathname || '/chat/'}?force_login=1&session_expired=1&_=${Date.now()}`)
  }, leaveAfterMs)
}

/**
 * Another member has signed in beside this page, and whatever it did from now on would be done in their name. They get
 * a page of their own; what was written here waits on the device for its writer.
 */
export function leaveToOtherMember(): void {
  if (ended) return
  ended = true
  chat.current = 0
  fill(page.log, html`<div class="kvdQxThreadNotice">Közben más jelentkezett be. Újratöltöm az oldalt.</div>`)
  leaveFor(`${location.pathname}?auth_transition=account&_=${Date.now()}#pelorix`)
}

/** Goes to another page, without a way back. */
export function leaveFor(address: string): void {
  const left = guard(() => {
    location.replace(address)
    return true
  }, false)
  if (!left) location.assign(address)
}
