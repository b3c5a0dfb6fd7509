/** The strip above the list: who is here now. */
import { avatarHtml } from '../core/avatars.ts'
import { chat, me } from '../core/chat.ts'
import { displayName, prof, same } from '../core/names.ts'
import { kvdQxIsDefinitelyOfflineV537 } from '../core/network.ts'
import { isOnlineName } from '../core/presence.ts'
import { html, trimmed, type Markup } from '../core/text.ts'
import { patchList } from './list-patch.ts'

/** The empty block that stands first in the list. */
export const homeTop = html`<div class="kvdQxHomeTop"><div class="kvdQxHomeStories"></div></div>`

/** Answers whether anything changed. */
export function paintOnlineStrip(list: HTMLElement): boolean {
  const strip = list.querySelector<HTMLElement>('.kvdQxHomeTop > .kvdQxHomeStories')
  if (!strip) return false
  // Mostly somebody is here: their place is kept until the server tells, so that no row moves under a finger.
  strip.classList.toggle('is-awaited', Boolean(chat.state?._offline_cached) && !kvdQxIsDefinitelyOfflineV537())
  const people = kvdQxHomeTopAvailableAdmins(chat.state?.admins ?? [])
  return patchList(
    strip,
    people.map((name) => ({
      key: name.toLowerCase(),
      signature: `${displayName(name)}|${prof(name)?.avatar ?? ''}`,
      markup: () => person(name),
    })),
  )
}

const person = (name: string): Markup =>
  html`<button type="button" class="kvdQxHomeStoryBtn is-online is-available-only" data-kvd-presence-name="${name}">
    <span class="kvdQxHomeStoryAvatar">${avatarHtml(name, 'is-online-ring', '', true)}</span
    ><span class="kvdQxHomeStoryName">${displayName(name) || 'Tag'}</span>
  </button>`

/** Of these members, those who are here; whom the member put into the archive stays out of sight here too. */
export function kvdQxHomeTopAvailableAdmins(names: readonly string[]): string[] {
  const left = archivedPeople()
  return names.map(trimmed).filter((name) => {
    const key = name.toLowerCase()
    if (!name || left.has(key) || same(name, me()) || !isOnlineName(name)) return false
    left.add(key)
    return true
  })
}

function archivedPeople(): Set<string> {
  const people = new Set<string>()
  for (const { type, my_archived, members } of chat.state?.conversations ?? []) {
    if (type === 'private' && my_archived) for (const name of members ?? []) people.add(trimmed(name).toLowerCase())
  }
  return people
}
