/** Who may see a story: the settings, the picker of members, and the question before a change. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../../src/styles.css'
import '../../src/later.css'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { kvdChatStoryChooseAudience, kvdChatStoryOpenSettings } from '../../src/stories/audience/audience-dialog.ts'
import { kvdChatStoryAudienceText } from '../../src/stories/audience/audience.ts'
import { kvdChatStoryConfirm } from '../../src/stories/lists/story-confirm.ts'
import { kvdChatStory } from '../../src/stories/lists/story-model.ts'
import { kvdChatStoryPreferences, kvdChatStoryStorePreferences } from '../../src/stories/lists/story-preferences.ts'
import { site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { signIn, storyOf } from './story-fixtures.ts'

beforeEach(() => {
  startPage()
  connectRooms()
  kvdChatStory.owner = ''
  // The list holds the member's own name and one name twice in different case. The picker must
  // show neither, which leaves three people.
  signIn('Anna', { stories_people: ['Zoli', 'anna', 'Bence', 'Ágnes', 'bence'] })
})

// Closes what a test has left open, since the editor is kept in shared state.
afterEach(() => kvdChatStory.editor?.close())

const dialog = (): HTMLDialogElement => page.panel.querySelector<HTMLDialogElement>('.kvdChatStoryAudience')!
const question = () => page.panel.querySelector<HTMLDialogElement>('.kvdChatStoryConfirm')
const part = <T extends HTMLElement = HTMLInputElement>(selector: string): T => dialog().querySelector<T>(selector)!
const title = () => part('h2').textContent
const status = () => part('.kvdChatStoryAudienceStatus').textContent
const choose = (value: string) => part(`[type="radio"][value="${value}"]`).click()
const check = (name: string) => part(`[type="checkbox"][value="${name}"]`).click()
const save = () => part<HTMLButtonElement>('.kvdChatStoryAudienceSave')
const apply = () => part<HTMLButtonElement>('.kvdChatStoryApply')
const back = () => part('.kvdChatStorySettingsBack').click()
/**
 * Collects radios and check boxes alike, in the order of the document. A checked box without a
 * value of its own reports "on".
 */
const chosen = () => [...dialog().querySelectorAll<HTMLInputElement>(':checked')].map(({ value }) => value)
const people = () =>
  [...dialog().querySelectorAll<HTMLElement>('.kvdChatStoryMemberRow')].map((row) => row.querySelector('input')!.value)

/**
 * Answers the question by the exact text of a button and returns its heading, which can still be
 * read after the dialog is removed. Waiting for the removal keeps a following question from being
 * mistaken for this one.
 */
async function answer(text: string): Promise<string> {
  await vi.waitFor(() => expect(question()).not.toBeNull())
  const asked = question()!
  ;[...asked.querySelectorAll('button')].find((button) => button.textContent.trim() === text)!.click()
  await vi.waitFor(() => expect(asked.isConnected).toBe(false))
  return asked.querySelector('h2')!.textContent!
}

test('members are picked on a page of their own, which takes everything back unless it is applied', async () => {
  kvdChatStoryOpenSettings()
  kvdChatStoryOpenSettings()
  expect(page.panel.querySelectorAll('.kvdChatStoryAudience')).toHaveLength(1)
  expect([title(), chosen(), save().disabled]).toEqual(['Történetek beállításai', ['custom', 'on', 'private'], true])

  choose('custom')
  // Choosing "custom" leads straight to the picker, sorted as a reader expects, with Á before B.
  // Nobody is chosen yet, so there is nothing to apply.
  expect([title(), people(), apply().disabled]).toEqual(['Kiválasztás', ['Ágnes', 'Bence', 'Zoli'], true])
  check('Zoli')
  // Whoever is checked moves to the top.
  expect([people(), apply().disabled]).toEqual([['Zoli', 'Ágnes', 'Bence'], false])
  part('.kvdChatStoryFind').click()
  part('.searchField').value = ' áG'
  part('.searchField').dispatchEvent(new Event('input'))
  // The search ignores case and the space in front. The checked member stays in sight though the
  // name doesn't match.
  expect(people()).toEqual(['Zoli', 'Ágnes'])
  choose('except')
  // Each of the two kinds has its own selection: the check made for "only" is gone here, while the
  // search still applies.
  expect([part('legend').textContent, people()]).toEqual(['Kik elől rejted el?', ['Ágnes']])
  // Back drops the checks and the search, so the settings count as unchanged and can't be saved.
  back()
  expect([title(), chosen(), save().disabled]).toEqual(['Történetek beállításai', ['custom', 'on', 'private'], true])

  choose('custom')
  expect(people()).toEqual(['Ágnes', 'Bence', 'Zoli'])
  check('Zoli')
  apply().click()
  // A selection of a single person is questioned first, and the button for adding people leaves
  // the picker open.
  expect(await answer('Emberek felvétele')).toBe('A történetedet csak egyvalaki láthatja')
  expect(title()).toBe('Kiválasztás')
  // Back answers the question, and only that.
  apply().click()
  question()!.close()
  await vi.waitFor(() => expect(question()).toBeNull())
  expect(title()).toBe('Kiválasztás')
  apply().click()
  await answer('OK')
  await vi.waitFor(() => expect(title()).toBe('Történetek beállításai'))

  save().click()
  await answer('Mégsem')
  // Declining leaves the stored audience as it was and the dialog open, so that saving can be
  // tried again.
  expect(kvdChatStoryPreferences().audience).toBe('private')
  save().click()
  expect(await answer('Tovább')).toBe('A történetek láthatóságának módosítása')
  await vi.waitFor(() => expect(kvdChatStory.editor).toBeNull())
  expect(kvdChatStoryPreferences()).toMatchObject({ audience: 'only', members: ['Zoli'] })
  // The settings are kept on the device; no shared story was edited, so the site hears nothing.
  expect(site.asked('story_set_audience')).toEqual([])
})

test('muted authors can be heard again, and the dot can be turned off, without a question', async () => {
  kvdChatStoryStorePreferences({ ...kvdChatStoryPreferences(), muted: ['Bence', 'Zoli'] })
  kvdChatStoryOpenSettings()
  part('.kvdChatStoryOpenMuted').click()
  part('[aria-label="Zoli némításának feloldása"]').click()
  expect(dialog().querySelectorAll('.kvdChatStoryMutedRow')).toHaveLength(1)
  // Back leaves the page first.
  expect(dialog().dispatchEvent(new Event('cancel', { cancelable: true }))).toBe(false)
  part('[role="switch"]').click()
  save().click()
  // Checked without waiting, because with the audience unchanged no question comes in between. The
  // dialog may already have left the page, hence the fallback.
  expect(dialog()?.open ?? false).toBe(false)
  expect(kvdChatStoryPreferences()).toMatchObject({ muted: ['Bence'], notificationDot: false, audience: 'private' })
})

test('a story that is being made gets the choice, and the settings keep theirs', () => {
  const chose = vi.fn()
  // Members are matched with the known people whatever their case and take the spelling of the
  // list. A name that isn't in the list is dropped.
  const record = { owner: 'anna', audience: 'only' as const, members: ['BENCE', 'Valaki'] }
  kvdChatStoryChooseAudience(record, 'compose', chose)
  // Unlike in the settings, an unchanged choice can be confirmed here.
  expect(save().disabled).toBe(false)
  save().click()
  expect(chose).toHaveBeenCalledWith({ audience: 'only', members: ['Bence'] })
  expect(kvdChatStoryPreferences()).toMatchObject({ audience: 'private', members: [] })
})

test('of a shared story the site is told; when it can’t be changed, the dialog stays and says so', async () => {
  const story = storyOf('Anna')
  kvdChatStory.items = [story]
  site.answer('story_set_audience', { ok: false, err: 'server_error' })
  kvdChatStoryChooseAudience({ ...story, owner: 'anna' }, 'edit')
  choose('friends')
  save().click()
  await answer('Tovább')
  await vi.waitFor(() => expect(status()).toBe('A történet beállításai nem menthetők.'))
  // After the failure saving is possible again, and the choice has not become the default for
  // later stories.
  expect([save().disabled, kvdChatStoryPreferences().audience]).toEqual([false, 'private'])

  site.answer('story_set_audience', { ok: true, story: { ...story, audience: 'friends' } })
  save().click()
  await answer('Tovább')
  await vi.waitFor(() => expect(kvdChatStory.editor).toBeNull())
  // Success changes both the story in the list and the audience for stories to come.
  expect([kvdChatStory.items[0]!.audience, kvdChatStoryPreferences().audience]).toEqual(['friends', 'friends'])

  // Its day is over before the answer.
  const asked = site.asked('story_set_audience').length
  kvdChatStoryChooseAudience({ ...kvdChatStory.items[0]!, owner: 'anna' }, 'edit')
  choose('all')
  kvdChatStory.items = []
  save().click()
  await answer('Tovább')
  await vi.waitFor(() => expect(status()).toBe('A történet beállításai nem menthetők.'))
  expect(site.asked('story_set_audience')).toHaveLength(asked)
  chat.state!.stories_supported = 0
  save().click()
  // The message stands there in the same turn: without story support saving stops before any
  // question is asked.
  expect(status()).toBe('A történetek elérhetősége megváltozott. Nyisd meg újra a beállításokat.')
})

test('a question needs a dialog that asks, and an unknown audience is nobody', async () => {
  // No dialog is open that the question could belong to, so it resolves to false at once instead
  // of waiting for a click.
  expect(await kvdChatStoryConfirm('Törlöd?', '', 'Mégsem', 'Törlés')).toBe(false)
  // An unknown value is described as the narrowest audience, so nobody is promised more than is
  // certain.
  expect(kvdChatStoryAudienceText({ audience: 'mindenki' })).toBe('Csak én')
  expect(kvdChatStoryAudienceText({ audience: 'except', members: ['Bence', 'Réka'] })).toBe(
    'Elrejtés kijelölt tagok elől · Bence, Réka',
  )
})
