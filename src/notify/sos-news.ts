/** Shows the owner each new SOS alarm at once, over whatever they do, and one that came while the chat was closed. */
import { chat, me } from '../core/chat.ts'
import { when } from '../core/clock.ts'
import { recall, remember } from '../core/device/device-store.ts'
import { kvdAlert, kvdConfirm } from '../core/layers/dialogs.ts'
import { displayName, same } from '../core/names.ts'
import type { SosAlarm } from '../core/records.ts'
import { num } from '../core/text.ts'
import { webAddress } from '../core/web-address.ts'

/** The newest alarm that was looked at on this device. */
const seenKey = 'kvd_sos_seen'

let isShowing = false
/** The same for this page: the device may refuse to keep it, and the alarm would come back for ever. */
let seenHere = 0

/** One after the other. One whose place another dialog has taken comes back after that. */
export async function showNewAlarms(): Promise<void> {
  if (isShowing) return
  isShowing = true
  for (let alarm = nextAlarm(); alarm; alarm = nextAlarm()) {
    const answer = await show(alarm)
    if (answer === null) break
    seenHere = alarm.id
    remember(seenKey, String(alarm.id))
    const map = mapOf(alarm)
    if (answer && map) window.open(map, '_blank', 'noopener')
  }
  isShowing = false
}

/** The oldest; the list has the newest first. */
function nextAlarm(): SosAlarm | undefined {
  const seen = Math.max(seenHere, num(recall(seenKey)))
  return chat.state?.sos_active?.filter(({ id, sender }) => id > seen && !same(sender, me())).at(-1)
}

/** True for the map. */
async function show(alarm: SosAlarm): Promise<boolean | null> {
  const title = `🚨 SOS: ${displayName(alarm.sender)}`
  const options = { title, sub: when(alarm.created_at), comesByItself: true }
  const call = 'Azonnali segítséget kér.'
  if (mapOf(alarm)) return kvdConfirm(call, { ...options, okText: 'TÉRKÉP', cancelText: 'BEZÁRÁS' })
  return kvdAlert(`${call} Nem tudjuk, hol van: hívd fel!`, options)
}

/** Where they are now: the alarm may have moved since it was shown. */
const mapOf = ({ id }: SosAlarm): URL | null =>
  webAddress(chat.state?.sos_active?.find((alarm) => alarm.id === id)?.map_url)
