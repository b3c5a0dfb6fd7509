/** The chat's line icons, one import each, as markup whose size the style sheet gives. */
import { raw, type Markup } from './text.ts'

/** Makes an icon of a drawing: hidden from assistive technology, since its button has a name of its own. */
export const icon = (drawing: string): Markup =>
  raw(
    drawing
      .replace('<svg ', '<svg aria-hidden="true" focusable="false" ')
      .replace(/ width="24" height="24"/, '')
      .trim(),
  )
