/**
 * The editor of who sees the member in the chat, and who may write to them. Nothing is kept until it is saved, and then
 * only what has changed; the next opening asks the server again.
 */
import { me } from '../../core/chat.ts'
import { same } from '../../core/names.ts'
import { $, publish } from '../../core/page.ts'
import type { Flag } from '../../core/records.ts'
import { html, type Markup } from '../../core/text.ts'
import { api } from '../../core/wire/transport.ts'
import { newDraft, peopleOf, visibilityDialog, type Access, type Draft, type Person } from './visibility-dialog.ts'

interface OwnDraft extends Draft {
  /** Whether those who join later are kept out: the member's choice here, and the earlier one, if there are any. */
  hideNew?: Flag
  savedHideNew?: Flag
  /** Without a choice, who hides from anybody hides from newcomers too: also from some who are not listed here. */
  otherHidden: boolean
  /** Whose settings these are. */
  owner: string
  /** The own row in the chat list, as changed here and as the server has it. */
  showSelf?: Flag
  savedShowSelf?: Flag
}

interface Settings extends Access {
  hide_from_new_members: Flag
  hide_from_new_members_explicit: Flag
  hide_from_new_members_other_hidden: Flag
  owner: string
  show_self_in_chat_list?: Flag
}

/** The whole row is pressed. */
const option = (id: string, title: string, sub: string, mark: Markup): Markup =>
  html`<label class="kvdQxVisibilityOption">
    <span><b id="${id}">${title}</b><small>${sub}</small></span>
    <button type="button" class="kvdQxVisibilityToggle" role="switch" aria-labelledby="${id}" ${mark}></button>
  </label>`

const dialog = visibilityDialog<OwnDraft>({
  id: 'kvdQxVisibilityModal',
  label: 'Ki láthat engem',
  hint: 'Itt állíthatod be, ki láthat téged a chatben, és ki írhat neked.',
  viewHead: 'Lásson',
  selfNote: 'te, mindig látható magadnak',
  options: html`<div class="kvdQxVisibilityOptions">
    ${option(
      'kvdQxVisibilityHideNewLabel',
      'Rejtés az új tagok elől',
      'A később csatlakozó tagokra érvényes.',
      html`data-vis-hide-new`,
    )}
    ${option(
      'kvdQxVisibilityShowSelfLabel',
      'Saját profil a chatlistán',
      'A saját beszélgetésed sorát mutatja a listádban.',
      html`data-vis-show-self`,
    )}
  </div>`,
  load,
  save: async (draft) =>
    (await api('member_visibility_set', changesOf(draft))).ok ? '' : 'Nem sikerült menteni. Próbáld újra.',
  isUnchanged: (draft) => !Object.keys(changesOf(draft)).length,
  paintOptions(draft, isReady) {
    paintSwitch('[data-vis-hide-new]', hidesFromNew(draft), isReady)
    paintSwitch('[data-vis-show-self]', showsSelf(draft), isReady && draft.savedShowSelf !== undefined)
  },
  pressOption(draft, { dataset }) {
    if (dataset.visHideNew !== undefined) draft.hideNew = hidesFromNew(draft) ? 0 : 1
    if (dataset.visShowSelf !== undefined) draft.showSelf = showsSelf(draft) ? 0 : 1
  },
})

export const closeVisibilityModal = dialog.close

export function installVisibilityEditor(): void {
  $('kvdQxMemberVisibilityBtn')?.addEventListener('click', () => void openVisibilityEditor())
  publish('kvdQxOpenMemberVisibilityFromMenuV361', openVisibilityEditor)
}

export const openVisibilityEditor = (): Promise<void> => dialog.open({ ...newDraft(), otherHidden: false, owner: me() })

async function load(draft: OwnDraft): Promise<string> {
  const answer = await api<Settings>('member_visibility_get', {}, 'GET')
  if (!answer.ok) return 'Nem sikerült betölteni a láthatósági beállításokat.'
  draft.people = peopleOf(answer, 1)
  if (answer.hide_from_new_members_explicit === 1) draft.savedHideNew = answer.hide_from_new_members === 1 ? 1 : 0
  draft.otherHidden = answer.hide_from_new_members_other_hidden === 1
  if (draft.owner && same(answer.owner, draft.owner) && answer.show_self_in_chat_list !== undefined) {
    draft.savedShowSelf = answer.show_self_in_chat_list === 1 ? 1 : 0
  }
  return ''
}

function hidesFromNew({ hideNew, savedHideNew, otherHidden, people }: OwnDraft): boolean {
  const chosen = hideNew ?? savedHideNew
  return chosen === undefined ? otherHidden || people.some(({ view }) => !view) : chosen === 1
}

const showsSelf = ({ showSelf, savedShowSelf }: OwnDraft): boolean => (showSelf ?? savedShowSelf) === 1

function paintSwitch(mark: string, isOn: boolean, isReady: boolean): void {
  const button = document.querySelector<HTMLButtonElement>(`#kvdQxVisibilityModal ${mark}`)!
  button.classList.toggle('is-on', isOn)
  button.ariaChecked = String(isOn)
  button.disabled = !isReady
}

function changesOf({
  people,
  membersChanged,
  hideNew,
  showSelf,
  savedShowSelf,
  owner,
}: OwnDraft): Record<string, unknown> {
  const names = (those: Person[]): string[] => those.map(({ name }) => name)
  return {
    ...(membersChanged && {
      members: names(people),
      view: names(people.filter(({ view }) => view)),
      write: names(people.filter(({ write }) => write)),
    }),
    ...(hideNew !== undefined && { hide_from_new_members: hideNew }),
    ...(showSelf !== undefined && showSelf !== savedShowSelf && { show_self_in_chat_list: showSelf, owner }),
  }
}
