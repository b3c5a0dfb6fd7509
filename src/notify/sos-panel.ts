/** The running SOS alarms in the main menu, for members who may manage them. */
import { chat } from '../core/chat.ts'
import { time } from '../core/clock.ts'
import { displayName } from '../core/names.ts'
import { page, setHidden } from '../core/page.ts'
import type { SosAlarm } from '../core/records.ts'
import { fill, html, num, type Markup } from '../core/text.ts'
import { webAddress } from '../core/web-address.ts'

let painted = ''

export function kvdRenderSosPanel(): void {
  const { sosPanel, sosList } = page
  if (!sosPanel || !sosList) return
  const shown = chat.state?.can_manage_sos === 1
  const alarms = chat.state?.sos_active ?? []
  const signature = JSON.stringify([shown, alarms.map(visibleParts)])
  if (signature === painted) return
  painted = signature
  setHidden(sosPanel, !shown)
  if (shown) fill(sosList, alarms.length ? html`${alarms.map(item)}` : nothing)
}

const lastSign = (alarm: SosAlarm): number => alarm.updated_at || alarm.created_at || 0

const visibleParts = (alarm: SosAlarm): unknown[] => [
  alarm.id,
  alarm.sender,
  lastSign(alarm),
  alarm.accuracy,
  alarm.map_url,
]

const nothing = html`<div class="kvdPelorixSosEmpty">Nincs aktív SOS.</div>`

function item(alarm: SosAlarm): Markup {
  const accuracy = num(alarm.accuracy)
  return html`<div class="kvdPelorixSosItem" data-sos-id="${alarm.id}">
    <div class="kvdPelorixSosWho">🚨 ${displayName(alarm.sender || 'Ismeretlen')}</div>
    <div class="kvdPelorixSosMeta">${time(lastSign(alarm))}${accuracy > 0 && ` • ±${Math.round(accuracy)} m`}</div>
    <div class="kvdPelorixSosActions">
      ${mapLink(alarm.map_url)}<button type="button" data-sos-stop="${alarm.id}">Leállítás</button>
    </div>
  </div>`
}

const mapLink = (address?: string): Markup | null =>
  webAddress(address) && html`<a href="${address}" target="_blank" rel="noopener">Térkép</a>`
