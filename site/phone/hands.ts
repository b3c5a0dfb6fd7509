/** What a person does with the phone: the same from the phone's own page and from a test. */
import { pageGlobal, publish } from '../../src/core/page.ts'
import { num, trimmed } from '../../src/core/text.ts'
import { deviceInfo } from './bridges.ts'
import { addToGallery } from './gallery.ts'
import { insertFromKeyboard } from './keyboard-media.ts'
import { change, isAllowed, notify, phone, type Notice, type Right } from './phone-state.ts'
import { dropConnections } from './web-view.ts'

export const hands = {
  /** Switches the network on or off; another handle is another network. */
  network(online: boolean, handle = 'wifi'): void {
    const changed = online && handle !== phone.network
    change({ network: online ? handle : '' })
    if (!online || changed) dropConnections()
    window.dispatchEvent(new Event(online ? 'online' : 'offline'))
    const details = { network_handle: online ? handle : '', transport_changed: changed }
    const signal = pageGlobal<(...values: unknown[]) => void>('kvdPelorixNativeNetworkChanged')
    if (signal) signal(online, 'simulated', details)
    else window.dispatchEvent(new CustomEvent('kvd-native-network', { detail: { online, ...details } }))
  },

  /** A push arrives. Answers whether the member sees a notification. */
  push(record: Partial<Notice>): boolean {
    const id = num(record.conversation_id)
    if (record.kind === 'read') {
      change({ notices: phone.notices.filter((notice) => notice.conversation_id !== id) })
      return false
    }
    // The site's own words may be the code with which the member comes back.
    if (record.kind === 'signed_out') change({ notices: phone.notices.filter(({ kind }) => kind === 'local') })
    const onScreen = id > 0 && !phone.away && phone.conversation === id
    const muted = (phone.muted[id] ?? 0) * 1000 > Date.now()
    if (!isAllowed('notifications') || onScreen || muted) return false
    notify({
      conversation_id: id,
      message_id: num(record.message_id),
      kind: trimmed(record.kind) || 'msg',
      tag: trimmed(record.tag),
      title: trimmed(record.title) || 'Pelorix',
      body: trimmed(record.body),
      url: trimmed(record.url) || `/chat/#c=${id}`,
    })
    return true
  },

  /** Taps the notification of a conversation, or the one with this tag. */
  tap(conversationId: number, tag = ''): void {
    const data = phone.notices.find((notice) => notice.conversation_id === conversationId && notice.tag === tag)
    if (!data) return
    change({ notices: phone.notices.filter((notice) => notice !== data) })
    hands.resume()
    const open = pageGlobal<(message: unknown) => void>('qxHandlePushOpenMessage')
    if (open) open({ type: 'KVD_QXCHAT_PUSH_OPEN', data })
    else location.assign(`/chat/#c=${conversationId}`)
  },

  /** The Back key: the page first, then its history, then out of the app. */
  back(): void {
    if (pageGlobal<() => unknown>('kvdStoryStudioBack')?.() === true) return
    if (pageGlobal<() => string>('kvdPelorixHandleNativeBack')?.() === 'thread_closed') return
    if (pageGlobal<{ canGoBack: boolean }>('navigation')?.canGoBack) history.back()
    else hands.home()
  },

  home(): void {
    if (phone.away) return
    change({ away: true })
    document.dispatchEvent(new Event('visibilitychange'))
  },

  resume(): void {
    if (!phone.away) return
    change({ away: false })
    document.dispatchEvent(new Event('visibilitychange'))
    pageGlobal<() => void>('kvdQxChatResumeV708')?.()
  },

  keyboard(open: boolean): void {
    change({ keyboardOpen: open })
    publish('__PELORIX_NATIVE_INSETS', { keyboardOpen: open })
    window.visualViewport?.dispatchEvent(new Event('resize'))
    window.dispatchEvent(new Event('PelorixNativeInsets'))
  },

  gif: (file: File): Promise<boolean> => insertFromKeyboard(file),

  /** Takes pictures or videos, or gets them from somewhere. */
  gallery: (files: readonly File[]): void => addToGallery(files),

  place(lat: number, lon: number): void {
    change({ place: { lat, lon } })
  },

  permission(allowed: boolean, right: Right = 'notifications'): void {
    change({ permissions: { ...phone.permissions, [right]: allowed ? 'granted' : 'denied' } })
    window.dispatchEvent(new CustomEvent('PelorixNativeDeviceInfo', { detail: deviceInfo() }))
  },
}
