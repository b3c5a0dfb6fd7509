/**
 * In which order the faces above the list stand. Whoever is about to press one must not press another, so nobody in sight
 * moves: who has gone keeps their place, and who comes stands behind. The way back to the list puts all in order, and so
 * do the first news after a longer absence, and the first stories of which a device learns at all; a press right after
 * that opens nobody.
 */
import { chat } from '../../core/chat.ts'
import { stretch } from '../../core/clock.ts'
import { nameKey, uniqNames } from '../../core/names.ts'
import { qxPageVisible } from '../../core/page.ts'
import { onDeparture, onReturn } from '../../core/wake.ts'
import { kvdChatStory } from '../../stories/lists/story-model.ts'
import { archivedPeople } from '../ground/list-filters.ts'

/** More of them would hide those who are here. */
const mostGone = 12
const shortAbsenceMs = 60_000
const newsMs = 1500
const aimMs = 400

const shortAbsence = stretch()
const news = stretch()
const aim = stretch()

export function installRailOrder(): void {
  onDeparture((reason) => reason === 'visibility_hidden' && shortAbsence.begin(shortAbsenceMs))
  onReturn((reason) => reason === 'visible' && !shortAbsence.runs() && news.begin(newsMs))
}

/** Somebody may be about to press in it. */
export const isInSight = (rail: HTMLElement): boolean => rail.isConnected && rail.hasChildNodes() && qxPageVisible()

/** Then a finger may meet somebody else than it was meant for. */
export const facesHaveJustMoved = aim.runs

/** `names`: whom the rail shows, in their proper order. */
export function inPlace(rail: HTMLElement, names: string[]): string[] {
  if (!isInSight(rail)) return names
  const shown = Array.from(
    rail.querySelectorAll<HTMLElement>('[data-kvd-presence-name]'),
    ({ dataset }) => dataset.kvdPresenceName!,
  )
  const kept = uniqNames([...shown.filter((name) => names.includes(name) || mayStay(name)), ...names])
  const { isNew, loaded } = kvdChatStory
  const next = news.runs() || (isNew && loaded) || kept.length - names.length > mostGone ? names : kept
  if (shown.some((name, at) => name !== next[at])) aim.begin(aimMs)
  return next
}

/** Not whom the member has put away, or may no longer meet. */
const mayStay = (name: string): boolean =>
  Boolean(chat.state?.admins?.includes(name)) && !archivedPeople().has(nameKey(name))
