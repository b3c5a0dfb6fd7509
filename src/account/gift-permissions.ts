/** The owner's editor of who may send which gift. Every press on a switch is saved at once, one at a time. */
import { chat } from '../core/chat.ts'
import { newestOnly } from '../core/newest-only.ts'
import { $ } from '../core/page.ts'
import { fill, html, isRecord, noMarkup } from '../core/text.ts'
import { api } from '../core/wire/transport.ts'
import { accountDialog } from './account-dialog.ts'

interface GiftPermissionMember {
  name: string
  label: string
  allowed_ids: string[]
}

interface Permissions {
  members: GiftPermissionMember[]
  gifts: Record<string, string>
}

const nothing: Permissions = { members: [], gifts: {} }

let known = nothing
let isSaving = false
/** Answers to an opening that is over are dropped. */
const openings = newestOnly()

const chooser = () => $('kvdQxGiftPermissionsMember') as HTMLSelectElement
const list = () => $('kvdQxGiftPermissionsList')!
const chosen = () => known.members.find(({ name }) => name === chooser().value)

export function installGiftPermissions(): void {
  const modal = $('kvdQxGiftPermissionsModal')
  if (!modal) return
  const closers = '#kvdQxGiftPermissionsClose, [data-gift-permissions-close]'
  const dialog = accountDialog(modal, closers, openings.end)
  $('kvdQxGiftPermissionsBtn')?.addEventListener('click', () => {
    if (isSaving || !chat.state) return
    dialog.open()
    void load()
  })
  chooser().addEventListener('change', () => {
    say('')
    paint()
  })
  list().addEventListener('click', ({ target }) => {
    const toggle = target instanceof Element && target.closest<HTMLElement>('[data-gift-permission]')
    if (toggle) void save(toggle.dataset.giftPermission!)
  })
}

function say(text: string): void {
  $('kvdQxGiftPermissionsStatus')!.textContent = text
}

async function load(): Promise<void> {
  const isNewest = openings.begin()
  show(nothing)
  say('Betöltés…')
  const answer = await api<Permissions>('gift_permissions_get', {}, 'GET')
  if (!isNewest()) return
  if (!answer.ok) return say('Nem sikerült betölteni a jogosultságokat.')
  const { members, gifts } = answer
  show({ members: Array.isArray(members) ? members : [], gifts: isRecord(gifts) ? gifts : {} })
  say(known.members.length ? '' : 'Nincs másik aktív tag.')
}

function show(permissions: Permissions): void {
  known = permissions
  const { members } = known
  const nameOf = ({ name, label }: GiftPermissionMember) => (label === name ? name : `${label} (${name})`)
  const options = members.map((member) => html`<option value="${member.name}">${nameOf(member)}</option>`)
  fill(
    chooser(),
    members.length
      ? html`<option value="">Válassz tagot</option>
          ${options}`
      : noMarkup,
  )
  chooser().disabled = !members.length
  paint()
}

function paint(): void {
  const member = chosen()
  const rows = Object.entries(known.gifts).map(([id, name]) => {
    const isOn = String(member?.allowed_ids.includes(id))
    return html`<div class="kvdQxVisibilityRow">
      <span class="kvdQxVisibilityPerson"><b>${name}</b></span>
      <button
        type="button"
        class="kvdQxVisibilityToggle"
        role="switch"
        aria-label="${name}"
        aria-checked="${isOn}"
        data-gift-permission="${id}"
      ></button>
    </div>`
  })
  fill(list(), member ? html`${rows}` : noMarkup)
}

/** The switches stay in place while the server is asked, so that the keyboard doesn't lose its own. */
async function save(gift: string): Promise<void> {
  const member = chosen()
  if (!member || isSaving) return
  const isNewest = openings.begin()
  isSaving = true
  chooser().disabled = true
  say('Mentés…')
  const allowed = member.allowed_ids.includes(gift) ? 0 : 1
  const answer = await api<{ gift_allowed_ids: string[] }>('gift_permissions_set', {
    target: member.name,
    gift_id: gift,
    allowed,
  })
  isSaving = false
  if (!isNewest()) return
  chooser().disabled = false
  const { gift_allowed_ids: ids } = answer
  const isSaved = answer.ok && Array.isArray(ids)
  if (isSaved) member.allowed_ids = ids
  say(isSaved ? 'Mentve.' : 'Nem sikerült menteni. Próbáld újra.')
  const toggle = list().querySelector<HTMLElement>(`[data-gift-permission="${gift}"]`)
  if (toggle) toggle.ariaChecked = String(member.allowed_ids.includes(gift))
}
