/** The editor of who sees the member, and who may write to them. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Ask } from '../../src/core/ask.ts'
import '../../src/styles.css'
import '../../src/later.css'
import { chat } from '../../src/core/chat.ts'
import { $ } from '../../src/core/page.ts'
import {
  closeVisibilityModal,
  installVisibilityEditor,
  openVisibilityEditor,
} from '../../src/home/row-menu/visibility-editor.ts'
import { sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadState = vi.fn<Ask['loadState']>(async () => {})

const settings = {
  ok: true,
  owner: 'Anna',
  members: ['Anna', 'Bence', 'Kata', 'Réka'],
  access: [
    { name: 'bence', can_view: 0, can_write: 1 },
    { name: 'Kata', can_view: 1, can_write: 0 },
  ],
  hide_from_new_members: 0,
  hide_from_new_members_explicit: 0,
  show_self_in_chat_list: 1,
}

beforeEach(() => {
  startPage()
  closeVisibilityModal()
  vi.clearAllMocks()
  connectRooms({ loadState })
  chat.state = sampleState({ display_names: {} })
  site.answer('member_visibility_get', settings)
  installVisibilityEditor()
})

const editor = (): HTMLElement => $('kvdQxVisibilityModal')!
const part = <T extends HTMLElement = HTMLButtonElement>(selector: string): T => editor().querySelector<T>(selector)!
const isOpen = (): boolean => !editor().hidden
const says = () => part('.kvdQxVisibilityErr').textContent
const ring = (name: string, right: string) => part(`[data-name="${name}"] [data-vis-toggle="${right}"]`)
const rights = (): string[] =>
  [...editor().querySelectorAll<HTMLElement>('.kvdQxVisibilityRow')].map((row) => {
    const [view, write] = [...row.querySelectorAll('button')].map(({ ariaPressed }) => ariaPressed === 'true')
    return `${row.dataset.name} ${view ? 'sees' : ''} ${write ? 'writes' : ''}`.trim()
  })
const switches = () => ['[data-vis-hide-new]', '[data-vis-show-self]'].map((one) => part(one).ariaChecked === 'true')
const save = () => part('[data-vis-save]').click()
const saved = () => site.asked('member_visibility_set').map(({ body }) => body)

async function openEditor(): Promise<void> {
  $('kvdQxMemberVisibilityBtn')!.click()
  await vi.waitFor(() => expect(says()).toBe(''))
}

function search(text: string): void {
  part<HTMLInputElement>('input').value = text
  part('input').dispatchEvent(new Event('input'))
}

test('nobody writes to whom they cannot see, and all three lists are sent', async () => {
  await openEditor()
  expect(rights()).toEqual(['Anna sees writes', 'Bence', 'Kata sees', 'Réka sees writes'])
  expect([ring('Anna', 'view').disabled, ring('Bence', 'view').disabled]).toEqual([true, false])
  // Who hides from somebody hides from newcomers, unless they have chosen otherwise.
  expect(switches()).toEqual([true, true])

  search('BEN')
  expect(rights()).toEqual(['Bence'])
  ring('Bence', 'write').click()
  search('senki')
  expect(part('.kvdQxVisibilityList').textContent!.trim()).toBe('Nincs találat.')
  search('')
  expect(switches()).toEqual([false, true])
  ring('Réka', 'view').click()
  expect(rights()).toEqual(['Anna sees writes', 'Bence sees writes', 'Kata sees', 'Réka'])
  save()
  await vi.waitFor(() => expect(isOpen()).toBe(false))
  expect(saved()).toMatchObject([
    { members: settings.members, view: ['Anna', 'Bence', 'Kata'], write: ['Anna', 'Bence'] },
  ])
  expect(Object.keys(saved()[0]!)).not.toContain('hide_from_new_members')
  expect(loadState).toHaveBeenCalledOnce()
})

test('only what was changed is sent, and nothing when there is nothing', async () => {
  await openEditor()
  part('[data-vis-show-self]').click()
  part('[data-vis-show-self]').click()
  save()
  expect([isOpen(), saved()]).toEqual([false, []])

  await openEditor()
  part('[data-vis-hide-new]').click()
  part('[data-vis-show-self]').click()
  save()
  await vi.waitFor(() => expect(isOpen()).toBe(false))
  expect(saved()).toMatchObject([{ hide_from_new_members: 0, show_self_in_chat_list: 0, owner: 'Anna' }])
  expect(Object.keys(saved()[0]!)).not.toContain('members')
})

test('a failed save keeps the changes, and a closed editor hears no answer', async () => {
  await openEditor()
  ring('Bence', 'view').click()
  site.answer('member_visibility_set', new Error('no network'))
  save()
  expect([says(), part('[data-vis-save]').disabled]).toEqual(['Mentés…', true])
  await vi.waitFor(() => expect(says()).toBe('Nem sikerült menteni. Próbáld újra.'))
  expect(rights()[1]).toBe('Bence sees writes')

  let answer = (): void => {}
  site.answer('member_visibility_set', () => new Promise((resolve) => (answer = () => resolve({ ok: true }))))
  save()
  await vi.waitFor(() => expect(saved()).toHaveLength(2))
  part('[data-vis-close]').click()
  await openEditor()
  answer()
  expect(rights()[1]).toBe('Bence')
  await openEditor()
  expect([isOpen(), loadState.mock.calls.length]).toEqual([true, 0])
})

test('settings that did not come, or belong to another account, can not be changed', async () => {
  site.answer('member_visibility_get', { ...settings, owner: 'Bence' })
  await openEditor()
  expect([part('[data-vis-show-self]').disabled, switches()[1]]).toEqual([true, false])

  site.answer('member_visibility_get', { ok: false, err: 'db_busy' })
  await openVisibilityEditor()
  expect(says()).toBe('Nem sikerült betölteni a láthatósági beállításokat.')
  expect([...editor().querySelectorAll('button:enabled')]).toEqual([part('[data-vis-close]')])
})

test('among thousands of members only the pictures load that can be seen', async () => {
  site.answer('member_visibility_get', { ...settings, members: Array.from({ length: 300 }, (_, at) => `Tag ${at}`) })
  await openEditor()
  const faces = [...editor().querySelectorAll('.kvdPelorixAvatar')]
  const isDrawn = (face?: Element) => face!.checkVisibility({ contentVisibilityAuto: true })
  await vi.waitFor(() => expect([isDrawn(faces[0]), isDrawn(faces.at(-1))]).toEqual([true, false]))
})
