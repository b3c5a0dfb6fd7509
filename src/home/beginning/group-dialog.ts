/**
 * The dialog in which a member picks people: for a new group, to join the open one, or one to leave it. It works on the
 * group that was open when it opened, whatever is on screen when the answer comes.
 */
import { ask } from '../../core/ask.ts'
import { chat, me } from '../../core/chat.ts'
import { doors } from '../../core/later.ts'
import { kvdConfirm } from '../../core/layers/dialogs.ts'
import { closeLayer, openLayer } from '../../core/layers/layers.ts'
import { aliasName, nameKey, same } from '../../core/names.ts'
import { $ } from '../../core/page.ts'
import type { ApiResult, Conversation } from '../../core/records.ts'
import { num } from '../../core/text.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { reloadState } from '../../core/wire/state-refresh.ts'
import { api } from '../../core/wire/transport.ts'
import { paintCandidates, paintPicked, type Candidate } from './group-picker.ts'
import { latestWish, whileBusy } from './latest-wish.ts'

interface Mode {
  title: string
  button: string
  search: string
  /** How many must be picked, and what is said to fewer. */
  least: number
  tooFew: string
}

const modes = {
  create: {
    title: 'Új csoport',
    button: 'LÉTREHOZÁS',
    search: 'Keresés',
    least: 2,
    tooFew: 'Legalább két másik embert pipálj ki.',
  },
  add: {
    title: 'Új tag felvétele',
    button: 'FELVÉTEL',
    search: 'Kit vegyünk fel?',
    least: 1,
    tooFew: 'Legalább egy embert pipálj ki.',
  },
  remove: {
    title: 'Tag kirakása',
    button: 'KIRAKÁS',
    search: 'Kit rakjunk ki?',
    least: 1,
    tooFew: 'Válaszd ki, kit rakjunk ki.',
  },
} satisfies Record<string, Mode>

/** What the dialog is open for. */
interface Task {
  mode: keyof typeof modes
  people: Candidate[]
  /** The group that changes; none yet for a new one. */
  group?: Conversation
  isSending?: boolean
}

const focusMs = 40

let task: Task | undefined

interface Parts {
  modal: HTMLElement
  title: HTMLElement
  nameWrap: HTMLElement
  name: HTMLInputElement
  search: HTMLInputElement
  picked: HTMLElement
  list: HTMLElement
  error: HTMLElement
  action: HTMLButtonElement
  cancel: HTMLElement
}

let parts: Parts | undefined

export function installGroupDialog(): void {
  const modal = $('kvdQxGroupModal')
  if (!modal) return
  const part = <T extends HTMLElement>(id: string): T => modal.querySelector<T>(`#kvdQxGroup${id}`)!
  parts = {
    modal,
    title: part('Title'),
    nameWrap: part('NameWrap'),
    name: part('Name'),
    search: part('Search'),
    picked: part('Selected'),
    list: part('Checks'),
    error: part('Err'),
    action: part('Create'),
    cancel: part('Cancel'),
  }
  listen(parts)
  doors.openGroup = openGroup
  $('kvdQxNewGroupBtn')?.addEventListener('click', () => openGroup())
  $('kvdPelorixAddGroupMemberBtn')?.addEventListener('click', openAddGroupMembers)
  $('kvdPelorixRemoveGroupMemberBtn')?.addEventListener('click', openRemoveGroupMembers)
}

function listen({ modal, name, search, picked, list, action, cancel }: Parts): void {
  search.addEventListener('input', paint, { passive: true })
  name.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    search.focus()
  })
  for (const people of [picked, list]) {
    people.addEventListener('click', pick)
    // The search keeps the focus: the name, which it hides on phones, would come back under the finger and move the row.
    people.addEventListener('mousedown', (press) => press.preventDefault())
  }
  action.addEventListener('click', () => void createGroup())
  cancel.addEventListener('click', closeGroup)
  modal.addEventListener('click', ({ target }) => target === modal && closeGroup())
}

/** A new group, with some people picked already. */
export function openGroup(picked: readonly string[] = []): void {
  if (!chat.state) return
  const others = (chat.state.admins ?? []).filter((name) => !same(name, me()))
  open({ mode: 'create', people: candidates(others, picked) })
}

function openAddGroupMembers(): void {
  const group = openedGroup()
  if (!group) return
  const members = new Set(group.members?.map(nameKey))
  const others = (chat.state?.admins ?? []).filter((name) => !members.has(nameKey(name)))
  open({ mode: 'add', group, people: candidates(others) })
}

function openRemoveGroupMembers(): void {
  const group = openedGroup()
  if (group?.can_manage_group_members !== 1) return
  const others = (group.members ?? []).filter((name) => !same(name, me()))
  open({ mode: 'remove', group, people: candidates(others) })
}

const openedGroup = (): Conversation | undefined =>
  chat.current && chat.currentConv?.type === 'group' ? chat.currentConv : undefined

const candidates = (names: readonly string[], picked: readonly string[] = []): Candidate[] =>
  names.map((name) => ({ name, checked: picked.some((one) => same(one, name)) }))

function open(next: Task): void {
  if (!parts) return
  const { modal, title, nameWrap, name, search, list, action } = parts
  const { title: heading, button, search: hint } = modes[next.mode]
  task = next
  title.textContent = heading
  action.textContent = button
  nameWrap.hidden = next.mode !== 'create'
  name.value = search.value = ''
  search.placeholder = hint
  say('')
  paint()
  openLayer(modal, closeGroup)
  list.scrollTop = 0
  const first = next.mode === 'create' && !pickedNames(next).length ? name : search
  setTimeout(() => task === next && first.focus({ preventScroll: true }), focusMs)
}

function closeGroup(): void {
  if (!parts) return
  task = undefined
  closeLayer(parts.modal)
}

function say(text: string): void {
  if (parts) parts.error.textContent = text
}

function paint(): void {
  if (!parts || !task) return
  paintPicked(parts.picked, task.people)
  paintCandidates(parts.list, task.people, parts.search.value)
  const isReady = !task.isSending && pickedNames(task).length >= modes[task.mode].least
  parts.action.disabled = !isReady
}

const pickedNames = ({ people }: Task): string[] => people.filter(({ checked }) => checked).map(({ name }) => name)

/** A press on a face takes it out, one on a row takes it in or out. Only one at a time can be put out of a group. */
function pick(event: Event): void {
  const row = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-member]') : null
  const person = task?.people.find(({ name }) => name === row?.dataset.member)
  if (!row || !task || !person) return
  // The row is drawn from the picks: its box must not turn by itself.
  event.preventDefault()
  if (task.isSending) return
  const onlyOne = task.mode === 'remove'
  const checked = !row.classList.contains('kvdQxGroupChip') && (onlyOne || !person.checked)
  if (onlyOne) for (const other of task.people) other.checked = false
  person.checked = checked
  say('')
  paint()
}

async function createGroup(): Promise<void> {
  const sent = task
  if (!sent || sent.isSending) return
  const names = pickedNames(sent)
  const { least, tooFew } = modes[sent.mode]
  if (names.length < least) return say(tooFew)
  sent.isSending = true
  paint()
  const answer = await whileBusy(parts?.action, () => send(sent, names))
  sent.isSending = false
  // Closed meanwhile: whatever came of it shows in the list.
  if (task !== sent) return
  paint()
  if (!answer) return
  if (!answer.ok) return say(`Nem sikerült: ${reasonOf(answer)}`)
  closeGroup()
  const isWanted = latestWish()
  await reloadState()
  if (!isWanted()) return
  await ask.selectConv(num(answer.conversation_id) || num(sent.group?.id), { userInitiatedV829: !sent.group })
}

/** Undefined when the member has thought better of it. */
async function send({ mode, group }: Task, names: string[]): Promise<ApiResult | undefined> {
  if (mode === 'create') return api('create_group', { name: parts?.name.value ?? '', members: names })
  if (mode === 'add') return api('add_group_members', { conversation_id: group?.id, members: names })
  const [target] = names
  if ((await kvdConfirm(`Kirakod a csoportból?\n\n${aliasName(target)}`)) !== true) return undefined
  return api('remove_group_member', { conversation_id: group?.id, target })
}
