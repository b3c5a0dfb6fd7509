/**
 * The picture behind a conversation: which one its members have chosen, and the library that they choose from. Whoever
 * sees the conversation sees the picture, but for the private one.
 */
import { join } from 'node:path'
import {
  isPublicTheme,
  kvdQxThemeCategoriesV250,
  maySeePrivateThemes,
  privateThemeKey,
} from '../../../src/appearance/theme-catalogue.ts'
import { nowSeconds } from '../clock.ts'
import { memberIdsOf, placeOf, requireWriting, type Place } from '../conversation-access.ts'
import { has, int, text } from '../fields.ts'
import { Refusal } from '../refusal.ts'
import { type Answer, type Request, type Site, StoredFile, type Subject } from '../subject.ts'

/** Raise it with every change of a picture or of the list: clients then ask anew. */
const libraryRevision = 1

export const themes: Subject = {
  actions: {
    conversation_theme_get: (site, { caller, fields }) => {
      const place = placeOf(site, caller, int(fields, 'conversation_id'))
      return { conversation_id: place.id, ...themeOf(place, caller.name) }
    },
    conversation_theme_set: setTheme,
  },

  reads: {
    theme_library_list: () => ({
      revision: libraryRevision,
      albums: kvdQxThemeCategoriesV250.map(({ key, name }) => ({ key, name })),
      images: kvdQxThemeCategoriesV250.flatMap(({ key: album, themes }) =>
        Object.entries(themes).map(([key, name]) => ({ key, album, name })),
      ),
    }),
    theme_library_asset(site, { fields }) {
      const key = text(fields, 'key')
      if (!isPublicTheme(key)) throw new Refusal('not_found')
      return picture(site, key, fields)
    },
    conversation_theme_asset(site, { caller, fields }) {
      const key = text(fields, 'theme_key')
      if (key !== privateThemeKey || !maySeePrivateThemes(caller.name)) throw new Refusal('not_found')
      return picture(site, key, fields)
    },
  },
}

/** What a member learns of a conversation's theme. */
export function themeOf({ theme, theme_updated_at }: Place, account: string): Answer {
  const isDenied = theme === privateThemeKey && !maySeePrivateThemes(account)
  return {
    conversation_theme: isDenied ? '' : theme,
    conversation_theme_updated_at: theme_updated_at,
    conversation_theme_known: 1,
    conversation_theme_denied: isDenied ? 1 : 0,
    theme_library_revision: libraryRevision,
  }
}

function setTheme(site: Site, { caller, fields }: Request): Answer {
  const { db, hub } = site
  const place = placeOf(site, caller, int(fields, 'conversation_id'))
  // It hangs on the others' walls too.
  requireWriting(place)
  const { id } = place
  const key = text(fields, 'theme_key')
  const isAllowed = key === '' || isPublicTheme(key) || (key === privateThemeKey && maySeePrivateThemes(caller.name))
  if (!isAllowed) throw new Refusal('bad_theme')
  db.write(() => {
    // A removal has its time too: clients keep what they have against an empty answer without one.
    db.run('UPDATE conversations SET theme = ?, theme_updated_at = ? WHERE id = ?', key, nowSeconds(), id)
    hub.announce({ kind: 'state', cid: id }, memberIdsOf(db, id))
  })
  return { conversation_id: id, ...themeOf(placeOf(site, caller, id), caller.name) }
}

/** An address with a version may be kept for ever: a conversation then opens with its picture without a network. */
function picture({ settings }: Site, key: string, fields: Request['fields']): StoredFile {
  const size = fields.kind === 'thumb' ? 'thumb' : 'full'
  return new StoredFile(join(settings.buildFolder, 'themes', size), `${key}.webp`, {
    'Content-Type': 'image/webp',
    ...(has(fields, 'kvd_theme_v') && { 'Cache-Control': 'private, max-age=31536000, immutable' }),
  })
}
