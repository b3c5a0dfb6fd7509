/** The site's own effects beside the packaged ones. A row from the server counts only as far as it can be drawn. */
import { isRecord } from '../../core/text.ts'
import { fileAddress } from '../module-folder.ts'
import { builtInEffects, natural, type EffectKind, type StoryEffect } from './packaged-effects.ts'

const mostRows = 128
const longestLabel = 45

/**
 * The pattern admits no slash and no dot but the one before the extension, so a name can't lead
 * out of the media folder. A name that fails yields no address, and isDrawable then refuses the
 * kinds that need a picture.
 */
export const mediaUrl = (name: unknown): string =>
  typeof name === 'string' && /^[a-z0-9][a-z0-9-]{0,55}\.(png|webp|jpg)$/.test(name) ? fileAddress(`media/${name}`) : ''

/** The packaged effects and the usable ones of the catalogue. `filtersAvailable`: the caller's surface has filters. */
export async function loadEffects(filtersAvailable: boolean, signal?: AbortSignal): Promise<StoryEffect[]> {
  const address = fileAddress('../../app.php?component=story-camera-effects')
  const response = await fetch(address, { cache: 'no-cache', signal })
  if (!response.ok) throw new Error(`The effect catalogue answers ${response.status}`)
  const rows: unknown = await response.json()
  if (!Array.isArray(rows)) throw new Error('The effect catalogue is no list')
  // The packaged effects go in first, so they lead the list and a row can't replace one by reusing
  // its id. Among rows with the same id the first usable one wins.
  const effects = new Map(builtInEffects.map((effect) => [effect.id, effect]))
  // Rows past the limit are dropped before they are looked at, so unusable rows use up places too.
  for (const row of rows.slice(0, mostRows)) {
    const effect = isRecord(row) && effectOf(row, filtersAvailable)
    if (effect && !effects.has(effect.id)) effects.set(effect.id, effect)
  }
  return [...effects.values()]
}

function effectOf(row: Record<string, unknown>, filtersAvailable: boolean): StoryEffect | null {
  const { id, label } = row
  if (typeof id !== 'string' || !/^[a-z0-9][a-z0-9-]{0,35}$/.test(id)) return null
  if (typeof label !== 'string' || !label.trim() || label.length > longestLabel) return null
  // The cast proves nothing: kind may be any value until isDrawable has checked it.
  const kind = row.kind as EffectKind
  const filter = kind === 'color' && filtersAvailable ? colourFilter(row) : ''
  const image = mediaUrl(row.image)
  if (!isDrawable(kind, filter, image)) return null
  // Missing or malformed colours don't cost a row its place: it borrows those of the first
  // packaged effect of its kind, or of natural.
  const packaged = builtInEffects.find((effect) => effect.kind === kind) ?? natural
  return { id, label, kind, filter, image, colors: isColourPair(row.colors) ? row.colors : packaged.colors }
}

function isDrawable(kind: EffectKind, filter: string, image: string): boolean {
  if (kind === 'color') return filter !== ''
  if (kind === 'face' || kind === 'background') return image !== ''
  // Other kinds need a packaged effect of the same kind, which keeps out unknown ones. A row can't
  // add a second natural.
  return kind === 'blur' || (kind !== 'natural' && builtInEffects.some((effect) => effect.kind === kind))
}

function colourFilter(row: Record<string, unknown>): string {
  // A missing or null value takes the neutral default. Text that is no number becomes NaN, fails
  // the comparisons below and so rejects the filter, as does a saturation of 2.5.
  const saturation = Number(row.saturate ?? 1)
  const contrast = Number(row.contrast ?? 1)
  const sepia = Number(row.sepia ?? 0)
  const isInRange = saturation >= 0 && saturation <= 2 && contrast >= 0.5 && contrast <= 2 && sepia >= 0 && sepia <= 1
  return isInRange ? `saturate(${saturation}) contrast(${contrast}) sepia(${sepia})` : ''
}

const isColourPair = (colors: unknown): colors is [string, string] =>
  Array.isArray(colors) && colors.length === 2 && colors.every(isColour)

const isColour = (color: unknown): boolean => typeof color === 'string' && /^#[0-9a-f]{6}$/i.test(color)
