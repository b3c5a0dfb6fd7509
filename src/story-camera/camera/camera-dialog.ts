/** The camera's dialog and its parts, which the editor's controls and the style sheet find by role and class. */
import { build, html } from '../../core/text.ts'

export interface CameraParts {
  stage: HTMLElement
  video: HTMLVideoElement
  output: HTMLCanvasElement
  close: HTMLButtonElement
  flash: HTMLButtonElement
  timer: HTMLOutputElement
  status: HTMLElement
  all: HTMLButtonElement
  effects: HTMLElement
  'loop-progress': HTMLElement
  selection: HTMLElement
  favorite: HTMLButtonElement
  'effect-label': HTMLElement
  clear: HTMLButtonElement
  gallery: HTMLButtonElement
  modes: HTMLElement
  flip: HTMLButtonElement
  library: HTMLElement
  'library-close': HTMLButtonElement
  grid: HTMLElement
  credits: HTMLAnchorElement
}

export function buildCameraDialog(): { dialog: HTMLDialogElement; part: CameraParts } {
  const dialog = build<HTMLDialogElement>(html`
    <dialog class="kvdChatStoryDialog kvd-story-camera" aria-label="Történetkamera" data-mode="photo" tabindex="-1">
      <div class="kvd-story-camera-stage" data-role="stage">
        <video data-role="video" muted playsinline aria-hidden="true"></video>
        <canvas data-role="output" width="540" height="960" role="img" aria-label="Kamerakép az effekttel"></canvas>
        <header class="kvd-story-camera-header">
          <button type="button" data-role="close" aria-label="Kamera bezárása">‹</button>
          <output data-role="timer" hidden>00:00</output>
          <button type="button" data-role="flash"></button>
        </header>
        <p data-role="status" role="status" hidden></p>
        <div class="kvd-story-camera-controls">
          <button type="button" data-role="all" aria-expanded="false">
            <span aria-hidden="true">✦</span> <span>További effektusok</span>
          </button>
          <div class="kvd-story-camera-shutter-row">
            <div
              class="kvd-story-camera-effects"
              data-role="effects"
              role="group"
              aria-label="Kameraeffektek"
              tabindex="-1"
            ></div>
            <div
              data-role="loop-progress"
              role="progressbar"
              aria-label="Boomerang felvétele"
              aria-valuemin="0"
              aria-valuemax="100"
              hidden
            >
              <svg viewBox="0 0 92 92" aria-hidden="true">
                <circle cx="46" cy="46" r="43.5" />
                <circle cx="46" cy="46" r="43.5" pathLength="100" transform="rotate(-90 46 46)" />
              </svg>
            </div>
          </div>
          <div class="kvd-story-camera-selection" data-role="selection" hidden>
            <button type="button" data-role="favorite" aria-pressed="false"></button>
            <strong class="oneLine" data-role="effect-label" aria-live="polite"></strong>
            <button type="button" data-role="clear" aria-label="Effekt kikapcsolása">×</button>
          </div>
          <div class="kvd-story-camera-actions">
            <button type="button" data-role="gallery" aria-label="Galéria"></button>
            <div class="kvd-story-camera-modes" data-role="modes" role="group" aria-label="Kameramód">
              <div>
                <button type="button" data-mode="loop">Boomerang</button>
                <button type="button" data-mode="photo" aria-label="Fotó mód">Normál</button>
                <button type="button" data-mode="video" aria-label="Videó mód">Videó</button>
              </div>
            </div>
            <button type="button" data-role="flip" aria-label="Kameracsere">⟳</button>
          </div>
        </div>
        <section class="kvd-story-camera-library" data-role="library" aria-label="Összes kameraeffekt" hidden>
          <header>
            <h2>Összes effekt</h2>
            <button type="button" data-role="library-close" aria-label="Effektválasztó bezárása">×</button>
          </header>
          <div data-role="grid"></div>
          <a data-role="credits" target="_blank" rel="noopener">Források</a>
        </section>
      </div>
    </dialog>
  `)
  const part: Record<string, Element> = {}
  for (const element of dialog.querySelectorAll<HTMLElement>('[data-role]')) part[element.dataset.role!] = element
  return { dialog, part: part as unknown as CameraParts }
}
