/** A colour that suits a story's picture, offered for its texts. */
import { guard } from '../../core/guard.ts'
import type { StoryMedia } from '../lists/story-media.ts'

const unknownColour = '#172b3a'
const sampleSide = 8

/** The average of what shows, a little darker. */
export function imageColor(media: StoryMedia): string {
  const sample = guard(() => {
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = sampleSide
    const context = canvas.getContext('2d')!
    context.drawImage(media, 0, 0, sampleSide, sampleSide)
    return context.getImageData(0, 0, sampleSide, sampleSide).data
  })
  // Media that has no picture yet draws nothing at all.
  if (!sample?.some(Boolean)) return unknownColour
  const channel = (start: number): string => {
    const values = sample.filter((_, index) => index % 4 === start)
    const average = values.reduce((sum, value) => sum + value, 0) / values.length
    return Math.round(average * 0.76)
      .toString(16)
      .padStart(2, '0')
  }
  return `#${[0, 1, 2].map(channel).join('')}`
}
