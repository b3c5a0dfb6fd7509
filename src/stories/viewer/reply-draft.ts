/**
 * What a member writes under a story. It outlives the viewer, which may go on or close before it is sent: what then can't
 * be sent waits in the conversation with the story's author.
 */
import { giveTextBack, keepFirstWords } from '../../composer/box/drafts.ts'
import { kvdQxScheduleOfflineFlush } from '../../composer/sending/queue-flush.ts'
import { kvdQxOfflineQueueAdd } from '../../composer/sending/queued-rows.ts'
import { verdictOf } from '../../composer/sending/send-answer.ts'
import { chat } from '../../core/chat.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { kvdQxPrivateOtherKey } from '../../core/model/conversations.ts'
import { displayName, same } from '../../core/names.ts'
import type { ApiResult } from '../../core/records.ts'
import { num, trimmed } from '../../core/text.ts'
import { kvdChatStoryOwner, type Story } from '../lists/story-model.ts'
import { kvdChatStoryVisible } from '../lists/visible-stories.ts'
import { refusalText, storyNonce, type StoryAnswer } from '../reactions/story-answers.ts'

interface ReplyDraft {
  /** Who writes it, and to which story. */
  readonly owner: string
  readonly story: Story
  text: string
  isOnItsWay: boolean
  /** The member has pressed the button for it. */
  isFinished?: boolean
  /** What was tried to send of it. */
  answer?: StoryAnswer
  /** The conversation in which the site may have that already, though its answer never came. */
  mayBeIn?: number
  /** The viewer that has it in its field now. It answers whether it could tell. */
  shown?: { repaint(): void; tell(text: string): boolean }
}

/** By member and story. */
const drafts = new Map<string, ReplyDraft>()

const keyOf = (owner: string, { id }: Story): string => `${owner} ${id}`

export function draftFor(owner: string, story: Story): ReplyDraft {
  const key = keyOf(owner, story)
  const draft = drafts.get(key) ?? { owner, story, text: '', isOnItsWay: false }
  drafts.set(key, draft)
  return draft
}

/** Answers whether it is sent; whoever shows the draft then is told, else the member. */
export async function sendDraft(
  draft: ReplyDraft,
  send: (answer: StoryAnswer) => Promise<ApiResult>,
): Promise<boolean> {
  const body = trimmed(draft.text)
  // The same words again are another attempt at the same message.
  if (draft.answer?.body !== body) draft.answer = { body, client_nonce: storyNonce(draft.story) }
  draft.isOnItsWay = true
  draft.shown?.repaint()
  const result = await send(draft.answer)
  draft.isOnItsWay = false
  draft.mayBeIn = verdictOf(result) === 'refused' ? 0 : num(result.conversation_id)
  if (result.ok) {
    draft.answer = undefined
    draft.isFinished = false
    if (trimmed(draft.text) === body) draft.text = ''
  }
  draft.shown?.repaint()
  const news = result.ok ? 'Válasz elküldve.' : refusalText(result, 'válasz')
  if (!draft.shown?.tell(news) && !result.ok) handOver(draft, news)
  return result.ok
}

/**
 * The viewer closes. Nobody can answer a story that is gone, and what could not be sent must not end with this page; what
 * is on its way is no draft.
 */
export function leaveDraft(draft: ReplyDraft): void {
  draft.shown = undefined
  const isThere = kvdChatStoryVisible().some(({ id }) => id === draft.story.id)
  if ((!isThere || draft.isFinished) && !draft.isOnItsWay) handOver(draft)
  if (!draft.text && !draft.isOnItsWay) drafts.delete(keyOf(draft.owner, draft.story))
}

/** To the send queue what may have arrived, else into the message box of the conversation with the author. */
function handOver(draft: ReplyDraft, reason = ''): void {
  const { owner, story, text } = draft
  if (!trimmed(text) || owner !== kvdChatStoryOwner()) return
  if (goesAgain(draft)) return void (draft.text = '')
  const talk = chat.state?.conversations?.find((one) => same(kvdQxPrivateOtherKey(one), story.owner))
  if (talk) giveTextBack(talk.id, text)
  else if (!keepFirstWords(story.owner, text)) return
  draft.text = ''
  const place = talk
    ? 'A válaszod a beszélgetésetekben vár, az üzenetmezőben.'
    : 'A válaszod megmaradt: az üzenetmezőben lesz, ha beszélgetést kezdesz vele.'
  void kvdAlert(`${reason}\n${place}`.trim(), { sub: displayName(story.owner) })
}

/** Under its old name it stays one message; written anew from the box it would be two. */
function goesAgain({ text, answer, mayBeIn }: ReplyDraft): boolean {
  if (!mayBeIn || answer?.body !== trimmed(text)) return false
  const isQueued = kvdQxOfflineQueueAdd({ ...answer, conversation_id: mayBeIn }) !== undefined
  if (isQueued) kvdQxScheduleOfflineFlush(0)
  return isQueued
}
