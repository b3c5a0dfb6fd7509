/** The people of the group dialog: those who are picked as faces in a row, and below them everybody who could be. */
import { patchList, type ListItem } from '../../core/list-patch.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { isOnlineName } from '../../core/model/presence.ts'
import { displayName, isFoundBy } from '../../core/names.ts'
import { html, type Markup } from '../../core/text.ts'

export interface Candidate {
  name: string
  checked: boolean
}

/** Everybody who is picked, whatever the search leaves in the list. */
export function paintPicked(row: HTMLElement, people: readonly Candidate[]): void {
  const picked = people.filter(({ checked }) => checked)
  patchList(row, picked.map(chip))
  row.hidden = !picked.length
}

export function paintCandidates(list: HTMLElement, people: readonly Candidate[], search: string): void {
  const found = people.filter(({ name }) => isFoundBy(search, name))
  patchList(list, found.length ? found.map(row) : [nobody])
}

const nobody: ListItem = {
  key: 'nobody',
  signature: '',
  markup: () => html`<div class="kvdQxGroupEmpty">Nincs találat.</div>`,
}

const face = (name: string): Markup =>
  avatarHtml(name, isOnlineName(name) ? 'kvdPelorixSeenAvatar is-online-ring' : 'kvdPelorixSeenAvatar')

function chip({ name }: Candidate): ListItem {
  const label = displayName(name)
  return {
    key: name,
    signature: `${label}|${isOnlineName(name)}`,
    markup: () =>
      html`<button type="button" class="kvdQxGroupChip" data-member="${name}" title="Eltávolítás: ${label}">
        <span class="kvdQxGroupChipAvatar">${face(name)}<span class="kvdQxGroupChipRemove">×</span></span
        ><span class="kvdQxGroupChipName oneLine">${label}</span>
      </button>`,
  }
}

function row({ name, checked }: Candidate): ListItem {
  const label = displayName(name)
  const online = isOnlineName(name)
  return {
    key: name,
    signature: `${label}|${online}|${checked}`,
    markup: () =>
      html`<label class="kvdQxCheck${checked && ' is-checked'}" data-member="${name}">
        <input type="checkbox" value="${name}" ${checked && html`checked`} />
        <span class="kvdQxCheckAvatarWrap">${face(name)}</span
        ><span class="kvdQxCheckText"
          ><span class="kvdQxCheckName oneLine">${label}</span
          >${online && html`<span class="kvdQxCheckMeta oneLine">online</span>`}</span
        ><span class="kvdQxGroupPickCircle"><span class="kvdQxGroupPickDot"></span></span>
      </label>`,
  }
}
