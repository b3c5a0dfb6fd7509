/**
 * Unsent text, kept on the device for each conversation. The box is shared by all of them and keeps its text when
 * another one opens, so the text belongs to the conversation where it was last typed, and only that one's draft is
 * written.
 *
 * A draft may hold more than the box: another text was in it, the draft was too long, or another tab writes there, too.
 * So a box changes only its own part of the draft, and a text that is sent takes only itself away.
 */
import { chat, conversationById, me } from '../../core/chat.ts'
import { sinceMs } from '../../core/clock.ts'
import { kvdQxIsMobileSendLike } from '../../core/device/device-platform.ts'
import { forget, recall, remember } from '../../core/device/device-store.ts'
import { kvdQxPrivateOtherKey } from '../../core/model/conversations.ts'
import { nameKey, same } from '../../core/names.ts'
import { withoutHalfSign } from '../../core/text.ts'
import { refreshComposer } from './composer-size.ts'
import { composerMaxLength } from './incoming-text.ts'
import { composerInput, kvdQxMoveCaretToEnd } from './rich-input.ts'

/** Phones write slowly while their keyboard works. */
const delayMs = { phone: 360, desktop: 260 }

/** Who types without a pause is not unsaved for longer. */
const longestWaitMs = 1000

/** The conversation that the box's text belongs to, 0 for none. */
let owner = 0
/** The box's part of its draft, as it was shown or saved last. */
let part = ''
/** The member writes here; else the box only shows what is saved. */
let isWriting = false
/** The box's text while a sent message is edited in its place; null while the box has it. */
let aside: string | null = null

let timer = 0
let waitingSince = 0

/** A conversation, or a person with whom there is none yet. */
type Place = number | `@${string}`

const placeOfPerson = (name: string): Place => `@${nameKey(name)}`

export const qxDraftKey = (place: Place): string => `kvdQxChatDraft:${place || 0}`

const writerKey = (place: Place): string => `${qxDraftKey(place)}:owner`

/** The signed-in member's draft; that of another one who used this device counts as none. */
function storedDraft(place: Place): string {
  const writer = recall(writerKey(place))
  return writer && !same(writer, me()) ? '' : recall(qxDraftKey(place))
}

/** False when the device refuses. */
function storeDraft(place: Place, text: string): boolean {
  if (text) return remember(qxDraftKey(place), text) && remember(writerKey(place), me())
  forget(qxDraftKey(place))
  forget(writerKey(place))
  return true
}

/** What the member has written, wherever it is. */
const written = (): string => aside ?? composerInput()?.value ?? ''

function write(text: string): void {
  if (aside !== null) {
    aside = text
    return
  }
  const box = composerInput()!
  box.value = text
  // The caret would stand at the beginning.
  if (document.activeElement === box) kvdQxMoveCaretToEnd(box)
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

/** Where a text stands in a draft, with whole lines; -1 for nowhere. */
const placeOf = (draft: string, text: string): number => (text ? `\n${draft}\n`.indexOf(`\n${text}\n`) : -1)

/** The draft with another text in the place of one; before it when that one is not there. */
function exchange(draft: string, old: string, text: string): string {
  const at = placeOf(draft, old)
  if (at < 0) return joined(text, draft)
  return joined(joined(draft.slice(0, Math.max(0, at - 1)), text), draft.slice(at + old.length + 1))
}

/** After every edit: the text now belongs to this conversation, and is saved a little later. */
export function textTypedIn(conversationId: number): void {
  if (!conversationId || aside !== null) return
  claim(conversationId)
  isWriting = true
  waitingSince ||= Date.now()
  clearTimeout(timer)
  const delay = kvdQxIsMobileSendLike() ? delayMs.phone : delayMs.desktop
  timer = window.setTimeout(saveDraft, Math.min(delay, Math.max(0, longestWaitMs - sinceMs(waitingSince))))
}

function claim(conversationId: number): void {
  if (owner === conversationId) return
  owner = conversationId
  part = ''
}

function saveDraft(): void {
  const box = composerInput()
  // A locked box is empty because it is locked.
  if (box && !box.readOnly) replacePart(written())
  else stopWaiting()
}

function stopWaiting(): void {
  clearTimeout(timer)
  timer = waitingSince = 0
}

function replacePart(text: string): void {
  stopWaiting()
  if (!owner) return
  const draft = storedDraft(owner)
  const changed = exchange(draft, part, text)
  if (changed === draft || storeDraft(owner, changed)) part = text
}

/** Saves at once: the conversation is left. */
export function qxSaveDraftFor(conversationId: number): void {
  if (conversationId && conversationId === owner) saveDraft()
}

/** A lock empties the box. That the box is empty then says nothing of the draft. */
export function putTextAway(): void {
  saveDraft()
  owner = 0
  composerInput()!.value = ''
}

function saveWaitingDraft(): void {
  if (timer) saveDraft()
}

/** The member turns to something else, or the page ends, which phones don't announce. */
export function stopWriting(): void {
  saveWaitingDraft()
  isWriting = false
}

/** Puts the draft into an empty box: the conversation has opened, or its lock has gone. */
export function qxRestoreDraftFor(conversationId: number): void {
  saveWaitingDraft()
  takeFirstWords(conversationId)
  const box = composerInput()
  if (!conversationId || !box || box.readOnly || written()) return
  owner = conversationId
  showDraft()
}

/** What was written to somebody before there was a conversation with them is its draft from now on. */
function takeFirstWords(conversationId: number): void {
  const talk = conversationById(conversationId) ?? chat.qxPendingPrivateConvs.get(conversationId)
  const person = placeOfPerson(kvdQxPrivateOtherKey(talk))
  const words = storedDraft(person)
  if (words && storeDraft(conversationId, joined(words, storedDraft(conversationId)))) storeDraft(person, '')
}

function showDraft(): void {
  const draft = storedDraft(owner)
  part = fitting(draft)
  isWriting = false
  const parted = joined(part, draft.slice(part.length).replace(/^\n/, ''))
  if (parted !== draft) storeDraft(owner, parted)
  if (written() === part) return
  write(part)
  refreshComposer()
}

/** Another tab has sent the text that this box shows, too, or written on in it. Where the member writes, it stays. */
export function followDraft({ key }: StorageEvent): void {
  const isCopy = !isWriting && part && written() === part
  if (!isCopy || key !== qxDraftKey(owner) || composerInput()?.readOnly) return
  if (placeOf(storedDraft(owner), part) < 0) showDraft()
}

/** The part of a draft that the box can hold, whole lines where possible. */
function fitting(draft: string): string {
  const greatest = composerMaxLength()
  if (draft.length <= greatest) return draft
  const start = withoutHalfSign(draft.slice(0, greatest))
  const lastLine = start.lastIndexOf('\n')
  return lastLine > 0 ? start.slice(0, lastLine) : start
}

/** The box's text is on its way, wherever it was typed: its draft goes, what the box did not show stays. */
export const draftWasSent = (): void => replacePart('')

/** The server has a text that may still lie here as a draft; anything else that lies here is newer. */
export function qxClearDraftFor(conversationId: number, sentText: string): void {
  if (!sentText || storedDraft(conversationId).trim() !== sentText.trim()) return
  if (owner !== conversationId || !written()) storeDraft(conversationId, '')
}

/**
 * Gives a text back that could not be sent, before what was written since: into the box when its conversation is open and
 * can be written to, else into its draft. Answers whether the member has it before their eyes.
 */
export function giveTextBack(conversationId: number, text: string): boolean {
  saveWaitingDraft()
  const box = composerInput()
  const together = joined(text, written())
  if (conversationId !== chat.current || !box || box.readOnly || together.length > composerMaxLength()) {
    storeDraft(conversationId, joined(text, storedDraft(conversationId)))
    return false
  }
  claim(conversationId)
  write(together)
  saveDraft()
  refreshComposer()
  return true
}

/** Keeps a text for somebody with whom there is no conversation yet: it will be in the box when one opens. */
export function keepFirstWords(name: string, text: string): boolean {
  const person = placeOfPerson(name)
  return storeDraft(person, joined(text, storedDraft(person)))
}
