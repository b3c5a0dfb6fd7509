/**
 * Answers to a story are ordinary messages: they go into the private conversation with its author, and their nonce names
 * the story. A nonce stays with its message through every attempt, so the server stores it once.
 */
import { kvdQxMessageSourceDevice } from '../../core/device/source-device.ts'
import { same } from '../../core/names.ts'
import type { ApiResult } from '../../core/records.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdChatStoryId, type Story } from '../lists/story-model.ts'

export interface StoryAnswer {
  body: string
  client_nonce: string
  story_reaction_codes?: string[]
  story_reaction_owner?: string
}

/** A reaction's own says which one it is, where the server reads that. */
export function storyNonce({ kind, id }: Story, reactionCode = ''): string {
  const tag = reactionCode && `r${reactionCode}.`
  return `story.${kind}.${id}.${tag}${kvdChatStoryId().slice(tag.length)}`
}

interface PrivateConversation {
  conversation_id: number
  my_can_write: number
  target: string
  members: string[]
}

/**
 * Sends to a story's author, for as long as the same member is signed in. The conversation is asked for once; after a
 * failure the next answer asks again. What was sent there names it, whatever came of it.
 */
export function answersTo(
  story: Story,
  owner: string,
  isSignedIn: () => boolean,
): (answer: StoryAnswer) => Promise<ApiResult> {
  let conversation: Promise<ApiResult> | undefined

  async function openConversation(): Promise<ApiResult> {
    const answer = await api<PrivateConversation>('create_private', { target: story.owner })
    if (answer.ok && isOurs(answer)) return answer
    conversation = undefined
    return answer.ok ? { ok: false, err: 'forbidden' } : answer
  }

  const isOurs = ({ conversation_id, my_can_write, target, members }: Partial<PrivateConversation>): boolean =>
    Number(my_can_write) === 1 &&
    same(target, story.owner) &&
    Number.isSafeInteger(Number(conversation_id)) &&
    Number(conversation_id) >= 1 &&
    Array.isArray(members) &&
    members.some((name) => same(name, owner))

  return async (answer) => {
    const opened = await (conversation ??= openConversation())
    if (!opened.ok) return opened
    if (!isSignedIn()) return { ok: false }
    const conversation_id = Number(opened.conversation_id)
    const result = await api('send', { conversation_id, ...answer, source_device: kvdQxMessageSourceDevice() })
    // Taken already, and deleted since: it doesn't come back.
    return { conversation_id, ...result, ok: result.ok && !result.duplicate_deleted }
  }
}

const refusals: Record<string, string> = {
  story_not_found: 'Ez a történet már nem érhető el.',
  friendship_required: 'A válaszhoz előbb vissza kell igazolni az ismerősjelölést.',
  forbidden: 'Erre a történetre már nem válaszolhatsz.',
  hidden_unavailable: 'Erre a történetre már nem válaszolhatsz.',
  bad_target: 'Erre a történetre már nem válaszolhatsz.',
}

export const refusalText = ({ err }: ApiResult, what: 'válasz' | 'reakció'): string =>
  refusals[err ?? ''] ?? `A ${what} nem küldhető el. Próbáld újra.`
