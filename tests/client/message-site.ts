/** The site's conversation 1, as far as its messages go. */
import type { Message } from '../../src/core/records.ts'
import { site, type SentRequest } from './fixtures.ts'

/** Its messages, its revision, and the last revision that did more than add some. */
export const there = { messages: [] as Message[], revision: 1, changedAt: 1, mostOnPage: 400 }

/** Without messages; the site answers for it. */
export function beginConversation(): void {
  Object.assign(there, { messages: [], revision: 1, changedAt: 1, mostOnPage: 400 })
  site.answer('messages', answerAsSite)
}

export function add(...messages: Message[]): void {
  there.messages.push(...messages)
  there.revision++
}

export function change(messages: Message[]): void {
  there.messages = messages
  there.changedAt = ++there.revision
}

/** Only what was added where that is all that happened, else a whole page down to what the client shows. */
export function answerAsSite({ query }: SentRequest): Record<string, unknown> {
  const number = (field: string) => Number(query.get(field) ?? 0)
  const { messages, revision, changedAt, mostOnPage } = there
  const ceiling = number('snapshot_ceiling') || Infinity
  const [, base] = /^m:(\d+)/.exec(query.get('content_base') ?? '') ?? []
  const newest = messages.at(-1)?.id ?? 0
  const about = { ok: true, content_change_key: `m:${revision}:c:0`, content_last_message_id: newest, unread: 1 }
  const isTail = query.has('content_tail') || ceiling < Infinity
  if (isTail || (number('after') && Number(base) >= changedAt)) {
    const rest = messages.filter(({ id }) => Number(id) > number('after') && Number(id) <= ceiling)
    const found = rest.slice(0, isTail ? mostOnPage : undefined)
    const mode = isTail ? {} : { content_mode: 'delta' }
    return { ...about, ...mode, messages: found, has_more_after: rest.length > found.length ? 1 : 0 }
  }
  if (query.has('before')) {
    const older = messages.filter(({ id }) => Number(id) < number('before'))
    return {
      ...about,
      messages: older.slice(-number('limit')),
      has_more_before: older.length > number('limit') ? 1 : 0,
    }
  }
  const floor = number('content_floor')
  const whole = floor ? messages.filter(({ id }) => Number(id) >= floor) : messages.slice(-number('limit'))
  const mode = number('after') ? 'reconcile' : 'snapshot'
  return { ...about, content_mode: mode, content_floor: floor, messages: whole, has_more_before: floor > 1 ? 1 : 0 }
}
