/** A chat page with a site behind it that answers what a test tells it to, and a few members and messages. */
import { expect, onTestFinished, vi } from 'vitest'
import { installConversationClear } from '../../site/page/modules/conversation-clear.ts'
import { chatBody } from '../../site/page/shell.ts'
import { chat } from '../../src/core/chat.ts'
import { kvdAlert } from '../../src/core/layers/dialogs.ts'
import { endLayers } from '../../src/core/layers/layers.ts'
import { onNewIntent } from '../../src/core/model/intent.ts'
import { chatAsks, findElements, page } from '../../src/core/page.ts'
import type { Conversation, Message, State } from '../../src/core/records.ts'
import { kvdQxIsDefinitelyOfflineV537, kvdQxProbeConnectivityV537 } from '../../src/core/wire/network.ts'
import { onSessionEnd } from '../../src/core/wire/session-end.ts'

// As the client's start does.
onNewIntent(endLayers)
onSessionEnd(endLayers)

export interface SentRequest {
  action: string
  method: string
  query: URLSearchParams
  /** The JSON body, or the form's entries. */
  body: Record<string, unknown>
  headers: Headers
}

type Reply = Record<string, unknown> | Response | Error
type Replier = Reply | ((request: SentRequest) => Reply | Promise<Reply>)

const repliers = new Map<string, Replier>()

/** The site behind the page: it answers `{ok: true}` to whatever a test has not spoken about. */
export const site = {
  requests: [] as SentRequest[],
  /** What an action answers from now on: a record, a whole response, or an Error for a dead network. */
  answer(action: string, reply: Replier): void {
    repliers.set(action, reply)
  },
  asked: (action: string): SentRequest[] => site.requests.filter((request) => request.action === action),
}

const browserFetch = window.fetch.bind(window)

async function fetchFromSite(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
  const address = new URL(input instanceof Request ? input.url : String(input), location.href)
  if (!address.protocol.startsWith('http')) return browserFetch(address)
  const action = address.searchParams.get('api')
  if (action === null) return new Response('', { status: 404 })
  const request: SentRequest = {
    action,
    method: init.method ?? 'GET',
    query: address.searchParams,
    body: readBody(init.body),
    headers: new Headers(init.headers),
  }
  site.requests.push(request)
  const replier = repliers.get(action) ?? { ok: true }
  const answered = typeof replier === 'function' ? replier(request) : replier
  const reply = await orAborted(answered, init.signal)
  if (reply instanceof Error) throw reply
  return reply instanceof Response ? untilAborted(reply.clone(), init.signal) : Response.json(reply)
}

function readBody(body: BodyInit | null | undefined): Record<string, unknown> {
  if (typeof body === 'string') return JSON.parse(body)
  return body instanceof FormData ? Object.fromEntries(body.entries()) : {}
}

function orAborted<T>(answer: T | Promise<T>, signal?: AbortSignal | null): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(new DOMException('The operation was aborted', 'AbortError'))
    if (signal?.aborted) return abort()
    signal?.addEventListener('abort', abort)
    void Promise.resolve(answer).then(resolve, reject)
  })
}

/** A body that is still coming breaks off with its request. */
function untilAborted(reply: Response, signal?: AbortSignal | null): Response {
  if (!signal || !reply.body) return reply
  return new Response(reply.body.pipeThrough(new TransformStream(), { signal }), reply)
}

/** A fresh page as the site delivers it, with the shared model as at start. Nothing of the client runs yet. */
export function startPage(me = 'Anna'): void {
  endDialog()
  localStorage.clear()
  sessionStorage.clear()
  repliers.clear()
  site.requests = []
  window.fetch = fetchFromSite
  installConversationClear()
  document.body.innerHTML = chatBody(me)
  findElements()
  Object.assign(chat, {
    state: null,
    current: 0,
    currentConv: null,
    lastId: 0,
    msgStore: new Map(),
    replyTo: 0,
    qxInitialRestorePending: false,
    qxOpeningConv: false,
    qxPendingPrivateConvs: new Map(),
  })
}

/** What a test has left unanswered would stay on top of the next page, too: a newer dialog ends it. */
function endDialog(): void {
  if (!chatAsks()) return
  void kvdAlert('')
  document.querySelector<HTMLElement>('#kvdPelorixDialogOverlay .kvdPelorixDialogOk')!.click()
}

/** The first conversation of the sample is on screen, without messages yet. */
export function openFirstConversation(): void {
  chat.state = sampleState()
  chat.current = 1
  chat.currentConv = chat.state.conversations[0]!
  page.panel.classList.remove('home-mode')
  page.log.replaceChildren()
}

/** A press that the browser takes for one. */
export function pressPage(): void {
  const activation = vi.spyOn(navigator, 'userActivation', 'get')
  activation.mockReturnValue({ hasBeenActive: true, isActive: true })
  dispatchEvent(new Event('pointerup'))
  activation.mockRestore()
}

/** As on iPhones, which break the database connections of pages in the background: nothing can be read or written. */
export function breakDatabases(): { mend(): void } {
  const begin = vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(() => {
    throw new DOMException('Connection to Indexed Database server lost', 'UnknownError')
  })
  onTestFinished(() => begin.mockRestore())
  return { mend: () => begin.mockRestore() }
}

/** Settles when the client is sure of the loss. `kvdQxNetMark(true)` ends it. */
export async function loseNetwork(): Promise<void> {
  site.answer('ping', new Error('no network'))
  await vi.waitFor(async () => {
    await kvdQxProbeConnectivityV537()
    expect(kvdQxIsDefinitelyOfflineV537()).toBe(true)
  })
}

/** As a member does in the browser's own dialog. */
export function chooseFile(input: HTMLInputElement, file: File): void {
  const files = new DataTransfer()
  files.items.add(file)
  input.files = files.files
  input.dispatchEvent(new Event('change', { bubbles: true }))
}

export const now = (): number => Math.floor(Date.now() / 1000)

/** Anna's chat: Bence is a friend and online, Réka a friend who is away. */
export function sampleState(fields: Partial<State> = {}): State {
  return {
    ok: true,
    state_fingerprint: 'f1',
    state_probe: 'p1',
    server: now(),
    me: 'Anna',
    admins: ['Anna', 'Bence', 'Réka'],
    people_directory: ['Bence', 'Réka'],
    profiles: { Anna: { avatar: '' }, Bence: { avatar: '' }, Réka: { avatar: '' } },
    friends_supported: 1,
    friendships: { Bence: 'accepted', Réka: 'accepted' },
    online: { Anna: now(), Bence: now() },
    last_seen: { Réka: now() - 600 },
    realtime_channels: {},
    bubble_colors: {},
    conversations: [privateWith('Bence', 1), privateWith('Réka', 2)],
    ...fields,
  }
}

export function privateWith(peer: string, id: number, fields: Partial<Conversation> = {}): Conversation {
  return {
    id,
    type: 'private',
    name: '',
    members: ['Anna', peer],
    unread: 0,
    my_can_write: 1,
    seen: [],
    typing: [],
    last: message(id * 100, { conversation_id: id, sender: peer }),
    ...fields,
  }
}

export function group(id: number, members: string[], fields: Partial<Conversation> = {}): Conversation {
  return {
    id,
    type: 'group',
    name: `Csoport ${id}`,
    members: ['Anna', ...members],
    unread: 0,
    my_can_write: 1,
    seen: [],
    typing: [],
    last: null,
    ...fields,
  }
}

export function message(id: number, fields: Partial<Message> = {}): Message {
  return {
    id,
    conversation_id: 1,
    sender: 'Bence',
    body: `Üzenet ${id}`,
    created_at: now() - 60,
    edited_at: 0,
    deleted_at: 0,
    seen: [],
    reactions: {},
    ...fields,
  }
}
