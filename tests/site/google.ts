/**
 * Stands in for Google and one member's calendar there. The site's server finds it through a module that runs in its
 * process before it.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Answer } from './server.ts'

/** The lasting token of the linked account: nobody but the site's server may ever see it. */
export const secretToken = 'hosszu-eletu-titkos-kulcs'

export interface Google {
  /** For the site's process. */
  env: Record<string, string>
  /** What stands in the calendar. */
  events: Answer[]
  /** Tokens that the site has given back. */
  revoked: string[]
  close(): void
}

export async function startGoogle(): Promise<Google> {
  const events: Answer[] = []
  const revoked: string[] = []

  function answerTo(method: string, path: string, body: string, access: string): Answer | null {
    const form = new URLSearchParams(body)
    if (path === '/revoke') return { revoked: revoked.push(form.get('token') ?? '') }
    if (path === '/token') return tokensFor(form)
    if (access !== 'Bearer egy-orara') return null
    if (method === 'POST') return events[events.push({ id: `e${events.length}`, ...JSON.parse(body) }) - 1]!
    if (method === 'GET') return { items: events }
    const index = events.findIndex(({ id }) => path.endsWith(`/${id}`))
    return index < 0 ? null : events.splice(index, 1)[0]!
  }

  const server = createServer(async (request, answer) => {
    let body = ''
    for await (const chunk of request) body += chunk
    const { pathname } = new URL(request.url ?? '', 'http://google')
    const record = answerTo(request.method ?? '', pathname, body, request.headers.authorization ?? '')
    answer.writeHead(record ? 200 : 401).end(JSON.stringify(record ?? { error: 'invalid_grant' }))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const module = `
    const { fetch } = globalThis
    globalThis.fetch = (address, request) => {
      const { pathname, search } = new URL(address)
      return fetch('http://127.0.0.1:${(server.address() as AddressInfo).port}' + pathname + search, request)
    }`
  return {
    env: {
      CHAT_GOOGLE_ID: 'pelorix',
      CHAT_GOOGLE_SECRET: 'titok',
      NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(module)}`,
    },
    events,
    revoked,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}

function tokensFor(form: URLSearchParams): Answer | null {
  if (form.get('client_secret') !== 'titok') return null
  if (form.get('refresh_token') === secretToken) return { access_token: 'egy-orara' }
  const email = Buffer.from('{"email":"anna@example.hu"}').toString('base64url')
  return form.get('code') === 'jo-kod' ? { refresh_token: secretToken, id_token: `x.${email}.y` } : null
}
