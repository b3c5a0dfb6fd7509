/** Calls: how they start, what the call module may ask, and that their own lines are no news. */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { soundPause } from '../../src/composer/sound/sound-cues.ts'
import { kvdQxApplyCallEndQuietToState } from '../../src/conversation/calls/call-events.ts'
import { installCalls, kvdPelorixStartVoiceFromHeader } from '../../src/conversation/calls/calls.ts'
import { renderHeader } from '../../src/conversation/frame/header.ts'
import type { Ask } from '../../src/core/ask.ts'
import { chat, conversationById } from '../../src/core/chat.ts'
import { page, pageGlobal, publish } from '../../src/core/page.ts'
import type { Conversation } from '../../src/core/records.ts'
import { fill, html } from '../../src/core/text.ts'
import { group, message, privateWith, sampleState, site, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

const loadMessages = vi.fn<Ask['loadMessages']>(async () => {})
const loadState = vi.fn<Ask['loadState']>(async () => {})

beforeEach(() => {
  startPage()
  vi.clearAllMocks()
  connectRooms({ loadMessages, loadState })
  chat.state = sampleState()
})

afterEach(() => {
  for (const name of ['KVDVoice', '__kvdPelorixLoadVoice', 'PelorixNative']) publish(name, undefined)
})

function open(conversation: Conversation): void {
  chat.current = conversation.id
  chat.currentConv = conversation
  page.panel.classList.remove('home-mode')
  renderHeader(true)
}

const alertText = () => document.querySelector('.kvdPelorixDialogOverlay.show .kvdPelorixDialogBody')?.textContent

describe('a call from the header', () => {
  const startFromCurrentChat = vi.fn()
  const startGroup = vi.fn()

  const press = () => page.voiceHeadBtn!.dispatchEvent(new MouseEvent('click', { bubbles: true }))

  beforeEach(() => {
    page.voiceHeadBtn!.addEventListener('click', kvdPelorixStartVoiceFromHeader)
    page.videoHeadBtn!.addEventListener('click', kvdPelorixStartVoiceFromHeader)
  })

  test('loads the call module first, and keeps the sounds down meanwhile', async () => {
    publish('__kvdPelorixLoadVoice', async () => {
      expect(soundPause.kvdQxSoundCallPendingV1).toBe(true)
      publish('KVDVoice', { startFromCurrentChat })
    })
    open(privateWith('Bence', 1))
    press()
    await vi.waitFor(() => expect(startFromCurrentChat).toHaveBeenCalled())
    expect(startFromCurrentChat.mock.calls[0]![0]).toMatchObject({ convId: 1, peerName: 'Bence', media: 'audio' })
    await vi.waitFor(() => expect(soundPause.kvdQxSoundCallPendingV1).toBe(false))
    // Only a finger starts the camera.
    page.videoHeadBtn!.click()
    expect(startFromCurrentChat).toHaveBeenCalledOnce()
  })

  test('does not start in a conversation that was left meanwhile, nor without a module', async () => {
    let loaded = () => {}
    publish('__kvdPelorixLoadVoice', () => new Promise<void>((done) => (loaded = done)))
    open(privateWith('Bence', 1))
    press()
    open(privateWith('Réka', 2))
    publish('KVDVoice', { startFromCurrentChat })
    loaded()
    await vi.waitFor(() => expect(soundPause.kvdQxSoundCallPendingV1).toBe(false))
    expect([startFromCurrentChat.mock.calls.length, alertText()]).toEqual([0, undefined])
    publish('KVDVoice', undefined)
    publish('__kvdPelorixLoadVoice', undefined)
    press()
    await vi.waitFor(() => expect(alertText()).toContain('A hanghívás modult nem sikerült betölteni.'))
  })

  test('takes six members at most', async () => {
    publish('KVDVoice', { startGroup })
    open(group(3, ['B', 'C', 'D', 'E', 'F', 'G']))
    press()
    await vi.waitFor(() => expect(alertText()).toContain('Ebben a csoportban most 7 tag van.'))
    open(group(3, ['B', 'C', 'D', 'E', 'F']))
    press()
    await vi.waitFor(() => expect(startGroup.mock.calls[0]?.[0]).toMatchObject({ convId: 3, roomName: 'Csoport 3' }))
  })
})

describe('after a call', () => {
  installCalls()

  const end = (detail: object) => dispatchEvent(new CustomEvent('KVDVoiceCallEnded', { detail }))

  /** What the next state says of the conversation, after the quiet time has been applied. */
  function unreadWith(last: Conversation['last']): number | undefined {
    chat.state = sampleState({ conversations: [privateWith('Bence', 1, { unread: 1, last })] })
    kvdQxApplyCallEndQuietToState()
    return conversationById(1)!.unread
  }

  test('its own lines leave nothing unread, a message after it does, and so does a missed call', async () => {
    const last = message(100)
    chat.state = sampleState({ conversations: [privateWith('Bence', 1, { unread: 2, last })] })
    end({ state: 'ended', reason: 'Manual_hangup', conversation_id: 1 })
    expect(conversationById(1)!.unread).toBe(0)
    expect([unreadWith(last), unreadWith(message(101, { body: ' ☎ Hívás vége · 2:13' }))]).toEqual([0, 0])
    expect(unreadWith(message(102, { body: 'Hívj vissza!' }))).toBe(1)
    await vi.waitFor(() => expect(loadState).toHaveBeenCalled())
    end({ state: 'MISSED', chat_id: 1 })
    expect(unreadWith(last)).toBe(1)
  })

  test('the conversation on screen loads what was written of it', async () => {
    open(privateWith('Bence', 1))
    end({ state: 'busy', conv_id: 1 })
    await vi.waitFor(() => expect(loadMessages.mock.calls).toEqual([[false, false]]))
  })

  test('a voicemail shows at once, and is then loaded in full', async () => {
    open(privateWith('Bence', 1))
    fill(page.log, html`<div class="kvdQxThreadNotice">Ebben a beszélgetésben még nincs üzenet.</div>`)
    const detail = { conversation_id: 1, message: message(7, { body: '', file_name: 'hang.webm' }) }
    dispatchEvent(new CustomEvent('kvd-qxchat-voicemail-saved', { detail }))
    expect([...page.log.children].map((row) => row.getAttribute('data-mid'))).toEqual(['7'])
    expect(chat.lastId).toBe(7)
    await vi.waitFor(() => expect(loadMessages).toHaveBeenCalledWith(false, true))
  })
})

test('the call module learns who is on the other side', () => {
  chat.state = sampleState({ profiles: { Bence: { photo: '/b.png' } }, name_aliases: { Beni: 'Bence' } })
  open(privateWith('Bence', 1))
  const bridge = pageGlobal<Record<string, (name?: string) => unknown>>('KVDVoiceBridge')!
  const answers = ['getConvId', 'getPeerName', 'getPeerActualName', 'getPeerAvatarUrl', 'isGroupConversation']
  expect(answers.map((name) => bridge[name]!())).toEqual([1, 'Bence', 'Bence', '/b.png', false])
  expect(bridge.getAvatarUrl!('beni')).toBe('/b.png')
  chat.currentConv = null
  expect([bridge.getPeerName!(), bridge.getConversationName!()]).toEqual(['Másik fél', 'Csoport'])
})

test('the app may ring only for the signed-in member of a page that speaks its protocol', async () => {
  const confirm = pageGlobal<() => boolean>('__kvdQxConfirmCallConsentProtocolV148')!
  const bindNativeAuthOwner = vi.fn(() => true)
  publish('PelorixNative', { bindNativeAuthOwner, confirmCallSecurityProtocol: () => true })
  publish('__kvdQxCallConsentVoiceProtocolV148', 1)
  expect(confirm()).toBe(false)
  const agent = vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Android PelorixSecureBridge/2')
  expect(confirm()).toBe(true)
  expect(bindNativeAuthOwner).toHaveBeenCalledWith('Anna')
  chat.state!._offline_cached = 1
  expect(confirm()).toBe(false)
  agent.mockRestore()
  expect(site.requests).toEqual([])
})
