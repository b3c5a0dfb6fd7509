/** The person in the picture, cut out by a mask, so that something else can stand behind. */
import { drawCover, makeSurface, type Surface } from '../ground/drawing-surface.ts'
import type { EffectView } from './effect-view.ts'
import type { PersonMask } from './vision.ts'

const blurPx = 15
const blurMargin = 28

interface PersonCutOut {
  take(masks: PersonMask[]): void
  forget(): void
  /** Puts a picture, or else the blurred frame, behind the person; nothing before the first mask. */
  replaceBackground(picture: HTMLImageElement | null | undefined): void
}

export function makePersonCutOut(view: EffectView): PersonCutOut {
  const { output, frame, cutOut, width, height } = view
  let mask: Surface | undefined
  let pixels: ImageData | undefined
  let hasMask = false
  let reduced: Surface | undefined

  function blurFrame(): void {
    if (view.filters) {
      output.filter = `blur(${blurPx}px)`
      // A blur mixes in transparency along the picture's border. Drawing the frame 28 pixels
      // larger on each side keeps that faded rim outside the output.
      output.drawImage(frame.canvas, -blurMargin, -blurMargin, width + 2 * blurMargin, height + 2 * blurMargin)
      output.filter = 'none'
      return
    }
    // Without filters, shrinking the frame to 24 by 43 and stretching it again gives the softness.
    reduced ??= makeSurface(24, 43, { alpha: false })
    reduced.drawImage(frame.canvas, 0, 0, 24, 43)
    output.drawImage(reduced.canvas, 0, 0, width, height)
  }

  return {
    take(masks) {
      const person = masks[1] ?? masks[0]
      // An empty result leaves the last mask in use until forget is called.
      if (!person) return
      if (!mask || pixels?.width !== person.width || pixels.height !== person.height) {
        mask = makeSurface(person.width, person.height)
        // Only alpha is written into these pixels, since destination-in looks at nothing else. A
        // value of 0.22 or less becomes 0, 0.5 becomes 123, and 0.8 or more 255.
        pixels = mask.createImageData(person.width, person.height)
      }
      // The array itself limits to 0 and 255.
      for (let i = 0; i < person.data.length; i++) pixels!.data[4 * i + 3] = (person.data[i]! - 0.22) * 440
      mask.putImageData(pixels!, 0, 0)
      hasMask = true
    },
    forget() {
      // The surface and pixels stay for reuse; this flag alone keeps an old outline from being
      // shown.
      hasMask = false
    },
    replaceBackground(picture) {
      if (!mask || !hasMask) return
      if (picture) drawCover(output, picture, width, height, picture.naturalWidth, picture.naturalHeight)
      else blurFrame()
      cutOut.clearRect(0, 0, width, height)
      cutOut.drawImage(frame.canvas, 0, 0)
      // Keeps the frame only where the mask is opaque. The mode has to be set back afterwards,
      // because cutOut is shared with the looks.
      cutOut.globalCompositeOperation = 'destination-in'
      cutOut.drawImage(mask.canvas, 0, 0, width, height)
      cutOut.globalCompositeOperation = 'source-over'
      output.drawImage(cutOut.canvas, 0, 0)
    },
  }
}
