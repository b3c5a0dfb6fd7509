/** From the music library through the excerpt editor into the mix, and the ways back. */
import { level, type StoryMusicTrack } from './audio-mix.ts'
import { musicLibrary } from './music-page.ts'
import { originalForExcerpt, sourceOf, type ChosenTrack, type MusicEditSource } from './music-source.ts'
import type { SoundPanel, StartPage } from './sound-panel.ts'
import { saveMusic } from './story-music-clip-186.ts'
import { openMusicEditor, type EditedMusic } from './story-music-editor-186.ts'

/** Music lies under the story's own sound at first. */
const firstGain = 0.7

interface MusicPages {
  library: StartPage
  /** Opens the editor on the story's music; leaving it leads back to the story. */
  editCurrent(track: StoryMusicTrack): void
}

interface Editing {
  source: MusicEditSource
  /** The editor was opened from the story, not from the library. */
  isFromStory: boolean
}

/**
 * Joins the library and the editor for one panel. `earlier` and `choosing` are shared by the
 * pages: the first decides where a way back leads, the second lets a new choice end the one still
 * loading.
 */
export function musicPages(panel: SoundPanel): MusicPages {
  const { options, mix, root } = panel
  const { owner } = options
  const library = musicLibrary(panel, (pick) => void choose(pick, false))
  /** The excerpt that a member left to look for another track. */
  let earlier: Editing | null = null
  let choosing: AbortController | null = null

  return { library: libraryPage(false), editCurrent: (track) => void choose(track, true) }

  // Makes the library's start function. With `isReturn` the search and the tab are kept.
  function libraryPage(isReturn: boolean): StartPage {
    return (over) => {
      // Leaving the library also ends a choice that is loading, so that it can't open the editor
      // later.
      over.addEventListener('abort', () => choosing?.abort())
      library.show(over, isReturn)
      return leaveLibrary
    }
  }

  // Goes back to the excerpt that was left, if there is one. Otherwise the panel is cancelled when
  // it was opened for music alone, and the mixer opens when it was not.
  function leaveLibrary(): void {
    if (earlier) {
      const editing = earlier
      earlier = null
      panel.open('trim', editorPage(editing))
    } else if (options.openMusic) panel.cancel()
    else panel.open('mixer')
  }

  // Loads the pick and opens the editor on it. A failure leaves the page as it is, with a notice;
  // one that comes from an abort stays silent.
  async function choose(pick: ChosenTrack | File, isFromStory: boolean): Promise<void> {
    choosing?.abort()
    const { signal } = (choosing = new AbortController())
    panel.notice('Zene betöltése…')
    panel.audition.stop()
    // The editor plays at once; the platform lets sound begin in a press only.
    panel
      .getContext()
      .resume()
      .catch(() => {})
    try {
      const source = await sourceOf(pick, owner, signal)
      // Not every step of the loading heeds the signal, so an outdated choice can still arrive
      // here.
      if (signal.aborted) return
      // The new music takes over the placement of the one it replaces.
      source.placement = mix.music?.placement
      panel.open('trim', editorPage({ source, isFromStory }))
    } catch {
      if (!signal.aborted) panel.notice('Ezt a hangfájlt nem sikerült megnyitni. Válassz másik zenét.')
    }
  }

  function editorPage({ source, isFromStory }: Editing): StartPage {
    return (over) => {
      const editor = openMusicEditor({
        panel: root.querySelector<HTMLElement>('.mx-trim')!,
        music: source,
        initialLength: panel.preview.length(),
        getContext: panel.getContext,
        drawPreview: options.drawMusicBackdrop ?? options.drawPreview,
        media: panel.visual,
        notice: panel.notice,
        onCancel() {
          // With an excerpt waiting, cancelling the new one returns to it, not to the library.
          if (earlier) leaveLibrary()
          else if (isFromStory) panel.cancel()
          else panel.open('music', libraryPage(true))
        },
        onReplace(edits) {
          // The edits are laid over the source, so the editor can open again where the member left
          // it.
          earlier = { source: { ...source, ...edits }, isFromStory }
          panel.open('music', libraryPage(true))
        },
        onRemove: () => void accept(null).catch(() => panel.notice('A keverés mentése nem sikerült.')),
        onSave: (edited) => save(source, edited, over),
      })
      // Closes the editor whichever way the page ends, also when the panel moves on by itself.
      over.addEventListener('abort', editor.close)
      return () => void editor.back()
    }
  }

  // The editor's times count from the start of the decoded sound, the track's from the start of
  // the whole recording. With an offset of 12, an excerpt from 3 to 33 is stored as 15 to 45.
  async function save(source: MusicEditSource, edited: EditedMusic, over: AbortSignal): Promise<void> {
    const { artist, placement, sourceId, sourceUrl, sourceKey, sourceOffset = 0 } = source
    let track: StoryMusicTrack = {
      ...edited,
      artist,
      cover: edited.cover ?? source.cover,
      start: edited.start + sourceOffset,
      end: edited.end + sourceOffset,
      sourceOffset,
      sourceId,
      sourceUrl,
      sourceKey,
      placement,
    }
    // With a source key the original is already kept, so it isn't handed over again.
    if (source.saveLocal) track = await saveMusic(owner, track, sourceKey ? undefined : source.original)
    // The member may have left during the saving; the excerpt stays saved, but the mix is not
    // touched.
    if (over.aborted) return
    // Keyed by the blob of the final track, as saveMusic may have returned another. Sourced from
    // here, a later edit can reach beyond the excerpt's ends.
    originalForExcerpt.set(track.blob!, source.original)
    await accept(track)
  }

  async function accept(track: StoryMusicTrack | null): Promise<void> {
    // The one left before is given up now.
    earlier = null
    // New music keeps the level that was set for the old.
    if (track) mix.music = { ...track, gain: mix.music ? level(mix.music.gain) : firstGain }
    else delete mix.music
    if (options.openMusic) await panel.finish()
    else panel.open('mixer')
  }
}
