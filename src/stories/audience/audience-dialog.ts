/**
 * The story settings: who sees stories, whose are muted, and whether a dot tells of new ones. The same dialog chooses
 * the audience of a story that is being made, and changes that of one that is shared already.
 */
import { doors } from '../../core/later.ts'
import { same } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import { kvdChatStoryConfirm } from '../lists/story-confirm.ts'
import { kvdChatStory, kvdChatStoryOnServer, kvdChatStoryOwner } from '../lists/story-model.ts'
import { kvdChatStoryPreferences } from '../lists/story-preferences.ts'
import {
  audienceOf,
  beginPicking,
  endPicking,
  membersOf,
  newDraft,
  pick,
  setMembers,
  type AudienceChoice,
  type AudienceDraft,
} from './audience-draft.ts'
import { buildAudienceDialog } from './audience-markup.ts'
import { saveAudience } from './audience-saving.ts'
import { paint, partOf, searchOf, showPage, type AudienceDialog, type AudiencePurpose } from './audience-view.ts'

/**
 * Puts the opener into `doors`, where callers find it without importing this module.
 */
export function installStorySettings(): void {
  doors.kvdChatStoryOpenSettings = kvdChatStoryOpenSettings
}

/**
 * Opens with the saved preferences as the record. It passes neither a story `id` nor `choose`, so
 * nothing here ties the choice to a single story.
 */
export function kvdChatStoryOpenSettings(): void {
  const { audience, members } = kvdChatStoryPreferences()
  kvdChatStoryChooseAudience({ owner: kvdChatStoryOwner(), audience, members }, 'settings')
}

/** `choose` gets the choice for a story that is being made. */
export function kvdChatStoryChooseAudience(
  record: AudienceChoice & { owner: string; id?: string },
  purpose: AudiencePurpose,
  choose?: AudienceDialog['choose'],
): void {
  const { owner, id: storyId } = record
  // Nothing opens over an editor that is still open, nor for an owner who is empty or no longer
  // the current one.
  if (kvdChatStory.editor?.open || !owner || owner !== kvdChatStoryOwner()) return
  const onServer = kvdChatStoryOnServer()
  const dialog = buildAudienceDialog()
  const draft = newDraft(record, kvdChatStoryPreferences(), onServer)
  // Every handler below works on this one object: `shown` tells which page is up, `draft` holds
  // what is chosen so far.
  const open: AudienceDialog = { dialog, draft, shown: 'settings', purpose, owner, onServer, storyId, choose }
  dialog.addEventListener('click', ({ target }) => press(open, target as Element))
  dialog.addEventListener('change', ({ target }) => change(open, target as HTMLInputElement))
  searchOf(open).addEventListener('input', () => paint(open))
  // Escape goes back one page where it can. `goBack` answers true then, and also while saving, and
  // the dialog stays; on the settings page at rest it answers false and the dialog closes.
  dialog.addEventListener('cancel', (event) => goBack(open) && event.preventDefault())
  // The close event comes a little after the closing, when another editor may already be
  // registered, so only this dialog's own entry is cleared.
  dialog.addEventListener('close', () => {
    dialog.remove()
    if (kvdChatStory.editor === dialog) kvdChatStory.editor = null
  })
  showPage(open, 'settings')
  // Must come before `showModal`, which throws for a dialog that is not in the document.
  page.panel.append(dialog)
  kvdChatStory.editor = dialog
  dialog.showModal()
}

/**
 * What a click does, by selector. The first match in this order wins, and a button that matches
 * none does nothing.
 */
const presses: Record<string, (open: AudienceDialog, button: HTMLElement) => void> = {
  '.kvdChatStorySettingsBack': (open) => goBack(open) || open.dialog.close(),
  '.kvdChatStoryAudienceSave': (open) => void saveAudience(open),
  '.kvdChatStoryApply': (open) => void applyPicked(open),
  '.kvdChatStoryOpenMuted': (open) => showPage(open, 'muted'),
  // Also when it was chosen already.
  '[value="custom"]': openPicker,
  '.kvdChatStoryFind'(open) {
    // Switches the search on or off. Either way the field is emptied, and a value set from code
    // fires no input event, so the list is painted here.
    showSearch(open, Boolean(searchOf(open).hidden))
    paint(open)
  },
  '.kvdChatStoryClear'(open) {
    setMembers(open.draft, [])
    paint(open)
  },
  '[data-muted]'(open, { dataset }) {
    // Needs a new array: `draft.before.muted` starts as the same one, and `isChanged` compares
    // their lengths.
    open.draft.muted = open.draft.muted.filter((name) => !same(name, dataset.muted))
    paint(open)
  },
}

function press(open: AudienceDialog, target: Element): void {
  const button = target.closest<HTMLElement>('button, input')
  if (button) Object.entries(presses).find(([kind]) => button.matches(kind))?.[1](open, button)
}

/**
 * The switch is a checkbox too, so its role is asked before the type; otherwise it would be picked
 * as a member. The values of the radio buttons go into the draft unchecked.
 */
function change(open: AudienceDialog, { name, value, checked, role, type }: HTMLInputElement): void {
  const { draft } = open
  if (name === 'story-audience') draft.main = value as AudienceDraft['main']
  else if (name === 'story-custom') draft.custom = value as AudienceDraft['custom']
  else if (role === 'switch') draft.notificationDot = checked
  else if (type === 'checkbox') pick(draft, value, checked)
  paint(open)
}

/** One step back inside the dialog. False when there is none. */
function goBack(open: AudienceDialog): boolean {
  // The disabled back button is the sign that a save is running.
  const isSaving = partOf(open, 'SettingsBack').disabled
  if (open.shown === 'picker') leavePicker(open, false)
  else if (open.shown === 'muted' && !isSaving) showPage(open, 'settings')
  else return isSaving
  return true
}

/**
 * The click comes before the change event of the same radio button, so `beginPicking` still sees
 * the former choice. With 'friends' chosen, pressing 'custom' keeps 'friends', and going back
 * restores it.
 */
function openPicker(open: AudienceDialog): void {
  beginPicking(open.draft)
  showSearch(open, false)
  showPage(open, 'picker')
  partOf(open, 'SettingsBack').focus({ preventScroll: true })
}

/**
 * Without `keep`, the choices from before the picker return.
 */
function leavePicker(open: AudienceDialog, keep: boolean): void {
  endPicking(open.draft, keep)
  showPage(open, 'settings')
}

function showSearch(open: AudienceDialog, visible: boolean): void {
  const search = searchOf(open)
  search.hidden = !visible
  search.value = ''
  if (visible) search.focus()
}

async function applyPicked(open: AudienceDialog): Promise<void> {
  const isForOne = audienceOf(open.draft) === 'only' && membersOf(open.draft).length === 1
  if (isForOne && !(await confirmOne())) return
  // The question may have stood for a while; the dialog may have closed or left the picker
  // meanwhile. Applying only settles the draft, and saving is a separate press.
  if (open.dialog.open && open.shown === 'picker') leavePicker(open, true)
}

const confirmOne = (): Promise<boolean> =>
  kvdChatStoryConfirm(
    'A történetedet csak egyvalaki láthatja',
    'További embereket is hozzáadhatsz a közönséghez.',
    'Emberek felvétele',
    'OK',
  )
