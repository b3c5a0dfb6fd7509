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
import { memberIdsOf, placeOf, requireWriting } from '../conversations/conversation-access.ts'
import { libraryRevision, themeOf } from '../conversations/conversation-theme.ts'
import { nowSeconds } from '../ground/clock.ts'
import { has, int, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Site } from '../ground/site.ts'
import { type Answer, type Request, StoredFile, type Subject } from '../ground/subject.ts'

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
    // A removal has its time too: clients keep what they have against an empty answer without one. Of two changes
    // within a second the later one has the later time, so that everybody ends with the same.
    db.run(
      'UPDATE conversations SET theme = ?, theme_updated_at = max(?, theme_updated_at + 1) WHERE id = ?',
      key,
      nowSeconds(),
      id,
    )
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
