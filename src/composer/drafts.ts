/**
 * Unsent text, kept on the device for each conversation. The box is shared by all of them and keeps its text when
 * another one opens, so the text belongs to the conversation where it was last typed, and only that one's draft is
 * written. What a draft holds beyond the box (another text was in it, or the draft was too long) is kept behind the
 * box's text, and left when that is sent or emptied.
 */
import { chat, me } from '../core/chat.ts'
import { kvdQxIsMobileSendLike } from '../core/device-platform.ts'
import { forget, recall, remember } from '../core/device-store.ts'
import { same } from '../core/names.ts'
import { refreshComposer } from './composer-size.ts'
import { composerInput, composerMaxLength, withoutHalfSign } from './rich-input.ts'

/** Phones write slowly while their keyboard works. */
const delayMs = { phone: 360, desktop: 260 }

/** Who types without a pause is not unsaved for longer. */
const longestWaitMs = 1000

/** The conversation that the box's text belongs to, 0 for none. */
let owner = 0
/** What its draft holds beyond the box. */
let rest = ''
/** Its draft as this page found or left it. */
let known = ''
/** The box's text while a sent message is edited in its place; null while the box has it. */
let aside: string | null = null

let timer = 0
let waitingSince = 0

export const qxDraftKey = (conversationId: number): string => `kvdQxChatDraft:${conversationId || 0}`

const writerKey = (conversationId: number): string => `${qxDraftKey(conversationId)}:owner`

/** The signed-in member's draft; that of another one who used this device counts as none. */
function storedDraft(conversationId: number): string {
  const writer = recall(writerKey(conversationId))
  return writer && !same(writer, me()) ? '' : recall(qxDraftKey(conversationId))
}

function storeDraft(conversationId: number, text: string): void {
  if (!text) {
    forget(qxDraftKey(conversationId))
    return forget(writerKey(conversationId))
  }
  remember(qxDraftKey(conversationId), text)
  remember(writerKey(conversationId), me())
}

/** What the member has written, wherever it is. */
const written = (): string => aside ?? composerInput()?.value ?? ''

function write(text: string): void {
  if (aside === null) composerInput()!.value = text
  else aside = text
}

/** Makes room in the box. The text is a draft like any other until it comes back. */
export function putTextAside(): void {
  saveDraft()
  aside = written()
}

export function takeTextBack(): void {
  const text = written()
  aside = null
  write(text)
}

const joined = (first: string, second: string): string => (first && second ? `${first}\n${second}` : first || second)

/** After every edit: the text now belongs to this conversation, and is saved a little later. */
export function textTypedIn(conversationId: number): void {
  if (!conversationId || aside !== null) return
  claim(conversationId)
  waitingSince ||= Date.now()
  clearTimeout(timer)
  const delay = kvdQxIsMobileSendLike() ? delayMs.phone : delayMs.desktop
  timer = window.setTimeout(saveDraft, Math.min(delay, Math.max(0, waitingSince + longestWaitMs - Date.now())))
}

function claim(conversationId: number): void {
  if (owner === conversationId) return
  owner = conversationId
  rest = known = storedDraft(conversationId)
}

function saveDraft(): void {
  clearTimeout(timer)
  timer = waitingSince = 0
  const box = composerInput()
  // A locked box is empty because it is locked.
  if (owner && box && !box.readOnly) leaveDraft(joined(written(), rest))
}

/** Words that another tab or another member has put there go only when there are others in their place. */
function leaveDraft(text: string): void {
  if (text || (known && storedDraft(owner) === known)) storeDraft(owner, text)
  known = text
}

/** Saves at once: the conversation is left, or a lock is about to empty the box. */
export function qxSaveDraftFor(conversationId: number): void {
  if (conversationId && conversationId === owner) saveDraft()
}

/** For the end of the page, which phones don't announce. */
export function saveWaitingDraft(): void {
  if (timer) saveDraft()
}

/** Puts the draft into an empty box: the conversation has opened, or its lock has gone. */
export function qxRestoreDraftFor(conversationId: number): void {
  saveWaitingDraft()
  const box = composerInput()
  if (!conversationId || !box || box.readOnly || written()) return
  const draft = storedDraft(conversationId)
  const shown = fitting(draft)
  owner = conversationId
  known = draft
  rest = draft.slice(shown.length).replace(/^\n/, '')
  if (!shown) return
  write(shown)
  refreshComposer()
}

/** The part of a draft that the box can hold, whole lines where possible. */
function fitting(draft: string): string {
  const greatest = composerMaxLength()
  if (draft.length <= greatest) return draft
  const start = withoutHalfSign(draft.slice(0, greatest))
  const lastLine = start.lastIndexOf('\n')
  return lastLine > 0 ? start.slice(0, lastLine) : start
}

/** The box's text is on its way: its draft goes, what the box did not show stays. */
export function draftWasSent(conversationId: number): void {
  if (conversationId !== owner) {
    // The text was typed elsewhere; this conversation's own draft was never in the box.
    owner = 0
    return
  }
  clearTimeout(timer)
  timer = waitingSince = 0
  leaveDraft(rest)
}

/** The server has a text that may still lie here as a draft; anything else that lies here is newer. */
export function qxClearDraftFor(conversationId: number, sentText: string): void {
  if (!sentText || storedDraft(conversationId).trim() !== sentText.trim()) return
  if (owner === conversationId && written()) return
  storeDraft(conversationId, '')
  if (owner === conversationId) rest = ''
}

/**
 * Gives a text back that could not be sent, before what was written since: into the box when its conversation is open
 * and can be written to, else into its draft.
 */
export function giveTextBack(conversationId: number, text: string): void {
  saveWaitingDraft()
  const box = composerInput()
  if (conversationId !== chat.current || !box || box.readOnly) return addToDraft(conversationId, text)
  claim(conversationId)
  const together = joined(text, written())
  if (together.length <= composerMaxLength()) write(together)
  else rest = joined(text, rest)
  saveDraft()
  refreshComposer()
}

function addToDraft(conversationId: number, text: string): void {
  if (owner === conversationId && written()) {
    rest = joined(text, rest)
    return saveDraft()
  }
  storeDraft(conversationId, joined(text, storedDraft(conversationId)))
  // What the box knew of this draft is out of date.
  if (owner === conversationId) owner = 0
}
