/**
 * The member's own profile: shown name, e-mail address and, from rooms of their own, colour and picture. The name by
 * which the member signs in stays as it is.
 */
import { kvdQxRenderBubbleColorPicker } from '../appearance/bubble-colour-picker.ts'
import { kvdQxSyncBubbleColors } from '../appearance/bubble-colours.ts'
import { kvdQxGetBubbleColorKey } from '../appearance/member-colours.ts'
import { chat, me } from '../core/chat.ts'
import { kvdConfirm } from '../core/layers/dialogs.ts'
import { updateAvatarMenuPreview } from '../core/model/avatars.ts'
import { kvdQxNormalizeProfileAvatarsV720 } from '../core/model/profile-avatars.ts'
import { kvdQxPublishStateVRoot, onStatePublished } from '../core/model/publish-state.ts'
import { displayName } from '../core/names.ts'
import { $, page, pageGlobal } from '../core/page.ts'
import type { ApiResult, State } from '../core/records.ts'
import { trimmed } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { reloadMessages } from '../core/wire/load-occasions.ts'
import { reloadState } from '../core/wire/state-refresh.ts'
import { api } from '../core/wire/transport.ts'
import { setMenu } from '../home/menu-button.ts'
import { accountDialog, type AccountDialog } from './account-dialog.ts'
import { installProfilePicture } from './profile-picture.ts'
import { kvdQxProfileMsg } from './profile-status.ts'

interface NameEditor {
  bind(parts: { button: HTMLElement | null; input: HTMLElement; row: Element | null }): void
}

let dialog: AccountDialog | undefined
/** What the form was filled with: the same again leaves alone what the member is typing. */
let filledWith = ''

const field = (name: 'Name' | 'Email'): HTMLInputElement => $(`kvdPelorixProfile${name}Input`) as HTMLInputElement

export function installProfile(): void {
  const modal = $('kvdPelorixProfileModal')
  if (!modal) return
  dialog = accountDialog(modal, '#kvdPelorixProfileCloseBtn, [data-profile-close]')
  page.profileOpenBtn?.addEventListener('click', kvdQxOpenProfileModal)
  $('kvdPelorixProfileSaveBtn')?.addEventListener('click', () => void kvdQxSaveProfile())
  for (const input of [field('Name'), field('Email')]) {
    input.addEventListener('keydown', (press) => {
      if (press.key !== 'Enter' || press.isComposing) return
      press.preventDefault()
      void kvdQxSaveProfile()
    })
  }
  pageGlobal<NameEditor>('KVDProfileNameEditor')?.bind({
    button: $('kvdPelorixProfileNameEditBtn'),
    input: field('Name'),
    row: field('Name').closest('.kvdPelorixProfileNameRow'),
  })
  installProfilePicture()
  filledWith = ''
  onStatePublished(kvdQxUpdateProfileForm)
}

export function kvdQxOpenProfileModal(): void {
  if (!$('kvdPelorixBubbleRgbWheel')) kvdQxRenderBubbleColorPicker()
  kvdQxUpdateProfileForm()
  kvdQxProfileMsg('', '')
  setMenu(false)
  dialog?.open()
}

function kvdQxUpdateProfileForm(): void {
  if (!chat.state) return
  const name = displayName(me())
  const email = chat.state.my_email ?? ''
  const content = JSON.stringify([me(), name, email])
  if (content === filledWith) return
  filledWith = content
  $('kvdPelorixProfileModalName')!.textContent = name
  if (document.activeElement !== field('Name')) field('Name').value = name
  if (document.activeElement !== field('Email')) field('Email').value = email
}

export const isAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)

async function kvdQxSaveProfile(): Promise<void> {
  if (!chat.state) return
  const account = me()
  const before = displayName(account)
  const name = field('Name').value.trim()
  const email = field('Email').value.trim()
  // The copy of the state that the device keeps has no address. An empty field says nothing then.
  const knowsAddress = email !== '' || chat.state.my_email !== undefined
  if (!name) return kvdQxProfileMsg('err', 'Név kell.')
  if (email && !isAddress(email)) return kvdQxProfileMsg('err', 'Ez az email cím nem jó.')
  const question = `Módosítod a megjelenített nevet?\n\n${before} → ${name}\n\nA belépési azonosító és a push-beállítások változatlanok maradnak.`
  if (name !== before && (await kvdConfirm(question)) !== true) return

  kvdQxProfileMsg('', 'Mentés...')
  const answer = await api<Saved>('save_profile', {
    old_name: account,
    name,
    color: kvdQxGetBubbleColorKey() || 'blue',
    ...(knowsAddress && { email }),
  })
  if (!answer.ok) return kvdQxProfileMsg('err', kvdQxProfileErrText(answer))
  take(answer)
  await reloadState()
  if (chat.current) await reloadMessages()
  kvdQxProfileMsg('ok', 'Profil mentve.')
}

type Saved = Pick<
  State,
  'me' | 'me_display_name' | 'my_email' | 'display_names' | 'admins' | 'name_aliases' | 'profiles' | 'bubble_colors'
>

/** The server may leave out whatever is as before. */
function take(answer: Partial<Saved>): void {
  const { state } = chat
  if (!state) return
  const { display_names, admins, name_aliases, profiles } = answer
  const maps = { display_names, admins, name_aliases, profiles: kvdQxNormalizeProfileAvatarsV720(profiles) }
  Object.assign(state, Object.fromEntries(Object.entries(maps).filter(([, map]) => map)))
  state.me = answer.me || state.me
  if ('me_display_name' in answer) state.me_display_name = trimmed(answer.me_display_name) || state.me
  if ('my_email' in answer) state.my_email = trimmed(answer.my_email)
  if (answer.bubble_colors) kvdQxSyncBubbleColors(answer.bubble_colors)
  kvdQxPublishStateVRoot()
  updateAvatarMenuPreview()
}

const badName = 'Ez a név nem jó. 2-40 karakter, betű/szám/szóköz/pont/kötőjel és emoji mehet.'
const taken = 'Ez a név már foglalt.'
const notWritten = 'Nem sikerült menteni a profil fájlt.'

const refusals = new Map([
  ['bad_name', badName],
  ['bad_display_name', badName],
  ['name_taken', taken],
  ['display_name_taken', taken],
  ['bad_email', 'Ez az email cím nem jó. Nézd át, nincs-e elírás.'],
  ['not_extra_account', 'Ezt a fiókot nem lehet innen átnevezni.'],
  ['write_failed_extra', notWritten],
  ['profile_write_failed', notWritten],
  ['db_rename_failed', 'DB átvezetés nem sikerült.'],
])

const kvdQxProfileErrText = (answer: ApiResult): string =>
  refusals.get(answer.err ?? '') ?? `Mentés hiba: ${reasonOf(answer)}`
