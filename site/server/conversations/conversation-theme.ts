/** The picture behind a conversation, as its members learn of it. */
import { maySeePrivateThemes, privateThemeKey } from '../../../src/appearance/theme-catalogue.ts'
import type { Answer } from '../ground/subject.ts'
import type { Place } from './conversation-access.ts'

/** Raise it with every change of a picture or of the list: clients then ask anew. */
export const libraryRevision = 1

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
