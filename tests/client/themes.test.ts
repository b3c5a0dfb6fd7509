/** Backgrounds of conversations: what the server says and the member chooses, the picker, and when a picture shows. */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { kvdQxLibraryApplyProbe, takeThemesOfState } from '../../src/appearance/theme-answers.ts'
import { kvdQxThemeCacheGetV239 } from '../../src/appearance/theme-choice.ts'
import { kvdQxThemeNormV238, themeLibrary } from '../../src/appearance/theme-library.ts'
import {
  kvdQxApplyConversationThemeV238,
  kvdQxThemeClearDomV240,
  kvdQxThemePrepareOpenV690,
} from '../../src/appearance/theme-paint.ts'
import { installThemePicker } from '../../src/appearance/theme-picker.ts'
import { installThemes } from '../../src/appearance/themes.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdQxConversationIntentBeginV753 } from '../../src/core/model/intent.ts'
import { $, page } from '../../src/core/page.ts'
import type { Conversation } from '../../src/core/records.ts'
import { now, privateWith, sampleState, site, startPage } from './fixtures.ts'

const pixel = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw=='

/** Themes whose picture can't be loaded. */
let missing: string[] = []
/** A conversation that no other case has used. */
let cid = 0

beforeEach(() => {
  startPage()
  missing = []
  vi.spyOn(HTMLImageElement.prototype, 'src', 'set').mockImplementation(function (this: Element, address: string) {
    this.setAttribute('src', missing.some((key) => address.includes(key)) ? 'data:,' : pixel)
  })
  chat.state = sampleState()
  open(cid + 1)
})

function open(id: number): void {
  cid = id
  chat.current = id
  chat.currentConv = privateWith('Bence', id)
  kvdQxThemePrepareOpenV690()
}

/** The server's state says this of the open conversation. */
const tell = (conversation_theme: string, fields: Partial<Conversation> = {}) =>
  takeThemesOfState(
    sampleState({
      conversations: [
        privateWith('Bence', cid, {
          conversation_theme,
          conversation_theme_updated_at: now(),
          theme_library_revision: themeLibrary.kvdQxLibraryRevision,
          ...fields,
        }),
      ],
    }),
  )

const shown = () => (page.panel.classList.contains('kvdThemeV238Active') ? page.panel.dataset.kvdTheme : '')

test('keys are taken as people and older clients write them', () => {
  const library = `bg_${'0a'.repeat(12)}`
  const keys = [' ALAP ', 'Csernobyl', 'CHERNOBYL_ROAD', 'sunset', library.toUpperCase(), `${library}0`, null]
  const taken = ['', 'chernobyl_city', 'chernobyl_road', '', library, '', '']
  expect(keys.map(kvdQxThemeNormV238)).toEqual(taken)
  expect(kvdQxThemeNormV238('qpn_pool_f1d9')).toBe('')
  chat.state!.me = 'TAZEL'
  expect(kvdQxThemeNormV238('qpn_pool_f1d9')).toBe('qpn_pool_f1d9')
})

describe('what the server says', () => {
  test('counts, but an empty answer without a time takes nothing away', async () => {
    tell('neon_city')
    await vi.waitFor(() => expect(shown()).toBe('neon_city'))
    tell('', { conversation_theme_updated_at: 0 })
    expect(shown()).toBe('neon_city')
    tell('')
    expect([shown(), kvdQxThemeCacheGetV239(cid)]).toEqual(['', ''])
    tell('neon_city')
    expect(shown()).toBe('neon_city')
    tell('neon_city', { conversation_theme_denied: 1 })
    expect(shown()).toBe('')
  })

  test('comes with the probes of the open conversation, the newest library counts', async () => {
    const revision = themeLibrary.kvdQxLibraryRevision + 1
    const answer = { ok: true, conversation_id: cid, conversation_theme: 'googly', theme_library_revision: revision }
    kvdQxLibraryApplyProbe({ ...answer, conversation_id: cid + 50 })
    expect(themeLibrary.kvdQxLibraryRevision).toBeLessThan(revision)
    kvdQxLibraryApplyProbe(answer)
    await vi.waitFor(() => expect(shown()).toBe('googly'))
    kvdQxLibraryApplyProbe({ ...answer, conversation_theme: '', theme_library_revision: revision - 1 })
    expect(shown()).toBe('googly')
  })

  test('is asked for where the state leaves the conversation out', async () => {
    site.answer('conversation_theme_get', { ok: true, conversation_id: cid, conversation_theme: 'vegyes' })
    takeThemesOfState(sampleState({ conversations: [] }))
    await vi.waitFor(() => expect(shown()).toBe('vegyes'))
    takeThemesOfState(sampleState({ conversations: [] }))
    expect(site.asked('conversation_theme_get')).toHaveLength(1)
  })
})

describe('a picture', () => {
  test('that is at hand shows with the opening; one that fails leaves no other in its place', async () => {
    const first = cid
    tell('dark_cat')
    await vi.waitFor(() => expect(shown()).toBe('dark_cat'))
    kvdQxThemeClearDomV240()
    expect(shown()).toBe('')
    open(first)
    expect(shown()).toBe('dark_cat')

    missing = ['sky_garden']
    open(first + 1)
    expect(shown()).toBe('')
    open(first)
    chat.current = cid = first + 1
    tell('sky_garden')
    expect(shown()).toBe('dark_cat')
    await vi.waitFor(() => expect(shown()).toBe(''))
    missing = []
    await kvdQxApplyConversationThemeV238()
    expect(shown()).toBe('sky_garden')
  })

  test('that comes too late is not painted over another conversation', async () => {
    tell('cozy_room')
    const loading = kvdQxApplyConversationThemeV238()
    open(cid + 1)
    await loading
    expect(shown()).toBe('')
  })
})

describe('the picker', () => {
  const library = () => ({
    ok: true,
    revision: themeLibrary.kvdQxLibraryRevision,
    albums: [
      { key: 'nature', name: 'Zöld' },
      { key: `album_${'1f'.repeat(12)}`, name: 'Sajátok' },
      { key: 'strange', name: 'Más' },
    ],
    images: [
      { key: 'dark_leaves', album: 'nature', name: 'Levelek' },
      { key: 'neon_city', album: 'nature', name: 'Neon' },
      { key: 'Bad<key>', album: 'nature', name: 'Rossz' },
      { key: `bg_${'2e'.repeat(12)}`, album: `album_${'1f'.repeat(12)}`, name: '<b>Mi</b>' },
      { key: 'vegyes', album: 'strange', name: 'Más' },
    ],
  })
  const picker = () => $('kvdPelorixThemePickerV238')!
  const isOpen = () => !picker().hidden
  const texts = (name: string) => [...picker().querySelectorAll(`.kvdTheme${name}`)].map((each) => each.textContent)
  const press = (selector: string) => picker().querySelector<HTMLElement>(selector)!.click()
  const chosen = () => picker().querySelector<HTMLElement>('.active')?.dataset.kvdThemeKey

  beforeEach(async () => {
    kvdQxConversationIntentBeginV753()
    site.answer('theme_library_list', library)
    installThemePicker()
    installThemes()
    const rightButton = new MouseEvent('contextmenu', { bubbles: true, cancelable: true })
    page.mainTitle!.dispatchEvent(rightButton)
    await vi.waitFor(() => expect(texts('CategoryNameV250')).toEqual(['Alap', 'Zöld', 'Sajátok']))
  })

  test('offers what the library has, and shows a choice before it is saved', async () => {
    expect(texts('CategoryCountV250')).toEqual(['Visszaállítás', '2 kép', '1 kép'])
    press('[data-kvd-theme-category^=album_]')
    expect(texts('NameV238')).toEqual(['Alap', '<b>Mi</b>'])
    press('.kvdThemeBackV238')
    press('[data-kvd-theme-category=nature]')

    let save: (answer: Record<string, unknown>) => void = () => {}
    site.answer('conversation_theme_set', () => new Promise((answer) => (save = answer)))
    press('[data-kvd-theme-key=dark_leaves]')
    press('[data-kvd-theme-key=neon_city]')
    await vi.waitFor(() => expect([shown(), chosen()]).toEqual(['dark_leaves', 'dark_leaves']))
    // An older state is still under way.
    tell('')
    expect(shown()).toBe('dark_leaves')
    const saved = now()
    save({ ok: true, conversation_theme: 'dark_leaves', conversation_theme_updated_at: saved })
    await vi.waitFor(() => expect(isOpen()).toBe(false))
    tell('googly', { conversation_theme_updated_at: saved - 1 })
    expect(shown()).toBe('dark_leaves')
    // Somebody else has chosen right after.
    tell('neon_city', { conversation_theme_updated_at: saved + 1 })
    await vi.waitFor(() => expect(shown()).toBe('neon_city'))
    const sent = site.asked('conversation_theme_set').map(({ body }) => body)
    expect(sent).toEqual([expect.objectContaining({ conversation_id: cid, theme_key: 'dark_leaves' })])
  })

  test.each([
    [{ ok: false, err: 'forbidden' }, 'ehhez nincs jogod (forbidden)'],
    [{ ok: true, conversation_theme: 'vegyes' }, 'a szerver nem ezt a témát mentette'],
  ])('takes a choice back when the answer is %o', async (answer, reason) => {
    site.answer('conversation_theme_set', answer)
    press('[data-kvd-theme-category=nature]')
    press('[data-kvd-theme-key=neon_city]')
    const dialog = () => document.querySelector('.kvdPelorixDialogBody')?.textContent
    await vi.waitFor(() => expect(dialog()).toBe(`Téma mentése nem sikerült: ${reason}`))
    expect([shown(), chosen(), isOpen()]).toEqual(['', '', true])
  })

  test('goes back to the albums when the library has changed, and says when it does not load', async () => {
    press('[data-kvd-theme-category=nature]')
    site.answer('theme_library_list', { ok: false })
    tell('', { theme_library_revision: themeLibrary.kvdQxLibraryRevision + 1 })
    expect(texts('CategoryNameV250')).toEqual(['Alap'])
    const hint = 'Az albumokat nem sikerült betölteni. Nyisd meg újra.'
    await vi.waitFor(() => expect(texts('HintV238')).toEqual([hint]))
  })
})
