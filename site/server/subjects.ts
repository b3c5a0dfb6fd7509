/** Every subject of the site, in the order in which their tables are made. */
import type { Subject } from './subject.ts'
import { accounts } from './subjects/accounts.ts'
import { conversations } from './subjects/conversations.ts'
import { friends } from './subjects/friends.ts'
import { groupMembers } from './subjects/group-members.ts'
import { groups } from './subjects/groups.ts'
import { linkPreviews } from './subjects/link-previews.ts'
import { messageChanges } from './subjects/message-changes.ts'
import { messages } from './subjects/messages.ts'
import { presence } from './subjects/presence.ts'
import { reactions } from './subjects/reactions.ts'
import { reading } from './subjects/reading.ts'
import { sending } from './subjects/sending.ts'
import { sentMedia } from './subjects/sent-media.ts'
import { uploads } from './subjects/uploads.ts'
import { visibility } from './subjects/visibility.ts'

export const subjects: Record<string, Subject> = {
  accounts,
  friends,
  conversations,
  groups,
  groupMembers,
  messages,
  linkPreviews,
  messageChanges,
  reactions,
  reading,
  sending,
  sentMedia,
  uploads,
  presence,
  visibility,
}
