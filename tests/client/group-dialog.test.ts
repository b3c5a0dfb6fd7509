/** Picking people: for a new group, to join one, or one to leave it. */
import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { Ask } from '../../src/core/ask.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { chat } from '../../src/core/chat.ts'
import { $ } from '../../src/core/page.ts'
import { kvdQxArmDeleteCritical, qxCanPoll } from '../../src/core/wire/poll-permission.ts'
import { installGroupDialog, openGroup } from '../../src/home/beginning/group-dialog.ts'
import { installRoomsBar, renderRooms } from '../../src/home/menu/rooms-bar.ts'
import { group, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const selectConv = vi.fn<Ask['selectConv']>(async () => {})
const loadState = vi.fn<Ask['loadState']>(async () => {})

beforeEach(() => {
  startPage()
  vi.clearAllMocks()
  connectRooms({ selectConv, loadState })
  installGroupDialog()
  chat.state = sampleState({ admins: ['Anna', 'Bence', 'Réka', 'Kata'], display_names: {} })
})

const modal = (): HTMLElement => $('kvdQxGroupModal')!
const action = (): HTMLButtonElement => $('kvdQxGroupCreate') as HTMLButtonElement
const field = (id: string): HTMLInputElement => $(id) as HTMLInputElement
const texts = (selector: string): string[] =>
  [...modal().querySelectorAll(selector)].map((element) => element.textContent!.trim())
const press = (name: string): void => modal().querySelector<HTMLElement>(`.kvdQxCheck[data-member="${name}"]`)!.click()
const isOpen = (): boolean => !modal().hidden

function search(text: string): void {
  field('kvdQxGroupSearch').value = text
  field('kvdQxGroupSearch').dispatchEvent(new Event('input'))
}

test('two people make a group, which opens; two presses make one', async () => {
  installRoomsBar()
  renderRooms()
  document.querySelector<HTMLElement>('[data-new-group]')!.click()
  expect([isOpen(), texts('.kvdQxCheckName')]).toEqual([true, ['Bence', 'Réka', 'Kata']])
  field('kvdQxGroupName').value = ' Balaton '
  press('Bence')
  expect(action().disabled).toBe(true)
  search('REK')
  press('Réka')
  search('senki')
  expect([texts('.kvdQxGroupChecks'), texts('.kvdQxGroupChipName')]).toEqual([['Nincs találat.'], ['Bence', 'Réka']])

  site.answer('create_group', { ok: false, err: 'bad_name', detail: 'Ez a név foglalt.' })
  action().click()
  await vi.waitFor(() => expect(texts('#kvdQxGroupErr')).toEqual(['Nem sikerült: Ez a név foglalt (bad_name)']))
  expect([isOpen(), field('kvdQxGroupName').value]).toEqual([true, ' Balaton '])

  site.answer('create_group', { ok: true, conversation_id: 9 })
  action().click()
  action().click()
  await vi.waitFor(() => expect(selectConv).toHaveBeenCalledWith(9, { userInitiatedV829: true }))
  expect(loadState).toHaveBeenCalledBefore(selectConv)
  expect(isOpen()).toBe(false)
  const sent = site.asked('create_group').map(({ body }) => [body.name, body.members])
  expect(sent).toEqual(Array.from({ length: 2 }, () => [' Balaton ', ['Bence', 'Réka']]))
})

test('a group opens although a message is just being deleted: the list has it only afterwards', async () => {
  let isListed = false
  loadState.mockImplementationOnce(async () => void (isListed = qxCanPoll()))
  site.answer('create_group', { ok: true, conversation_id: 9 })
  openGroup(['Bence', 'Réka'])
  kvdQxArmDeleteCritical(300)
  action().click()
  await vi.waitFor(() => expect(selectConv).toHaveBeenCalledOnce())
  expect(isListed).toBe(true)
})

test('a key picks as a finger does, and stays where it was', async () => {
  openGroup(['réka'])
  expect(texts('.kvdQxGroupChipName')).toEqual(['Réka'])
  await vi.waitFor(() => expect(document.activeElement).toBe(field('kvdQxGroupSearch')))
  modal().querySelector<HTMLElement>('[value="Bence"]')!.focus()
  await userEvent.keyboard(' ')
  expect(texts('.kvdQxGroupChipName')).toEqual(['Bence', 'Réka'])
  expect((document.activeElement as HTMLInputElement).value).toBe('Bence')
  modal().querySelector<HTMLElement>('.kvdQxGroupChip')!.click()
  expect(texts('.kvdQxGroupChipName')).toEqual(['Réka'])
  modal().click()
  openGroup()
  expect(texts('.kvdQxGroupChipName')).toEqual([])
})

test('the search keeps the focus while a finger picks, so that nothing moves under it', async () => {
  openGroup(['Réka'])
  await vi.waitFor(() => expect(document.activeElement).toBe(field('kvdQxGroupSearch')))
  await userEvent.click(modal().querySelector('.kvdQxCheck[data-member="Kata"]')!)
  expect([texts('.kvdQxGroupChipName'), document.activeElement]).toEqual([['Réka', 'Kata'], field('kvdQxGroupSearch')])
})

function openConversation(fields = {}): void {
  chat.current = 5
  chat.currentConv = group(5, ['Bence', 'Réka'], { can_manage_group_members: 1, ...fields })
}

test('members are put out one at a time, after a question, and of the group that was open', async () => {
  openConversation()
  $('kvdPelorixRemoveGroupMemberBtn')!.click()
  press('Bence')
  press('Réka')
  press('Réka')
  expect(texts('.kvdQxGroupChipName')).toEqual(['Réka'])
  action().click()
  await vi.waitFor(() => expect($('kvdPelorixDialogOverlay')!.textContent).toContain('Kirakod a csoportból?\n\nRéka'))
  chat.current = 6
  document.querySelector<HTMLElement>('.kvdPelorixDialogOk')!.click()
  await vi.waitFor(() => expect(selectConv).toHaveBeenCalledWith(5, { userInitiatedV829: false }))
  expect(site.asked('remove_group_member')[0]!.body).toMatchObject({ conversation_id: 5, target: 'Réka' })
})

test('only those who are not in a group yet can join it, and only its owner puts members out', async () => {
  openConversation({ can_manage_group_members: 0 })
  $('kvdPelorixRemoveGroupMemberBtn')!.click()
  expect(isOpen()).toBe(false)
  $('kvdPelorixAddGroupMemberBtn')!.click()
  expect([texts('#kvdQxGroupTitle'), texts('.kvdQxCheckName')]).toEqual([['Új tag felvétele'], ['Kata']])
  expect(field('kvdQxGroupName').checkVisibility()).toBe(false)
  press('Kata')
  action().click()
  await vi.waitFor(() => expect(isOpen()).toBe(false))
  expect(site.asked('add_group_members')[0]!.body).toMatchObject({ conversation_id: 5, members: ['Kata'] })
})

test('among thousands of members only the pictures load that can be seen', async () => {
  const members = Array.from({ length: 300 }, (_, at) => `Tag ${at}`)
  chat.state = sampleState({ admins: members, display_names: {} })
  openGroup()
  const faces = [...modal().querySelectorAll('.kvdPelorixAvatar')]
  const isDrawn = (face?: Element) => face!.checkVisibility({ contentVisibilityAuto: true })
  await vi.waitFor(() => expect([isDrawn(faces[0]), isDrawn(faces.at(-1))]).toEqual([true, false]))
})
