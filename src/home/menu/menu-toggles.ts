/**
 * The menu's switches that the server keeps: whether others see the member online, and whose calls reach them. A switch
 * that tells others something turns when the server has agreed, not before.
 */
import callOff from '../../../art/icons/call-off.svg'
import call from '../../../art/icons/call.svg'
import eyeOff from '../../../art/icons/eye-off.svg'
import eye from '../../../art/icons/eye.svg'
import { tellGiftsChanged } from '../../appearance/gift-catalogue.ts'
import { kvdQxQuickGiftEnabledV1 } from '../../appearance/gift-choice.ts'
import { chat, conversationById } from '../../core/chat.ts'
import { icon } from '../../core/icons.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { convTitle } from '../../core/model/conversations.ts'
import { kvdQxFlag } from '../../core/model/flags.ts'
import { $ } from '../../core/page.ts'
import type { ApiResult, Flag } from '../../core/records.ts'
import { fill } from '../../core/text.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { reloadState } from '../../core/wire/state-refresh.ts'
import { api } from '../../core/wire/transport.ts'

interface Toggle {
  id: string
  /** For each position, where they differ. */
  drawings?: Record<Flag, string>
  isOn(): Flag
  words(isOn: Flag): { label: string; name?: string; title: string }
  /** Asks the server, and writes into the records what it has set. */
  turn(wanted: Flag): Promise<ApiResult>
  failure(answer: ApiResult): string
}

const withReason =
  (what: string): Toggle['failure'] =>
  (answer) =>
    `${what}: ${reasonOf(answer)}`

const toggles: readonly Toggle[] = [
  {
    id: 'kvdPelorixAvailabilityBtn',
    drawings: [eyeOff, eye],
    isOn: () => opposite(kvdQxFlag(chat.state?.my_availability_hidden, false)),
    words: (isOn) =>
      isOn
        ? {
            label: 'Láthatóság: BE',
            name: 'Láthatóság bekapcsolva',
            title: 'Látható vagy: mások látják, hogy fent vagy. Kattintásra elrejted.',
          }
        : {
            label: 'Láthatóság: KI',
            name: 'Láthatóság kikapcsolva',
            title: 'Láthatóság kikapcsolva: mások nem látják, hogy fent vagy. Kattintásra visszakapcsolod.',
          },
    turn: turnAvailability,
    failure: withReason('Láthatóság kapcsolás hiba'),
  },
  {
    id: 'kvdPelorixIncomingCallsBtn',
    drawings: [callOff, call],
    isOn: () => kvdQxFlag(chat.state?.my_incoming_calls_enabled, true),
    words: (isOn) =>
      isOn
        ? {
            label: 'Hívások fogadása: BE',
            name: 'Hívások fogadása bekapcsolva',
            title: 'Hívások fogadása: BE. Kattintásra kikapcsolod.',
          }
        : {
            label: 'Hívások fogadása: KI',
            name: 'Hívások fogadása kikapcsolva',
            title: 'Hívások fogadása: KI. Kattintásra visszakapcsolod.',
          },
    turn: turnCalls,
    failure: withReason('Hívások kapcsolás hiba'),
  },
  {
    id: 'kvdPelorixConversationIncomingCallsBtn',
    drawings: [callOff, call],
    isOn: () => kvdQxFlag(chat.currentConv?.my_incoming_calls_from_peer_enabled, true),
    words(isOn) {
      const peer = convTitle(chat.currentConv) || 'Másik fél'
      return {
        label: `Hívások fogadása tőle: ${peer} – ${isOn ? 'BE' : 'KI'}`,
        title: isOn
          ? `${peer} hívásait fogadod. Kattintásra letiltod.`
          : `${peer} hívásai le vannak tiltva. Kattintásra engedélyezed.`,
      }
    },
    turn: turnCallsOfPeer,
    failure: withReason('Hívásfogadás kapcsolás hiba'),
  },
  {
    id: 'kvdPelorixQuickGiftEnabledBtn',
    isOn: () => (kvdQxQuickGiftEnabledV1() ? 1 : 0),
    words: (isOn) => ({
      label: `Gyorsajándék gomb: ${isOn ? 'BE' : 'KI'}`,
      title: `Az üres üzenetmező melletti gyorsajándék gomb ${isOn ? 'kikapcsolása' : 'bekapcsolása'}`,
    }),
    turn: turnQuickGift,
    failure: () => 'A gyorsajándék beállítását nem sikerült menteni. Próbáld újra.',
  },
]

const opposite = (flag: Flag): Flag => (flag ? 0 : 1)

export function installMenuToggles(): void {
  for (const toggle of toggles) $(toggle.id)?.addEventListener('click', () => void press(toggle))
}

export function paintToggles(): void {
  for (const toggle of toggles) paint(toggle)
}

function paint({ id, drawings, isOn, words }: Toggle): void {
  const button = $(id)
  const on = isOn()
  const { label, name = label, title } = words(on)
  if (!button || button.title === title) return
  button.title = title
  button.ariaLabel = name
  button.ariaChecked = String(on === 1)
  if (drawings) fill(button.querySelector('.kvdPelorixBtnIcon')!, icon(drawings[on]))
  button.querySelector('.kvdPelorixBtnLabel')!.textContent = label
}

/** The button keeps the focus while it waits, which a disabled one would lose. */
async function press(toggle: Toggle): Promise<void> {
  const button = $(toggle.id)
  if (!button || button.ariaDisabled === 'true') return
  button.ariaDisabled = 'true'
  const turned = toggle.turn(opposite(toggle.isOn()))
  paint(toggle)
  const answer = await turned
  paint(toggle)
  if (answer.ok) await reloadState()
  button.ariaDisabled = 'false'
  if (!answer.ok) void kvdAlert(toggle.failure(answer))
}

async function turnAvailability(visible: Flag): Promise<ApiResult> {
  const answer = await api('toggle_availability', { visible })
  if (answer.ok && chat.state) {
    const hidden = 'availability_hidden' in answer ? answer.availability_hidden : !Number(answer.visible)
    chat.state.my_availability_hidden = Number(hidden) ? 1 : 0
  }
  return answer
}

async function turnCalls(enabled: Flag): Promise<ApiResult> {
  const answer = await api('toggle_incoming_calls', { enabled })
  if (answer.ok && chat.state) chat.state.my_incoming_calls_enabled = kvdQxFlag(answer.incoming_calls_enabled, true)
  return answer
}

/** Another conversation may be open when the answer comes. */
async function turnCallsOfPeer(enabled: Flag): Promise<ApiResult> {
  const id = chat.current
  const answer = await api('conversation_incoming_calls_set', { conversation_id: id, enabled })
  for (const record of [conversationById(id), chat.currentConv]) {
    if (answer.ok && record?.id === id) record.my_incoming_calls_from_peer_enabled = enabled
  }
  return answer
}

/** Concerns nobody else, so it turns at once. Only an answer that says what it has stored has stored anything. */
async function turnQuickGift(enabled: Flag): Promise<ApiResult> {
  setQuickGift(enabled)
  const answer = await api('quick_gift_set', { enabled })
  const isStored = answer.ok && answer.quick_gift_enabled !== undefined
  setQuickGift(isStored ? kvdQxFlag(answer.quick_gift_enabled, true) : opposite(enabled))
  return { ...answer, ok: isStored }
}

function setQuickGift(enabled: Flag): void {
  if (chat.state) chat.state.quick_gift_enabled = enabled
  tellGiftsChanged()
}
