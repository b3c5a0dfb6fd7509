/**
 * Starts calls from the conversation's header. The calling itself is done by a module of the page, loaded when it is
 * first needed; a site without one can't call, and says so.
 */
import { soundPause, kvdQxChatSoundsV1 } from '../../composer/sound/sound-cues.ts'
import { chat } from '../../core/chat.ts'
import { wait } from '../../core/clock.ts'
import { guardAsync } from '../../core/guard.ts'
import { doors } from '../../core/later.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import { convTitle, isWebNotifyConversation } from '../../core/model/conversations.ts'
import { $, page, pageGlobal } from '../../core/page.ts'
import type { Conversation } from '../../core/records.ts'
import { installCallBridge, loadCallModule } from './call-bridge.ts'
import { kvdQxCallConsentBootstrapV148 } from './call-consent.ts'
import { installCallEvents } from './call-events.ts'

/** The page's call module, once it is loaded. */
interface CallModule {
  startFromCurrentChat?(call: {
    convId: number
    peerName: string
    media: 'audio' | 'video'
    /** Within the member's own press it may open camera and microphone. */
    userEvent: Event
  }): unknown
  startGroup?(call: { convId: number; roomName: string; members: string[] }): unknown
}

const mostCalled = 6

/** The recorder answers a call that nobody takes; it needs a moment to get ready. */
const recorderMs = 280

export function installCalls(): void {
  installCallBridge()
  installCallEvents()
  kvdQxCallConsentBootstrapV148()
  for (const button of [page.voiceHeadBtn, page.videoHeadBtn, $('kvdPelorixVoiceBtn')]) {
    button?.addEventListener('click', kvdPelorixStartVoiceFromHeader)
  }
}

export async function kvdPelorixStartVoiceFromHeader(click: Event): Promise<void> {
  const video = page.videoHeadBtn as HTMLButtonElement | null
  const withVideo = video !== null && click.currentTarget === video
  if (withVideo && (video.disabled || !click.isTrusted)) return
  click.preventDefault()
  click.stopPropagation()
  const voice = page.voiceHeadBtn as HTMLButtonElement | null
  if (voice?.disabled || voice?.classList.contains('kvdQxVoiceOffline')) return
  doors.kvdQxCloseHeaderThreadMenu?.()
  soundPause.kvdQxSoundCallPendingV1 = true
  kvdQxChatSoundsV1.stop()
  const problem = await guardAsync(() => startCall(click, withVideo))
  soundPause.kvdQxSoundCallPendingV1 = false
  if (problem) void kvdAlert(problem)
}

/** Answers what the member must read when there is no call. */
async function startCall(userEvent: Event, withVideo: boolean): Promise<string | void> {
  const conversation = chat.currentConv
  if (!chat.current || !conversation || isWebNotifyConversation(conversation)) {
    return 'Nyiss meg egy beszélgetést, ott indul a hívás.'
  }
  await loadModules(withVideo)
  const isPrivate = conversation.type === 'private'
  if (chat.current !== conversation.id || (withVideo && !isPrivate)) return undefined
  const module = pageGlobal<CallModule>('KVDVoice')
  if (!module) return 'A hanghívás modult nem sikerült betölteni. Próbáld újra.'
  if (!isPrivate) return startGroupCall(module, conversation)
  if (!module.startFromCurrentChat) {
    return 'A hanghívás modul nem töltődött be. Töltsd újra az oldalt. Ha így sem megy, szólj a tulajdonosának, hogy nézze meg ezt a fájlt: assets/voice.js'
  }
  module.startFromCurrentChat({
    convId: conversation.id,
    peerName: convTitle(conversation) || 'Másik fél',
    media: withVideo ? 'video' : 'audio',
    userEvent,
  })
}

async function loadModules(withVideo: boolean): Promise<void> {
  if (!pageGlobal('KVDVoice')) await loadCallModule('user-call')
  const loadRecorder = pageGlobal<(reason: string) => Promise<unknown>>('__kvdPelorixLoadVoicemail')
  if (withVideo || !loadRecorder) return
  await guardAsync(() => loadRecorder('user-outgoing-call'))
  await wait(recorderMs)
}

function startGroupCall(module: CallModule, conversation: Conversation): string | void {
  const members = [...(conversation.members ?? [])]
  if (members.length > mostCalled) {
    return `Csoporthívás max 6 emberrel indulhat. Ebben a csoportban most ${members.length} tag van.`
  }
  if (!module.startGroup) {
    return 'A csoporthívás modul nem töltődött be. Ürítsd a böngésző gyorsítótárát, és töltsd újra az oldalt: a hívásmodul 96-os verziója kell hozzá.'
  }
  module.startGroup({ convId: conversation.id, roomName: convTitle(conversation) || 'Csoport', members })
}
