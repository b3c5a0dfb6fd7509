/** What the editor's tools open, and what of it ends up on the story. */
import pencil from '../../../art/icons/edit.svg'
import bin from '../../../art/icons/trash.svg'
import { icon } from '../../core/icons.ts'
import { html } from '../../core/text.ts'
import type { StoryMix } from '../sound/audio-mix.ts'
import { openSoundMixer } from '../sound/story-mix-186.ts'
import { makeMusicSticker } from '../sound/story-music-editor-186.ts'
import { openStickerPicker } from '../stickers/story-stickers-182.ts'
import type { StoryLayer } from '../story-layer.ts'
import { openTextEditor } from '../text/story-text-182.ts'
import { peopleFrom } from '../text/text-people.ts'
import { openStoryEffects } from './story-effects-185.ts'
import { openSheet, type StudioPages } from './studio-page.ts'
import type { EditedStory } from './studio-publish.ts'
import { placeFor } from './text-place.ts'

export interface Studio extends EditedStory {
  audience: HTMLButtonElement
  pages: StudioPages
}

/** Writes a new text, or an old one again: it stays where it is. */
export function openText({ dialog, media, stage, pages }: Studio, layer: StoryLayer | null, mention = false): void {
  const people = peopleFrom(dialog)
  pages.open('text', () => {
    // The old text would otherwise show beneath the one being written; `close` below makes it
    // visible again.
    if (layer?.node) layer.node.hidden = true
    const editor = openTextEditor({
      dialog,
      value: layer?.value ?? null,
      people,
      mention,
      onDone(text) {
        // For an old text, the placement from `placeFor` overrides whatever the editor measured,
        // and `layer` goes along as the one being rewritten. A new text keeps the place that the
        // editor gave it.
        stage.add(layer ? { ...text, ...placeFor(text, layer, media) } : text, layer)
        pages.leave()
      },
      onCancel: pages.leave,
    })
    return {
      back: editor.back,
      close() {
        editor.close()
        if (layer?.node) layer.node.hidden = false
      },
    }
  })
}

export function openStickers(studio: Studio): void {
  const { dialog, stage, pages } = studio
  const people = peopleFrom(dialog)
  pages.open('stickers', () =>
    openStickerPicker({
      dialog,
      people,
      onPick(sticker) {
        stage.add(sticker)
        pages.leave()
      },
      onCancel: pages.leave,
      // Music and mentions are not stickers picked here: each opens its own page, the mixer
      // directly at its music, the text editor with the list of people.
      onMusic: () => openSound(studio, true),
      onMention: () => openText(studio, null, true),
    }),
  )
}

export const openEffects = ({ dialog, stage, pages }: Studio): void =>
  void pages.open('effects', () => openStoryEffects({ dialog, stage, onDone: pages.leave, onCancel: pages.leave }))

export function openSound({ dialog, media, owner, stage, sound, pages }: Studio, openMusic: boolean): void {
  // The mix as it was on opening. `take` compares the mixer's result with it to see whether the
  // sticker must be drawn anew.
  const { mix } = sound
  const sticker = stage.layers.find(({ kind }) => kind === 'music') ?? null
  // In milliseconds: a video of 12.5 s gives 12500. A picture, or a video whose duration isn't
  // known yet, ends up as undefined.
  const length = media instanceof HTMLVideoElement ? media.duration * 1000 : NaN
  const isOpen = pages.open('sound', () =>
    openSoundMixer({
      dialog,
      media,
      owner,
      value: sticker && mix.music ? { ...mix, music: { ...mix.music, placement: placementOf(sticker) } } : mix,
      openMusic,
      drawPreview: stage.draw,
      drawMusicBackdrop: (canvas, elapsed, visual) => stage.draw(canvas, elapsed, visual, 'music'),
      durationMs: Number.isFinite(length) ? length : undefined,
      onDone: take,
      onCancel: pages.leave,
    }),
  )

  // Drawing the sticker takes time, and the member may leave meanwhile; then neither sticker nor
  // sound changes. A new sticker takes over the place, size and angle of the old one. When nothing
  // is drawn, as for music taken away, the old sticker goes.
  async function take(next: StoryMix): Promise<void> {
    if (looksOther(next, mix)) {
      const drawn = await makeMusicSticker(next.music)
      if (!dialog.open || !isOpen()) return
      if (drawn) stage.add(sticker ? { ...drawn, ...placementOf(sticker) } : drawn, sticker)
      else if (sticker) stage.remove(sticker)
      stage.select(null)
    }
    // Runs even when the sticker stays as it is, since the volume, a gain or the voice-over may
    // have changed.
    sound.apply(next)
    pages.leave()
  }
}

/**
 * Picks these four fields only, so that spreading the result over a new sticker doesn't carry over
 * the old one's art or size.
 */
const placementOf = ({ x, y, scale, angle }: StoryLayer) => ({ x, y, scale, angle })

/** A louder or softer track keeps its sticker. */
const looksOther = ({ music: next }: StoryMix, { music: now }: StoryMix): boolean =>
  next?.blob !== now?.blob || next?.style !== now?.style || next?.cover !== now?.cover

export function openOptions(studio: Studio): void {
  const { dialog, audience, pages } = studio
  // The keys become the buttons' captions and aria-labels below, so a button and its handler share
  // one text.
  const choices = {
    Közönség() {
      // The sheet is left before the chat's own audience button is clicked, so that the chat's
      // answer doesn't meet an open editor page.
      pages.leave()
      audience.click()
    },
    'Történet elvetése': () => openDiscard(studio),
    Mégsem: pages.leave,
  }
  const content = html`
    ${Object.keys(choices).map((label) => html`<button type="button" aria-label="${label}">${label}</button>`)}
  `
  pages.open('options', () => openSheet(dialog, { label: 'További lehetőségek', content, choices, back: pages.leave }))
}

export function openDiscard({ dialog, fromCamera, pages }: Studio): void {
  const label = 'Elveted a történetet?'
  const content = html`
    <span class="studio-grip"></span>
    <h2>${label}</h2>
    <p class="studio-discard-note">Ha elveted a történetet, az eddigi módosításaid is elvesznek.</p>
    <button type="button" class="studio-continue" aria-label="Szerkesztés folytatása">
      ${icon(pencil)}Szerkesztés folytatása
    </button>
    <button type="button" class="studio-discard" aria-label="Történet elvetése">${icon(bin)}Történet elvetése</button>
  `
  // The keys repeat the aria-labels written out in `content`; change both together.
  const choices = {
    'Szerkesztés folytatása': pages.leave,
    'Történet elvetése'() {
      // The listener is set before closing and runs once the `close` event arrives, when the
      // composer is no longer open.
      dialog.addEventListener('close', () => startAgain(fromCamera), { once: true })
      dialog.close()
    },
  }
  pages.open('discard', () => openSheet(dialog, { label, content, choices, back: pages.leave }))
}

/** Back to where the discarded story came from. */
function startAgain(fromCamera: boolean): void {
  // The first press has to open the creator within the click itself, as the second looks for the
  // open dialog right after it.
  press('button[aria-label="Új történet hozzáadása"]')
  if (fromCamera) press('dialog.kvdChatStoryCreator[open] button[aria-label="Kamera"]')
}

/**
 * A button that isn't there is passed over silently.
 */
const press = (button: string): void => document.querySelector<HTMLElement>(button)?.click()
