/** The albums of the library, as this member sees them. */
import { privateThemes, type ThemeCategory } from './theme-catalogue.ts'
import { kvdQxThemePrivateAllowedV241, themeLibrary, type Category, type Theme } from './theme-library.ts'

export function kvdQxLibraryCategories(): Category[] {
  const { albums } = themeLibrary
  return kvdQxThemePrivateAllowedV241() ? [privateThemes, ...albums] : albums
}

export function kvdQxThemeItemsForCategoryV250(category: string): Theme[] {
  if (category === privateThemes.key && kvdQxThemePrivateAllowedV241()) return themesOf(privateThemes)
  return themeLibrary.kvdQxLibraryThemes.filter((theme) => theme.category === category)
}

const themesOf = ({ key: category, themes }: ThemeCategory): Theme[] =>
  Object.entries(themes).map(([key, name]) => ({ key, name, category }))
