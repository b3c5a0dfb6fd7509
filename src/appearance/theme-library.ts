/**
 * The backgrounds that this member can choose from, as the site's library lists them, and which keys mean one. The
 * library has a revision that comes with many answers: a newer one makes the list worthless.
 */
import { chat, me } from '../core/chat.ts'
import { page } from '../core/page.ts'
import { isRecord, num, trimmed } from '../core/text.ts'
import { api } from '../core/wire/transport.ts'
import {
  isPublicTheme,
  kvdQxThemeCategoriesV250,
  maySeePrivateThemes,
  privateThemeKey,
  type ThemeCategory,
} from './theme-catalogue.ts'

export interface Theme {
  key: string
  name: string
  category: string
}

export type Category = Omit<ThemeCategory, 'themes'>

export const themeLibrary = {
  kvdQxLibraryThemes: [] as Theme[],
  albums: [] as Category[],
  /** The newest that any answer has named. */
  kvdQxLibraryRevision: 0,
  kvdQxLibraryLoaded: false,
  kvdQxLibraryFailed: false,
}

/** Whose list it is. */
const account = (): string => me() || trimmed(page.panel.dataset.adminName)

export const kvdQxThemePrivateAllowedV241 = (): boolean => maySeePrivateThemes(account())

const kvdQxLibraryKey = (key: string): boolean => /^bg_[\da-f]{24}$/.test(key)

const otherSpellings = ['csernobil', 'chernobil', 'chernobyl', 'csernobyl']

/** The key that a value means; '' for no background, and for what this member or this client doesn't know. */
export function kvdQxThemeNormV238(value: unknown): string {
  const key = trimmed(value).toLowerCase()
  if (otherSpellings.includes(key)) return 'chernobyl_city'
  if (key === privateThemeKey) return kvdQxThemePrivateAllowedV241() ? key : ''
  return isPublicTheme(key) || kvdQxLibraryKey(key) ? key : ''
}

let outdated = (): void => {}

/** Called when a newer revision has emptied the list. */
export function onLibraryOutdated(follower: () => void): void {
  outdated = follower
}

let loadedRevision = -1

/** Takes note of a revision that came with an answer about something else. */
export function kvdQxLibraryNoteRevision(value: unknown): void {
  const revision = num(value)
  if (revision <= themeLibrary.kvdQxLibraryRevision) return
  themeLibrary.kvdQxLibraryRevision = revision
  if (!themeLibrary.kvdQxLibraryLoaded || loadedRevision >= revision) return
  Object.assign(themeLibrary, { kvdQxLibraryThemes: [], albums: [], kvdQxLibraryLoaded: false })
  outdated()
}

/** Answers false when the site has told of a newer library than the one that it sent. */
export async function loadThemeLibrary(): Promise<boolean> {
  const owner = page.panel.dataset.adminName
  // The page belongs to one member; another may have signed in since.
  if (!owner || me() !== owner) return true
  themeLibrary.kvdQxLibraryFailed = false
  const answer = await api('theme_library_list', {}, 'GET')
  const { ok, albums, images } = answer
  if (!ok || chat.state?.me !== owner || !Array.isArray(albums) || !Array.isArray(images)) {
    themeLibrary.kvdQxLibraryFailed = true
    return true
  }
  const revision = num(answer.revision)
  if (revision < themeLibrary.kvdQxLibraryRevision) return false
  loadedRevision = themeLibrary.kvdQxLibraryRevision = revision
  themeLibrary.albums = albums.filter(isAlbum).map(categoryOf)
  const known = new Set(themeLibrary.albums.map(({ key }) => key))
  themeLibrary.kvdQxLibraryThemes = images
    .filter((image) => isPicture(image) && known.has(image.album))
    .map(({ key, name, album: category }) => ({ key, name, category }))
  themeLibrary.kvdQxLibraryLoaded = true
  return true
}

interface Album {
  key: string
  name: string
}

interface Picture extends Album {
  album: string
}

const isNamed = (value: unknown): value is Album =>
  isRecord(value) && typeof value.key === 'string' && typeof value.name === 'string'

const builtIn = (key: string): ThemeCategory | undefined =>
  kvdQxThemeCategoriesV250.find((category) => category.key === key)

const isAlbum = (value: unknown): value is Album =>
  isNamed(value) && (builtIn(value.key) !== undefined || /^album_[\da-f]{24}$/.test(value.key))

const isPicture = (value: unknown): value is Picture => isNamed(value) && /^[a-z\d_]{1,64}$/.test(value.key)

function categoryOf({ key, name }: Album): Category {
  const { sub, icon } = builtIn(key) ?? { sub: 'Saját hátterek', icon: '▧' }
  return { key, name, sub, icon }
}
