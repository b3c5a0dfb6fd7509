import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { BridgeCall } from '../../site/phone/bridges.ts'
import type { hands } from '../../site/phone/hands.ts'
import type { PhoneState } from '../../site/phone/phone-state.ts'
import { installSimulatedPhone } from '../../site/phone/simulated-phone.ts'
import { pageGlobal, publish } from '../../src/core/page.ts'
import { picture } from './story-media.ts'

type Phone = typeof hands & { calls: BridgeCall[]; state(): PhoneState }

const phone = () => pageGlobal<Phone>('__phone')!

/** Calls the app as the page does. */
function app(method: string, ...values: (string | number)[]): unknown {
  return pageGlobal<Record<string, (...values: unknown[]) => unknown>>('PelorixNative')![method]!(...values)
}

beforeAll(installSimulatedPhone)

beforeEach(() => {
  phone().resume()
  phone().permission(true)
  app('syncMutedConversations', '')
  app('setActiveConversation', '0', '0')
})

test('the page finds itself inside the app and learns the device', () => {
  expect(navigator.userAgent).toContain('PelorixNative/')
  const info = JSON.parse(String(app('getNativeDeviceInfo')))
  expect(info).toMatchObject({ device_name: 'Szimulált telefon', permission: true, sdk: 34 })
  expect(info.token.length).toBeGreaterThanOrEqual(40)
  expect(app('getFcmToken')).toBe(info.token)
  phone().permission(false)
  expect(app('hasNotificationPermission')).toBe('0')
  expect(phone().calls.at(-1)).toEqual({
    bridge: 'PelorixNative',
    method: 'hasNotificationPermission',
    values: [],
    answer: '0',
  })
})

test('a push shows unless its conversation is muted or on screen, and a tap opens it once', () => {
  const push = (id: number) => phone().push({ conversation_id: id, title: 'Bence', body: 'Szia' })
  app('syncMutedConversations', `5:4102444800`)
  app('setActiveConversation', '6', '1')
  expect([push(4), push(5), push(6)]).toEqual([true, false, false])
  phone().home()
  expect(document.hidden).toBe(true)
  expect(push(6)).toBe(true)

  const opened: unknown[] = []
  publish('qxHandlePushOpenMessage', (message: unknown) => opened.push(message))
  phone().tap(6)
  phone().tap(6)
  expect(opened).toMatchObject([{ type: 'KVD_QXCHAT_PUSH_OPEN', data: { conversation_id: 6 } }])
  expect(document.hidden).toBe(false)
  app('clearPelorixNotifications', '4')
  expect(phone().state().notices).toEqual([])
})

test('without a network nothing gets through, and the page hears of a new one', async () => {
  const signals: unknown[] = []
  publish('kvdPelorixNativeNetworkChanged', (...values: unknown[]) => signals.push(values))
  phone().network(false)
  expect(navigator.onLine).toBe(false)
  await expect(fetch('/')).rejects.toThrow(TypeError)
  phone().network(true, 'mobile')
  await expect(fetch('/')).resolves.toBeInstanceOf(Response)
  expect(signals).toEqual([
    [false, 'simulated', { network_handle: '', transport_changed: false }],
    [true, 'simulated', { network_handle: 'mobile', transport_changed: true }],
  ])
})

test('a picture from the keyboard comes in whole pieces', async () => {
  const bytes = new Uint8Array(60_000).map((_, index) => index % 251)
  const received = new Promise<string>((resolve) => {
    publish('__kvdPelorixNativeKeyboardMediaToken', async (token: string) => {
      resolve(token)
      return true
    })
  })
  expect(await phone().gif(new File([bytes], 'ugra.gif', { type: 'image/gif' }))).toBe(true)
  const token = await received
  const media = pageGlobal<Record<string, (...values: unknown[]) => string>>('KVDKeyboardMediaBridge')!
  const meta = JSON.parse(media.getMeta!(token))
  expect(meta).toMatchObject({ name: 'ugra.gif', mime: 'image/gif', size: 60_000 })
  const parts = Array.from({ length: meta.chunks }, (_, index) => atob(media.getChunk!(token, index)))
  expect(Uint8Array.from(parts.join(''), (sign) => sign.charCodeAt(0))).toEqual(bytes)
})

test('stories get small pictures of the gallery and the chosen file, and what is saved of one lies there', async () => {
  const batches: { photos: { index: number; jpeg: string }[]; complete: boolean; more: boolean }[] = []
  const listen = ({ detail }: Event & { detail?: never }) => void (detail && batches.push(detail))
  window.addEventListener('kvd:story-outro-photos', listen)
  const saved = new Uint8Array(30_000)
  const token = String(app('beginStoryFileExport', 'image/png', saved.length))
  for (let at = 0; at < saved.length; at += 24_576) {
    expect(app('writeStoryFileExport', token, btoa(String.fromCharCode(...saved.slice(at, at + 24_576))))).toBe(true)
  }
  const broken = String(app('beginStoryFileExport', 'image/png', 7))
  expect([
    app('finishStoryFileExport', token, 1),
    app('finishStoryFileExport', token, 1),
    app('finishStoryFileExport', broken, 1),
  ]).toEqual([true, false, false])
  phone().gallery([new File([await picture(300, 400, 'teal')], 'uj.png', { type: 'image/png' })])

  expect(app('requestStoryOutroGallery', 'one', 137)).toBe(true)
  await vi.waitFor(() => expect(batches.at(-1)?.complete).toBe(true))
  expect(batches.map(({ photos, complete, more }) => [photos.length, complete, more])).toEqual([
    [6, false, true],
    [6, true, true],
  ])
  expect(batches[0]!.photos[0]).toEqual({ index: 0, jpeg: expect.stringMatching(/^\/9j\//) })

  const input = Object.assign(document.createElement('input'), { type: 'file' })
  document.body.append(input)
  const given = new Promise((resolve) => (input.onchange = () => resolve(input.files![0])))
  expect([app('chooseStoryOutroPhoto', 'other', 1), app('chooseStoryOutroPhoto', 'one', 1)]).toEqual([false, true])
  input.click()
  expect(await given).toMatchObject({ name: 'tortenet.jpg', size: saved.length })
  input.remove()
  app('clearStoryOutroPhotos', 'one')
  expect(app('loadMoreStoryOutroGallery', 'one')).toBe(false)
  window.removeEventListener('kvd:story-outro-photos', listen)
})
