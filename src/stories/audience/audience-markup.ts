/** What the dialog of the story settings is made of: a title with buttons, and three pages of which one shows. */
import back from '../../../art/icons/back.svg'
import next from '../../../art/icons/next.svg'
import search from '../../../art/icons/search.svg'
import { searchField } from '../../core/fields.ts'
import { icon } from '../../core/icons.ts'
import type { ListItem } from '../../core/list-patch.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { kvdChatFriendsEnabled } from '../../core/model/friend-gate.ts'
import { displayName } from '../../core/names.ts'
import { build, html, type Markup } from '../../core/text.ts'
import { siteDomain } from '../../core/web-address.ts'
import { kvdChatStoryAudienceLabels as labels } from './audience.ts'

/**
 * The keys are also the words used in `data-on`, so a new page needs its name in both places.
 */
export const pageTitles = {
  settings: 'Történetek beállításai',
  picker: 'Kiválasztás',
  muted: 'Némított történetek',
}

export type SettingsPage = keyof typeof pageTitles

/** `data-on` names the pages on which something shows. */
export const buildAudienceDialog = (): HTMLDialogElement =>
  build(
    html`<dialog class="kvdChatStoryDialog kvdChatStoryAudience" aria-labelledby="kvdChatStorySettingsTitle">
      <header class="kvdChatStorySettingsHeader storyTop">
        <button type="button" class="kvdChatStorySettingsBack" aria-label="Vissza">${icon(back)}</button>
        <h2 id="kvdChatStorySettingsTitle"></h2>
        <button type="button" class="kvdChatStoryAudienceSave" data-on="settings muted">Mentés</button>
        <button type="button" class="kvdChatStoryFind" data-on="picker" aria-label="Keresés">${icon(search)}</button>
        <button type="button" class="kvdChatStoryApply" data-on="picker">Alkalmazás</button>
      </header>
      <div class="kvdChatStorySettingsPage" data-on="settings">${settings()}</div>
      <div class="kvdChatStorySettingsPage" data-on="picker">${picker}</div>
      <div class="kvdChatStorySettingsPage kvdChatStoryMuted" data-on="muted"></div>
    </dialog>`,
  )

/**
 * A radio button with its label. `group` and `value` are read back by `change` in
 * audience-dialog.ts: 'story-audience' sets `draft.main`, 'story-custom' sets `draft.custom`. A
 * value must therefore be one that the draft knows. An empty description leaves out the `small`
 * element altogether.
 */
const choice = (group: string, value: string, label: string, description = ''): Markup =>
  html`<label class="kvdChatStoryChoice">
    <span>${label}${description && html`<small>${description}</small>`}</span>
    <input type="radio" name="${group}" value="${value}" />
  </label>`

/**
 * A function, so that the friends setting and the domain are read anew for each dialog.
 */
const settings = (): Markup => {
  // What 'friends' means depends on the setting: confirmed friends where friendships are enabled,
  // otherwise those with whom private messages were exchanged.
  const friends = kvdChatFriendsEnabled() ? 'A visszaigazolt ismerőseid.' : 'Akikkel már váltottál privát üzenetet.'
  const heading = 'Ki láthatja a történeteidet?'
  // The status line starts empty but is there from the beginning, since screen readers announce
  // changes inside an existing `role="status"` element. The notification box has no name; the
  // dialog knows it by `role="switch"`, so that attribute must stay.
  return html`<h3>${heading}</h3>
    <div class="kvdChatStoryGroup" role="radiogroup" aria-label="${heading}">
      ${choice('story-audience', 'all', labels.all, `A ${siteDomain()} bejelentkezett tagjai.`)}
      ${choice('story-audience', 'friends', labels.friends, friends)}
      ${choice('story-audience', 'custom', 'Egyéni', 'Kiválaszthatod, hogy ki láthatja a történeteidet.')}
    </div>
    <p class="kvdChatStoryAudienceStatus" role="status"></p>
    <p class="kvdChatStoryAudienceNote">A történeteid 24 órán keresztül láthatók a <span>${siteDomain()}-n.</span></p>
    <button type="button" class="kvdChatStoryGroup kvdChatStoryChoice kvdChatStoryOpenMuted">
      Általad némított történetek${icon(next)}
    </button>
    <label class="kvdChatStoryGroup kvdChatStoryChoice kvdChatStoryNotificationSetting">
      Új történetekkel kapcsolatos értesítő pont <input type="checkbox" role="switch" />
    </label>
    <p class="kvdChatStoryAudienceNote">
      Az Emberek fülön kék pont jelenik meg, amikor új történetet osztanak meg veled.
    </p>`
}

/**
 * Made once, when the module loads, so whatever may differ between two openings does not belong
 * here. The legend and the `div` are empty places for content that depends on the draft. Of the
 * three choices, 'only' and 'except' each have a set of picked members in the draft, and 'private'
 * has none.
 */
const picker = html`${searchField()}
  <div class="kvdChatStoryGroup" role="radiogroup" aria-label="Egyéni közönség">
    ${choice('story-custom', 'only', labels.only)}${choice('story-custom', 'except', labels.except)}${choice(
      'story-custom',
      'private',
      labels.private,
    )}
  </div>
  <fieldset class="kvdChatStoryAudienceMembers">
    <legend></legend>
    <div></div>
  </fieldset>`

/** Stands above those who are chosen. */
export const chosenHead: ListItem = {
  key: '',
  signature: '',
  // The button needs no listener of its own: the dialog catches the click and finds the action by
  // the class `kvdChatStoryClear`. It empties the set of the chosen audience only, so clearing
  // 'only' leaves the picks of 'except' alone.
  markup: () =>
    html`<div class="kvdChatStoryChosen">
      Kiválasztva<button type="button" class="kvdChatStoryClear">Kijelölések törlése</button>
    </div>`,
}

/** Whether somebody is chosen, the box says by itself: a row is drawn once. */
export const memberRow = (name: string): ListItem => ({
  key: name,
  signature: '',
  // The box carries the name itself, not the display name: `change` hands its value to `pick`, and
  // `membersOf` looks for exactly that spelling among `draft.people`. A display name there would
  // pick nobody.
  markup: () =>
    html`<label class="kvdChatStoryMemberRow">
      ${avatarHtml(name, '', '', true)}<span class="oneLine">${displayName(name)}</span>
      <input type="checkbox" value="${name}" aria-label="${displayName(name)}" />
    </label>`,
})

/**
 * A row for somebody whose stories are muted. Pressing its button takes the name out of
 * `draft.muted` and paints again; nothing is stored until the settings are saved.
 */
export const mutedRow = (name: string): ListItem => ({
  key: name,
  signature: '',
  // `data-muted` tells the click handler whom to release. The visible text is the same in every
  // row, so the label for screen readers adds the name.
  markup: () =>
    html`<div class="kvdChatStoryMutedRow">
      ${avatarHtml(name, '', '', true)}<span class="oneLine">${displayName(name)}</span>
      <button type="button" data-muted="${name}" aria-label="${displayName(name)} némításának feloldása">
        Feloldás
      </button>
    </div>`,
})

/**
 * Takes the shape of a list item like the rows, so an empty list can be drawn in the same way as a
 * full one. Its key is empty because it stands for no member.
 */
export const nobodyMuted: ListItem = {
  key: '',
  signature: '',
  markup: () => html`<p class="kvdChatStoryNobodyMuted">Nincsenek némított történetek.</p>`,
}
