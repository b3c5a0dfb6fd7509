import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { friendGate } from '../../src/core/model/friend-gate.ts'
import { page } from '../../src/core/page.ts'
import { reasonOf } from '../../src/core/wire/failure-words.ts'
import { onSessionEnd } from '../../src/core/wire/session-end.ts'
import { api, apiForm, kvdQxAbortInflightGetsV707, onAnswer } from '../../src/core/wire/transport.ts'
import { group, sampleState, site, startPage } from './fixtures.ts'
import { expectFailures } from './setup.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState({ friends_csrf: 'friends', stories_csrf: 'stories' })
})

afterEach(() => {
  vi.useRealTimers()
  friendGate.kvdChatFriendAwaitingState = false
})

test('a read names action, time, its own query, the device and the known gift catalogue, in this order', async () => {
  chat.state!.gift_catalog_version = '0123456789abcdef'
  chat.current = 7
  await api('messages&conversation_id=7&after=12', { ignored: 1 }, 'get')
  const [request] = site.requests
  const fields = [...request!.query.keys()]
  expect(fields.slice(0, 6)).toEqual(['api', '_', 'conversation_id', 'after', 'device_id', 'device_label'])
  expect(fields.at(-1)).toBe('gift_catalog_version')
  expect([...request!.query.values()]).not.toContain('')
  expect(request!.method).toBe('GET')
  expect(request!.headers.get('X-KVD-Active-Conversation')).toBe('7')
  expect(request!.headers.get('X-KVD-Client-Visible')).toBe('1')
})

test('a write carries the device under its own fields, and the right secret', async () => {
  await api('friend_request', { device_id: 'mine', name: 'Bence' }, 'put')
  await api('!', {})
  const [request, unnamed] = site.requests
  expect(request).toMatchObject({ method: 'POST', body: { device_id: 'mine', name: 'Bence', android_version: '' } })
  expect(request!.headers.get('X-Chat-Friends-CSRF')).toBe('friends')
  expect(request!.headers.has('X-Chat-Story-CSRF')).toBe(false)
  expect(unnamed!.action).toBe('state')
})

test('every outcome is an answer', async () => {
  const markup = '<html>' + 'x'.repeat(600)
  const outcomes: [reply: Response | Error, answer: object][] = [
    [Response.json({ ok: false, err: 'server_error' }, { status: 500 }), { ok: false, err: 'server_error' }],
    [new Response(markup, { status: 502 }), { ok: false, err: 'bad_json', detail: markup.slice(0, 500) }],
    [new Response('null'), { ok: false, err: 'bad_json', detail: 'null' }],
    [new TypeError('no way out'), { ok: false, err: 'fetch_failed', detail: 'no way out' }],
  ]
  for (const [reply, answer] of outcomes) {
    site.answer('rename', reply)
    expect(await api('rename')).toEqual(answer)
    expect(await apiForm('rename', new FormData())).toEqual(answer)
  }
  site.answer('send', new Response('<h1>413 Request Entity Too Large</h1>', { status: 413 }))
  expect(await apiForm('send', new FormData())).toEqual({ ok: false, err: 'server_upload_limit' })
})

test('a file that is gone is not sent: some browsers would never come to an end with it', async () => {
  const file = new File(['kép'], 'kép.jpg')
  file.stream = () => new ReadableStream({ start: (content) => content.error(new Error('gone')) })
  const form = new FormData()
  form.set('file', file)
  expect(await apiForm('send', form)).toEqual({ ok: false, err: 'file_unread' })
  expect(site.requests).toEqual([])
})

test('aborting the reads leaves writes alone', async () => {
  let finish = (_answer: Record<string, unknown>): void => {}
  const slow = new Promise<Record<string, unknown>>((resolve) => (finish = resolve))
  site.answer('messages', () => slow)
  site.answer('send', () => slow)
  const [read, write] = [api('messages', {}, 'GET'), api('send')]
  await vi.waitFor(() => expect(site.requests).toHaveLength(2))
  expect(kvdQxAbortInflightGetsV707()).toBe(1)
  expect(await read).toMatchObject({ ok: false, err: 'server_timeout' })
  finish({ ok: true, sent: 1 })
  expect(await write).toEqual({ ok: true, sent: 1 })
  expect(kvdQxAbortInflightGetsV707()).toBe(0)
})

test('an upload gets the time that its size needs', async () => {
  vi.useFakeTimers()
  site.answer('send', () => new Promise(() => {}))
  // The file is read first, which takes real time.
  const begins = (uploads: number) => vi.waitFor(() => expect(site.asked('send')).toHaveLength(uploads))
  const form = new FormData()
  form.append('conversation_id', '9')
  form.append('file', new Blob([new Uint8Array(1_048_576)]), 'kép.jpg')
  let answer: unknown
  void apiForm('send', form).then((result) => (answer = result))
  await begins(1)
  await vi.advanceTimersByTimeAsync(89_000)
  expect(answer).toBeUndefined()
  await vi.advanceTimersByTimeAsync(1000)
  expect(answer).toMatchObject({
    err: 'upload_timeout',
    detail: 'A feltöltés túl sokáig nem válaszolt, megszakítottam.',
  })
  const [request] = site.asked('send')
  expect([...request!.query.entries()].slice(0, 3)).toEqual([
    ['api', 'send'],
    ['conversation_id', '9'],
    ['conv_id', '9'],
  ])
  expect(request!.body.device_id).toMatch(/^dev:/)
  expect(request!.body).not.toHaveProperty('android_version')

  // A slow line that always got too little time would begin anew for ever.
  let second: unknown
  void apiForm('send', form).then((result) => (second = result))
  await begins(2)
  await vi.advanceTimersByTimeAsync(200_000)
  expect(second).toBeUndefined()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(second).toMatchObject({ err: 'upload_timeout' })

  site.answer('send', new Response(new ReadableStream()))
  let third: unknown
  void apiForm('send', form).then((result) => (third = result))
  await begins(3)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(third, 'an answer that stops in its middle').toMatchObject({ err: 'upload_timeout' })
})

test('members read what a failure means, never what the browser says', async () => {
  site.answer('rename', new TypeError('Failed to fetch'))
  const lost = await api('rename')
  expect(reasonOf(lost)).toBe('nincs kapcsolat a szerverrel (fetch_failed)')
  expect(reasonOf({ err: 'server_timeout', detail: 'signal is aborted without reason' })).not.toContain('signal')
  expect(reasonOf({ err: 'valami', detail: 'Ez a név foglalt.' })).toBe('Ez a név foglalt (valami)')
})

test('a private conversation whose friendship nobody can confirm is not asked about', async () => {
  friendGate.kvdChatFriendAwaitingState = true
  chat.state!.conversations.push(group(3, ['Bence']))
  expect(await api('messages&conversation_id=1', {}, 'GET')).toEqual({ ok: false, err: 'friendship_unverified' })
  expect(await api('send', { conversation_id: 1 })).toMatchObject({ err: 'friendship_unverified' })
  expect(site.requests).toHaveLength(0)
  expect((await api('send', { conversation_id: 3 })).ok).toBe(true)
})

test('followers know a request from its start, and one that fails harms nobody', async () => {
  const failures = expectFailures()
  const heard: unknown[] = []
  onAnswer(
    ({ name }) =>
      () => {
        if (name === 'seen_status') throw new Error('broken follower')
      },
    ({ name, query }) => {
      const askedAt = site.requests.length
      return (answer) => heard.push([name, query, askedAt, answer.ok])
    },
  )
  expect((await api('seen_status&ids=1', {}, 'GET')).ok).toBe(true)
  expect(heard).toEqual([['seen_status', 'ids=1', 0, true]])
  expect(failures).toHaveLength(1)
})

// The last one: a session ends once.
test('a session that the site has ended clears the screen and leaves for the login, once', async () => {
  const left: URL[] = []
  const stay = (event: NavigateEvent) => {
    left.push(new URL(event.destination.url))
    event.preventDefault()
  }
  navigation.addEventListener('navigate', stay)
  const texts: string[] = []
  onSessionEnd((text) => texts.push(text))
  chat.current = 1
  site.answer('state', { ok: false, err: 'session_expired' })
  site.answer('seen', { ok: false, err: 'session_revoked', message: 'Kiléptettek.' })

  await apiForm('state', new FormData())
  expect(texts).toEqual([])
  await api('state', {}, 'GET')
  await api('seen')
  expect(texts).toEqual(['A munkamenet lejárt. Jelentkezz be újra.'])
  expect(page.log.textContent).toBe(texts[0])
  expect(chat.current).toBe(0)
  await vi.waitFor(() => expect(left).toHaveLength(1))
  expect(left[0]!.search).toMatch(/^\?force_login=1&session_expired=1&_=\d+$/)
  navigation.removeEventListener('navigate', stay)
})
