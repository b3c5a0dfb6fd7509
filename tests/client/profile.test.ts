/** The member's own profile: what is asked before saving, what is sent, and what a refusal leaves behind. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import { installIdentityDisplay } from '../../site/page/modules/identity-display.ts'
import { installProfileNameEditor } from '../../site/page/modules/profile-name-editor.ts'
import { installProfile, kvdQxOpenProfileModal } from '../../src/account/profile.ts'
import { kvdQxRenderBubbleColorPicker } from '../../src/appearance/bubble-colour-picker.ts'
import { chat } from '../../src/core/chat.ts'
import { updateAvatarMenuPreview } from '../../src/core/model/avatars.ts'
import { kvdQxPublishStateVRoot } from '../../src/core/model/publish-state.ts'
import { $, page, publish } from '../../src/core/page.ts'
import type { State } from '../../src/core/records.ts'
import { chooseFile, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadMessages = vi.fn(async () => {})

beforeEach(() => {
  startPage()
  connectRooms({ loadMessages })
  installIdentityDisplay()
  installProfileNameEditor()
  // The login name stays Anna and only the shown name is Annácska, so a case can tell which of the
  // two was used.
  chat.state = sampleState({ me_display_name: 'Annácska', my_email: 'anna@pelda.hu' })
  installProfile()
  kvdQxRenderBubbleColorPicker()
})

// Closing by the button takes the dialog's own way out, so that an open profile does not reach the
// next case.
afterEach(() => $('kvdPelorixProfileCloseBtn')!.click())

const field = (name: string) => $(`kvdPelorixProfile${name}Input`) as HTMLInputElement
const status = () => $('kvdPelorixProfileStatus')!.textContent
const save = () => $('kvdPelorixProfileSaveBtn')!.click()
const saved = () => site.asked('save_profile').map(({ body }) => body)
/**
 * Gives undefined when no dialog is shown, which the cases use to wait until a question has gone.
 */
const question = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogBody')?.textContent
const answer = (button: 'Ok' | 'Cancel') =>
  document.querySelector<HTMLElement>(`.kvdPelorixDialogOverlay.show .kvdPelorixDialog${button}`)!.click()

/**
 * Puts a whole new state in place of the old one. A field that is not given falls back to the
 * sample and is not carried over, so the cases repeat the names they want to keep.
 */
function arrives(fields: Partial<State>): void {
  chat.state = sampleState(fields)
  kvdQxPublishStateVRoot()
}

test('a new name is asked about and taken over; the login name stays', async () => {
  kvdQxOpenProfileModal()
  await userEvent.click($('kvdPelorixProfileNameEditBtn')!)
  await userEvent.keyboard('annácska{Enter}')
  // The two names differ only in the case of one letter, and that is already enough to be asked
  // about.
  await vi.waitFor(() => expect(question()).toContain('\n\nAnnácska → annácska\n\n'))
  answer('Cancel')
  await vi.waitFor(() => expect(question()).toBeUndefined())
  expect([saved(), status()]).toEqual([[], ''])

  // With a conversation open, a successful change of name has its messages loaded again, as the
  // last line of the case checks.
  chat.current = 1
  site.answer('save_profile', { ok: true, me: 'Anna', me_display_name: 'annácska', renamed: 1 })
  // The field still holds the new name after the refusal, so saving asks the same question again.
  save()
  await vi.waitFor(() => expect(question()).toBeDefined())
  answer('Ok')
  await vi.waitFor(() => expect(status()).toBe('Profil mentve.'))
  // old_name is the login name and not the shown Annácska.
  expect(saved()).toMatchObject([{ old_name: 'Anna', name: 'annácska', email: 'anna@pelda.hu', color: 'blue' }])
  expect([$('kvdPelorixProfileModalName')!.textContent, chat.state!.me]).toEqual(['annácska', 'Anna'])
  expect(loadMessages).toHaveBeenCalledWith(false, true)
})

test('what can not be right is not sent, and refusals are told in words', async () => {
  kvdQxOpenProfileModal()
  // A single space counts as no name.
  field('Name').value = ' '
  save()
  expect(status()).toBe('Név kell.')
  field('Name').value = 'Annácska'
  field('Email').value = 'anna@pelda'
  save()
  expect(status()).toBe('Ez az email cím nem jó.')
  // Both mistakes were caught on the page; no request went out for them.
  expect(saved()).toEqual([])

  field('Email').value = ''
  // A code that is known gets its own sentence, while an unknown one is quoted in brackets so that
  // it can still be reported.
  const refusals = { display_name_taken: 'Ez a név már foglalt.', valami: 'Mentés hiba: ismeretlen (valami)' }
  for (const [err, text] of Object.entries(refusals)) {
    site.answer('save_profile', { ok: false, err })
    save()
    await vi.waitFor(() => expect(status()).toBe(text))
  }
  // The state knows an address here, so emptying the field is a change and is sent as an empty
  // string.
  expect(saved()[0]).toMatchObject({ email: '' })
})

test('an address that the device does not know is left alone', async () => {
  // The copy of the state that the device keeps has none.
  arrives({ me_display_name: 'Annácska' })
  await vi.waitFor(() => expect(field('Email').value).toBe(''))
  save()
  await vi.waitFor(() => expect(saved()).toHaveLength(1))
  // An empty string would be the same as what a member sends who clears the address, so the key
  // itself has to be absent.
  expect(saved()[0]).not.toHaveProperty('email')
})

test('a state from the server leaves alone what is being typed', async () => {
  kvdQxOpenProfileModal()
  await userEvent.fill(field('Email'), 'uj@pelda.hu')
  // The first state changes only another member's name, the second the own shown name. Two in a
  // row show that what is being typed outlives more than one arrival.
  arrives({ me_display_name: 'Annácska', my_email: 'anna@pelda.hu', display_names: { Bence: 'Beni' } })
  arrives({ me_display_name: 'Anni', my_email: 'anna@pelda.hu' })
  // The untouched name field follows the server. Waiting for it also proves that the new state has
  // been worked in, so the look at the address below does not come too early.
  await vi.waitFor(() => expect(field('Name').value).toBe('Anni'))
  expect(field('Email').value).toBe('uj@pelda.hu')
})

test('the dialog keeps the keyboard to itself and gives it back', async () => {
  const opener = page.log.appendChild(document.createElement('button'))
  opener.focus()
  kvdQxOpenProfileModal()
  const modal = $('kvdPelorixProfileModal')!
  expect(document.activeElement).toBe($('kvdPelorixProfileCloseBtn'))
  // Going back from the first control must land on the last one in the dialog and not on the page
  // behind it.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect(document.activeElement).toBe($('kvdPelorixDeleteAccountBtn'))
  await userEvent.keyboard('{Escape}')
  // The focus returns to the button that had it before the dialog was opened.
  expect([modal.hidden, document.activeElement]).toEqual([true, opener])
  kvdQxOpenProfileModal()
  modal.querySelector<HTMLElement>('[data-profile-close]')!.click()
  expect(modal.hidden).toBe(true)
})

const pick = (file: File) => chooseFile($('kvdPelorixAvatarInput') as HTMLInputElement, file)

const face = () => page.profileModalAvatar!.style.backgroundImage

test('a picture shows while it is sent; a refused one gives way to the old face', async () => {
  // Gives the member an old face, painted before the upload begins, so that there is something to
  // go back to.
  chat.state!.profiles = { Anna: { avatar: '/chat/pelorix_avatars/regi.jpg' } }
  updateAvatarMenuPreview()
  const crop = vi.fn(async () => ({ blob: new Blob(['kép'], { type: 'image/jpeg' }), name: 'avatar.jpg' }))
  publish('KVDProfileAvatarCropper', { crop })
  let refuse: (answer: Record<string, unknown>) => void = () => {}
  // The answer is held back, so the preview can be seen while the request is still open.
  site.answer('upload_avatar', () => new Promise((resolve) => (refuse = resolve)))
  pick(new File(['eredeti'], 'macska.png'))
  await vi.waitFor(() => expect(face()).toContain('blob:'))
  // Until the request has gone out, refuse is still the empty function above, and calling it would
  // leave the upload waiting.
  await vi.waitFor(() => expect(site.asked('upload_avatar')).toHaveLength(1))
  refuse({ ok: false, err: 'file_too_big', detail: 'A kép túl nagy.' })
  // The server's sentence loses its full stop, so that the code can follow in brackets.
  await vi.waitFor(() => expect(status()).toBe('Profilkép nem ment: A kép túl nagy (file_too_big)'))
  expect(face()).toContain('regi.jpg')
  // What is sent is the cropper's result, not the chosen macska.png.
  expect((site.asked('upload_avatar')[0]!.body.avatar as File).name).toBe('avatar.jpg')

  // Who gives up in the cropper has changed nothing.
  crop.mockResolvedValue(null as never)
  pick(new File(['eredeti'], 'macska.png'))
  await vi.waitFor(() => expect(crop).toHaveBeenCalledTimes(2))
  // The emptied input shows that the choice has been dealt with, so a second upload would have
  // been counted by now. An empty input also lets the same file be chosen again.
  await vi.waitFor(() => expect(($('kvdPelorixAvatarInput') as HTMLInputElement).value).toBe(''))
  expect(site.asked('upload_avatar')).toHaveLength(1)
  // The next case needs a page without a cropper, so that its script has to be fetched.
  publish('KVDProfileAvatarCropper', undefined)
})

test('a cropper that does not come is asked for again with the next picture', async () => {
  const log = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const scripts = () => document.querySelectorAll('script[src^="assets/modules/profile-avatar-cropper.js"]')
  // If the failed load were remembered, the second picture would add no script and the count would
  // stay at 1.
  for (const tries of [1, 2]) {
    // Without this the second round would find the first round's message and pass before anything
    // had happened.
    $('kvdPelorixProfileStatus')!.textContent = ''
    pick(new File(['eredeti'], 'macska.png'))
    await vi.waitFor(() => expect(scripts()).toHaveLength(tries))
    scripts()[tries - 1]!.dispatchEvent(new Event('error'))
    await vi.waitFor(() => expect(status()).toBe('A profilkép körülvágása nem sikerült.'))
  }
  log.mockRestore()
})
