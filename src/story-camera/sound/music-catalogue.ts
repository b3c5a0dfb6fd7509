/** The site's music, asked for again while the library shows. */
import { serverMusic, type MusicListEntry } from './story-music-library-186.ts'

const refreshMs = 30_000

/** `changed` hears of other tracks than `rows` holds, `failed` of a catalogue out of reach. */
export function followCatalogue(
  over: AbortSignal,
  rows: () => readonly MusicListEntry[],
  changed: (rows: MusicListEntry[]) => void,
  failed: () => void,
): void {
  let isAsking = false
  const timer = setInterval(load, refreshMs)
  over.addEventListener('abort', () => clearInterval(timer))
  document.addEventListener('visibilitychange', load, { signal: over })
  void load()

  async function load(): Promise<void> {
    if (isAsking || document.hidden) return
    isAsking = true
    try {
      const next = await serverMusic(over)
      if (!over.aborted && JSON.stringify(next) !== JSON.stringify(rows())) changed(next)
    } catch {
      if (!over.aborted) failed()
    } finally {
      isAsking = false
    }
  }
}
