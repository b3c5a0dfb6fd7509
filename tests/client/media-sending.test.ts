/** Files on their way from the member to the server: picked, pasted, from the phone's keyboard, and through the outbox. */
import { afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { createPhotoOutbox } from '../../site/page/modules/photo-outbox.ts'
import { prepareImageFile } from '../../site/page/modules/photo-size.ts'
import { forgetPhoto, storedPhotos, storePhoto } from '../../site/page/modules/photo-store.ts'
import { composerInput } from '../../src/composer/box/rich-input.ts'
import { stillOf } from '../../src/composer/media/film-still.ts'
import { photoDatabase } from '../../src/composer/media/image-runtime.ts'
import { kvdQxValidMediaFiles } from '../../src/composer/media/media-kinds.ts'
import { kvdQxHandleRichMediaPasteOrDrop } from '../../src/composer/media/media-paste.ts'
import { kvdQxShowPickedTray } from '../../src/composer/media/media-pickers.ts'
import { kvdQxSendPickedMediaNow, kvdQxWaitForFreeSendSlot, mediaSend } from '../../src/composer/media/media-send.ts'
import { installMedia } from '../../src/composer/media/media-start.ts'
import { stopPhotoOutbox, takeOverPhotos, wakePhotoOutbox } from '../../src/composer/media/photo-outbox.ts'
import { kvdQxOfflineMediaGet, kvdQxOfflineMediaPut } from '../../src/composer/sending/media-files.ts'
import { kvdQxScheduleOfflineFlush } from '../../src/composer/sending/queue-flush.ts'
import { installSendQueue } from '../../src/composer/sending/queue-wakeups.ts'
import { kvdQxRenderOfflineQueueForConversation } from '../../src/composer/sending/queued-rows.ts'
import {
  KVD_QXCHAT_OFFLINE_QUEUE_KEY,
  kvdQxOfflineQueueLoad,
  storeQueueItem,
} from '../../src/composer/sending/send-queue.ts'
import type { VoiceFile } from '../../src/composer/sending/send-request.ts'
import { sendMsg } from '../../src/composer/sending/send-text.ts'
import { chat } from '../../src/core/chat.ts'
import { noteSiteTime, wait } from '../../src/core/clock.ts'
import { kvdQxConversationIntentBeginV753, kvdQxConversationIntentGeneration } from '../../src/core/model/intent.ts'
import { page, pageGlobal } from '../../src/core/page.ts'
import { kvdQxNetMark } from '../../src/core/wire/network.ts'
import { group, message, now, sampleState, site, startPage, type SentRequest } from './fixtures.ts'
import { connectRooms } from './rooms.ts'
import { expectFailures } from './setup.ts'
import { videoFile } from './story-media.ts'

const selectConv = vi.fn(async (id: number) => open(id))

beforeAll(installSendQueue)

beforeEach(() => {
  startPage()
  selectConv.mockClear()
  connectRooms({ selectConv })
  chat.state = sampleState({ conversations: [group(1, ['Bence']), group(2, ['Réka'])] })
  open(1)
  installMedia()
  site.answer('send', stores)
})

afterEach(() => {
  stopPhotoOutbox()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

function open(id: number): void {
  chat.current = id
  chat.currentConv = group(id, ['Bence'])
  page.panel.classList.remove('home-mode')
}

let lastId = 1000

const stores = ({ body }: SentRequest) => {
  const file = body.file as File
  return {
    ok: true,
    message: message(++lastId, {
      conversation_id: Number(body.conversation_id),
      sender: 'Anna',
      body: '',
      client_nonce: String(body.client_nonce),
      created_at: now(),
      file_url: `data:${file.type},${lastId}`,
      file_name: file.name,
      file_mime: file.type,
      file_size: file.size,
    }),
  }
}

const storesAll = (request: SentRequest) =>
  request.body.file
    ? stores(request)
    : { ok: true, message: message(++lastId, { ...request.body, conversation_id: 1, sender: 'Anna' }) }

const write = (text: string) => {
  composerInput()!.value = text
  return sendMsg()
}

const file = (name: string, type = '', size = 3): File => new File(['x'.repeat(size)], name, { type })
const ended = (request: IDBRequest) =>
  new Promise((done, fail) => Object.assign(request, { onsuccess: done, onerror: fail, onblocked: fail }))
const film = (name = 'film.mp4') => file(name, 'application/octet-stream')
const sent = () => site.asked('send').flatMap(({ body }) => (body.file as File | undefined)?.name ?? [])
const queued = () => kvdQxOfflineQueueLoad().map((item) => item.file_name)
const rows = () => [...page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')]

describe('files that can be sent', () => {
  const large = Object.defineProperty(file('nagy.pdf'), 'size', { value: 60 * 1024 * 1024 })
  const largeFilm = Object.defineProperty(file('nagy.mp4', 'video/mp4'), 'size', { value: 60 * 1024 * 1024 })
  const largePhoto = Object.defineProperty(file('nagy.jpg', 'image/jpeg'), 'size', { value: 60 * 1024 * 1024 })

  test.each([
    ['by its type', file('kép', 'IMAGE/JPEG'), true],
    ['by its ending alone', file('clip.MOV'), true],
    ['with an ending before a query', file('x.jpeg?v=1', 'application/octet-stream'), true],
    ['a document', file('terv.DOCX'), true],
    ['a document by its type', file('terv', 'application/vnd.ms-excel'), true],
    ['a photo of any size, which is made smaller', largePhoto, true],
    ['a film that the server would refuse once it is there', largeFilm, false],
    ['a large document', large, false],
    ['a program', file('kép.jpg.exe'), false],
  ])('%s', (_, one, isValid) => {
    expect(kvdQxValidMediaFiles([one])).toEqual(isValid ? [one] : [])
  })

  test('the others are named, at most four of them', () => {
    const programs = [1, 2, 3, 4, 5, 6].map((number) => file(`${number}.exe`))
    const picture = file('a.jpg')
    expect(kvdQxValidMediaFiles([large, picture, ...programs])).toEqual([picture])
    const text = document.body.textContent
    expect(text).toContain('nagy.pdf — A fájl max 50 MB lehet.')
    expect(text).toContain('3.exe — Ezt a fájltípust nem engedem feltölteni.')
    expect(text).not.toContain('4.exe')
  })
})

describe('a batch', () => {
  test('goes up one by one, with all that belongs to each file, and the pictures become an album', async () => {
    chat.replyTo = 7
    const voice: VoiceFile = Object.assign(file('hangüzenet.webm', 'video/webm'), { _kvdVoiceDuration: 0.3 })
    await kvdQxSendPickedMediaNow([file('a.jpg', 'image/jpeg'), file('b.jpg', 'image/jpeg'), voice])
    const forms = site.asked('send').map(({ body }) => body)
    const names = forms.map((form) => /^(media_batch_[a-z\d]+)_([012])(\d{10})$/.exec(String(form.client_nonce))!)
    expect(names.map(([, , at]) => at)).toEqual(['0', '1', '2'])
    expect(new Set(names.map(([, batch]) => batch)).size).toBe(1)
    expect(new Set(names.map(([, , , secret]) => secret)).size, 'nobody guesses the next one').toBe(3)
    expect(forms.map((form) => form.audio_duration)).toEqual([undefined, undefined, '1'])
    expect(forms[0]).toMatchObject({ conversation_id: '1', body: '', reply_to: '7' })
    expect(rows().map((row) => row.dataset.mediaGroup)).toEqual(['1', undefined])
    expect(page.log.textContent).not.toContain('Küldés')
    expect([chat.replyTo, mediaSend.qxSending]).toEqual([0, false])
  })

  test('shows each file at once, also to a member who leaves and comes back; another batch must wait', async () => {
    let answer = () => {}
    site.answer('send', async (request) => {
      await new Promise<void>((done) => (answer = done))
      return stores(request)
    })
    const sending = kvdQxSendPickedMediaNow([film()], page.micBtn)
    await vi.waitFor(() => expect(sent()).toHaveLength(1))
    expect(rows()[0]!.textContent).toContain('Fájl feltöltése...')
    expect(page.micBtn!.classList.contains('has-file')).toBe(true)
    // This page may end at any moment.
    expect(await kvdQxOfflineMediaGet(kvdQxOfflineQueueLoad()[0]!.file_key!)).toBeDefined()
    await kvdQxSendPickedMediaNow([film('másik.mp4')])
    expect(document.body.textContent).toContain('Még úton van egy fájl.')
    const isFree = kvdQxWaitForFreeSendSlot()
    answer()
    await sending
    expect(await isFree).toBe(true)
    expect([sent(), rows().length, page.micBtn!.classList.contains('has-file')]).toEqual([['film.mp4'], 1, false])
  })

  test('waits on the device from the file on at which the network fails', async () => {
    let asked = 0
    site.answer('send', (request) => (++asked > 1 ? new Error('no network') : stores(request)))
    await kvdQxSendPickedMediaNow([film('1.mp4'), film('2.mp4'), film('3.mp4')])
    expect([sent(), queued()]).toEqual([
      ['1.mp4', '2.mp4'],
      ['2.mp4', '3.mp4'],
    ])
    expect(rows().map((row) => row.dataset.offlinePending)).toEqual(['0', '1', '1'])
    site.answer('send', stores)
    kvdQxNetMark(true)
    await vi.waitFor(() => expect(queued()).toEqual([]))
    expect(rows().every((row) => Number(row.dataset.mid) > 0)).toBe(true)
  })

  test('keeps its order when the site fails for a moment, and so does the next one', async () => {
    const answers = [new Response('<html>', { status: 503 })]
    site.answer('send', (request) => answers.shift() ?? stores(request))
    await kvdQxSendPickedMediaNow([film('1.mp4'), film('2.mp4')])
    await kvdQxSendPickedMediaNow([film('3.mp4')])
    expect([sent(), queued()]).toEqual([['1.mp4'], ['1.mp4', '2.mp4', '3.mp4']])
    await vi.waitFor(() => expect(queued()).toEqual([]))
    expect(sent()).toEqual(['1.mp4', '1.mp4', '2.mp4', '3.mp4'])
  })

  test('waits for room on the site, also in later pages, and keeps no text from going', async () => {
    site.answer('send', (request) => (request.body.file ? { ok: false, err: 'disk_full' } : stores(request)))
    await kvdQxSendPickedMediaNow([film('1.mp4'), film('2.mp4')])
    expect([sent(), queued()]).toEqual([['1.mp4'], ['1.mp4', '2.mp4']])
    expect(rows()[0]!.textContent).toContain('A szerveren most nincs hely új fájlnak.')
    composerInput()!.value = 'szia'
    site.answer('send', ({ body }) => ({ ok: true, message: message(++lastId, { ...body, sender: 'Anna' }) }))
    await sendMsg()
    await vi.waitFor(() => expect(site.asked('send').at(-1)!.body.body).toBe('szia'))
    await vi.waitFor(() => expect(queued()).toEqual(['1.mp4', '2.mp4']))

    vi.setSystemTime(Date.now() + 16 * 60_000)
    site.requests = []
    site.answer('send', stores)
    kvdQxScheduleOfflineFlush(0)
    await vi.waitFor(() => expect(queued()).toEqual([]))
    expect(sent()).toEqual(['1.mp4', '2.mp4'])
    vi.useRealTimers()
  })

  test('that breaks off while all else gets through holds up no text, and is not tried without end', async () => {
    site.answer('send', ({ body }) =>
      body.file ? new Error('broken') : { ok: true, message: message(++lastId, { ...body, sender: 'Anna' }) },
    )
    await kvdQxSendPickedMediaNow([film()])
    composerInput()!.value = 'szia'
    await sendMsg()
    await vi.waitFor(() => expect(site.asked('send').at(-1)!.body.body).toBe('szia'))
    await vi.waitFor(() => {
      kvdQxNetMark(true)
      expect(kvdQxOfflineQueueLoad()[0]!.next_retry_at).toBeGreaterThan(Date.now())
    }, 9000)
    site.answer('send', stores)
    vi.setSystemTime(Date.now() + 60_000)
    kvdQxScheduleOfflineFlush(0)
    await vi.waitFor(() => expect(queued()).toEqual([]))
    vi.useRealTimers()
  })

  test('goes after a text that was written before it and waits for the line', async () => {
    site.answer('send', new Error('no network'))
    await write('egy')
    await vi.waitFor(() => expect(kvdQxOfflineQueueLoad()[0]!.err).toBeTruthy())
    site.requests = []
    site.answer('send', storesAll)
    await kvdQxSendPickedMediaNow([film()])
    kvdQxNetMark(true)
    await vi.waitFor(() => expect(queued()).toEqual([]))
    expect(site.asked('send').map(({ body }) => body.body)).toEqual(['egy', ''])
  })

  test('goes after the texts that were written before it, however slowly they go', async () => {
    site.answer('send', async (request) => {
      await wait(request.body.file ? 0 : 50)
      return storesAll(request)
    })
    for (const text of ['egy', 'kettő', 'három']) await write(text)
    await kvdQxSendPickedMediaNow([film()])
    await vi.waitFor(() => expect(queued()).toEqual([]))
    expect(site.asked('send').map(({ body }) => body.body)).toEqual(['egy', 'kettő', 'három', ''])
  })

  test('may hold a file twice', async () => {
    site.answer('send', (request) => new Promise((done) => setTimeout(done, 0, stores(request))))
    await kvdQxSendPickedMediaNow([film(), film()])
    await kvdQxSendPickedMediaNow([film()])
    expect(sent()).toHaveLength(3)
  })

  test('goes on after a refusal, and the member learns of each why', async () => {
    const answers = [
      { ok: false, err: 'server_upload_limit' },
      { ok: false, err: 'bad_type' },
    ]
    site.answer('send', (request) => answers.shift() ?? stores(request))
    await kvdQxSendPickedMediaNow([film('1.mp4'), film('2.mp4'), film('3.mp4')])
    const text = document.body.textContent
    expect(text).toContain('Fájl küldés hiba: szerver feltöltési limit túl kicsi — 1.mp4')
    expect(text).toContain('Fájl küldés hiba: nem engedélyezett fájltípus — 2.mp4')
    expect([sent(), queued(), rows().length]).toEqual([['1.mp4', '2.mp4', '3.mp4'], [], 1])
  })
})

describe('a device that stores', () => {
  const leave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }))

  test('no files, but what is in them, keeps them like any other', async () => {
    const { put } = IDBObjectStore.prototype
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this, value, key) {
      if (value.file instanceof File) throw new DOMException('no files', 'DataCloneError')
      return put.call(this, value, key)
    })
    site.answer('send', new Error('no network'))
    await kvdQxSendPickedMediaNow([film()])
    const kept = await kvdQxOfflineMediaGet(kvdQxOfflineQueueLoad()[0]!.file_key!)
    expect([kept?.name, await kept?.text(), leave()]).toEqual(['film.mp4', 'xxx', true])
    site.answer('send', stores)
    kvdQxNetMark(true)
    await vi.waitFor(() => expect(queued()).toEqual([]))
  })

  test('nothing has them wait in the page: the row says so, and nobody leaves without a question', async () => {
    expectFailures()
    vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError')
    })
    site.answer('send', new Error('no network'))
    await kvdQxSendPickedMediaNow([film('1.mp4'), film('2.mp4')])
    expect(rows().map((row) => row.querySelector('.kvdPhotoSendError')?.textContent)).toEqual(
      Array(2).fill('A fájl csak ebben a megnyitott chatben vár küldésre.'),
    )
    // Another tab would look for the files in vain.
    expect([localStorage.getItem(KVD_QXCHAT_OFFLINE_QUEUE_KEY) ?? '[]', leave()]).toEqual(['[]', false])
    site.requests = []
    site.answer('send', stores)
    kvdQxNetMark(true)
    await vi.waitFor(() => expect(queued()).toEqual([]))
    expect([sent(), page.log.querySelector('.kvdPhotoSendError'), leave()]).toEqual([['1.mp4', '2.mp4'], null, true])
  })
})

describe('picked files', () => {
  const context = () => ({ cid: 1, owner: 'Anna', intent: kvdQxConversationIntentGeneration(), reply: 5 })

  test('reach the conversation that they were picked for, with its reply', async () => {
    const picked = context()
    open(2)
    chat.replyTo = 9
    await kvdQxShowPickedTray([film()], page.micBtn!, picked)
    expect(selectConv).toHaveBeenCalledExactlyOnceWith(1)
    expect(site.asked('send')[0]!.body).toMatchObject({ conversation_id: '1', reply_to: '5' })
  })

  test('bring a member back who picked nothing, but not one who went elsewhere or another account', async () => {
    const picked = context()
    open(2)
    await kvdQxShowPickedTray([], page.fileBtn!, { ...picked, owner: 'Bence' })
    kvdQxConversationIntentBeginV753()
    await kvdQxShowPickedTray([], page.fileBtn!, picked)
    expect(selectConv).not.toHaveBeenCalled()
    await kvdQxShowPickedTray([], page.fileBtn!, context())
    expect(selectConv).toHaveBeenCalledOnce()
  })
})

const pixel = 'R0lGODlhAQABAPAAAP8AAP///yH5BAAAAAAALAAAAAABAAEAAAICRAEAOw=='

describe('without a picker', () => {
  function paste(data: Record<string, string>, ...files: File[]): boolean {
    const clipboardData = new DataTransfer()
    for (const one of files) clipboardData.items.add(one)
    for (const [type, text] of Object.entries(data)) clipboardData.setData(type, text)
    return kvdQxHandleRichMediaPasteOrDrop(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
  }

  test('a pasted picture is sent, and a table is text although it brings a picture', async () => {
    const picture = file('image.png', 'image/png')
    expect(paste({ 'text/plain': 'szia' })).toBe(false)
    expect(paste({ 'text/plain': 'a\tb', 'text/html': '<table>' }, picture)).toBe(false)
    expect(paste({ 'text/html': '<img>' }, picture)).toBe(true)
    await vi.waitFor(() => expect(sent()).toEqual(['image.png']))
    composerInput()!.readOnly = true
    paste({}, picture)
    expect(document.body.textContent).toContain('Ide most nem küldhetsz fájlt.')
  })

  test('a picture that the keyboard puts among the words leaves, and the words stay', async () => {
    const box = composerInput()!
    const put = (address: string, words = '') => {
      box.innerHTML = `${words}<img src="${address}" alt="gif.gif">`
      box.dispatchEvent(new InputEvent('input'))
    }
    put(`data:image/gif;base64,${pixel}`, 'szia')
    await vi.waitFor(() => expect(sent()).toEqual(['gif.gif']))
    expect([box.value, box.children.length]).toEqual(['szia', 0])
    put('https://pelda.hu/a.gif')
    await vi.waitFor(() => expect(box.value).toBe('https://pelda.hu/a.gif'))
  })
})

describe("the phone app's keyboard", () => {
  const forget = vi.fn()
  const receive = (token: string, name?: string, mime?: string) =>
    pageGlobal<(...values: unknown[]) => Promise<boolean>>('__kvdPelorixNativeKeyboardMediaToken')!(token, name, mime)

  function app(chunks: string[], about = {}): void {
    vi.stubGlobal('KVDKeyboardMediaBridge', {
      getMeta: () => JSON.stringify({ mime: 'image/webp', chunks: chunks.length, ...about }),
      getChunk: (_: string, index: number) => chunks[index],
      forget,
    })
  }

  test('hands a picture over in pieces; the same one twice is sent once', async () => {
    app([btoa('abc'), btoa('def')], { name: 'my gif!' })
    expect(await Promise.all([receive('t1'), receive('t1')])).toEqual([true, true])
    await vi.waitFor(() => expect(sent()).toEqual(['my_gif_.webp']))
    expect(await (site.asked('send')[0]!.body.file as File).text()).toBe('abcdef')
    expect(forget).toHaveBeenCalledWith('t1')
  })

  test('is refused when a piece is missing, or nobody can write here', async () => {
    app([btoa('abc'), '', btoa('ghi')])
    expect(await receive('t2')).toBe(false)
    chat.currentConv!.my_can_write = 0
    app([btoa('abc')])
    expect(await receive('t3')).toBe(false)
    expect(sent()).toEqual([])
  })
})

describe('photos', () => {
  const photos = ['1.png', '2.png', '3.png'].map((name) => file(name, 'image/png'))

  beforeEach(() => {
    vi.stubGlobal('__kvdPhotoOutboxScope', 'anna-1')
    vi.stubGlobal('KVDPelorixImageUploadRuntime', { version: 2, createPhotoOutbox })
  })

  test('are shown together once the device has them, sent beside other files, and kept until the server has them', async () => {
    site.answer('send', new Error('no network'))
    const pictures = () => page.log.querySelectorAll('.is-sending').length
    const drawn: number[] = []
    new MutationObserver(() => drawn.push(pictures())).observe(page.log, { childList: true })
    mediaSend.qxSending = true
    await kvdQxSendPickedMediaNow(photos)
    mediaSend.qxSending = false
    await vi.waitFor(() => expect(pictures()).toBe(3))
    expect(drawn[0]).toBe(3)
    expect(rows()).toHaveLength(1)
    expect(await storedPhotos()).toHaveLength(3)

    // The page ends, and another one begins.
    stopPhotoOutbox()
    page.log.replaceChildren()
    site.requests = []
    site.answer('send', stores)
    await kvdQxSendPickedMediaNow([file('4.png', 'image/png')])
    await vi.waitFor(() => {
      // A busy device may not have answered yet: whatever brings the page back has it asked again.
      wakePhotoOutbox()
      // One that was on its way goes again: the server knows it.
      expect([...new Set(sent())].toSorted()).toEqual(['1.png', '2.png', '3.png', '4.png'])
    })
    expect(site.asked('send')[0]!.body).toMatchObject({ photo_outbox_scope: 'anna-1', conversation_id: '1' })
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
    await vi.waitFor(() => expect(page.log.textContent).not.toContain('Küldés'))
  })

  test('go in the order in which they were picked, also from the next page and when the clock was put back', async () => {
    site.answer('send', new Error('no network'))
    const album = Array.from({ length: 11 }, (_, at) => file(`${at}.png`, 'image/png'))
    await kvdQxSendPickedMediaNow(album)
    vi.setSystemTime(Date.now() - 3_600_000)
    await kvdQxSendPickedMediaNow([file('11.png', 'image/png')])
    await vi.waitFor(async () => expect(await storedPhotos()).toHaveLength(12))
    vi.useRealTimers()
    stopPhotoOutbox()
    site.requests = []
    site.answer('send', stores)
    await vi.waitFor(async () => {
      wakePhotoOutbox()
      kvdQxRenderOfflineQueueForConversation()
      expect(await storedPhotos()).toEqual([])
    })
    expect([...new Set(sent())]).toEqual([...album, { name: '11.png' }].map(({ name }) => name))
  })

  test('that a wrong clock makes look old are kept: the member says whether they still go', async () => {
    const picked = { id: 'media_batch_k_0', at: Date.now() - 8 * 86_400_000, file: photos[0]!, scope: 'anna-1' }
    await storePhoto({ ...picked, cid: 1, sender: 'Anna', reply: 0, source: 'web', error: '' })
    kvdQxRenderOfflineQueueForConversation()
    await vi.waitFor(() => expect(page.log.textContent).toContain('Nem ment el: régóta vár'))
    expect(sent()).toEqual([])
    page.log.querySelector<HTMLElement>('.kvdPhotoSendError button')!.click()
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
    expect(sent()).toEqual(['1.png'])
  })

  test('are not shown before the device has them', async () => {
    const { put } = IDBObjectStore.prototype
    let isSlow = true
    const slow = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this, value, key) {
      // The transaction lasts for as long as something is asked of it.
      const ask = () => isSlow && (this.count().onsuccess = ask)
      ask()
      return put.call(this, value, key)
    })
    site.answer('send', new Error('no network'))
    await kvdQxSendPickedMediaNow(photos.slice(0, 1))
    await vi.waitFor(() => expect(slow).toHaveBeenCalled())
    expect(rows()).toEqual([])
    isSlow = false
    await vi.waitFor(() => expect(rows()).toHaveLength(1))
    expect(await storedPhotos()).toHaveLength(1)
    site.answer('send', stores)
    dispatchEvent(new Event('online'))
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
  })

  test('go after the texts that were written before them, when the line is back', async () => {
    site.answer('send', new Error('no network'))
    // The device's clock is an hour late, and the next page does not know it yet.
    noteSiteTime(now() + 3600)
    const texts = ['egy', 'kettő', 'három', 'négy']
    for (const text of texts) await write(text)
    await kvdQxSendPickedMediaNow(photos.slice(0, 1))
    await vi.waitFor(async () => expect(await storedPhotos()).toHaveLength(1))
    stopPhotoOutbox()
    noteSiteTime(now())
    site.requests = []
    site.answer('send', async (request) => {
      await new Promise((done) => setTimeout(done, 50))
      return storesAll(request)
    })
    kvdQxRenderOfflineQueueForConversation()
    kvdQxNetMark(true)
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
    expect(site.asked('send').map(({ body }) => body.body)).toEqual([...texts, undefined])
  })

  const arrived = () => site.asked('send').map(({ body }) => (body.file as File | undefined)?.name ?? body.body)

  const pick = async (photo: File) => {
    const shown = rows().length
    await kvdQxSendPickedMediaNow([photo])
    await vi.waitFor(() => expect(rows()).toHaveLength(shown + 1))
  }

  /** Answers how the network comes back. */
  function loseNetwork(): () => void {
    const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    site.answer('send', new Error('no network'))
    return () => {
      site.requests = []
      network.mockReturnValue(true)
      wakePhotoOutbox()
      kvdQxNetMark(true)
    }
  }

  test('keep their places among words that waited with them, but on line no word waits for one, nor others for long', async () => {
    let isBack = loseNetwork()
    await write('egy')
    await pick(photos[0]!)
    await write('kettő')
    await kvdQxSendPickedMediaNow([film()])
    await write('három')
    const shown = () => rows().map((row) => row.querySelector('.kvdPelorixText')?.textContent ?? '')
    expect(shown()).toEqual(['egy', '', 'kettő', expect.stringContaining('várakozik'), 'három'])
    site.answer('send', storesAll)
    isBack()
    await vi.waitFor(() => expect(arrived()).toEqual(['egy', '1.png', 'kettő', 'film.mp4', 'három']))
    await vi.waitFor(() => expect(queued()).toEqual([]))

    let end = () => {}
    const isEnd = new Promise<void>((done) => (end = done))
    const storesWords = async (request: SentRequest) => {
      if (request.body.file) await isEnd
      return storesAll(request)
    }
    isBack = loseNetwork()
    await pick(photos[1]!)
    await write('négy')
    site.answer('send', storesWords)
    isBack()
    await vi.waitFor(() => expect(arrived()).toEqual(['2.png']))
    await write('öt')
    await vi.waitFor(() => expect(arrived()).toEqual(['2.png', 'négy', 'öt']))

    isBack = loseNetwork()
    await kvdQxSendPickedMediaNow([film()])
    await write('hat')
    site.answer('send', storesWords)
    isBack()
    await vi.waitFor(() => expect(arrived()).toEqual(['film.mp4', 'hat']), 9000)
    end()
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
  })

  test('keep their captions also behind one that is refused, and behind a film that takes long', async () => {
    const isBack = loseNetwork()
    await pick(photos[0]!)
    await write('egy')
    await kvdQxSendPickedMediaNow([file('film.mp4', 'application/octet-stream', 6_000_000)])
    await write('kettő')
    await pick(photos[1]!)
    await write('három')
    let end = () => {}
    site.answer('send', async (request) => {
      const { name } = (request.body.file ?? {}) as File
      if (name === '1.png') return { ok: false, err: 'forbidden' }
      if (name === 'film.mp4') await new Promise<void>((done) => (end = done))
      return storesAll(request)
    })
    isBack()
    const others = () => arrived().filter((name) => name !== 'film.mp4')
    await vi.waitFor(() => expect(others()).toEqual(['1.png', 'egy', 'kettő', '2.png', 'három']), 3500)
    end()
    await vi.waitFor(() => expect(queued()).toEqual([]))
  })

  test('do not wait for ever for a text that cannot go, nor for one of another conversation', async () => {
    site.answer('send', (request) => (request.body.file ? stores(request) : { ok: false, err: 'db_busy' }))
    await write('egy')
    await kvdQxSendPickedMediaNow(photos.slice(0, 1))
    await kvdQxSendPickedMediaNow(photos.slice(1, 2), null, 2)
    await vi.waitFor(() => expect(sent()).toContain('2.png'))
    expect(sent()).not.toContain('1.png')
    await vi.waitFor(() => {
      vi.setSystemTime(Date.now() + 60_000)
      kvdQxScheduleOfflineFlush(0)
      wakePhotoOutbox()
      expect(sent()).toContain('1.png')
    })
    vi.useRealTimers()
    expect(queued()).toHaveLength(1)
  })

  test('do not wait for one that never gets through, and keep their order when none does', async () => {
    site.answer('send', new Error('no network'))
    await kvdQxSendPickedMediaNow([file('nagy.gif', 'image/gif')])
    await kvdQxSendPickedMediaNow(photos, null, 2)
    const arrived: string[] = []
    const wake = setInterval(wakePhotoOutbox, 20)
    await vi.waitFor(() => expect(new Set(sent()).size).toBeGreaterThan(1))
    site.answer('send', (request) => {
      const { name } = request.body.file as File
      if (name === 'nagy.gif') return new Error('broken')
      arrived.push(name)
      return stores(request)
    })
    await vi.waitFor(() => expect(arrived).toEqual(['1.png', '2.png', '3.png']))
    site.answer('send', stores)
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
    clearInterval(wake)
  })

  test.each(['this page', 'another tab'])(
    'outlive their database when the browser throws it away and %s makes the next one',
    async (maker) => {
      site.answer('send', new Error('no network'))
      await kvdQxSendPickedMediaNow(photos)
      await vi.waitFor(async () => expect(await storedPhotos()).toHaveLength(3))
      await ended(indexedDB.deleteDatabase(photoDatabase))
      if (maker === 'another tab') {
        const opening = indexedDB.open(photoDatabase, 1)
        opening.onupgradeneeded = () => opening.result.createObjectStore('photos', { keyPath: 'id' })
        await ended(opening)
        opening.result.close()
      }
      wakePhotoOutbox()
      await vi.waitFor(async () => expect(await storedPhotos()).toHaveLength(3))
      site.requests = []
      site.answer('send', stores)
      wakePhotoOutbox()
      await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
      expect(new Set(sent())).toEqual(new Set(['1.png', '2.png', '3.png']))
    },
  )

  test('that another tab has left behind go when the member returns to this one', async () => {
    await kvdQxSendPickedMediaNow(photos.slice(0, 1))
    await vi.waitFor(async () => expect([sent(), await storedPhotos()]).toEqual([['1.png'], []]))
    const left = { id: 'media_batch_l_0', at: Date.now(), file: photos[1]!, scope: 'anna-1' }
    await storePhoto({ ...left, cid: 1, sender: 'Anna', reply: 0, source: 'web', error: '' })
    takeOverPhotos()
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
    expect(sent()).toEqual(['1.png', '2.png'])
  })

  test('that another tab has sent, or dropped, are not sent again', async () => {
    const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    await kvdQxSendPickedMediaNow(photos)
    await vi.waitFor(async () => expect(await storedPhotos()).toHaveLength(3))
    for (const { id, file } of await storedPhotos()) if (file.name !== '3.png') await forgetPhoto(id)
    network.mockRestore()
    wakePhotoOutbox()
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
    expect(sent()).toEqual(['3.png'])
  })

  test('that are refused stand alone with the reason, and can be sent again or dropped', async () => {
    site.answer('send', (request) =>
      (request.body.file as File).name === '2.png' ? { ok: false, err: 'too_big' } : stores(request),
    )
    await kvdQxSendPickedMediaNow(photos)
    await vi.waitFor(() => expect(page.log.textContent).toContain('Nem ment el: túl nagy a fájl'))
    await vi.waitFor(() => expect(sent()).toEqual(['1.png', '2.png', '3.png']))
    await vi.waitFor(() => expect(page.log.textContent).not.toContain('Küldés'))
    const press = (label: string) =>
      [...page.log.querySelectorAll('button')].find(({ textContent }) => textContent === label)!.click()
    press('Újrapróbálás')
    await vi.waitFor(() => expect(sent()).toHaveLength(4))
    await vi.waitFor(() => expect(page.log.textContent).toContain('túl nagy a fájl'))
    press('Eltávolítás')
    expect(rows().map((row) => row.querySelectorAll('.kvdPelorixMediaGroupItem').length)).toEqual([2])
    await vi.waitFor(async () => expect(await storedPhotos()).toEqual([]))
  })

  test('that are refused out of sight are told of, and leave the device with their conversation', async () => {
    const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    await kvdQxSendPickedMediaNow(photos.slice(0, 2))
    await vi.waitFor(async () => expect(await storedPhotos()).toHaveLength(2))
    open(2)
    page.log.replaceChildren()
    const errors = ['too_big', 'forbidden']
    site.answer('send', () => ({ ok: false, err: errors.shift() }))
    network.mockRestore()
    wakePhotoOutbox()
    await vi.waitFor(async () => expect((await storedPhotos()).map(({ error }) => error)).toEqual(['túl nagy a fájl']))
    const told = document.querySelector('.kvdPelorixDialogBody')!.textContent
    expect(told).toMatch(/Fájl küldés hiba: túl nagy .* — 1.png\nFájl küldés hiba: nincs jogosultság .* — 2.png/)
  })

  test('for which there is no room are offered again by the send button', async () => {
    const enqueue = vi.fn(() => false)
    const idle = { restore: () => {}, settle: () => {}, wake: () => {}, paint: () => {}, stop: () => {}, enqueue }
    vi.stubGlobal('KVDPelorixImageUploadRuntime', { version: 2, createPhotoOutbox: () => idle })
    await kvdQxSendPickedMediaNow(photos)
    expect(document.body.textContent).toContain('Túl sok kép vár küldésre.')
    expect(page.send!.classList.contains('kvdSendHasText')).toBe(true)
    enqueue.mockReturnValue(true)
    await sendMsg()
    await sendMsg()
    expect(enqueue).toHaveBeenCalledTimes(2)
  })

  test('are made smaller when they are large, but not so small that a long screenshot can no longer be read', async () => {
    const photo = async (width: number, height: number) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      canvas.getContext('2d')!.fillRect(0, 0, 99, 99)
      const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', 1))
      return new File([picture!], 'a.jpg', { type: 'image/jpeg' })
    }
    const smaller = await prepareImageFile(await photo(4096, 3000))
    expect(await createImageBitmap(smaller!)).toMatchObject({ width: 2048, height: 1500 })
    expect(await prepareImageFile(smaller!)).toBeUndefined()
    expect(await prepareImageFile(await photo(1080, 6000))).toBeUndefined()

    // Where the browser can read what others don't show, everybody gets a picture that they can see.
    const { createImageBitmap: read } = window
    vi.stubGlobal('createImageBitmap', async () => read(await photo(400, 300)))
    const foreign = new File(['ftypheic'], 'IMG_1.HEIC', { type: 'image/heic' })
    const seen = await prepareImageFile(foreign)
    expect([seen!.name, seen!.type, await read(seen!)]).toMatchObject(['IMG_1.jpg', 'image/jpeg', { width: 400 }])
    const avif = (kind: string) => new File([`....ftyp${kind}`], 'kép.avif', { type: 'image/avif' })
    expect(await prepareImageFile(avif('avif'))).toMatchObject({ name: 'kép.jpg', type: 'image/jpeg' })
    expect(await prepareImageFile(avif('avis'))).toBeUndefined()
    vi.unstubAllGlobals()
    expect(await prepareImageFile(foreign)).toBeUndefined()
  })
})

test('a film that no device can bear is passed on without a look at it', async () => {
  const film = new File([await videoFile()], 'film.webm', { type: 'video/webm' })
  expect(await stillOf(film)).toBeInstanceOf(Blob)
  vi.spyOn(HTMLVideoElement.prototype, 'videoWidth', 'get').mockReturnValue(12_288)
  const move = vi.spyOn(HTMLMediaElement.prototype, 'currentTime', 'set')
  expect(await stillOf(film)).toBeNull()
  expect(move).not.toHaveBeenCalled()
})

test('a film whose still has ended the page goes up without one from the next page', async () => {
  const clip = new File([await videoFile()], 'film.webm', { type: 'video/webm' })
  let left = kvdQxOfflineQueueLoad()
  vi.spyOn(HTMLMediaElement.prototype, 'currentTime', 'set').mockImplementation(function (this: HTMLMediaElement) {
    left = kvdQxOfflineQueueLoad()
    this.dispatchEvent(new Event('seeked'))
  })
  await kvdQxSendPickedMediaNow([clip])
  await kvdQxOfflineMediaPut('left', clip)
  storeQueueItem({ ...left[0], client_nonce: 'offline_left', temp_id: 'offline_left', file_key: 'left' })
  kvdQxScheduleOfflineFlush(0)
  await vi.waitFor(() => expect(site.asked('send')).toHaveLength(2))
  expect(site.asked('send').map(({ body }) => body.still instanceof File)).toEqual([true, false])
})
