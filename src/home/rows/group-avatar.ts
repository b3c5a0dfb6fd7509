/** A group's avatar: up to six faces that share one circle like the slices of a pie. */
import { chat, conversationById } from '../../core/chat.ts'
import { avatarHtml, kvdQxAvatarContentKeyV719 } from '../../core/model/avatars.ts'
import { isOnlineName } from '../../core/model/presence.ts'
import { displayName, initial, nameKey, prof } from '../../core/names.ts'
import { cssUrl, html, trimmed, type Markup } from '../../core/text.ts'

export const mostFaces = 6
const labelRadius = 26

interface Group {
  name?: string
  members?: readonly string[]
  avatar_members?: readonly string[]
}

export function groupSplitAvatarHtml(conversation: Group, flexible = false): Markup {
  const faces = groupFaces(conversation)
  if (!faces.length) return avatarHtml(conversation.name || 'Csoport', '', '', flexible)
  const names = faces.map((face) => displayName(face) || face)
  const size = !flexible && html` style="width:48px;height:48px"`
  const count = Math.max(2, faces.length)
  // Who listens to the row would else hear everybody's name before the group's.
  return html`<span
    class="kvdPelorixGroupAvatarV50"
    title="${names.join(', ')}"
    data-count="${count}"
    aria-hidden="true"
    ${size}
    >${faces.map((face, index) =>
      slice(face, names[index]!, sectors(faces.length)[index]!, `${index}/${faces.length}`),
    )}</span
  >`
}

/** A small group borrows faces from the community, so that its avatar still reads as a group's. */
function groupFaces({ avatar_members, members }: Group): string[] {
  const own = firstNames(avatar_members ?? members ?? [])
  if (own.length >= 3) return own
  const admins = chat.state?.admins ?? []
  const faces = own.length < 2 ? firstNames(admins, pictured()) : own
  return faces.length < 3 ? firstNames(faces, pictured(), admins) : faces
}

function* pictured(): Iterable<string> {
  for (const [name, profile] of Object.entries(chat.state?.profiles ?? {})) if (trimmed(profile?.avatar)) yield name
}

/** The first names of the lists, each once; communities are large, so it looks no further than it must. */
function firstNames(...lists: Iterable<string>[]): string[] {
  const taken = new Map<string, string>()
  for (const list of lists) {
    for (const name of list) {
      const key = nameKey(name)
      if (key && !taken.has(key)) taken.set(key, trimmed(name))
      if (taken.size === mostFaces) return [...taken.values()]
    }
  }
  return [...taken.values()]
}

function slice(face: string, name: string, { outline, label }: Sector, place: string): Markup {
  const picture = trimmed(prof(face)?.avatar)
  const look = `--kvd-sector:${outline}${picture && `;background-image:${cssUrl(picture)}`}`
  const key = kvdQxAvatarContentKeyV719(name, picture, `group:${place}|${outline}`)
  return html`<span
    class="kvdGroupPieSlice${!picture && ' no-avatar'}"
    title="${name}"
    data-kvd-avatar-key="${key}"
    style="${look}"
    >${!picture && html`<span class="kvdGroupPieLabel" style="${label}">${initial(name)}</span>`}</span
  >`
}

/**
 * A face tells who is there when the pointer comes to it. So no row is drawn again because somebody comes or goes, which
 * in a large community happens all the time.
 */
export function tellWhoIsThere({ target }: Event): void {
  const face = (target as Element).closest<HTMLElement>('.kvdGroupPieSlice')
  const conversation = face && conversationById(Number(face.closest<HTMLElement>('[data-cid]')?.dataset.cid))
  if (!conversation) return
  const name = groupFaces(conversation)[[...face.parentElement!.children].indexOf(face)]
  if (name) face.title = (displayName(name) || name) + (isOnlineName(name) ? ' online' : '')
}

interface Sector {
  /** The slice as points of a polygon. */
  outline: string
  /** Where the initial stands when there is no picture. */
  label: string
}

/** Sectors by the number of faces; they are the same for every group. */
const pies = new Map<number, Sector[]>()

function sectors(count: number): Sector[] {
  const known = pies.get(count)
  if (known) return known
  const span = 360 / count
  const pie = Array.from({ length: count }, (_, index) => {
    const start = index * span - 90
    const [x, y] = kvdPolarPct(start + span / 2, labelRadius)
    return { outline: kvdSectorPolygon(start, span), label: `--kvd-lx:${x.toFixed(2)}%;--kvd-ly:${y.toFixed(2)}%` }
  })
  pies.set(count, pie)
  return pie
}

function kvdSectorPolygon(start: number, span: number): string {
  const steps = Math.max(4, Math.ceil(span / 24))
  const arc = Array.from({ length: steps + 1 }, (_, step) => {
    const [x, y] = kvdPolarPct(start + (span * step) / steps, 50)
    return `${x.toFixed(2)}% ${y.toFixed(2)}%`
  })
  return ['50% 50%', ...arc].join(',')
}

/** A point in percent of a square: 0 degrees point right, growing clockwise. */
function kvdPolarPct(degrees: number, radius: number): [x: number, y: number] {
  const angle = (degrees * Math.PI) / 180
  return [50 + radius * Math.cos(angle), 50 + radius * Math.sin(angle)]
}
