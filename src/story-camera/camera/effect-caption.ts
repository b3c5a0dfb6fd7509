/** The camera's caption of an effect, with the name of whoever made it. */
import { build, html, isRecord } from '../../core/text.ts'
import { builtInEffects } from '../effects/packaged-effects.ts'
import { followModeSwipes } from './mode-swipes.ts'

const site = 'Talvenor'
const longestName = 80

/** Made by the site, whatever the catalogue says. */
const packagedEffects = new Set(builtInEffects.map(({ id }) => id))
/** Made by the site, unless the catalogue names somebody. */
const siteEffects = new Set(['film', 'silver', 'vivid', 'shades', 'eyeglasses', 'blur', 'studio'])

let credits = new Map<string, string>()
let request: Promise<void> | null = null

/** Once for a camera dialog; returns what stops following it. */
export function addEffectCaption(dialog: HTMLDialogElement): (() => void) | undefined {
  const part = (role: string) => dialog.querySelector<HTMLElement>(`[data-role="${role}"]`)
  const stage = dialog.querySelector<HTMLElement>('.kvd-story-camera-stage')
  const [modes, selection, label] = [part('modes'), part('selection'), part('effect-label')]
  if (!stage || !modes || !selection || !label || dialog.dataset.storyControls !== undefined) return undefined

  const copy = build(html`<span class="kvdStoryEffectCopy"><span class="kvdStoryEffectByline" hidden></span></span>`)
  const byline = copy.querySelector<HTMLElement>('.kvdStoryEffectByline')!
  label.replaceWith(copy)
  copy.prepend(label)
  modes.after(selection)
  dialog.dataset.storyControls = ''
  followModeSwipes(stage, modes)

  let isAsked = false
  const update = () => {
    const isShown = !selection.hidden
    dialog.toggleAttribute('data-story-effect', isShown)
    if (!isShown) return
    const effect = part('effects')?.querySelector<HTMLElement>('[aria-current="true"]')
    const maker = makerOf(effect?.dataset.effectId ?? '')
    byline.hidden = !maker
    byline.textContent = maker && `Készítő: ${maker}`
    if (isAsked) return
    isAsked = true
    void loadCredits().then(() => dialog.isConnected && update())
  }
  const observer = new MutationObserver(update)
  observer.observe(selection, { attributeFilter: ['hidden'] })
  observer.observe(label, { childList: true, characterData: true, subtree: true })
  update()
  return () => observer.disconnect()
}

function makerOf(effect: string): string {
  if (packagedEffects.has(effect)) return site
  return credits.get(effect) ?? (siteEffects.has(effect) ? site : '')
}

/** One request for all cameras of the page; after a failure the next camera asks again. */
function loadCredits(): Promise<void> {
  request ??= readCredits().then(
    (known) => void (credits = known),
    () => void (request = null),
  )
  return request
}

async function readCredits(): Promise<Map<string, string>> {
  const address = new URL('assets/app.php?component=story-camera-effects', document.baseURI)
  const response = await fetch(address, { cache: 'no-cache' })
  const rows: unknown = response.ok && (await response.json())
  if (!Array.isArray(rows)) throw new Error('No effect catalogue')
  const makers = new Map<string, string>()
  for (const row of rows) {
    if (!isRecord(row) || typeof row.creator !== 'string' || !row.creator.trim()) continue
    makers.set(String(row.id), row.creator.trim().slice(0, longestName))
  }
  return makers
}
