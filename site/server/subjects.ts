/** Every subject of the site, in the order in which their tables are made. */
import type { Subject } from './ground/subject.ts'
import { accounts } from './subjects/accounts.ts'
import { appPush } from './subjects/app-push.ts'
import { conversations } from './subjects/conversations.ts'
import { friends } from './subjects/friends.ts'
import { gifts } from './subjects/gifts.ts'
import { groupMembers } from './subjects/group-members.ts'
import { groups } from './subjects/groups.ts'
import { linkPreviews } from './subjects/link-previews.ts'
import { messageChanges } from './subjects/message-changes.ts'
import { messages } from './subjects/messages.ts'
import { notices } from './subjects/notices.ts'
import { owner } from './subjects/owner.ts'
import { presence } from './subjects/presence.ts'
import { profile } from './subjects/profile.ts'
import { push } from './subjects/push.ts'
import { reactions } from './subjects/reactions.ts'
import { reading } from './subjects/reading.ts'
import { reminders } from './subjects/reminders.ts'
import { sending } from './subjects/sending.ts'
import { sentMedia } from './subjects/sent-media.ts'
import { sos } from './subjects/sos.ts'
import { stickers } from './subjects/stickers.ts'
import { stories } from './subjects/stories.ts'
import { themes } from './subjects/themes.ts'
import { translation } from './subjects/translation.ts'
import { uploads } from './subjects/uploads.ts'
import { visibility } from './subjects/visibility.ts'

export const subjects: Record<string, Subject> = {
  accounts,
  profile,
  friends,
  conversations,
  groups,
  groupMembers,
  messages,
  linkPreviews,
  messageChanges,
  reactions,
  translation,
  reading,
  sending,
  sentMedia,
  uploads,
  stickers,
  stories,
  themes,
  gifts,
  presence,
  visibility,
  push,
  appPush,
  notices,
  reminders,
  owner,
  sos,
}
