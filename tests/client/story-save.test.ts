import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { page, publish } from '../../src/core/page.ts'
import { kvdChatStorySave } from '../../src/stories/lists/save-story.ts'
import { kvdChatStoryLoadList } from '../../src/stories/lists/story-lists.ts'
import {
  kvdChatStory,
  kvdChatStoryMediaPath,
  type ComposedStory,
  type DeviceStory,
} from '../../src/stories/lists/story-model.ts'
import { kvdChatStoryUploading, kvdChatStoryVisible } from '../../src/stories/lists/visible-stories.ts'
import { kvdChatStoryDownload } from '../../src/stories/viewer/story-download.ts'
import { site, startPage } from './fixtures.ts'
import { forgetDeviceStories, signIn, storyFrom, storyOf } from './story-fixtures.ts'

beforeEach(async () => {
  await forgetDeviceStories()
  startPage()
  page.panel.dataset.chatHomePage = 'chats'
})

afterEach(() => {
  vi.restoreAllMocks()
  signIn('', { stories_supported: 0 })
  Object.assign(window, { PelorixNative: undefined })
})

const composed = (fields: Partial<ComposedStory> = {}): ComposedStory => {
  const file = new File(['a kép bájtjai'], 'kep.png', { type: 'image/png' })
  return storyFrom(file, { audience: 'only', members: ['Bence'], ...fields })
}

const shownIds = (): string[] => kvdChatStoryVisible().map(({ id }) => id)

test('a story goes up in one form, shows meanwhile, and an older list does not hide it', async () => {
  signIn('Anna')
  const { fetch } = window
  const forms: FormData[] = []
  vi.spyOn(window, 'fetch').mockImplementation((address, options) => {
    if (String(address) === '?api=story_create') forms.push(options!.body as FormData)
    return fetch(address, options)
  })
  let answerList = (): void => {}
  site.answer('story_list', () => new Promise((done) => (answerList = () => done({ ok: true, stories: [] }))))
  const list = kvdChatStoryLoadList('anna')
  const story = storyOf('Anna')
  site.answer('story_create', { ok: true, story })

  const poster = new Blob(['kocka'], { type: 'image/jpeg' })
  const overlay = { kind: 'emoji', text: '🎉', x: 0.5, y: 0.5, scale: 1, rotation: 0 } as const
  const film = composed({ kind: 'video', thumbnail: Promise.resolve(poster), overlays: [overlay] })
  const startedAt = performance.now()
  const saving = kvdChatStorySave(film, false, true)
  expect(kvdChatStoryUploading()).toBe(true)
  expect(await kvdChatStorySave(composed(), false, true)).toBe(false)
  expect(await saving).toBe(true)
  expect(performance.now() - startedAt).toBeGreaterThan(770)
  expect(kvdChatStoryUploading()).toBe(false)
  expect(kvdChatStory.status).toBe('Megosztva a történetedben.')
  answerList()
  await list
  expect(shownIds()).toEqual([story.id])

  expect(forms).toHaveLength(1)
  expect([...forms[0]!.keys()].slice(0, 5)).toEqual(['file', 'poster', 'audience', 'members', 'overlays'])
  expect(forms[0]!.get('file')).toMatchObject({ size: film.file.size, type: 'image/png', name: 'kep.png' })
  expect(forms[0]!.get('poster')).toMatchObject({ size: poster.size, name: 'boritokep.jpg' })
  expect(forms[0]!.get('members')).toBe('["Bence"]')
  expect(JSON.parse(String(forms[0]!.get('overlays')))).toEqual([overlay])
  expect(site.asked('story_create')[0]!.headers.get('X-Chat-Story-CSRF')).toBe('secret')
})

test('a photo, too, goes with its still; a refusal has its reason', async () => {
  signIn('Anna')
  site.answer('story_create', { ok: false, err: 'invalid_audience_members' })
  const thumbnail = new Blob(['kocka'], { type: 'image/jpeg' })
  expect(await kvdChatStorySave(composed({ thumbnail }), false, true)).toBe(false)
  expect(site.asked('story_create')[0]!.body).toHaveProperty('poster')
  expect(kvdChatStory.status).toContain('már nem választható')
  site.answer('story_create', { ok: true, story: storyOf('Bence') })
  expect(await kvdChatStorySave(composed(), false, true)).toBe(false)
  expect([kvdChatStory.status, shownIds()]).toEqual(['', []])
  expect(await kvdChatStorySave(composed({ owner: 'bence' }), false, true)).toBe(false)
  expect(await kvdChatStorySave(composed(), false, false)).toBe(false)
  expect(site.asked('story_create')).toHaveLength(2)
})

test('a photo goes up as small as in a message, in the phone app as its editor knows it', async () => {
  signIn('Anna')
  const smaller = new File(['kicsi'], 'kep.png', { type: 'image/jpeg' })
  publish('KVDPelorixImageUploadRuntime', { version: 2, prepareImageFile: async () => smaller })
  site.answer('story_create', { ok: false, err: 'bad_type' })
  await kvdChatStorySave(composed(), false, true)
  expect(kvdChatStory.status).toContain('sok böngésző nem mutatja')
  Object.assign(window, { PelorixNative: {} })
  await kvdChatStorySave(composed(), false, true)
  const sizes = site.asked('story_create').map(({ body }) => (body.file as File).size)
  expect(sizes).toEqual([smaller.size, composed().file.size])
  publish('KVDPelorixImageUploadRuntime', undefined)
})

test('an answer for somebody who has signed out meanwhile is dropped', async () => {
  signIn('Anna')
  site.answer('story_create', () => {
    signIn('Bence')
    return { ok: true, story: storyOf('Anna') }
  })
  expect(await kvdChatStorySave(composed(), false, true)).toBe(false)
  expect([kvdChatStory.items, kvdChatStory.status, kvdChatStory.saving]).toEqual([[], '', false])
})

test('another audience replaces the story where it stands', async () => {
  const [newer, story] = [storyOf('Anna'), storyOf('Anna')]
  site.answer('story_list', { ok: true, stories: [newer, story] })
  signIn('Anna')
  await vi.waitFor(() => expect(shownIds()).toHaveLength(2))
  site.answer('story_set_audience', ({ body }) => ({ ok: true, story: { ...story, audience: body.audience } }))
  expect(await kvdChatStorySave({ ...story, audience: 'friends' }, true, true)).toBe(true)
  expect(kvdChatStory.status).toBe('A láthatóság mentve.')
  expect(kvdChatStoryVisible().map(({ audience }) => audience)).toEqual(['all', 'friends'])
})

test('without a server for stories they stay on the device, with bytes of their own', async () => {
  signIn('Anna', { stories_supported: 0 })
  const put = vi.spyOn(IDBObjectStore.prototype, 'put')
  const story = composed({ thumbnail: Promise.resolve(null) })
  expect(await kvdChatStorySave(story, false, false)).toBe(true)
  expect(kvdChatStory.status).toBe('A történet mentve.')
  expect(put).toHaveBeenCalledOnce()
  const [kept] = kvdChatStoryVisible() as DeviceStory[]
  expect(kept).toMatchObject({ id: story.id, owner: 'anna', name: 'kep.png', audience: 'only', members: ['Bence'] })
  expect([kept!.file.type, await kept!.file.text()]).toEqual(['image/png', 'a kép bájtjai'])
  expect(site.asked('story_create')).toEqual([])

  expect(await kvdChatStorySave({ ...kept!, audience: 'all' }, true, false)).toBe(true)
  expect(kvdChatStoryVisible()).toMatchObject([{ id: story.id, createdAt: kept!.createdAt, audience: 'all' }])
})

test('a device that can not keep a story says why', async () => {
  signIn('Anna', { stories_supported: 0 })
  const short = new File(['a kép bájtjai'], 'kep.png')
  vi.spyOn(short, 'arrayBuffer').mockResolvedValue(new ArrayBuffer(3))
  const put = vi.spyOn(IDBObjectStore.prototype, 'put')
  expect(await kvdChatStorySave(composed({ file: short }), false, false)).toBe(false)
  expect(kvdChatStory.status).toBe('A fájl nem olvasható. Válaszd ki újra a galériából.')
  expect(put).not.toHaveBeenCalled()
  put.mockImplementation(() => {
    throw new DOMException('The disk is full', 'QuotaExceededError')
  })
  expect(await kvdChatStorySave(composed(), false, false)).toBe(false)
  expect(kvdChatStory.status).toBe('Nincs elég szabad tárhely a történet mentéséhez.')
})

function openViewer(): HTMLDialogElement {
  const dialog = document.createElement('dialog')
  page.panel.append(dialog)
  dialog.showModal()
  return dialog
}

test('the app takes a file in pieces, and learns when nobody wants it any more', async () => {
  signIn('Anna', { stories_supported: 0 })
  const bytes = new Uint8Array(60_000).map((_, at) => at % 251)
  const story = {
    ...composed({ file: new Blob([bytes], { type: 'video/mp4' }) }),
    createdAt: Date.now(),
  } as DeviceStory
  const dialog = openViewer()
  const app = {
    beginStoryFileExport: vi.fn(() => 'token'),
    writeStoryFileExport: vi.fn((_token: string, _piece: string) => true),
    finishStoryFileExport: vi.fn((_token: string, success: boolean) => success),
  }
  Object.assign(window, { PelorixNative: app })
  expect(await kvdChatStoryDownload(story, 'blob:x', true, dialog)).toBe(true)
  expect(app.beginStoryFileExport).toHaveBeenCalledWith('video/mp4', 60_000)
  const pieces = app.writeStoryFileExport.mock.calls.map(([, piece]) => piece)
  expect(pieces.map(({ length }) => length).slice(0, 2)).toEqual([32_768, 32_768])
  expect(pieces.map(atob).join('')).toBe(String.fromCharCode(...bytes))
  expect(app.finishStoryFileExport.mock.calls).toEqual([['token', true]])

  app.finishStoryFileExport.mockClear()
  app.writeStoryFileExport.mockImplementation(() => {
    dialog.close()
    return true
  })
  expect(await kvdChatStoryDownload(story, 'blob:x', true, dialog)).toBe(false)
  expect(app.finishStoryFileExport.mock.calls).toEqual([['token', false]])
})

test('everywhere else a story is a download', async () => {
  const dialog = openViewer()
  const links: string[] = []
  dialog.addEventListener('click', (press) => {
    press.preventDefault()
    const link = press.target as HTMLAnchorElement
    links.push(`${link.getAttribute('href')} ${link.download}`)
  })
  const story = storyOf('Anna', { kind: 'video' })
  const address = kvdChatStoryMediaPath(story)
  expect(await kvdChatStoryDownload(story, address, false, dialog)).toBe(true)
  await kvdChatStoryDownload({ ...story, name: 'nyár.webm' }, 'blob:x', true, dialog)
  expect(links).toEqual([`?api=story_media&id=${story.id}&download=1 tortenet.mp4`, 'blob:x nyár.webm'])
  expect(dialog.children).toHaveLength(0)
})
