/**
 * What the server says about the themes of conversations: in every new state, in the probes of the open one, and when
 * asked about one of which neither has told.
 */
import { chat } from '../core/chat.ts'
import { sinceMs } from '../core/clock.ts'
import type { ApiResult, Conversation, State } from '../core/records.ts'
import { num } from '../core/text.ts'
import { api } from '../core/wire/transport.ts'
import {
  kvdQxThemeCacheGetV239,
  kvdQxThemeCacheSetV239,
  kvdQxThemeClearLocalChoiceGuardV287,
  kvdQxThemeShouldIgnoreFetchedV287,
  wasChosenSince,
} from './theme-choice.ts'
import { kvdQxLibraryNoteRevision, kvdQxThemeNormV238, themeLibrary } from './theme-library.ts'
import { kvdQxApplyConversationThemeV238, kvdQxThemeCanUseV238 } from './theme-paint.ts'

type Told = Pick<
  Conversation,
  'conversation_theme' | 'conversation_theme_updated_at' | 'conversation_theme_denied' | 'theme_library_revision'
>

const betweenQuestionsMs = 4500
const afterOpeningMs = 160

/** Conversations of which the server has told since the page was loaded. */
const told = new Set<number>()

function take(conversation: number, answer: Told, emptyCounts = false): void {
  kvdQxLibraryNoteRevision(answer.theme_library_revision)
  if (answer.conversation_theme === undefined) return
  told.add(conversation)
  const changedAt = num(answer.conversation_theme_updated_at)
  const isDenied = answer.conversation_theme_denied === 1
  const key = isDenied ? '' : kvdQxThemeNormV238(answer.conversation_theme)
  if (isDenied) kvdQxThemeClearLocalChoiceGuardV287(conversation)
  // An empty theme that was never changed says nothing against the one that the device has kept.
  else if (!key && !changedAt && !emptyCounts) return
  else if (kvdQxThemeShouldIgnoreFetchedV287(conversation, key, changedAt)) return
  kvdQxThemeCacheSetV239(conversation, key)
}

export function takeThemesOfState({ conversations }: State): void {
  for (const conversation of conversations) take(conversation.id, conversation)
  void kvdQxApplyConversationThemeV238()
  if (!chat.qxOpeningConv) void kvdQxThemeFetchV238()
}

/** For every probe of the open conversation. */
export function kvdQxLibraryApplyProbe(answer: ApiResult): void {
  const conversation = num(answer.conversation_id)
  const isOutdated = num(answer.theme_library_revision) < themeLibrary.kvdQxLibraryRevision
  if (conversation !== chat.current || isOutdated) return
  take(conversation, answer as Told, true)
  void kvdQxApplyConversationThemeV238()
}

/** For an opened conversation whose rows are on screen. */
export function kvdQxThemeOnConversationOpenV238(conversation: number): void {
  void kvdQxApplyConversationThemeV238()
  setTimeout(() => conversation === chat.current && void kvdQxThemeFetchV238(true), afterOpeningMs)
}

let isAsking = false
let askedAt = 0

/** Asks for the open conversation's theme where nobody has told: the state leaves out what was begun a moment ago. */
async function kvdQxThemeFetchV238(force = false): Promise<void> {
  const { current: conversation } = chat
  if (!kvdQxThemeCanUseV238() || told.has(conversation) || kvdQxThemeCacheGetV239(conversation)) return
  if (isAsking || (!force && sinceMs(askedAt) < betweenQuestionsMs)) return
  isAsking = true
  askedAt = Date.now()
  const answer = await api<Told>('conversation_theme_get', { conversation_id: conversation })
  isAsking = false
  if (!answer.ok || conversation !== chat.current || wasChosenSince(conversation, askedAt)) return
  take(conversation, answer)
  void kvdQxApplyConversationThemeV238()
}
