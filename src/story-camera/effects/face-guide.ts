/** In the camera, effects made for faces ask for one while none is in the picture. */
import { guard } from '../../core/guard.ts'
import { build, html } from '../../core/text.ts'
import type { Face, FaceDetector } from './vision.ts'

const checkEveryMs = 300
// The selector keeps phones from drawing a coloured emoji.
const faceGlyph = '\u263A\uFE0E'

interface FaceGuide {
  /** Looks for faces with this detector from now on; null ends the guide. */
  watch(detector: FaceDetector | null): void
  check(now: number): void
  remove(): void
}

type Detect = (detector: FaceDetector, now: number) => Face[]

export function makeFaceGuide(output: HTMLCanvasElement, detect: Detect): FaceGuide {
  let detector: FaceDetector | null = null
  let checkedAt = -Infinity
  let element: HTMLElement | undefined

  function watch(next: FaceDetector | null): void {
    detector = next
    checkedAt = -Infinity
    if (element) element.hidden = true
  }

  function show(hasFace: boolean): void {
    if (!hasFace && !element) {
      element = build(
        html`<div class="kvd-story-face-guide"><span aria-hidden="true">${faceGlyph}</span>Keress egy arcot!</div>`,
      )
      output.after(element)
    }
    if (element) element.hidden = hasFace
  }

  return {
    watch,
    check(now) {
      const eye = detector
      if (!eye || now - checkedAt < checkEveryMs) return
      checkedAt = now
      const faces = guard(() => detect(eye, now))
      if (faces) show(faces.length > 0)
      else watch(null)
    },
    remove() {
      detector = null
      element?.remove()
    },
  }
}
