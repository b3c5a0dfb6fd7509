/** Everything that the story camera and the story editor know about effects. */
export { builtInEffects, isAnimatedEffect, natural, type EffectKind, type StoryEffect } from './packaged-effects.ts'
export { loadEffects, mediaUrl } from './effect-catalogue.ts'
export { createEffectSwatch } from './effect-swatch.ts'
export { drawCover, type Picture } from '../ground/drawing-surface.ts'
export { createRenderer, type DrawOptions, type EffectRenderer, type PreparedEffect } from './effect-renderer.ts'
