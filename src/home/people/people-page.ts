/**
 * The members, who of them is here, and what can be done about a friendship with them. This draws the page;
 * people-presses.ts answers its buttons.
 */
import { chat, me } from '../../core/chat.ts'
import { patchList, type ListItem } from '../../core/list-patch.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { kvdChatFriendsEnabled, kvdChatFriendStatus, type FriendRelation } from '../../core/model/friend-gate.ts'
import { lastAvailableShortLabel } from '../../core/model/presence.ts'
import { displayName, nameKey, prof } from '../../core/names.ts'
import { html, type Markup } from '../../core/text.ts'
import { ringClass, storyAuthors } from '../../stories/lists/story-authors.ts'
import { kvdChatStory } from '../../stories/lists/story-model.ts'
import { kvdChatStoryOwn } from '../../stories/lists/visible-stories.ts'
import { kvdChatHome } from '../ground/home-state.ts'
import { kvdChatHomeStoryStrip, kvdQxHomeTopAvailableAdmins } from '../rail/story-rail.ts'
import { kvdChatHomeDirectory } from './directory.ts'
import { friendButton } from './friends.ts'

export function kvdChatHomePeople(view: HTMLElement): void {
  const directory = kvdChatHomeDirectory()
  const here = new Set(kvdQxHomeTopAvailableAdmins(directory))
  const listed = directory.filter((name) => kvdChatHome.peopleFilter === 'all' || here.has(name) || isAsked(name))
  const authors = storyAuthors()
  const people = listed.map((name) => personItem(name, here.has(name), ringClass(authors.get(nameKey(name)))))
  patchList(view, [
    ...(me() ? [stories, ...storyStatus()] : []),
    filters(here.size),
    ...friendLists(),
    ...(people.length ? people : [nobody()]),
  ])
  const rail = view.querySelector<HTMLElement>('.kvdQxHomeStories')
  if (rail) kvdChatHomeStoryStrip(rail, true)
}

/** Filled afterwards. */
const stories: ListItem = {
  key: 'stories',
  signature: '',
  markup: () => html`<div class="kvdQxHomeStories" role="group" aria-label="Mások történetei"></div>`,
}

/** Whoever has a story sees by it that all went well. */
function storyStatus(): ListItem[] {
  const { status } = kvdChatStory
  if (!status || kvdChatStoryOwn()) return []
  return [
    {
      key: 'status',
      signature: status,
      markup: () => html`<div class="kvdChatStoryStatus" role="status">${status}</div>`,
    },
  ]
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

function personItem(name: string, isHere: boolean, ring: string): ListItem {
  const relation = kvdChatFriendsEnabled() ? kvdChatFriendStatus(name) : 'none'
  const label = displayName(name)
  const presence = isHere ? 'Aktív most' : lastAvailableShortLabel(name)
  return {
    key: `person:${nameKey(name)}`,
    signature: `${label}|${prof(name)?.avatar ?? ''}|${isHere}|${presence}|${relation}|${ring}`,
    markup: () => personRow(name, { label, presence, isHere, relation, ring }),
  }
}

interface Person {
  label: string
  presence: string
  isHere: boolean
  relation: FriendRelation
  /** Of the member's stories. */
  ring: string
}

/** Only with a friend a conversation can begin, so only a friend's row is a button. */
function personRow(name: string, { label, presence, isHere, relation, ring }: Person): Markup {
  const contact = html`${avatarHtml(name, isHere ? 'is-online-ring' : '', '', true)}<span class="kvdChatPersonCopy"
      ><span class="kvdChatPersonName oneLine">${label}</span>${
        presence && html`<span class="kvdChatPersonPresence oneLine">${presence}</span>`
      }</span
    >`
  return html`<div class="kvdChatPersonRow" data-peer="${name}">
    ${
      relation === 'accepted'
        ? html`<button type="button" class="kvdChatPersonContact ${ring}">${contact}</button>`
        : html`<div class="kvdChatPersonContact ${ring}">${contact}</div>`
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
