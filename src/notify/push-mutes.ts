/**
 * Peace for a while: for the whole account on the home view, for the open conversation inside it, and for the website's
 * own notices. The menu keeps these tools out of sight; a conversation is muted from the list's menu too.
 */
import { chat, conversationById, nowSeconds } from '../core/chat.ts'
import { time } from '../core/clock.ts'
import { isWebNotifyConversation } from '../core/model/conversations.ts'
import { kvdQxRegisterMenuSyncV578 } from '../core/model/menu-sync.ts'
import { $, setText } from '../core/page.ts'
import type { ApiResult, Conversation } from '../core/records.ts'
import { num } from '../core/text.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { api } from '../core/wire/transport.ts'
import { kvdQxIsHomeView } from '../home/menu/menu-scope.ts'
import { onMuteChanged } from '../home/row-menu/thread-settings.ts'
import { kvdQxSetConversationMuteTransportStateV635 } from './conversation-mutes.ts'

/** A mute that ends later than this, in seconds, was begun with the button for 24 hours. */
const longestHalfDay = 45_000

const buttons = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('[data-push-mute-hours]')]

export function installPushMutes(): void {
  onMuteChanged(kvdQxSetConversationMuteTransportStateV635)
  for (const button of buttons()) {
    button.addEventListener('click', (click) => {
      click.preventDefault()
      click.stopPropagation()
      void setPushMuteHours(num(button.dataset.pushMuteHours))
    })
  }
  $('kvdPelorixWebNotifyToggleBtn')?.addEventListener('click', (click) => {
    click.preventDefault()
    click.stopPropagation()
    void setWebNotifyMute(!isAhead(chat.state?.web_notify_mute_until))
  })
  kvdQxRegisterMenuSyncV578(() => {
    setPushMuteMenuState(num(chat.state?.push_mute_until))
    updateWebNotifyMuteBox()
  })
}

const isAhead = (until: unknown): boolean => num(until) > nowSeconds()

const sayOfMute = (text: string): void => setText($('kvdPelorixPushMuteStatus'), text)

export function setPushMuteMenuState(until: number): void {
  const left = Math.max(0, until - nowSeconds())
  const hours = Math.floor(left / 3600)
  const minutes = Math.ceil((left % 3600) / 60)
  sayOfMute(
    left ? `Némítva eddig: ${time(until)} · hátra kb. ${hours ? `${hours}ó ` : ''}${minutes}p` : 'Nincs némítás',
  )
  const chosen = !left ? '0' : left <= longestHalfDay ? '12' : '24'
  for (const button of buttons()) button.classList.toggle('active', button.dataset.pushMuteHours === chosen)
}

function setConversationPushMuteMenuState(conversation: Conversation | null | undefined): void {
  if (conversation?.id) setPushMuteMenuState(num(conversation.conversation_push_mute_until))
  else sayOfMute('Beszélgetés nincs megnyitva')
}

/** `hours` 0 ends the mute. */
async function setPushMuteHours(hours: number): Promise<void> {
  sayOfMute(hours > 0 ? 'Némítás mentése...' : 'Némítás kikapcsolása...')
  const id = kvdQxIsHomeView() ? 0 : chat.current
  const answer: ApiResult = id
    ? await api('conversation_push_mute_set', { conversation_id: id, hours })
    : await api('push_mute_set', { hours })
  if (!answer.ok) return sayOfMute(`Push némítás hiba: ${reasonOf(answer)}`)
  if (id) return takeConversationMute(num(answer.conversation_id) || id, num(answer.conversation_push_mute_until))
  const until = num(answer.push_mute_until)
  if (chat.state) chat.state.push_mute_until = until
  setPushMuteMenuState(until)
}

/** Another conversation may be open by now. */
function takeConversationMute(id: number, until: number): void {
  for (const record of [conversationById(id), chat.currentConv]) {
    if (record?.id === id) record.conversation_push_mute_until = until
  }
  kvdQxSetConversationMuteTransportStateV635(id, isAhead(until), until)
  setConversationPushMuteMenuState(chat.currentConv)
}

/** The website's notices have a switch of their own, in their room. */
function updateWebNotifyMuteBox(): void {
  const box = $('kvdPelorixWebNotifyMuteTools')
  if (!box) return
  const inRoom = isWebNotifyConversation(chat.currentConv)
  box.style.display = inRoom ? 'block' : 'none'
  if (inRoom) setWebNotifyMuteMenuState(num(chat.state?.web_notify_mute_until))
}

const sayOfNotices = (text: string): void => setText($('kvdPelorixWebNotifyMuteStatus'), text)

function setWebNotifyMuteMenuState(until: number): void {
  const state = isAhead(until) ? 'KI' : 'BE'
  sayOfNotices(`Push értesítés: ${state} csak ezen a csatornán`)
  const button = $('kvdPelorixWebNotifyToggleBtn')
  if (!button) return
  setText(button, `Push értesítés: ${state}`)
  button.classList.toggle('active', state === 'BE')
  button.title = state === 'BE' ? 'Kattints a kikapcsoláshoz' : 'Kattints a bekapcsoláshoz'
}

async function setWebNotifyMute(mute: boolean): Promise<void> {
  sayOfNotices(mute ? 'Push értesítés kikapcsolása...' : 'Push értesítés bekapcsolása...')
  const answer: ApiResult = await api('web_notify_mute_set', { mute: mute ? 1 : 0 })
  if (!answer.ok) return sayOfNotices(`Weboldal értesítés kapcsoló hiba: ${reasonOf(answer)}`)
  const until = num(answer.web_notify_mute_until)
  if (chat.state) chat.state.web_notify_mute_until = until
  setWebNotifyMuteMenuState(until)
}
