/** The editor's main screen: the chat's own composer, with the editor's tools around the picture. */
import at from '../../../art/icons/at-sign.svg'
import back from '../../../art/icons/back.svg'
import effects from '../../../art/icons/effects.svg'
import globe from '../../../art/icons/globe.svg'
import letters from '../../../art/icons/letters.svg'
import more from '../../../art/icons/more.svg'
import music from '../../../art/icons/music.svg'
import sound from '../../../art/icons/sound.svg'
import sticker from '../../../art/icons/sticker.svg'
import { icon } from '../../core/icons.ts'
import { build, fill, html } from '../../core/text.ts'
import { isServerStory } from './story-delivery-182.ts'

/**
 * Each key is at once the button's caption, its aria-label, the name for looking it up and the key
 * of its handler in `press`, so renaming one means renaming it in the callers too. The order here
 * is the order of the buttons in the row.
 */
const tools = {
  Zene: music,
  Matricák: sticker,
  Szöveg: letters,
  Hatások: effects,
  Említés: at,
  Hangerő: sound,
}

type ToolName = keyof typeof tools

/** The chat's composer, as far as the editor needs it. */
export interface ComposerParts {
  dialog: HTMLDialogElement
  media: HTMLImageElement | HTMLVideoElement
  publish: HTMLButtonElement
  audience: HTMLButtonElement
  backButton: HTMLButtonElement
  status: HTMLElement
  footer: HTMLElement
}

/** Null for a composer that lacks a part: it stays as the chat made it. */
export function findComposer(dialog: HTMLDialogElement): ComposerParts | null {
  const find = <T extends HTMLElement>(selector: string) => dialog.querySelector<T>(selector)
  const parts = {
    dialog,
    media: find<HTMLImageElement | HTMLVideoElement>('.kvdChatStoryMedia'),
    publish: find<HTMLButtonElement>('.kvdChatStoryComposerPublish'),
    audience: find<HTMLButtonElement>('.kvdChatStoryComposerAudience'),
    backButton: find<HTMLButtonElement>(':scope > header button'),
    status: find('.kvdChatStoryComposerStatus'),
    footer: find(':scope > footer'),
  }
  // `querySelector` gives null for a missing part, so one null is enough to refuse the whole
  // composer. The cast rests on presence alone: the kinds of the elements are not checked.
  return Object.values(parts).every(Boolean) ? (parts as ComposerParts) : null
}

/** The frame around the media: the composer's own, or a new one in the media's place. */
export function mediaFrame(media: HTMLElement): HTMLElement {
  const present = media.closest<HTMLElement>('.kvdStoryCanvas')
  if (present) return present
  const frame = build(html`<div class="kvdStoryCanvas"></div>`)
  // The frame must take the media's place first and receive the media second. The other way round,
  // the media would already be inside the frame, and the frame can't replace its own child.
  media.replaceWith(frame)
  frame.append(media)
  return frame
}

interface StudioScreen {
  tool(name: ToolName): HTMLButtonElement
  showMusic(name: string | undefined, hasMusic: boolean): void
}

/**
 * Adds the editor's controls to the live composer: the music pill and the options button go beside
 * the back button, the row of tools before the footer. Calling it again on the same composer would
 * add a second set. `signal` ends only the watch on the audience button; the click listeners last
 * as long as their buttons.
 */
export function buildScreen(
  { publish, audience, backButton, footer }: ComposerParts,
  signal: AbortSignal,
  press: Record<ToolName | 'more', () => void>,
): StudioScreen {
  const pill = build(html`
    <button type="button" class="studio-music-pill">
      ${icon(music)}<span><strong></strong><small>Javaslatok felfedezése</small></span>
    </button>
  `)
  const moreButton = build(html`
    <button type="button" class="studio-more" aria-label="További lehetőségek">${icon(more)}</button>
  `)
  const row = build(html`
    <nav class="studio-tools" aria-label="Történet szerkesztése">
      ${Object.entries(tools).map(
        ([name, drawing]) => html`
          <button type="button" class="studio-tool" aria-label="${name}">
            <span class="studio-tool-symbol">${icon(drawing)}</span><span class="studio-tool-caption">${name}</span>
          </button>
        `,
      )}
    </nav>
  `)
  // The assertion holds because the row is built from the same `tools` object that `ToolName` is
  // taken from.
  const tool = (name: ToolName) => row.querySelector<HTMLButtonElement>(`[aria-label="${name}"]`)!
  for (const name of Object.keys(tools) as ToolName[]) tool(name).addEventListener('click', press[name])
  pill.addEventListener('click', press.Zene)
  moreButton.addEventListener('click', press.more)
  fill(backButton, icon(back))
  backButton.parentElement!.append(pill, moreButton)
  footer.before(row)
  if (isServerStory(publish)) publish.textContent = 'Megosztás'
  followAudience(audience, signal)
  showMusic(undefined, false)
  return { tool, showMusic }

  // The two arguments work apart: the visible title follows `name`, where an empty one counts as
  // none, and the aria-label follows `hasMusic`.
  function showMusic(name: string | undefined, hasMusic: boolean): void {
    pill.querySelector('strong')!.textContent = name || 'Zene hozzáadása'
    pill.ariaLabel = hasMusic ? 'Zene módosítása' : 'Zene hozzáadása'
  }
}

/** The composer writes the button's text together with its title. */
function followAudience(audience: HTMLButtonElement, signal: AbortSignal): void {
  const write = () => fill(audience, html`${icon(globe)}<span>${audience.title || 'Közönség'}</span>`)
  const observer = new MutationObserver(write)
  // Only the title is watched, so `write`, which changes the button's content, doesn't set itself
  // off. The observer reports after the composer's own script has run, and so the icon and caption
  // replace the text that was written along with the title.
  observer.observe(audience, { attributeFilter: ['title'] })
  signal.addEventListener('abort', () => observer.disconnect())
  // An observer reports later changes only, so the first caption is written by hand.
  write()
}
