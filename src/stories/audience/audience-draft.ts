/** What a member is choosing in the story settings, until it is saved: who sees stories, and what is muted. */
import { displayName, same } from '../../core/names.ts'
import { knownAudience, type StoryAudience } from '../lists/story-model.ts'
import { kvdChatStoryAudiencePeople, namesMembers } from './audience.ts'

export interface AudienceChoice {
  audience: StoryAudience
  members: string[]
}

type MainChoice = 'all' | 'friends' | 'custom'
type CustomChoice = Exclude<StoryAudience, 'all' | 'friends'>

/** All that the picker can change, so that leaving it can take it back. */
interface Choices {
  main: MainChoice
  custom: CustomChoice
  picked: Record<'only' | 'except', ReadonlySet<string>>
}

interface Notices {
  muted: readonly string[]
  notificationDot: boolean
}

export interface AudienceDraft extends Choices, Notices {
  /** Who can be picked, in order. */
  people: readonly string[]
  /** What it was, in the words of the record. */
  before: Notices & { choice: AudienceChoice }
  /** Kept while the picker is open. */
  kept?: Choices
}

export function newDraft(record: AudienceChoice, notices: Notices, onServer: boolean): AudienceDraft {
  const { muted, notificationDot } = notices
  const audience = knownAudience(record.audience)
  const people = kvdChatStoryAudiencePeople(onServer).toSorted((one, other) =>
    displayName(one).localeCompare(displayName(other), 'hu'),
  )
  const members = people.filter((name) => record.members.some((member) => same(member, name)))
  const isMain = audience === 'all' || audience === 'friends'
  return {
    people,
    main: isMain ? audience : 'custom',
    custom: isMain ? 'private' : audience,
    picked: {
      only: new Set(audience === 'only' ? members : []),
      except: new Set(audience === 'except' ? members : []),
    },
    muted,
    notificationDot,
    before: { choice: { audience, members: record.members }, muted, notificationDot },
  }
}

export const audienceOf = ({ main, custom }: Choices): StoryAudience => (main === 'custom' ? custom : main)

export function membersOf(draft: AudienceDraft): string[] {
  const audience = audienceOf(draft)
  return namesMembers(audience) ? draft.people.filter((name) => draft.picked[audience].has(name)) : []
}

export const choiceOf = (draft: AudienceDraft): AudienceChoice => ({
  audience: audienceOf(draft),
  members: membersOf(draft),
})

export const lacksMembers = (draft: AudienceDraft): boolean =>
  namesMembers(audienceOf(draft)) && !membersOf(draft).length

export function visibilityChanged(draft: AudienceDraft): boolean {
  const { audience, members } = draft.before.choice
  const names = (list: readonly string[]) => list.toSorted().join('\n')
  return audienceOf(draft) !== audience || names(membersOf(draft)) !== names(members)
}

export const isChanged = (draft: AudienceDraft): boolean =>
  visibilityChanged(draft) ||
  draft.notificationDot !== draft.before.notificationDot ||
  draft.muted.length !== draft.before.muted.length

/** Picks or drops a member of the audience that is chosen. */
export function pick(draft: AudienceDraft, name: string, isPicked: boolean): void {
  const members = membersOf(draft).filter((member) => member !== name)
  setMembers(draft, isPicked ? [...members, name] : members)
}

export function setMembers(draft: AudienceDraft, members: readonly string[]): void {
  const audience = audienceOf(draft)
  if (namesMembers(audience)) draft.picked = { ...draft.picked, [audience]: new Set(members) }
}

/** Whoever goes there wants to choose somebody. */
export function beginPicking(draft: AudienceDraft): void {
  const { main, custom, picked } = draft
  draft.kept = { main, custom, picked }
  draft.main = 'custom'
  if (custom === 'private') draft.custom = 'only'
}

export function endPicking(draft: AudienceDraft, keep: boolean): void {
  if (!keep) Object.assign(draft, draft.kept)
  draft.kept = undefined
}
