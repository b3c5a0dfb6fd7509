/** Who may see a story: the choices, their names, and the people who can be chosen. */
import { chat, me } from '../../core/chat.ts'
import { displayName, same, uniqNames } from '../../core/names.ts'
import { knownAudience, type StoryAudience } from '../lists/story-model.ts'

export const kvdChatStoryAudienceLabels: Readonly<Record<StoryAudience, string>> = {
  all: 'Nyilvános',
  friends: 'Csak ismerősök',
  only: 'Kijelölt tagok',
  except: 'Elrejtés kijelölt tagok elől',
  private: 'Csak én',
}

/** Those whose chosen members count. */
export const namesMembers = (audience: StoryAudience): audience is 'only' | 'except' =>
  audience === 'only' || audience === 'except'

/** "Kijelölt tagok · Bence, Réka" */
export function kvdChatStoryAudienceText({ audience, members }: { audience: string; members?: string[] }): string {
  const names = Array.isArray(members) && members.length ? ` · ${members.map(displayName).join(', ')}` : ''
  return kvdChatStoryAudienceLabels[knownAudience(audience)] + names
}

export function kvdChatStoryAudiencePeople(onServer: boolean): string[] {
  const { stories_people: people, admins } = chat.state ?? {}
  const names = onServer && Array.isArray(people) ? people : (admins ?? [])
  return uniqNames(names).filter((name) => !same(name, me()))
}
