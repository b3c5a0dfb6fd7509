/** What the dialog of the story settings shows of the choices in it. */
import { patchList } from '../../core/list-patch.ts'
import { isFoundBy } from '../../core/names.ts'
import { setText } from '../../core/page.ts'
import {
  audienceOf,
  isChanged,
  lacksMembers,
  membersOf,
  type AudienceChoice,
  type AudienceDraft,
} from './audience-draft.ts'
import { chosenHead, memberRow, mutedRow, nobodyMuted, pageTitles, type SettingsPage } from './audience-markup.ts'
import { namesMembers } from './audience.ts'

/** A story that is being made, one that is shared, or the settings for new ones. */
export type AudiencePurpose = 'compose' | 'edit' | 'settings'

/** The dialog, from its opening until it closes. */
export interface AudienceDialog {
  dialog: HTMLDialogElement
  draft: AudienceDraft
  shown: SettingsPage
  purpose: AudiencePurpose
  owner: string
  onServer: boolean
  /** The shared story. */
  storyId?: string
  /** Gets the choice for a story that is being made. */
  choose?(choice: AudienceChoice): void
}

type Part = 'SettingsBack' | 'AudienceSave' | 'AudienceStatus' | 'Apply' | 'Muted' | 'AudienceMembers'

export const partOf = <T extends HTMLElement = HTMLButtonElement>({ dialog }: AudienceDialog, part: Part): T =>
  dialog.querySelector<T>(`.kvdChatStory${part}`)!

export const searchOf = ({ dialog }: AudienceDialog): HTMLInputElement => dialog.querySelector('.searchField')!

export const say = (open: AudienceDialog, text: string): void => setText(partOf(open, 'AudienceStatus'), text)

export function showPage(open: AudienceDialog, shown: SettingsPage): void {
  open.shown = shown
  setText(open.dialog.querySelector('h2'), pageTitles[shown])
  open.dialog.querySelector('header')!.classList.toggle('is-picker', shown === 'picker')
  for (const piece of open.dialog.querySelectorAll<HTMLElement>('[data-on]')) {
    piece.hidden = !piece.dataset.on!.split(' ').includes(shown)
  }
  paint(open)
}

export function paint(open: AudienceDialog): void {
  const { dialog, draft, purpose, shown } = open
  const isIncomplete = lacksMembers(draft)
  say(open, isIncomplete ? 'Jelölj ki legalább egy tagot.' : '')
  partOf(open, 'AudienceSave').disabled = isIncomplete || (purpose !== 'compose' && !isChanged(draft))
  partOf(open, 'Apply').disabled = isIncomplete
  for (const radio of dialog.querySelectorAll<HTMLInputElement>('[type="radio"]')) {
    radio.checked = radio.value === (radio.name === 'story-audience' ? draft.main : draft.custom)
  }
  dialog.querySelector<HTMLInputElement>('[role="switch"]')!.checked = draft.notificationDot
  if (shown === 'picker') paintMembers(partOf(open, 'AudienceMembers'), draft, searchOf(open).value)
  if (shown === 'muted')
    patchList(partOf(open, 'Muted'), draft.muted.length ? draft.muted.map(mutedRow) : [nobodyMuted])
}

function paintMembers(box: HTMLElement, draft: AudienceDraft, search: string): void {
  const audience = audienceOf(draft)
  box.hidden = !namesMembers(audience)
  if (box.hidden) return
  setText(box.querySelector('legend'), audience === 'except' ? 'Kik elől rejted el?' : 'Kik láthatják?')
  const chosen = new Set(membersOf(draft))
  const others = draft.people.filter((name) => !chosen.has(name) && isFoundBy(search, name))
  const focused = document.activeElement
  patchList(box.querySelector<HTMLElement>('div')!, [
    ...(chosen.size ? [chosenHead] : []),
    ...[...chosen, ...others].map(memberRow),
  ])
  for (const input of box.querySelectorAll('input')) input.checked = chosen.has(input.value)
  // A row that moves to the others loses it.
  if (focused instanceof HTMLElement && box.contains(focused)) focused.focus({ preventScroll: true })
}
