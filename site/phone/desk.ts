/** The phone's own page: shows what the app in the other window does and hands it what a person does to a phone. */
import { build, fill, html, type Markup } from '../../src/core/text.ts'
import type { BridgeCall } from './bridges.ts'
import type { PhoneState, Place, Right } from './phone-state.ts'
import { commands, reports, type PhoneCommand, type PhoneReport } from './wire.ts'

export function startDesk(desk: HTMLElement): void {
  const channel = commands()
  const send = (command: PhoneCommand) => channel.postMessage(command)

  reports().addEventListener('message', ({ data }: MessageEvent<PhoneReport>) => {
    if (data.state) showPhone(desk, data.state)
    if (data.call) showCall(data.call)
    if (data.gone) desk.classList.remove('is-running')
  })
  desk.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest<HTMLElement>('[data-hand]')
    if (button) send({ hand: button.dataset.hand, values: JSON.parse(button.dataset.values || '[]') })
  })
  part('Gif').addEventListener('change', ({ currentTarget }) => {
    const input = currentTarget as HTMLInputElement
    if (input.files?.[0]) send({ hand: 'gif', values: [input.files[0]] })
    input.value = ''
  })
  part('Pictures').addEventListener('change', ({ currentTarget }) => {
    const input = currentTarget as HTMLInputElement
    send({ hand: 'gallery', values: [[...(input.files ?? [])]] })
    input.value = ''
  })
  part('Open').addEventListener('click', () => {
    // The form's answer comes into this window.
    window.open('', 'kvd-phone', 'popup,width=412,height=892')
  })
  part('Forget').addEventListener('click', forgetCalls)
  send({})
}

const part = (name: string): HTMLElement => document.getElementById(`phone${name}`)!

/** A button that does something to the phone. */
const hand = (name: string, values: unknown[], label: string, pressed?: boolean): Markup =>
  html`<button type="button" data-hand="${name}" data-values="${JSON.stringify(values)}" ${pressed && pressedMark}>
    ${label}
  </button>`

const pressedMark = html`aria-pressed="true"`

function showPhone(desk: HTMLElement, state: PhoneState): void {
  desk.classList.add('is-running')
  fill(part('Shade'), shade(state))
  fill(part('Switches'), switches(state))
  const conversation = state.conversation ? `${state.conversation}. beszélgetés` : 'beszélgetéslista'
  part('Screen').textContent = state.away ? 'A chat a háttérben van' : `A képernyőn: ${conversation}`
}

const questions: Record<Right, string> = {
  notifications: 'A Pelorix értesítéseket szeretne küldeni.',
  location: 'A Pelorix látni szeretné, hol jársz.',
}

function shade({ permissions, notices }: PhoneState): Markup {
  const asked = (Object.keys(questions) as Right[]).filter((right) => permissions[right] === 'asking')
  if (!asked.length && !notices.length) return html`<p class="empty">Nincs értesítés.</p>`
  return html`${asked.map(
    (right) =>
      html`<div class="notice question">
        <p>${questions[right]}</p>
        ${hand('permission', [true, right], 'Engedélyezem')} ${hand('permission', [false, right], 'Nem')}
      </div>`,
  )}${notices.map(
    ({ conversation_id, tag, title, body }) =>
      html`<button type="button" class="notice" data-hand="tap" data-values="${JSON.stringify([conversation_id, tag])}">
        <strong>${title}</strong>${body}
      </button>`,
  )}`
}

const places: Record<string, Place> = {
  Budapest: { lat: 47.4979, lon: 19.0402 },
  Szeged: { lat: 46.253, lon: 20.1414 },
}

function switches({ network, keyboardOpen, permissions, place, muted, away }: PhoneState): Markup {
  const mutedIds = Object.keys(muted).filter((id) => muted[id]! * 1000 > Date.now())
  const row = (label: string, buttons: Markup[]) =>
    html`<div class="row"><span>${label}</span><span class="choices">${buttons}</span></div>`
  const permission = (right: Right) => [
    hand('permission', [true, right], 'Szabad', permissions[right] === 'granted'),
    hand('permission', [false, right], 'Tilos', permissions[right] === 'denied'),
  ]
  return html`${row('Hálózat', [
      hand('network', [true, 'wifi'], 'Wi-Fi', network === 'wifi'),
      hand('network', [true, 'mobile'], 'Mobilnet', network === 'mobile'),
      hand('network', [false], 'Nincs', !network),
    ])}
    ${row('Billentyűzet', [
      hand('keyboard', [true], 'Nyitva', keyboardOpen),
      hand('keyboard', [false], 'Csukva', !keyboardOpen),
    ])}
    ${row('Értesítések', permission('notifications'))} ${row('Hely', permission('location'))}
    ${row(
      'Itt jár',
      Object.entries(places).map(([name, { lat, lon }]) => hand('place', [lat, lon], name, place?.lat === lat)),
    )}
    <div class="row"><span>Némítva</span><span>${mutedIds.join(', ') || '–'}</span></div>
    <div class="keys">
      ${hand('back', [], 'Vissza')} ${away ? hand('resume', [], 'Chat') : hand('home', [], 'Kezdőképernyő')}
    </div>`
}

/** The page asks for the same facts before every request: equal calls share a line, and only their number grows. */
const lines = new Map<string, HTMLElement>()

function showCall({ bridge, method, values, answer }: BridgeCall): void {
  const text = `${method}(${values.map((value) => short(JSON.stringify(value))).join(', ')})`
  const key = `${bridge}.${text}${String(answer)}`
  const line = lines.get(key)
  const count = line?.querySelector('b')
  if (count) {
    count.textContent = `×${Number(count.textContent?.slice(1) || 1) + 1}`
    return
  }
  const fresh = build(
    html`<li>
      <code>${text}</code><b></b>
      ${answer !== undefined && html`<span>${short(String(answer))}</span>`}
    </li>`,
  )
  lines.set(key, fresh)
  part('Calls').prepend(fresh)
}

/** Files go over in long pieces. */
const short = (text: string): string => (text.length > 400 ? `${text.slice(0, 60)}… (${text.length} jel)` : text)

function forgetCalls(): void {
  lines.clear()
  part('Calls').replaceChildren()
}
