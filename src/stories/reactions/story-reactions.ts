/** The seven reactions to a story, and the badges that stand for them. */
import angry from '../../../art/reactions/angry.svg'
import care from '../../../art/reactions/care.svg'
import heart from '../../../art/reactions/heart.svg'
import laugh from '../../../art/reactions/laugh.svg'
import like from '../../../art/reactions/like.svg'
import sad from '../../../art/reactions/sad.svg'
import wow from '../../../art/reactions/wow.svg'
import { icon } from '../../core/icons.ts'
import { build, type Markup } from '../../core/text.ts'

/** In the order of their buttons: what each is called, what a message says in its place, its code in requests. */
export const kvdChatStoryReactions = {
  heart: ['Szív', '❤️', '1'],
  like: ['Tetszik', '👍', '2'],
  laugh: ['Vicces', '😆', '3'],
  care: ['Ölelés', '🥰', '4'],
  wow: ['Hűha', '😮', '5'],
  sad: ['Szomorú', '😢', '6'],
  angry: ['Mérges', '😡', '7'],
} as const

export type StoryReaction = keyof typeof kvdChatStoryReactions

const kvdChatStoryReactionArtwork: Record<StoryReaction, string> = { heart, like, laugh, care, wow, sad, angry }

let kvdChatStoryReactionArtworkId = 0

export const isStoryReaction = (key: unknown): key is StoryReaction =>
  typeof key === 'string' && Object.hasOwn(kvdChatStoryReactions, key)

/** Every copy has gradients of its own: shared ones would vanish together with the first copy. */
export function kvdChatStoryReactionIcon(key: StoryReaction): Markup {
  const prefix = `kvd-story-art-${++kvdChatStoryReactionArtworkId}-`
  const drawing = kvdChatStoryReactionArtwork[key]
  return icon(drawing.replace(/( id="|url\(#)/g, `$1${prefix}`))
}

/** A badge that fills its container; null for anything that is no reaction. */
export function kvdStoryGlyph187(key: unknown): Element | null {
  if (!isStoryReaction(key)) return null
  const glyph: Element = build(kvdChatStoryReactionIcon(key))
  glyph.classList.add('kvdStoryGlyph187')
  return glyph
}
