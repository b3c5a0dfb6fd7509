/** Saves what was chosen in the story settings: for the story that the dialog is about, and for those to come. */
import { kvdChatStorySave } from '../lists/save-story.ts'
import { kvdChatStoryConfirm } from '../lists/story-confirm.ts'
import { kvdChatStoryRefresh } from '../lists/story-lists.ts'
import { kvdChatStory, kvdChatStoryOnServer, kvdChatStoryOwner } from '../lists/story-model.ts'
import { kvdChatStoryPreferences, kvdChatStoryStorePreferences } from '../lists/story-preferences.ts'
import { kvdChatStoryItemsFor } from '../lists/visible-stories.ts'
import { choiceOf, visibilityChanged, type AudienceChoice } from './audience-draft.ts'
import { partOf, say, showPage, type AudienceDialog } from './audience-view.ts'

const failure = 'A történet beállításai nem menthetők.'

export async function saveAudience(open: AudienceDialog): Promise<void> {
  const { dialog, draft, purpose } = open
  if (!isOwners(open) || kvdChatStory.saving) return
  if (open.onServer !== kvdChatStoryOnServer()) {
    return refuse(open, 'A történetek elérhetősége megváltozott. Nyisd meg újra a beállításokat.')
  }
  const choice = choiceOf(draft)
  if (purpose === 'compose') {
    storeSettings(open)
    open.choose?.(choice)
    return dialog.close()
  }
  const changesVisibility = visibilityChanged(draft)
  if (changesVisibility && !(await confirmVisibility(open))) return
  if (!isOwners(open) || !dialog.open) return
  const problem = purpose === 'edit' && changesVisibility ? await saveStory(open, choice) : ''
  if (!isOwners(open)) return
  if (problem) return refuse(open, problem)
  storeSettings(open, choice)
  dialog.close()
  kvdChatStoryRefresh()
}

const isOwners = ({ owner }: AudienceDialog): boolean => owner === kvdChatStoryOwner()

function refuse(open: AudienceDialog, reason: string): void {
  showPage(open, 'settings')
  say(open, reason)
}

function storeSettings({ draft }: AudienceDialog, choice?: AudienceChoice): void {
  const { muted, notificationDot } = draft
  kvdChatStoryStorePreferences({ ...kvdChatStoryPreferences(), ...choice, muted: [...muted], notificationDot })
}

const confirmVisibility = ({ purpose }: AudienceDialog): Promise<boolean> =>
  kvdChatStoryConfirm(
    'A történetek láthatóságának módosítása',
    purpose === 'edit'
      ? 'A változás erre és a következő történeteidre vonatkozik.'
      : 'A változás a következő történeteidre vonatkozik.',
    'Mégsem',
    'Tovább',
  )

/** Answers what went wrong, '' when nothing did. */
async function saveStory(open: AudienceDialog, choice: AudienceChoice): Promise<string> {
  const { owner, storyId, onServer } = open
  const story = kvdChatStoryItemsFor(owner).find(({ id }) => id === storyId)
  // Its day is over. What the last save has told is no answer to this one.
  if (!story) return failure
  setBusy(open, true)
  const isSaved = await kvdChatStorySave({ ...story, owner, ...choice }, true, onServer)
  setBusy(open, false)
  return isSaved ? '' : kvdChatStory.status || failure
}

function setBusy(open: AudienceDialog, busy: boolean): void {
  for (const button of ['AudienceSave', 'SettingsBack'] as const) partOf(open, button).disabled = busy
  for (const page of open.dialog.querySelectorAll<HTMLElement>('.kvdChatStorySettingsPage')) page.inert = busy
  // The browser lets a page refuse only the first of two quick Escapes.
  open.dialog.setAttribute('closedby', busy ? 'none' : 'closerequest')
  if (busy) say(open, 'Mentés…')
}
