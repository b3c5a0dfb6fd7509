/** The story ring with a small sign in it, for buttons of the viewer. */
import heartRing from '../../../art/icons/ring-heart.svg'
import plusRing from '../../../art/icons/ring-plus.svg'
import { icon } from '../../core/icons.ts'
import type { Markup } from '../../core/text.ts'

export const kvdStoryRingIcon187 = (heart: boolean): Markup => icon(heart ? heartRing : plusRing)
