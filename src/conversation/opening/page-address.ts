/**
 * What the page's address asks for: a conversation, in the ways in which notifications and older links name it, or a
 * call, which the page's call module takes over. Once it is done the address is the chat's own again.
 */
import { chat } from '../../core/chat.ts'
import { guard } from '../../core/guard.ts'
import { num } from '../../core/text.ts'
import { webAddress } from '../../core/web-address.ts'
import {
  kvdQxHistoryBasePath,
  kvdQxHistoryReplaceConversation,
  kvdQxHistorySetHome,
  type ChatHistoryState,
} from './browser-history.ts'
import { forgetRememberedView } from './remembered-view.ts'

/** Keys in the order in which the first one that says something counts. */
const actionKeys = ['native_call_action', 'voice_action', 'call_action', 'action']
const callKeys = ['voice_call_id', 'call_id', 'incoming_call_id']
const callPayloadKeys = [...actionKeys, 'voice_launch', 'voice_panel', ...callKeys]
const conversationKeys = ['conversation_id', 'conv_id', 'chat_id', 'conversationId', 'cid']

/** "#c=42" and "#pelorix&c=42"; 0 for none. */
export const qxConvIdFromHash = (address: URL | Location = location): number =>
  qxIsVoiceLaunchUrl(address.href) ? 0 : num(/[#&]c=(\d+)/.exec(address.hash)?.[1])

export const qxConvIdFromUrlSearch = (address: URL | Location = location): number =>
  qxIsVoiceLaunchUrl(address.href)
    ? 0
    : Math.max(0, num(first(new URLSearchParams(address.search), ['open_chat', 'conversation_id', 'conv_id'])))

const first = (parameters: URLSearchParams, keys: readonly string[]): string =>
  keys.map((key) => parameters.get(key)).find(Boolean) ?? ''

/** The query's parameters, and those behind the hash's first "&" that the query lacks. */
function qxVoiceUrlParamsFromParts(search: string, hash: string): URLSearchParams {
  const parameters = new URLSearchParams(search)
  const given = new Set(parameters.keys())
  const [, ...items] = hash.split('&')
  for (const [key, value] of new URLSearchParams(items.join('&'))) if (!given.has(key)) parameters.append(key, value)
  return parameters
}

function qxIsVoiceLaunchParams(parameters: URLSearchParams): boolean {
  const action = first(parameters, actionKeys).toLowerCase()
  const rings = ['incoming', 'accept', 'answer'].includes(action)
  const opens = parameters.has('voice_launch') || parameters.has('voice_panel') || action === 'open'
  return (
    rings ||
    num(first(parameters, ['voice_call_id', 'incoming_call_id'])) > 0 ||
    (opens && num(parameters.get('call_id')) > 0) ||
    parameters.get('voice_launch') === '1' ||
    parameters.get('voice_panel') === '1'
  )
}

export function qxIsVoiceLaunchUrl(address = location.href): boolean {
  const url = webAddress(address)
  return url !== null && qxIsVoiceLaunchParams(qxVoiceUrlParamsFromParts(url.search, url.hash))
}

/** A notification's data. */
export function qxIsVoiceLaunchPayload(payload: Readonly<Record<string, unknown>>): boolean {
  const given = callPayloadKeys.filter((key) => payload[key] !== undefined && payload[key] !== null)
  return (
    (Boolean(payload.url) && qxIsVoiceLaunchUrl(String(payload.url))) ||
    qxIsVoiceLaunchParams(new URLSearchParams(given.map((key) => [key, String(payload[key])])))
  )
}

/** After an opening: the address names the conversation as the chat's own entries do. */
export function qxCleanDeepLinkUrl(): void {
  const conversation = chat.current || qxConvIdFromHash() || qxConvIdFromUrlSearch()
  if (conversation) kvdQxHistoryReplaceConversation(conversation)
  else kvdQxHistorySetHome('replace')
}

/** Leaves of an address that launches a call only what the call module reads, and no conversation over the call. */
export function qxCleanVoiceLaunchUrl(): void {
  const given = qxVoiceUrlParamsFromParts(location.search, location.hash)
  const isGroup = given.get('voice_group') === '1' || given.get('group_call') === '1' || given.has('group_call_id')
  if (!isGroup && !qxIsVoiceLaunchUrl()) return
  const query = new URLSearchParams({ pwa: '1', open_pelorix: '1', ...callParameters(given, isGroup) })
  const home: ChatHistoryState = { kvdQxChat: 1, view: 'home', cid: 0 }
  guard(() => history.replaceState(home, '', `${kvdQxHistoryBasePath()}?${query}#pelorix`))
  forgetRememberedView()
}

function callParameters(given: URLSearchParams, isGroup: boolean): Record<string, string> {
  const call = agreedId(given, isGroup ? ['group_call_id', ...callKeys] : callKeys)
  const conversation = agreedId(given, conversationKeys)
  if (!call || conversation === undefined) return {}
  const id = String(call)
  return {
    voice_panel: '1',
    voice_launch: '1',
    call_id: id,
    voice_action: 'open',
    call_action: 'open',
    ...(isGroup ? { group_call_id: id, voice_group: '1' } : { voice_call_id: id, incoming_call_id: id }),
    ...(conversation && { conversation_id: String(conversation), conv_id: String(conversation) }),
  }
}

/** The one id that all the keys name, 0 when none does; undefined when they contradict each other or name no id. */
function agreedId(parameters: URLSearchParams, keys: readonly string[]): number | undefined {
  const values = new Set(keys.flatMap((key) => parameters.getAll(key)).filter(Boolean))
  if (!values.size) return 0
  const [value = ''] = values
  return values.size === 1 && /^[1-9]\d*$/.test(value) && Number.isSafeInteger(Number(value))
    ? Number(value)
    : undefined
}
