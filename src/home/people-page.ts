/**
 * The members, who of them is here, and what can be done about a friendship with them. This draws the page;
 * people-presses.ts answers its buttons.
 */
import { avatarHtml } from '../core/avatars.ts'
import { chat } from '../core/chat.ts'
import { kvdChatFriendsEnabled, kvdChatFriendStatus, type FriendRelation } from '../core/friend-gate.ts'
import { displayName, prof } from '../core/names.ts'
import { lastAvailableShortLabel } from '../core/presence.ts'
import { html, type Markup } from '../core/text.ts'
import { kvdChatHomeDirectory } from './directory.ts'
import { friendButton } from './friends.ts'
import { kvdChatHome } from './home-state.ts'
import { keepFocus } from './keep-focus.ts'
import { patchList, type ListItem } from './list-patch.ts'
import { kvdQxHomeTopAvailableAdmins } from './online-strip.ts'

export function kvdChatHomePeople(view: HTMLElement): void {
  const directory = kvdChatHomeDirectory()
  const here = new Set(kvdQxHomeTopAvailableAdmins(directory))
  const listed = directory.filter((name) => kvdChatHome.peopleFilter === 'all' || here.has(name) || isAsked(name))
  const people = listed.map((name) => personItem(name, here.has(name)))
  keepFocus(view, () =>
    patchList(view, [filters(here.size), ...friendLists(), ...(people.length ? people : [nobody()])]),
  )
}

/** One of the two waits for the other's answer. */
const isAsked = (name: string): boolean =>
  kvdChatFriendsEnabled() && ['incoming', 'outgoing'].includes(kvdChatFriendStatus(name))

function filters(here: number): ListItem {
  const { peopleFilter } = kvdChatHome
  const button = (filter: typeof peopleFilter, label: string): Markup =>
    html`<button
      type="button"
      class="kvdChatPeopleFilter"
      data-chat-filter="${filter}"
      aria-pressed="${String(filter === peopleFilter)}"
    >
      ${label}
    </button>`
  return {
    key: 'filters',
    signature: `${peopleFilter}|${here}`,
    markup: () =>
      html`<div class="kvdChatPeopleFilters" role="group" aria-label="Emberek szűrése">
        ${button('active', `${here} aktív`)}${button('all', 'Összes')}
      </div>`,
  }
}

/** The ways to the requests that wait for an answer. */
function friendLists(): ListItem[] {
  if (!kvdChatFriendsEnabled()) return []
  const received = Object.values(chat.state?.friendships ?? {}).filter((relation) => relation === 'incoming').length
  const button = (list: string, label: string): Markup =>
    html`<button type="button" class="kvdChatFriendRequests" aria-haspopup="dialog" data-friend-list="${list}">
      ${label}
    </button>`
  return [
    {
      key: 'requests',
      signature: String(received),
      markup: () =>
        html`<div class="kvdChatFriendRequestActions">
          ${button('received', received ? `Ismerősnek jelölések · ${received}` : 'Ismerősnek jelölések')}${button(
            'sent',
            'Küldött',
          )}
        </div>`,
    },
  ]
}

function nobody(): ListItem {
  const text = kvdChatHome.peopleFilter === 'active' ? 'Most nincs aktív tag.' : 'Nincsenek megjeleníthető tagok.'
  return { key: 'nobody', signature: text, markup: () => html`<p class="kvdChatHomeEmpty">${text}</p>` }
}

function personItem(name: string, isHere: boolean): ListItem {
  const relation = kvdChatFriendsEnabled() ? kvdChatFriendStatus(name) : 'none'
  const label = displayName(name)
  const presence = isHere ? 'Aktív most' : lastAvailableShortLabel(name)
  return {
    key: `person:${name.toLowerCase()}`,
    signature: `${label}|${prof(name)?.avatar ?? ''}|${isHere}|${presence}|${relation}`,
    markup: () => personRow(name, { label, presence, isHere, relation }),
  }
}

interface Person {
  label: string
  presence: string
  isHere: boolean
  relation: FriendRelation
}

/** Only with a friend a conversation can begin, so only a friend's row is a button. */
function personRow(name: string, { label, presence, isHere, relation }: Person): Markup {
  const contact = html`${avatarHtml(name, isHere ? 'is-online-ring' : '', '', true)}<span class="kvdChatPersonCopy"
      ><span class="kvdChatPersonName">${label}</span>${
        presence && html`<span class="kvdChatPersonPresence">${presence}</span>`
      }</span
    >`
  return html`<div class="kvdChatPersonRow" data-peer="${name}">
    ${
      relation === 'accepted'
        ? html`<button type="button" class="kvdChatPersonContact">${contact}</button>`
        : html`<div class="kvdChatPersonContact">${contact}</div>`
    }${kvdChatFriendPersonAction(name, relation)}
    <div class="kvdChatFriendFeedback" role="status"></div>
  </div>`
}

/** What the member can do next about the friendship. */
function kvdChatFriendPersonAction(name: string, relation: FriendRelation): Markup {
  if (relation === 'accepted') {
    return html`<button
      type="button"
      class="kvdChatPersonAction is-status kvdChatFriendManage"
      aria-haspopup="dialog"
      data-peer="${name}"
      title="Hosszú nyomás / jobb klikk: menü"
    >
      Ismerős
    </button>`
  }
  if (relation === 'incoming') {
    return html`<div class="kvdChatFriendInlineActions">
      ${friendButton('accept', 'kvdChatPersonAction')}${friendButton('decline', 'kvdChatPersonAction is-secondary')}
    </div>`
  }
  return friendButton(relation === 'outgoing' ? 'cancel' : 'request', 'kvdChatPersonAction')
}
