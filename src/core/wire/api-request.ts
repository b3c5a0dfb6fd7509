/**
 * What a request to the site says: its address, headers and fields. Every one tells which device it comes from, whose
 * page asks, and whether and where the member is looking.
 */
import { chat } from '../chat.ts'
import { kvdQxLoginDevicePayload } from '../device/device-identity.ts'
import { pageGlobal, qxPageVisible } from '../page.ts'

/** For every request: an answer that the browser has kept would be an old one. */
export const fresh = {
  cache: 'no-store',
  credentials: 'same-origin',
  headers: { 'Cache-Control': 'no-cache', Pragma: 'no-cache' },
} satisfies RequestInit

export interface ApiRequest {
  /** The action's name without its query. */
  name: string
  /** What stands after the name, without its leading "&" or "?". */
  query: string
  /** The caller's fields; in a POST those of device and account stand under them. */
  payload: Record<string, unknown>
  method: 'GET' | 'POST'
}

/**
 * Names the account that the page was made for. Another member may have signed in since, in another tab: the server then
 * takes nothing that was done here for theirs.
 */
export function accountMark(): { photo_outbox_scope?: string } {
  const scope = pageGlobal<string>('__kvdPhotoOutboxScope')
  return scope ? { photo_outbox_scope: scope } : {}
}

const senderFields = () => ({ ...kvdQxLoginDevicePayload(), ...accountMark() })

/** Reads an action such as "messages&conversation_id=7". */
export function describeRequest(action: string, payload: Record<string, unknown>, method: string): ApiRequest {
  const [name] = action.split(/[&?]/, 1)
  const reads = method.toUpperCase() === 'GET'
  return {
    name: name!.replace(/[^\w-]/g, '') || 'state',
    query: action.slice(name!.length).replace(/^[&?]+/, ''),
    payload: reads ? payload : { ...senderFields(), ...payload },
    method: reads ? 'GET' : 'POST',
  }
}

export function addressOf({ name, query, method }: ApiRequest): string {
  const parts = [`?api=${name}`, `_=${Date.now()}`]
  if (query) parts.push(query)
  if (method === 'GET') {
    for (const [field, value] of senderTexts()) parts.push(`${field}=${encodeURIComponent(value)}`)
    // The site leaves out a gift catalogue that we have.
    if (name === 'messages') parts.push(`gift_catalog_version=${chat.state?.gift_catalog_version ?? ''}`)
  }
  return parts.join('&')
}

/** The fields of device and account that say something, as text. */
export const senderTexts = (): [field: string, value: string][] =>
  Object.entries(senderFields())
    .map(([field, value]): [string, string] => [field, String(value)])
    .filter(([, value]) => value !== '')

const storyActions = ['story_create', 'story_delete', 'story_set_audience', 'story_mark_viewed']
const friendActions = ['friend_request', 'friend_cancel', 'friend_respond', 'friend_remove', 'friend_block']

export function headersFor(name: string): Record<string, string> {
  const visible = qxPageVisible()
  const headers: Record<string, string> = {
    ...fresh.headers,
    'X-KVD-Client-Visible': visible ? '1' : '0',
    'X-KVD-Active-Conversation': String(visible ? chat.current : 0),
  }
  if (storyActions.includes(name)) headers['X-Chat-Story-CSRF'] = chat.state?.stories_csrf ?? ''
  if (friendActions.includes(name)) headers['X-Chat-Friends-CSRF'] = chat.state?.friends_csrf ?? ''
  return headers
}
