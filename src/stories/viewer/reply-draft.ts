/** What a member writes under a story. It outlives the viewer, which may go on or close before it is sent. */
import { giveTextBack } from '../../composer/box/drafts.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxPrivateOtherKey } from '../../core/model/conversations.ts'
import { same } from '../../core/names.ts'
import { trimmed } from '../../core/text.ts'
import type { Story } from '../lists/story-model.ts'
import { kvdChatStoryVisible } from '../lists/visible-stories.ts'
import type { StoryAnswer } from '../reactions/story-answers.ts'

interface ReplyDraft {
  text: string
  /** What was tried to send of it. */
  answer?: StoryAnswer
}

/** By member and story. */
const drafts = new Map<string, ReplyDraft>()

export function draftFor(owner: string, { id }: Story): ReplyDraft {
  const key = `${owner} ${id}`
  const draft = drafts.get(key) ?? { text: '' }
  drafts.set(key, draft)
  return draft
}

/** Nobody can answer a story that is gone: the words wait in the conversation with its author. */
export function rescueDraft(draft: ReplyDraft, story: Story): void {
  if (!trimmed(draft.text) || kvdChatStoryVisible().some(({ id }) => id === story.id)) return
  const talk = chat.state?.conversations?.find((one) => same(kvdQxPrivateOtherKey(one), story.owner))
  if (!talk) return
  giveTextBack(talk.id, draft.text)
  draft.text = ''
}
