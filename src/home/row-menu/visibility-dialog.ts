/**
 * The dialog in which somebody decides who sees something and who may write there: a list of members with two rings
 * each. What is decided, and where it is kept, is the business of those who make one.
 */
import back from '../../../art/icons/back.svg'
import { me } from '../../core/chat.ts'
import { hasMouse } from '../../core/device/device-platform.ts'
import { searchField } from '../../core/fields.ts'
import { icon } from '../../core/icons.ts'
import { closeLayer, openLayer } from '../../core/layers/layers.ts'
import { patchList, type ListItem } from '../../core/list-patch.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { isOnlineName } from '../../core/model/presence.ts'
import { displayName, isFoundBy, nameKey, same } from '../../core/names.ts'
import { page } from '../../core/page.ts'
import type { Flag } from '../../core/records.ts'
import { build, html, type Markup } from '../../core/text.ts'
import { reloadState } from '../../core/wire/state-refresh.ts'

export interface Person {
  name: string
  /** Sees it. */
  view: boolean
  /** May write; nobody may who can't see. */
  write: boolean
  /** Keeps both rights. */
  isSelf: boolean
}

/** What the server says about members and their rights. */
export interface Access {
  members: string[]
  access: { name: string; can_view?: Flag; can_write?: Flag }[]
}

/** `unlisted`: whether somebody has a right of which the server says nothing. */
export function peopleOf({ members = [], access = [] }: Partial<Access>, unlisted: Flag): Person[] {
  const rights = new Map(access.map((row) => [nameKey(row.name), row]))
  return members.filter(Boolean).map((name) => {
    const { can_view = unlisted, can_write = unlisted } = rights.get(nameKey(name)) ?? {}
    const isSelf = same(name, me())
    const view = isSelf || can_view === 1
    return { name, isSelf, view, write: isSelf || (view && can_write === 1) }
  })
}

/** One opening, from the question to the server until the dialog closes. */
export interface Draft {
  people: Person[]
  isLoaded: boolean
  isSaving: boolean
  membersChanged: boolean
}

export const newDraft = (): Draft => ({ people: [], isLoaded: false, isSaving: false, membersChanged: false })

interface Kind<Own extends Draft> {
  id: string
  /** Its name for those who listen; the heading is the same unless there is another. */
  label: string
  heading?: string
  hint: string
  /** Above the first column of rings. */
  viewHead: string
  /** Below the name of the one who keeps both rights. */
  selfNote: string
  /** Stands above the list. */
  options?: Markup
  /** Fills the draft. Answers what went wrong, '' when nothing did. */
  load(draft: Own): Promise<string>
  /** The same for saving. */
  save(draft: Own): Promise<string>
  /** Nothing was changed: then there is nothing to save. */
  isUnchanged?(draft: Own): boolean
  paintOptions?(draft: Own, isReady: boolean): void
  pressOption?(draft: Own, button: HTMLElement): void
}

interface VisibilityDialog<Own extends Draft> {
  open(draft: Own): Promise<void>
  close(): void
}

export function visibilityDialog<Own extends Draft>(kind: Kind<Own>): VisibilityDialog<Own> {
  let modal: HTMLElement | undefined
  let draft: Own | undefined
  const part = <T extends HTMLElement = HTMLElement>(selector: string): T => modal!.querySelector<T>(selector)!
  const search = (): HTMLInputElement => part('.searchField')

  return { open, close }

  async function open(opened: Own): Promise<void> {
    close()
    draft = opened
    if (!modal?.isConnected) makeModal()
    search().value = ''
    say('Betöltés…')
    paint()
    openLayer(modal!, leave, part('.kvdQxVisibilityBox'))

    const problem = await kind.load(opened)
    if (draft !== opened) return
    say(problem)
    if (problem) return
    opened.isLoaded = true
    paint()
    if (hasMouse()) search().focus({ preventScroll: true })
  }

  /** A key that was meant for the search must not take along what was changed. Back goes where the arrow goes. */
  function leave(isKey: boolean): void {
    if (!isKey) close()
  }

  function close(): void {
    if (!draft || !modal) return
    draft = undefined
    closeLayer(modal)
  }

  function say(text: string): void {
    part('.kvdQxVisibilityErr').textContent = text
  }

  function makeModal(): void {
    const made = buildModal(kind)
    modal = made
    made.addEventListener('click', press)
    search().addEventListener('input', paint)
    page.panel.append(made)
  }

  function paint(): void {
    if (!draft) return
    const isReady = draft.isLoaded && !draft.isSaving
    part<HTMLButtonElement>('[data-vis-save]').disabled = !isReady
    kind.paintOptions?.(draft, isReady)
    const found = draft.people.filter(({ name }) => isFoundBy(search().value, name))
    const list = part('.kvdQxVisibilityList')
    const items = found.map((person) => row(person, kind.selfNote))
    patchList(list, items.length ? items : [nobody])
  }

  function press({ target }: Event): void {
    if (!(target instanceof Element) || !draft) return
    if (target === modal || target.closest('[data-vis-close]')) return close()
    const button = target.closest('button')
    if (!button || !draft.isLoaded || draft.isSaving) return
    if (button.dataset.visSave !== undefined) return void save(draft)
    const name = button.closest<HTMLElement>('.kvdQxVisibilityRow')?.dataset.name
    const person = draft.people.find((one) => one.name === name)
    if (person) {
      turn(person, button.dataset.visToggle)
      draft.membersChanged = true
    } else kind.pressOption?.(draft, button)
    paint()
  }

  async function save(saved: Own): Promise<void> {
    if (kind.isUnchanged?.(saved)) return close()
    saved.isSaving = true
    say('Mentés…')
    paint()
    const problem = await kind.save(saved)
    if (draft !== saved) return
    saved.isSaving = false
    paint()
    if (problem) return say(problem)
    close()
    await reloadState()
  }
}

function turn(person: Person, right?: string): void {
  if (right === 'view') person.view = person.write = !person.view
  else person.write = !person.write
  person.view ||= person.write
}

const buildModal = <Own extends Draft>({ id, label, heading, hint, viewHead, options }: Kind<Own>): HTMLElement =>
  build(
    html`<div id="${id}" class="kvdQxVisibilityModal layer" hidden>
      <div class="kvdQxVisibilityBox" role="dialog" aria-modal="true" aria-label="${label}" tabindex="-1">
        <div class="kvdQxVisibilityTop">
          <button type="button" class="kvdQxVisibilityBack round" data-vis-close aria-label="Vissza">
            ${icon(back)}
          </button>
          <h2>${heading ?? label}</h2>
          <button type="button" class="kvdQxVisibilitySave" data-vis-save>MENTÉS</button>
        </div>
        <div class="kvdQxVisibilityBody">
          <p class="kvdQxVisibilityHint">${hint}</p>
          ${options} ${searchField()}
          <div class="kvdQxVisibilityHead" aria-hidden="true">
            <span>Tag</span><span>${viewHead}</span><span>Írhat</span>
          </div>
          <div class="kvdQxVisibilityList"></div>
          <div class="kvdQxVisibilityErr" aria-live="polite"></div>
        </div>
      </div>
    </div>`,
  )

const nobody: ListItem = {
  key: 'nobody',
  signature: '',
  markup: () => html`<div class="kvdQxVisibilityEmpty">Nincs találat.</div>`,
}

function row({ name, view, write, isSelf }: Person, selfNote: string): ListItem {
  const label = displayName(name)
  const online = isOnlineName(name)
  const toggle = (right: string, title: string, isOn: boolean): Markup =>
    html`<button
      type="button"
      class="kvdQxVisibilityToggle${isOn && ' is-on'}"
      data-vis-toggle="${right}"
      aria-label="${title}"
      aria-pressed="${String(isOn)}"
      ${isSelf && html`disabled`}
    ></button>`
  const sub = isSelf ? selfNote : online && 'online'
  return {
    key: name,
    signature: `${label}|${online}|${view}|${write}`,
    markup: () =>
      html`<div
        class="kvdQxVisibilityRow${isSelf && ' is-self'}"
        data-name="${name}"
        role="group"
        aria-label="${label}"
      >
        <div class="kvdQxVisibilityPerson">
          ${avatarHtml(name, online ? 'is-online-ring' : '', '', true)}
          <div class="kvdQxVisibilityName">
            <b class="oneLine">${label}</b>${sub && html`<span class="oneLine">${sub}</span>`}
          </div>
        </div>
        ${toggle('view', 'Lássa', view)}${toggle('write', 'Írhat', write)}
      </div>`,
  }
}
