/**
 * Login codes that the owner gives to members who can't get in: sent by push or mail, or handed over. Each row proposes
 * one, and has what is needed to send it.
 */
import { copyText } from '../actions/copy.ts'
import { guard } from '../core/guard.ts'
import { kvdAlert, kvdConfirm } from '../core/layers/dialogs.ts'
import { newestOnly } from '../core/newest-only.ts'
import { $ } from '../core/page.ts'
import type { Flag } from '../core/records.ts'
import { fill, html, num, raw, trimmed, type Markup } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { accountDialog, statusLine } from './account-dialog.ts'
import { isAddress } from './profile.ts'

/**
 * One member as the overview lists them. Only the name is certain, so each use of another field
 * has its own fallback.
 */
interface AccessMember {
  name: string
  display_name?: string
  email?: string
  /** Of all kinds together. */
  push_count?: number
  web_push_count?: number
  fcm_count?: number
  session_count?: number
  temporary_active?: Flag
}

/**
 * What came of it: the counts tell what was really sent, whichever ways were ticked.
 */
interface Issued {
  sent_push: number
  sent_email: number
  revoked_sessions: number
  manual_code: string
}

/** Answers to an opening that is over are dropped. */
const openings = newestOnly()

const modal = () => $('kvdQxHalvoMemberAccessModal')!
const list = () => $('kvdQxHalvoMemberAccessList')!
const say = statusLine('kvdQxHalvoMemberAccessStatus')

export function installAccessCodes(): void {
  if (!$('kvdQxHalvoMemberAccessModal')) return
  const closers = '#kvdQxHalvoMemberAccessClose, [data-halvo-member-access-close]'
  const dialog = accountDialog(modal(), closers, () => {
    // Comes with the clearing below: without it an answer still on its way would fill the closed
    // dialog with rows and new codes.
    openings.end()
    // No code stays on the page.
    list().replaceChildren()
    say('', '')
  })
  $('kvdQxHalvoMemberAccessBtn')?.addEventListener('click', () => {
    setMenu(false)
    dialog.open()
    void kvdQxLoadHalvoMemberAccess()
  })
  // Listens on the dialog, because the rows come and go with each load.
  modal().addEventListener('click', pressInRow)
}

async function kvdQxLoadHalvoMemberAccess(): Promise<void> {
  // A later load or a close makes this one outdated, and its answer is then dropped, errors
  // included.
  const isNewest = openings.begin()
  say('', 'Betöltés...')
  const answer = await api<{ members: readonly AccessMember[] }>('halvo_member_access_overview')
  if (!isNewest()) return
  if (!answer.ok) return say('err', `Nem sikerült betölteni: ${reasonOf(answer, 'ismeretlen hiba')}`)
  say('', '')
  const { members = [] } = answer
  const nobody = html`<div class="kvdQxHalvoDeviceNoSession">Nincs kezelhető tag.</div>`
  fill(list(), members.length ? html`${members.map(row)}` : nobody)
}

/**
 * The row holds its own state: nothing is kept in the module, and the names, address, code and
 * ticks are read back from these elements when a button is pressed.
 */
function row(member: AccessMember): Markup {
  const name = trimmed(member.name)
  const shownName = member.display_name || name
  const email = member.email ?? ''
  // Decides both the tick and whether the box can be used. Without a push address it is disabled
  // and unticked, so issuing reads it as no push.
  const takesPushes = num(member.push_count) > 0
  return html`<section
    class="kvdQxHalvoMemberAccessRow"
    data-member-access-row="1"
    data-member="${name}"
    data-display-name="${shownName}"
  >
    <div class="kvdQxHalvoMemberAccessHead">
      <div><strong>${shownName}</strong><small>Belépési azonosító: ${name}</small></div>
      ${badges(member)}
    </div>
    <label
      >Email cím<input
        type="email"
        class="field"
        data-member-access-email="1"
        maxlength="120"
        autocomplete="off"
        spellcheck="false"
        value="${email}"
        placeholder="nincs beállítva"
    /></label>
    <label
      >Új 5 jegyű kód
      <div class="kvdQxHalvoMemberAccessCode">
        <input
          type="text"
          class="field"
          data-member-access-code="1"
          aria-label="Új 5 jegyű kód"
          inputmode="numeric"
          pattern="[0-9]{5}"
          maxlength="5"
          autocomplete="off"
          value="${kvdQxHalvoTempCode()}"
        /><button type="button" data-member-access-copy="1">Másolás</button>
      </div></label
    >
    <div class="kvdQxHalvoMemberAccessChannels">
      <label
        ><input type="checkbox" data-member-access-push="1" ${raw(takesPushes ? 'checked' : 'disabled')} />
        Push${!takesPushes && ' (nincs cím)'}</label
      ><label><input type="checkbox" data-member-access-mail="1" ${email && raw('checked')} /> Mail</label>
    </div>
    <button type="button" class="kvdQxHalvoMemberAccessIssue" data-member-access-issue="1">
      Kód mentése és kiküldése
    </button>
  </section>`
}

function badges(member: AccessMember): Markup {
  // A negative count is shown as 0 and marked as off.
  const count = (value: unknown) => Math.max(0, num(value))
  const mark = (value: unknown) => (count(value) ? 'is-ok' : 'is-off')
  return html`<div class="kvdQxHalvoMemberAccessBadges">
    <span class="${mark(member.push_count)}">iPhone/web: ${count(member.web_push_count)}</span>
    <span class="${mark(member.fcm_count)}">Android: ${count(member.fcm_count)}</span>
    <span>Belépés: ${count(member.session_count)}</span>
    ${num(member.temporary_active) === 1 && html`<span class="is-warn">Ideiglenes kód aktív</span>`}
  </div>`
}

/** None where the browser can't make one that nobody guesses: then the owner thinks one up. */
const kvdQxHalvoTempCode = (): string =>
  guard(() => String(10_000 + (crypto.getRandomValues(new Uint32Array(1))[0]! % 90_000)), '')

/**
 * Finds an input by the end of its data attribute: "code" looks for data-member-access-code. The
 * names used here must match those in row(), as a missing input is not checked for.
 */
const field = (row: Element, name: string) => row.querySelector<HTMLInputElement>(`[data-member-access-${name}]`)!

function pressInRow({ target }: Event): void {
  // Only buttons within a row count; a click into an input or on the close button passes by.
  const button = target instanceof Element && target.closest<HTMLButtonElement>('[data-member-access-row] button')
  if (!button) return
  const row = button.closest<HTMLElement>('[data-member-access-row]')!
  // The issuing button is told by its mark, and whichever other button there is in the row copies.
  // A third button would need a case of its own before this falls through.
  if (button.dataset.memberAccessIssue) return void kvdQxHalvoMemberAccessIssue(row, button)
  // Copies what the field holds now, which may be a code that the owner has typed over the
  // proposed one.
  void copyText(field(row, 'code').value)
  say('ok', 'Kód másolva.')
}

/**
 * Checks the row, asks the owner, sends, and then tells how the code travels. The values are read
 * before the question, so what was confirmed is what is sent.
 */
async function kvdQxHalvoMemberAccessIssue(row: HTMLElement, button: HTMLButtonElement): Promise<void> {
  const { member = '', displayName: name = member } = row.dataset
  const [email, code] = [trimmed(field(row, 'email').value), trimmed(field(row, 'code').value)]
  const byPush = field(row, 'push').checked
  const byMail = field(row, 'mail').checked
  // The pattern on the input is not enforced without a form being submitted, so the check stands
  // here. "01234" passes and stays text, keeping its zero; "1234" is refused.
  if (!/^[0-9]{5}$/.test(code)) return void kvdAlert('Pontosan 5 számjegyű ideiglenes kód kell.')
  // An empty address is allowed, since the code can go by push or by hand.
  if (email && !isAddress(email)) return void kvdAlert('Az email cím hibás.')
  const question = [
    `Új ideiglenes kódot adsz ${name} tagnak?`,
    `Kód: ${code}\nÁtadás: ${ways(byPush, byMail) || 'kézi átadás'}`,
    'Minden jelenlegi belépése megszűnik, de a push-címei megmaradnak. A kód 24 óráig él, belépéskor kötelező lesz saját jelszót beállítania.',
  ].join('\n\n')
  if ((await kvdConfirm(question, { okText: 'KIADOM', cancelText: 'Mégse' })) !== true) return

  // Locked only after the consent and until the answer, so a second press can't issue another code
  // in between.
  button.disabled = true
  say('', `${name} kódjának mentése...`)
  const answer = await api<Issued>('halvo_member_access_issue', {
    target_member: member,
    temporary_code: code,
    email,
    send_push: byPush ? 1 : 0,
    send_email: byMail ? 1 : 0,
  })
  // Opened before the outcome is looked at, so each way out below leaves a button that works.
  button.disabled = false
  if (!answer.ok) return tell('err', `Nem sikerült: ${reasonOf(answer, 'ismeretlen hiba')}`)
  // Built from the counts in the answer: 2 pushes and 0 mails give "push", even if mail was ticked
  // as well.
  const sent = ways(num(answer.sent_push) > 0, num(answer.sent_email) > 0)
  // The old way in may be gone and the new code counts, yet nobody has received it. It is told as
  // an error so that the owner passes it on, and the field keeps its code.
  if (!sent) {
    const byHand = answer.manual_code || code
    return tell('err', `${name} új kódja aktív, de nem volt elérhető push/mail. Add át kézzel ezt a kódot: ${byHand}.`)
  }
  // Once sent, the code goes from the field, and another press stops at the five-digit check until
  // a new one is typed. The row may have left the page by now; the reference still reaches its
  // input.
  field(row, 'code').value = ''
  const ended = num(answer.revoked_sessions)
  tell('ok', `${name} új kódja 24 óráig aktív. Kiküldve: ${sent}. Régi belépések lezárva: ${ended}.`)
}

/**
 * Gives "push + mail", one of them, or an empty text for neither. Both callers use that emptiness
 * to turn to handing over by hand.
 */
const ways = (push: boolean, mail: boolean): string => [push && 'push', mail && 'mail'].filter(Boolean).join(' + ')

/** The member may wait for a code that only the owner can hand over: that is told with the dialog closed, too. */
function tell(type: 'ok' | 'err', text: string): void {
  if (modal().hidden) void kvdAlert(text)
  else say(type, text)
}
