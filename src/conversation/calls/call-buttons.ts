/**
 * The call buttons in the conversation's header: whether they can be pressed now, and what they say when not. The
 * menu scope leaves in their data what holds for the conversation; the network decides the rest.
 */
import { chat } from '../../core/chat.ts'
import { kvdQxPrivateConnectionPending } from '../../core/model/friend-gate.ts'
import { page } from '../../core/page.ts'
import { networkShownOnline } from '../../core/wire/network-strip.ts'

export function kvdQxSyncVoiceHeadNetworkStateV545(): void {
  const voice = page.voiceHeadBtn as HTMLButtonElement | null
  if (!voice) return
  const offline = !networkShownOnline() || kvdQxPrivateConnectionPending(chat.currentConv)
  const refused = voice.dataset.kvdVoicePeerCallsEnabled === '0'
  const applies = voice.dataset.kvdVoiceContextReady === '1'
  const reason = refused ? 'A másik fél kikapcsolta a bejövő hívásokat' : offline ? 'Offline – hívás nem indítható' : ''
  const show = (button: HTMLButtonElement, usable: boolean, title: string): void => {
    button.classList.toggle('kvdQxVoiceOffline', offline)
    button.classList.toggle('kvdQxVoiceCallsBlocked', refused)
    button.disabled = !usable
    button.ariaDisabled = String(!usable)
    button.title = button.ariaLabel = reason || title
  }
  show(voice, applies && !reason, voice.dataset.kvdVoiceOnlineTitle || 'Hanghívás indítása')
  const video = page.videoHeadBtn as HTMLButtonElement | null
  if (!video) return
  const eligible = applies && chat.currentConv?.type === 'private' && canCallWithVideo()
  video.hidden = !eligible
  show(video, eligible && !reason, 'Videóhívás indítása')
}

const canCallWithVideo = (): boolean =>
  typeof navigator.mediaDevices?.getUserMedia === 'function' && typeof RTCPeerConnection === 'function'
