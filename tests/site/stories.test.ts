/** Stories on the server: who gets to see them, for how long, and what their owner learns of those who did. */
import Database from 'libsql'
import { existsSync, readdirSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { anna, bence, reka, shareSite, site, until, type Answer, type SignedIn } from './server.ts'

shareSite({ members: ['Anna', 'Bence', 'Réka', 'Dani'] })

/** No friend of Anna's. */
let dani: SignedIn

beforeAll(async () => {
  dani = await site.signIn('Dani')
  await post(anna, 'friend_remove', { peer: 'Dani' })
})

const bytes = (text: string) => Buffer.from(text, 'latin1')
const photo = bytes('\xff\xd8\xff\xe0 photo')
const film = bytes('\x1aE\xdf\xa3 webm')

/** With the tokens that the member's state carries. */
async function post(member: SignedIn, action: string, fields: Answer | FormData): Promise<Answer> {
  const { stories_csrf, friends_csrf } = await member.api('state')
  const isForm = fields instanceof FormData
  const response = await member.fetch(`/chat/?api=${action}`, {
    method: 'POST',
    headers: {
      'X-Chat-Story-CSRF': stories_csrf,
      'X-Chat-Friends-CSRF': friends_csrf,
      ...(!isForm && { 'Content-Type': 'application/json' }),
    },
    body: isForm ? fields : JSON.stringify(fields),
  })
  return response.json()
}

interface Draft {
  content?: Buffer
  poster?: Buffer
  audience?: string
  members?: string[]
  overlays?: unknown[]
  client_nonce?: string
}

function create(member: SignedIn, draft: Draft = {}): Promise<Answer> {
  const { content = photo, poster, audience = 'all', members = [], overlays, client_nonce = '' } = draft
  const form = new FormData()
  form.set('file', new File([new Uint8Array(content)], 'tortenet.mp4', { type: 'video/mp4' }))
  if (poster) form.set('poster', new File([new Uint8Array(poster)], 'boritokep.jpg'))
  form.set('audience', audience)
  form.set('members', JSON.stringify(members))
  if (overlays) form.set('overlays', JSON.stringify(overlays))
  form.set('client_nonce', client_nonce)
  return post(member, 'story_create', form)
}

async function storyOf(member: SignedIn, draft?: Draft): Promise<Answer> {
  const { story } = await create(member, draft)
  expect(story.id).toMatch(/^[\da-f]{32}$/)
  return story
}

const listed = async (member: SignedIn): Promise<Answer[]> => (await member.api('story_list')).stories
const sees = async (member: SignedIn, { id }: Answer) => (await listed(member)).some((story) => story.id === id)
const media = (member: SignedIn, { id }: Answer, more = '', action = 'story_media') =>
  member.fetch(`/chat/?api=${action}&id=${id}${more}`)
/** null stands for a refusal. */
const content = async (answer: Response) =>
  answer.headers.get('content-type')?.startsWith('application/json') ? null : Buffer.from(await answer.arrayBuffer())

/** Lets a day pass for this story. */
function expire({ id }: Answer): void {
  const db = new Database(join(site.dataFolder, 'chat.db'))
  db.prepare('UPDATE stories SET created_at = created_at - 86400 WHERE id = ?').run(id)
  db.close()
}

test('a story reaches its audience and nobody else, also when that changes', async () => {
  const cases: [draft: Draft, bence: boolean, reka: boolean, dani: boolean][] = [
    [{ audience: 'all' }, true, true, true],
    [{ audience: 'friends' }, true, true, false],
    [{ audience: 'only', members: ['bence'] }, true, false, false],
    [{ audience: 'except', members: ['Bence'] }, false, true, true],
    [{ audience: 'private' }, false, false, false],
    [{ audience: 'everybody' }, false, false, false],
  ]
  const story = await storyOf(anna, { audience: 'private' })
  for (const [draft, ...expected] of cases) {
    const made = await storyOf(anna, draft)
    const changed = await post(anna, 'story_set_audience', { id: story.id, ...draft })
    expect(changed.story).toMatchObject({ id: story.id, audience: made.audience, members: made.members })
    for (const one of [made, story]) {
      const seen = await Promise.all([bence, reka, dani].map((member) => sees(member, one)))
      const opened = await Promise.all([bence, reka, dani].map(async (member) => content(await media(member, one))))
      expect([seen, opened.map(Boolean)], JSON.stringify(draft)).toEqual([expected, expected])
      expect(await sees(anna, one)).toBe(true)
    }
  }
})

test('a story that is sent again stays one, as it came last', async () => {
  const client_nonce = crypto.randomUUID().replaceAll('-', '')
  const files = () => readdirSync(join(site.dataFolder, 'uploads')).length
  const before = [files(), (await listed(anna)).length]
  const [first, again] = await Promise.all([storyOf(anna, { client_nonce }), storyOf(anna, { client_nonce })])
  const changed = await storyOf(anna, { client_nonce, content: film, audience: 'friends' })
  expect([again.id, changed]).toEqual([
    first.id,
    { ...first, kind: 'video', file_mime: 'video/webm', audience: 'friends' },
  ])
  expect(await content(await media(bence, first))).toEqual(film)
  await until(() => files() === before[0]! + 1)
  expect(await listed(anna)).toHaveLength(before[1]! + 1)
  // Another member's names are theirs, and the day after it would be a new story.
  expect((await storyOf(bence, { client_nonce })).id).not.toBe(first.id)
  expire(first)
  expect((await storyOf(anna, { client_nonce })).id).not.toBe(first.id)
  await post(anna, 'story_delete', { id: first.id })
  await until(() => files() === before[0]! + 2)
})

test('also the last one that a day takes', async () => {
  const client_nonce = crypto.randomUUID().replaceAll('-', '')
  const last = await storyOf(reka, { client_nonce })
  const db = new Database(join(site.dataFolder, 'chat.db'))
  const others = `(SELECT value FROM json_each('${JSON.stringify([...Array(49).keys()])}'))`
  db.exec(`INSERT INTO stories (id, member_id, kind, file, file_mime, overlays, audience, created_at)
    SELECT 'one of many ' || value, member_id, kind, '', '', '[]', 'private', created_at
    FROM stories JOIN ${others} WHERE id = '${last.id}'`)
  expect(await create(reka)).toEqual({ ok: false, err: 'too_many_stories' })
  expect((await storyOf(reka, { client_nonce })).id).toBe(last.id)
  db.exec(`DELETE FROM stories WHERE id LIKE 'one of many %'`)
  db.close()
})

const middle = { x: 0.5, y: 0.5, scale: 1, rotation: 0 }

test('refuses what is no story, and audiences of strangers', async () => {
  const files = () => readdirSync(join(site.dataFolder, 'uploads')).length
  const before = [files(), (await listed(anna)).length]
  const refused: [Draft, string][] = [
    [{ content: bytes('<svg onload="alert(1)"/>') }, 'bad_type'],
    [{ content: bytes('ID3\x04') }, 'bad_type'],
    [{ audience: 'only', members: ['Bence', 'Nobody'] }, 'invalid_audience_members'],
    [{ audience: 'except', members: ['Anna'] }, 'invalid_audience_members'],
    [{ audience: 'except' }, 'invalid_audience_members'],
    [{ overlays: [...'🙂'.repeat(17)].map((text) => ({ kind: 'emoji', text, ...middle })) }, 'bad_request'],
    [{ overlays: [{ kind: 'text', text: 'x'.repeat(241), ...middle }] }, 'bad_request'],
    [{ overlays: [{ kind: 'text', text: 'Sehol' }] }, 'bad_request'],
  ]
  for (const [draft, err] of refused) expect(await create(anna, draft), err).toEqual({ ok: false, err })
  expect([files(), (await listed(anna)).length]).toEqual(before)
  expect(await anna.api('story_create', new FormData())).toMatchObject({ ok: false, err: 'forbidden' })

  const story = await storyOf(anna)
  for (const action of ['story_set_audience', 'story_delete']) {
    expect(await post(bence, action, { id: story.id, audience: 'private' }), action).toMatchObject({ ok: false })
  }
  for (const action of ['story_viewers', 'story_reactions']) {
    expect(await bence.api(action, { id: story.id }), action).toEqual({ ok: false, err: 'story_not_found' })
  }
  expect(await sees(reka, story)).toBe(true)
})

test('an upload that breaks off leaves nothing behind', async () => {
  const files = (folder: string) => readdirSync(join(site.dataFolder, folder)).length
  const before = [files('uploads'), (await listed(anna)).length]
  const { host, hostname, port } = new URL(site.address)
  const line = connect(Number(port), hostname)
  const headers = {
    Host: host,
    Origin: site.address,
    Cookie: anna.cookie,
    'X-Chat-Story-CSRF': (await anna.api('state')).stories_csrf,
    'Content-Type': 'multipart/form-data; boundary=x',
    'Content-Length': '2000000',
  }
  line.write(
    [
      'POST /chat/?api=story_create HTTP/1.1',
      ...Object.entries(headers).map((header) => header.join(': ')),
      '',
      '--x',
      'Content-Disposition: form-data; name="file"; filename="a.jpg"',
      '',
      photo.toString('latin1'),
    ].join('\r\n'),
    'latin1',
  )
  await until(() => files('temporary') === 1)
  line.destroy()
  await until(() => files('temporary') === 0)
  expect([files('uploads'), (await listed(anna)).length]).toEqual(before)
})

test('who hides or blocks shares no stories in either direction', async () => {
  const [hers, his] = [await storyOf(anna), await storyOf(bence)]
  const visible = () => Promise.all([sees(bence, hers), sees(anna, his)])
  const mayChoose = async () => (await anna.api('state')).stories_people.includes('Bence')
  expect([await visible(), await mayChoose()]).toEqual([[true, true], true])

  await anna.api('member_visibility_set', { members: ['Bence'], view: [], write: [] })
  expect([await visible(), await mayChoose()]).toEqual([[false, false], false])
  expect(await create(anna, { audience: 'only', members: ['Bence'] })).toMatchObject({
    err: 'invalid_audience_members',
  })
  await anna.api('member_visibility_restore', { target: 'Bence' })

  await post(bence, 'friend_block', { peer: 'Anna' })
  expect([await visible(), await mayChoose()]).toEqual([[false, false], false])
  await post(bence, 'friend_request', { peer: 'Anna' })
  await post(anna, 'friend_respond', { peer: 'Bence', accept: true })
  expect(await visible()).toEqual([true, true])
})

test('its file plays from anywhere, has a still, and can be saved', async () => {
  const overlays = [{ kind: 'text', text: 'Szia!', x: 0.5, y: 0.25, scale: 1, rotation: -4, font: 'neon' }]
  const nested = JSON.parse('['.repeat(4000) + ']'.repeat(4000))
  const more = { color: 'red;position:fixed', nested }
  const sent = overlays.map((layer) => ({ ...layer, ...more }))
  const story = await storyOf(anna, { content: film, poster: photo, overlays: sent })
  expect(story).toMatchObject({ owner: 'Anna', kind: 'video', overlays })
  expect((await listed(bence))[0]).toEqual({
    id: story.id,
    owner: 'Anna',
    kind: 'video',
    file_mime: story.file_mime,
    created_at: story.created_at,
    overlays,
    seen: false,
  })

  const part = await bence.fetch(`/chat/?api=story_media&id=${story.id}`, { headers: { Range: 'bytes=5-' } })
  expect([part.status, part.headers.get('content-type'), await part.text()]).toEqual([206, 'video/webm', 'webm'])
  const still = await media(bence, story, '&poster=1')
  expect([still.headers.get('content-type'), await content(still)]).toEqual(['image/jpeg', photo])
  const saved = await media(bence, story, '&download=1')
  expect(saved.headers.get('content-disposition')).toContain('tortenet.webm')

  const small = Buffer.concat([photo, Buffer.from('kicsi')])
  const picture = await storyOf(anna, { poster: small })
  expect(picture.kind).toBe('image')
  expect(await content(await media(bence, picture))).toEqual(photo)
  expect(await content(await media(bence, picture, '&poster=1'))).toEqual(small)
  expect(await content(await media(bence, await storyOf(anna), '&poster=1'))).toEqual(photo)
  const bare = await storyOf(anna, { content: film })
  expect((await media(bence, bare, '&poster=1')).headers.get('content-type')).not.toContain('image')
})

test('the owner learns who watched, each once, and which views are new', async () => {
  const story = await storyOf(anna)
  const own = async () => (await listed(anna)).find(({ id }) => id === story.id)
  const acknowledge = (count: number) =>
    post(anna, 'story_mark_viewed', { id: story.id, acknowledge_view_count: count })
  expect(await own()).toMatchObject({ seen: false, view_count: 0 })
  expect(await own()).not.toHaveProperty('owner_ack_count')
  await acknowledge(0)
  expect(await own()).toMatchObject({ seen: true, owner_ack_count: 0 })

  for (const member of [bence, reka, bence]) await post(member, 'story_mark_viewed', { id: story.id })
  expect((await listed(bence)).find(({ id }) => id === story.id)).toMatchObject({ seen: true })
  expect(await own()).toMatchObject({ view_count: 2, owner_ack_count: 0 })
  for (const [given, kept] of [
    [1, 1],
    [99, 2],
    [1, 2],
  ] as const) {
    await acknowledge(given)
    expect((await own())?.owner_ack_count).toBe(kept)
  }
  expect(await anna.api('story_viewers', { id: story.id })).toEqual({
    ok: true,
    viewers: [
      { name: 'Réka', viewed: true, reactions: [] },
      { name: 'Bence', viewed: true, reactions: [] },
    ],
  })
})

const nonce = ({ id, kind }: Answer, tag = '') =>
  `story.${kind}.${id}.${tag}${crypto.randomUUID().replaceAll('-', '').slice(tag.length)}`

/** What a member sends to the owner of a story. */
async function answer(member: SignedIn, story: Answer, fields: Answer): Promise<Answer> {
  const { conversation_id } = await member.api('create_private', { target: story.owner })
  return member.api('send', { conversation_id, source_device: 'web', ...fields })
}

test('reactions arrive as one message, and in the feed tap by tap', async () => {
  const story = await storyOf(anna)
  const feed = (fields: Answer = {}) => anna.api('story_reactions', { id: story.id, ...fields })
  const first = await feed()
  expect(first).toMatchObject({ ok: true, reactions: [] })

  const batch = { body: '❤️', client_nonce: nonce(story, 'r1.'), story_reaction_codes: ['1', '1', '2'] }
  const sent = await answer(bence, story, { ...batch, story_reaction_owner: 'bence' })
  expect(sent.message).toMatchObject({ body: '❤️', client_nonce: batch.client_nonce })
  // The answer to the first attempt was lost.
  expect((await answer(bence, story, batch)).message.id).toBe(sent.message.id)
  await answer(reka, story, { body: '😮', client_nonce: nonce(story, 'r5.') })
  await answer(reka, story, { body: 'De szép!', client_nonce: nonce(story) })
  await post(reka, 'story_mark_viewed', { id: story.id })

  const taps = (...keys: string[]) => keys.map((key) => ({ key, count: 1 }))
  const all = await feed({ replay: 1 })
  expect(all.reactions).toEqual(taps('heart', 'heart', 'like', 'wow'))
  expect(all.cursor).toBeGreaterThan(first.cursor)
  expect((await feed({ after: first.cursor })).reactions).toEqual(all.reactions)
  expect(await feed({ after: all.cursor })).toEqual({ ok: true, cursor: all.cursor, reactions: [] })
  expect(await feed()).toEqual({ ok: true, cursor: all.cursor, reactions: [] })
  expect((await anna.api('story_viewers', { id: story.id })).viewers).toEqual([
    { name: 'Réka', viewed: true, reactions: ['wow'] },
    { name: 'Bence', viewed: false, reactions: ['heart', 'like'] },
  ])
})

test('only friends who see a story answer it, and only to its owner', async () => {
  const story = await storyOf(anna)
  const { conversation_id } = await dani.api('create_private', { target: 'Bence' })
  const wrongPlace = { conversation_id, body: 'Szia', client_nonce: nonce(story) }
  expect(await dani.api('send', wrongPlace)).toMatchObject({ err: 'bad_target' })

  const withReka = await reka.api('create_private', { target: 'Anna' })
  const send = (of: Answer, fields: Answer = {}) =>
    reka.api('send', {
      conversation_id: withReka.conversation_id,
      body: '❤️',
      client_nonce: nonce(of, 'r1.'),
      ...fields,
    })
  expect(await send(story, { story_reaction_codes: ['8'] })).toMatchObject({ err: 'bad_request' })
  expect(await send(story, { story_reaction_owner: 'bence' })).toMatchObject({ err: 'account_changed' })
  expect(await send({ ...story, kind: 'video' })).toMatchObject({ err: 'story_not_found' })
  expect(await send(await storyOf(anna, { audience: 'private' }))).toMatchObject({ err: 'story_not_found' })
  await post(anna, 'friend_remove', { peer: 'Réka' })
  expect(await send(story)).toMatchObject({ err: 'friendship_required' })
  await post(anna, 'friend_request', { peer: 'Réka' })
  await post(reka, 'friend_respond', { peer: 'Anna', accept: true })
  expect((await anna.api('story_reactions', { id: story.id, replay: 1 })).reactions).toEqual([])
  expect(await send(story)).toMatchObject({ ok: true })
})

test('after a day it stands only in the archive of its owner, until they delete it', async () => {
  const story = await storyOf(anna, { content: film, poster: photo })
  await answer(bence, story, { body: '❤️', client_nonce: nonce(story, 'r1.') })
  const archived = async (member: SignedIn) => (await member.api('story_archive')).stories.map(({ id }: Answer) => id)
  expect(await archived(anna)).toEqual([])
  expire(story)
  expect([await sees(anna, story), await sees(bence, story)]).toEqual([false, false])
  expect([await archived(anna), await archived(bence)]).toEqual([[story.id], []])
  expect(await content(await media(bence, story))).toBeNull()
  expect(await content(await media(anna, story, '', 'story_archive_media'))).toEqual(film)
  expect(await content(await media(bence, story, '', 'story_archive_media'))).toBeNull()
  expect(await answer(bence, story, { body: 'Szia', client_nonce: nonce(story) })).toMatchObject({
    err: 'story_not_found',
  })
  expect((await anna.api('story_viewers', { id: story.id })).viewers).toHaveLength(1)

  const files = () => ['uploads', 'video_thumbs'].map((folder) => readdirSync(join(site.dataFolder, folder)).length)
  const [uploads = 0, stills = 0] = files()
  for (const _ of ['once', 'again']) expect(await post(anna, 'story_delete', { id: story.id })).toEqual({ ok: true })
  expect(await archived(anna)).toEqual([])
  await until(() => files().join() === [uploads - 1, stills - 1].join())
})

test('stories and views go with their account', async () => {
  const [his, hers] = [await storyOf(dani), await storyOf(bence)]
  await post(dani, 'story_mark_viewed', { id: hers.id })
  await answer(dani, hers, { body: '❤️', client_nonce: nonce(hers, 'r1.') })
  const { cursor } = await bence.api('story_reactions', { id: hers.id })
  const uploads = () => readdirSync(join(site.dataFolder, 'uploads')).length
  const before = uploads()
  await dani.api('delete_self_account', { confirm_delete: '1' })
  expect(await sees(bence, his)).toBe(false)
  expect((await bence.api('story_viewers', { id: hers.id })).viewers).toEqual([])
  expect(await bence.api('story_reactions', { id: hers.id, replay: 1 })).toEqual({ ok: true, cursor, reactions: [] })
  await until(() => uploads() === before - 1)
})

test('the catalogues of music and effects name what is there', async () => {
  const { tracks } = await (await fetch(`${site.address}/story-music.php`)).json()
  expect(tracks.length).toBeGreaterThan(0)
  for (const { url, cover } of tracks) {
    const types = await Promise.all(
      [url, cover].map(async (file) => (await fetch(site.address + file)).headers.get('content-type')),
    )
    expect(types).toEqual(['audio/ogg', 'image/jpeg'])
  }
  const effects = await (await fetch(`${site.address}/assets/app.php?component=story-camera-effects`)).json()
  const pictures = effects.flatMap(({ image }: Answer) => image ?? [])
  expect(pictures.length).toBeGreaterThan(0)
  expect(pictures.filter((name: string) => !existsSync(`art/story-camera/media/${name}`))).toEqual([])
})
