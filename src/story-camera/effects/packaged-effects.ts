/** What an effect is, and the twelve that need no server. */

export interface StoryEffect {
  readonly id: string
  readonly label: string
  readonly kind: EffectKind
  /** The swatch's gradient; `duotone` tints with them too. */
  readonly colors: readonly [string, string]
  /** The colour filter of a `color` effect, else ''. Packaged effects have none. */
  readonly filter?: string
  /** The address of the effect's picture, or ''. */
  readonly image?: string
}

type ProceduralKind =
  | 'passthrough'
  | 'soft-light'
  | 'duotone'
  | 'glitch'
  | 'projector'
  | 'phone'
  | 'detail'
  | 'hearts'
  | 'fisheye'
  | 'portrait'
  | 'light-leak'

export type EffectKind = 'natural' | ProceduralKind | 'color' | 'blur' | 'face' | 'background'

export const natural = {
  id: 'natural',
  label: 'Natúr',
  kind: 'natural',
  colors: ['#263344', '#556b78'],
} as const satisfies StoryEffect

export const builtInEffects: readonly StoryEffect[] = [
  natural,
  { id: 'dual-tone', label: 'Dual tone ⚡', kind: 'duotone', colors: ['#000dff', '#eb101c'] },
  { id: 'natural-look', label: 'natural', kind: 'soft-light', colors: ['#d8b99e', '#79624d'] },
  { id: 'no-filter', label: '“No Filter”', kind: 'passthrough', colors: ['#576d59', '#c8bea5'] },
  { id: 'real-glitch', label: 'The Real Glitch', kind: 'glitch', colors: ['#201023', '#080711'] },
  { id: 'old-kino', label: 'old kino', kind: 'projector', colors: ['#8d9683', '#47372a'] },
  { id: 'iphone-v1', label: 'iphone_v1 🌈 Vekko', kind: 'phone', colors: ['#e5bfce', '#66494c'] },
  { id: '4k-ultra', label: '4K Ultra', kind: 'detail', colors: ['#d6b674', '#1d1716'] },
  { id: 'doodle-heart', label: 'Doodle Heart', kind: 'hearts', colors: ['#ed38dc', '#6e13b0'] },
  { id: 'circle-fisheye', label: 'circle frame-fisheye', kind: 'fisheye', colors: ['#1c1c1c', '#030303'] },
  { id: 'sorbelkiss', label: 'Sorbelkiss', kind: 'portrait', colors: ['#ddc7ac', '#685446'] },
  { id: 'light-leak-ii', label: 'Light Leak II', kind: 'light-leak', colors: ['#ff7d97', '#d8ff36'] },
]

const animated: readonly EffectKind[] = ['duotone', 'glitch', 'projector', 'hearts', 'light-leak']

/** Whether the effect must be drawn again and again even over a still picture. */
export const isAnimatedEffect = (effect: { kind: EffectKind }): boolean => animated.includes(effect.kind)
