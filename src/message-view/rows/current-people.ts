/**
 * Members change their names and pictures while their messages are on screen. Rows are not drawn again for that: only
 * what shows the person is, where it has become another.
 */
import { chat } from '../../core/chat.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { displayName } from '../../core/names.ts'
import { setText } from '../../core/page.ts'
import type { SeenMark, State } from '../../core/records.ts'
import { build, isAlike } from '../../core/text.ts'
import { kvdQxDeliveryRenderStatusV1 } from '../status/delivery-receipts.ts'
import { updateSeen } from '../status/seen-avatars.ts'
import { whoAnswers } from './quotes.ts'
import { kvdQxRowStatusMessageIdV752, messageRows, type MessageRow } from './row-lookup.ts'
import { tellFacesShown } from './runs.ts'

/** For every new state, and for rows that were away while states came. They show people as `before` knew them. */
export function showCurrentPeople(before: State | null): void {
  if (isAlike(peopleIn(before), peopleIn(chat.state))) return
  const people = new Map<string, Person>()
  const seen: Record<string, readonly SeenMark[]> = {}
  for (const row of messageRows()) {
    const sender = row.getAttribute('data-sender') ?? ''
    const person = people.get(sender) ?? describe(sender)
    people.set(sender, person)
    if (row.getAttribute('data-mine') === '0') showSender(row, person)
    showWhoAnswers(row, sender)
    kvdQxDeliveryRenderStatusV1(row)
    const id = kvdQxRowStatusMessageIdV752(row, 'seen')
    const marks = chat.msgStore.get(String(id))?.seen
    if (marks?.length) seen[id] = marks
  }
  updateSeen(seen)
}

const peopleIn = (state: State | null): unknown[] => [
  state?.profiles,
  state?.display_names,
  state?.name_aliases,
  state?.me_display_name,
]

interface Person {
  name: string
  face: HTMLElement
}

const describe = (account: string): Person => ({ name: displayName(account), face: build(avatarHtml(account)) })

function showSender(row: MessageRow, { name, face }: Person): void {
  const old = row.querySelector<HTMLElement>('.kvdPelorixMsgInner > .kvdPelorixAvatar')
  if (old && (old.title !== face.title || old.dataset.kvdAvatarKey !== face.dataset.kvdAvatarKey)) {
    old.replaceWith(face.cloneNode(true))
    tellFacesShown([row])
  }
  setText(row.querySelector('.kvdPelorixMeta > span'), name)
}

function showWhoAnswers(row: MessageRow, sender: string): void {
  const quoted = row.querySelector('.kvdPelorixReplyQuote')?.getAttribute('data-reply-sender')
  if (quoted) setText(row.querySelector('.kvdPelorixReplyInfo'), whoAnswers(sender, quoted))
}
