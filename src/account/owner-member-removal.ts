/** The owner sends a member away: the account goes with everything that it has written and uploaded. */
import closeIcon from '../../art/icons/close.svg'
import { ask } from '../core/ask.ts'
import { icon } from '../core/icons.ts'
import { kvdAlert, kvdConfirm } from '../core/layers/dialogs.ts'
import { displayName } from '../core/names.ts'
import { $ } from '../core/page.ts'
import { build, fill, html, trimmed, type Markup } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { accountDialog, type AccountDialog } from './account-dialog.ts'

/** Some servers only send the login names. */
type Candidate = string | { name: string; display_name?: string; email?: string }

/**
 * The dialog's controls together with the element that changes, so that drawing needs no search of
 * the page.
 */
interface Removal extends AccountDialog {
  body: HTMLElement
}

/**
 * The server's refusal codes in the owner's words. A code that isn't here gets a general sentence
 * with the reason.
 */
const refusals = new Map([
  ['core_locked', 'Fix/core fiókot nem törlök ezzel.'],
  ['halvo', 'Fix/core fiókot nem törlök ezzel.'],
  ['self', 'Saját magad innen ne lődd lábon. Profil törlése gomb külön van.'],
  ['self_locked', 'Saját magad innen ne lődd lábon. Profil törlése gomb külön van.'],
  ['not_found', 'Nem találom ezt az aktív extra tagot.'],
])

/**
 * Empty until the first press builds the dialog; from then on the same one is used.
 */
let removal: Removal | undefined
let isLoading = false

export function installMemberRemoval(): void {
  $('kvdQxHalvoBanMemberBtn')?.addEventListener('click', () => void kvdQxOpenHalvoBanModal())
}

/** One list at a time: a second press only shows the dialog that waits for it. */
async function kvdQxOpenHalvoBanModal(): Promise<void> {
  // Built once, so a later press adds neither a second element with the same id nor a second
  // listener.
  const { open, body } = (removal ??= buildDialog())
  setMenu(false)
  open()
  // Stands after open() on purpose: a press during a load still brings the dialog back, but sends
  // nothing.
  if (isLoading) return
  isLoading = true
  body.textContent = 'Betöltés…'
  const answer = await askForList()
  // Cleared before the answer is looked at, so that after a failure the next press can ask again.
  isLoading = false
  if (answer.ok) kvdQxHalvoBanRender(answer.members)
  else fill(body, empty(`Nem tudtam betölteni a listát: ${reasonOf(answer, 'API hiba')}`))
}

/**
 * Asked on opening and once more after a deletion.
 */
const askForList = () => api<{ members: readonly Candidate[] }>('halvo_ban_members_list')

function buildDialog(): Removal {
  const root = build(html`
    <div id="kvdQxHalvoBanModal" class="accountDialog layer kvdQxHalvoBanModal" hidden aria-hidden="true">
      <div class="kvdQxHalvoBanShade"></div>
      <div
        class="accountDialogCard sheet kvdQxHalvoBanCard"
        role="dialog"
        aria-modal="true"
        aria-labelledby="kvdQxHalvoBanTitle"
      >
        <div class="sheetTop kvdQxHalvoBanHead">
          <div>
            <strong id="kvdQxHalvoBanTitle">Tag kitiltása</strong>
            <small
              >Halvo művelet: a jelenlegi fiók törlődik. Ugyanezzel a névvel visszajöhet, de régi beszélgetést nem kap
              vissza.</small
            >
          </div>
          <button type="button" class="kvdQxHalvoBanX round" aria-label="Bezárás">${icon(closeIcon)}</button>
        </div>
        <div class="kvdQxHalvoBanBody"></div>
        <div class="kvdQxHalvoBanFoot"><button type="button" class="kvdQxHalvoBanClose answer">Bezárás</button></div>
      </div>
    </div>
  `)
  document.body.append(root)
  const body = root.querySelector<HTMLElement>('.kvdQxHalvoBanBody')!
  // The listener sits on the body, which stays, while the rows in it are replaced.
  body.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLElement>('[data-kvd-halvo-ban-name]')
    if (button) void kvdQxHalvoBanDelete(button.dataset.kvdHalvoBanName!, button.dataset.kvdHalvoBanDisplay)
  })
  // The controls are spread into a new object beside the body. open() is later taken out and
  // called on its own, so it must not depend on `this`.
  return { ...accountDialog(root, '.kvdQxHalvoBanX, .kvdQxHalvoBanShade, .kvdQxHalvoBanClose'), body }
}

const empty = (text: string): Markup => html`<div class="kvdQxHalvoBanEmpty">${text}</div>`

/**
 * Brings both forms of an entry to one before drawing. A plain "a1" becomes an object with that
 * name, and entries with a blank name are dropped, since a button without a name could not say
 * whom to delete.
 */
function kvdQxHalvoBanRender(list: readonly Candidate[] = []): void {
  const rows = list
    .map((entry) => (typeof entry === 'string' ? { name: entry } : entry))
    .filter(({ name }) => trimmed(name))
    .map(row)
  // Tells two kinds of emptiness apart: entries came but none had a usable name, or the server
  // sent none at all.
  const nobody = list.length
    ? 'Nincs törölhető tag.'
    : 'Nincs törölhető extra tag. Halvo / JX / ZOLK fix fiókokhoz nem nyúlok.'
  // Relies on the dialog having been built, which holds because the list is drawn only after an
  // opening or a deletion started from a row.
  fill(removal!.body, rows.length ? html`${rows}` : empty(nobody))
}

/**
 * The button carries two names: the login name goes to the server, the shown one into the texts
 * for the owner.
 */
function row({ name, display_name, email }: Exclude<Candidate, string>): Markup {
  const shownName = display_name || name
  return html`<div class="kvdQxHalvoBanRow">
    <div><b>${shownName}</b><small>${email || 'extra regisztrált tag'}</small></div>
    <button type="button" data-kvd-halvo-ban-name="${name}" data-kvd-halvo-ban-display="${shownName}">
      Tag törlése
    </button>
  </div>`
}

async function kvdQxHalvoBanDelete(member: string, shownName?: string): Promise<void> {
  // The name on the button is preferred; without it the login name is looked up.
  const name = shownName || displayName(member)
  const question = [
    'Törlöd/kilövöd ezt a tagot?',
    name,
    'Minden saját üzenete/feltöltése törlődik. A privát beszélgetésekben a másik fél ezt látja majd: A tag már nem elérhető.',
    'Ugyanezzel a névvel később visszajöhet, de régi beszélgetést nem kap vissza.',
  ].join('\n\n')
  // Anything but true leaves the member alone, a closed question included.
  if ((await kvdConfirm(question)) !== true) return
  const answer = await api('halvo_ban_member', { name: trimmed(member) })
  if (!answer.ok) {
    // A known refusal is explained in its own words and ends here, with the list left as it was.
    return void kvdAlert(refusals.get(answer.err ?? '') ?? `Nem sikerült törölni/kilőni: ${reasonOf(answer)}`)
  }
  await kvdAlert(`${name} törölve/kilőve. Ugyanezzel a névvel új, üres profilt regisztrálhat.`)
  // Not waited for: the dialog goes on with its own list while the state is loaded.
  void ask.loadState()
  // The answer to the deletion is not used as a list, so the remaining members are asked for
  // separately.
  const rest = await askForList()
  if (rest.ok) kvdQxHalvoBanRender(rest.members)
  // The pressed button is gone after the redraw, so the focus is given back to the dialog.
  removal!.keepFocus()
}
