import { randomBytes } from 'node:crypto'
import { beforeAll, expect, test } from 'vitest'
import { anna, bence, shareSite, type Answer, type SignedIn } from './server.ts'

shareSite()

let cid: number

beforeAll(async () => {
  cid = (await anna.api('create_private', { target: 'Bence' })).conversation_id
})

const png = (text: string) => `\x89PNG\r\n\x1a\n${text}`

function save(content: string, scope = 'Anna'): Promise<Answer> {
  const form = new FormData()
  const file = new File([new Uint8Array(Buffer.from(content, 'latin1'))], 'matrica.png')
  for (const [name, value] of Object.entries({ action: 'save', scope, file })) form.set(name, value)
  return anna.api('chat_stickers', form)
}

const ids = async (member: SignedIn): Promise<string[]> =>
  (await member.api('chat_stickers', {}, 'GET')).stickers.map((sticker: Answer) => sticker.id)
const picture = (member: SignedIn, id: string) => member.fetch(`/chat/?api=chat_sticker_asset&id=${id}`)
const send = (sticker_id: string, fields: Answer = {}) =>
  anna.api('send', {
    conversation_id: cid,
    sticker_id,
    sticker_scope: 'Anna',
    client_nonce: `sticker.${randomBytes(16).toString('hex')}`,
    ...fields,
  })

test('members keep pictures for themselves, each once', async () => {
  await save(png('one'))
  await save(png('two'))
  await save(png('one'))
  const [one, two, ...others] = await ids(anna)
  expect([one, others]).toEqual([expect.stringMatching(/^[\da-f]{64}$/), []])
  expect(await ids(bence)).toEqual([])
  const answer = await picture(anna, one!)
  expect(answer.headers.get('content-type')).toBe('image/png')
  expect(Buffer.from(await answer.arrayBuffer()).toString('latin1')).toBe(png('one'))
  expect((await picture(bence, one!)).headers.get('content-type')).toContain('application/json')

  expect(await save('GIF89a')).toMatchObject({ ok: false, err: 'bad_type' })
  expect(await save(png('three'), 'Bence')).toMatchObject({ ok: false, err: 'sticker_account_changed' })
  const remove = () => anna.api('chat_stickers', { action: 'delete', id: two, scope: 'Anna' })
  expect([(await remove()).ok, (await remove()).ok, await ids(anna)]).toEqual([true, true, [one]])
})

test('what was sent stays when the sticker is removed', async () => {
  const { id } = await save(png('sent'))
  const client_nonce = `sticker.${'0a'.repeat(16)}`
  const { message } = await send(id, { client_nonce })
  expect(message).toMatchObject({ client_nonce, file_mime: 'image/png', file_name: 'Matrica.png', body: '' })
  expect(message.file_url).toMatch(/\/sticker_\d+_[\da-f]{24}\.png$/)
  await anna.api('chat_stickers', { action: 'delete', id, scope: 'Anna' })
  expect(Buffer.from(await (await bence.fetch(message.file_url)).arrayBuffer()).toString('latin1')).toBe(png('sent'))
  expect((await send(id, { client_nonce })).message.id).toBe(message.id)

  expect(await send(id)).toMatchObject({ ok: false, err: 'not_found' })
  expect(await send(id, { sticker_scope: 'Bence' })).toMatchObject({ ok: false, err: 'sticker_account_changed' })
})
