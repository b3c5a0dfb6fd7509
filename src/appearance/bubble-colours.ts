/**
 * The members' colours as they change: the server's map takes the place of the old one, the member's own choice
 * shows at once, is kept on the device and goes to the server.
 */
import { chat, me } from '../core/chat.ts'
import { sinceMs } from '../core/clock.ts'
import { guardAsync } from '../core/guard.ts'
import { kvdAlert } from '../core/layers/dialogs.ts'
import { newestOnly } from '../core/newest-only.ts'
import { oneAfterAnother } from '../core/one-after-another.ts'
import { page } from '../core/page.ts'
import type { NameMap } from '../core/records.ts'
import { isRecord, trimmed } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxNormalizeBubbleColorKey } from './colour-keys.ts'
import { forgetColour } from './drawn-colours.ts'
import {
  colourMap,
  kvdQxBubbleColorForName,
  kvdQxGetBubbleColorKey,
  paintOwnColour,
  rememberOwnColour,
  usedColourMap,
  useColourMap,
} from './member-colours.ts'
import { kvdQxScheduleHydrate } from './row-colours.ts'

/** The two events of one tap save one choice. */
const sameTapMs = 350

/** The server's last map as text, without what the member has chosen since; '' before the first. */
let lastSynced = ''
let lastSaved = { key: '', at: 0 }
const choices = newestOnly()
const afterLastSave = oneAfterAnother()

/** Takes over the server's map from names to colour keys; true when it brought a change. */
export function kvdQxSyncBubbleColors(fromServer: unknown): boolean {
  const entries = isRecord(fromServer) ? Object.entries(fromServer) : []
  const map: NameMap<string> = Object.fromEntries(
    entries.map(([name, key]) => [name.trim(), kvdQxNormalizeBubbleColorKey(key)]).filter(([name]) => name),
  )
  const signature = JSON.stringify(map)
  if (signature === lastSynced) {
    // A choice that could not be saved stays until the server has something new.
    useColourMap(usedColourMap())
    return false
  }
  const changed = signature !== (lastSynced || JSON.stringify(usedColourMap()))
  lastSynced = signature
  useColourMap(map)
  const own = (Object.hasOwn(map, me()) && map[me()]) || kvdQxNormalizeBubbleColorKey(kvdQxGetBubbleColorKey())
  rememberOwnColour(own)
  kvdQxApplyBubbleColor(own)
  kvdQxScheduleHydrate(page.log, changed)
  return changed
}

/** Shows a colour as the member's own. */
export const kvdQxApplyBubbleColor = (key: string): void => paintOwnColour(page.panel, key)

/** The member's choice on this device, for all to see here: panel, rows and quotes. */
export function chooseOwnColour(key: string): void {
  // A finger on the wheel tries hundreds.
  forgetColour(kvdQxBubbleColorForName(me())[3])
  rememberOwnColour(key)
  if (me()) useColourMap({ ...colourMap(), [me()]: key })
  kvdQxApplyBubbleColor(key)
  kvdQxScheduleHydrate(page.log, true)
}

/**
 * The same, and the server learns it. Of choices that follow each other fast the last one counts: they go one at a time,
 * or an earlier one might arrive after it.
 */
export async function kvdQxSetOwnBubbleColor(choice: string): Promise<void> {
  const key = kvdQxNormalizeBubbleColorKey(choice)
  chooseOwnColour(key)
  if (lastSaved.key === key && sinceMs(lastSaved.at) < sameTapMs) return
  lastSaved = { key, at: Date.now() }
  const isLast = choices.begin()
  await guardAsync(() => afterLastSave(() => save(key, isLast)))
}

/** A failure changes nothing: the choice stays on this device, and goes along with the next save of the profile. */
async function save(key: string, isLast: () => boolean): Promise<void> {
  if (!isLast()) return
  const answer = await api<{ color: string; bubble_colors: NameMap<string> }>('set_bubble_color', { color: key })
  if (!isLast()) return
  if (answer.err === 'too_many_changes') void kvdAlert(`A színed még nincs mentve. ${reasonOf(answer)}`)
  if (!answer.ok) return
  if (answer.bubble_colors) kvdQxSyncBubbleColors(answer.bubble_colors)
  else if (me()) kvdQxSyncBubbleColors({ ...chat.state?.bubble_colors, [me()]: trimmed(answer.color) || key })
}
