/**
 * Reactions are tapped faster than messages can be sent: taps in a row go out together, in the background, and a passing
 * trouble doesn't cost them.
 */
import { chat } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import { guardAsync } from '../../core/guard.ts'
import type { ApiResult } from '../../core/records.ts'
import type { Story } from '../lists/story-model.ts'
import { refusalText, storyNonce, type StoryAnswer } from './story-answers.ts'
import { kvdChatStoryReactions, type StoryReaction } from './story-reactions.ts'

/** A message takes no more. */
const batchLimit = 64
/** They leave when the finger rests, or so long after the first of them. */
const restMs = 180
const longestMs = 480
const attempts = 3
const backOffMs = 360

const passing = [
  'fetch_failed',
  'server_timeout',
  'bad_json',
  'server_error',
  'write_failed',
  'story_reply_unavailable',
  'story_reactions_unavailable',
  'friends_unavailable',
]

interface Sending {
  story: Story
  owner: string
  send(answer: StoryAnswer): Promise<ApiResult>
  /** The same member is still signed in: nobody else may send what waits. */
  isSignedIn(): boolean
  tell(text: string): void
}

interface ReactionSending {
  add(key: StoryReaction): void
  /** At once, instead of waiting for more. */
  flush(): void
}

export function reactionSending({ story, owner, send, isSignedIn, tell }: Sending): ReactionSending {
  const isBatched = Number(chat.state?.story_reaction_batch_supported) === 1
  const isTagged = isBatched || Number(chat.state?.story_reactions_supported) === 1
  const waiting: StoryReaction[] = []
  let firstAt = 0
  let timer = 0
  let isSending = false

  function add(key: StoryReaction): void {
    waiting.push(key)
    // What runs takes it along.
    if (isSending) return
    if (waiting.length === 1) firstAt = performance.now()
    clearTimeout(timer)
    if (waiting.length >= batchLimit) return flush()
    timer = window.setTimeout(flush, Math.min(restMs, Math.max(0, firstAt + longestMs - performance.now())))
  }

  function flush(): void {
    clearTimeout(timer)
    if (!isSending && waiting.length) void sendAll()
  }

  async function sendAll(): Promise<void> {
    isSending = true
    await guardAsync(sendWaiting)
    waiting.length = 0
    isSending = false
  }

  async function sendWaiting(): Promise<void> {
    let hasFailed = false
    while (waiting.length && isSignedIn()) {
      const result = await sendInTime(answerFor(waiting.splice(0, isBatched ? batchLimit : 1)))
      if (!isSignedIn()) return
      if (!result.ok) {
        hasFailed = true
        tell(refusalText(result, 'reakció'))
        if (!isPassing(result)) return
      } else if (!waiting.length && !hasFailed) tell('Reakció elküldve.')
    }
  }

  function answerFor(keys: StoryReaction[]): StoryAnswer {
    const codes = keys.map((key) => kvdChatStoryReactions[key][2])
    const [, emoji, code] = kvdChatStoryReactions[keys[0]!]
    return {
      body: emoji,
      client_nonce: storyNonce(story, isTagged ? code : ''),
      ...(isBatched && { story_reaction_codes: codes, story_reaction_owner: owner }),
    }
  }

  async function sendInTime(answer: StoryAnswer): Promise<ApiResult> {
    for (let attempt = 1; ; attempt++) {
      const result = await send(answer)
      if (result.ok || !isPassing(result) || attempt === attempts) return result
      await wait(backOffMs * attempt)
      if (!isSignedIn()) return result
    }
  }

  return { add, flush }
}

const isPassing = ({ err }: ApiResult): boolean => passing.includes(err ?? '')
