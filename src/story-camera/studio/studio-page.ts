/** What lies over the editor's main screen: one page or sheet at a time. */
import { tabWithin } from '../../core/layers/layer-keys.ts'
import { ignoreSecondTap } from '../../core/layers/second-tap.ts'
import { build, html, type Markup } from '../../core/text.ts'
import type { StudioPage } from '../story-layer.ts'

type PageName = 'text' | 'stickers' | 'effects' | 'sound' | 'options' | 'discard' | 'export'

export interface StudioPages {
  /** Closes what was open. The answer tells, at any later moment, whether this page is still the open one. */
  open(name: PageName, start: () => StudioPage): () => boolean
  leave(): void
  /** One step back in the open page; false when none is open. */
  back(): boolean
}

/** `changed` hears when playback may have to rest or to go on. */
export function studioPages(dialog: HTMLDialogElement, changed: () => void): StudioPages {
  let current: StudioPage | null = null
  let opener: HTMLElement | null = null

  // "Kész" lies where "Megosztás" is below it, and the tools where a page has its choices.
  dialog.addEventListener(
    'click',
    (press) => {
      const before = current
      setTimeout(() => current !== before && ignoreSecondTap(press))
    },
    { capture: true },
  )

  function close(): void {
    const page = current
    current = null
    page?.close()
    delete dialog.dataset.studioPage
  }

  function leave(): void {
    close()
    opener?.focus({ preventScroll: true })
    opener = null
    changed()
  }

  return {
    open(name, start) {
      close()
      opener ??= document.activeElement?.closest<HTMLElement>('.studio-tool, header button') ?? null
      dialog.dataset.studioPage = name
      changed()
      const page = start()
      current = page
      return () => current === page
    },
    leave,
    back() {
      const isOpen = current !== null
      current?.back()
      return isOpen
    },
  }
}

interface Sheet {
  label: string
  content: Markup
  /** By the labels of its buttons. */
  choices: Record<string, () => void>
  back(): void
}

/** A sheet from below. A tap beside it is a step back, unless it belongs to something that runs: `work` names it. */
export function openSheet(dialog: HTMLDialogElement, { label, content, choices, back }: Sheet, work = ''): StudioPage {
  const scrim = build(html`
    <div class="studio-scrim ${work}">
      <section class="studio-sheet" role="dialog" aria-label="${label}">${content}</section>
    </div>
  `)
  scrim.addEventListener('click', ({ target }) => {
    if (target === scrim) return void (work || back())
    const button = (target as Element).closest('button')
    if (button) choices[button.ariaLabel ?? button.textContent]?.()
  })
  scrim.addEventListener('keydown', (press) => press.key === 'Tab' && tabWithin(scrim, press))
  dialog.append(scrim)
  scrim.querySelector('button')?.focus({ preventScroll: true })
  return {
    back() {
      back()
      return true
    },
    close: () => scrim.remove(),
  }
}
