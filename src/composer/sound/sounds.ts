/**
 * Plays the short cues of an open conversation: a loop while somebody types, a tone for a message sent, a gift's own
 * sound. It knows nothing of the client but a snapshot that it asks for whenever it decides: a cue carries the one of
 * the moment it was asked for, and sounds only while the current one still matches and allows it.
 */
import { sinceMs } from '../../core/clock.ts'
import { recall, remember } from '../../core/device/device-store.ts'
import { guard, guardAsync } from '../../core/guard.ts'
import { page, qxPageVisible } from '../../core/page.ts'
import { isFileItself } from '../../core/wire/own-file.ts'
import { kvdQxReadIsSlowV709 } from '../../core/wire/read-speed.ts'

export interface SoundSnapshot {
  /** The signed-in member, '' for none. */
  owner: string
  /** The open conversation, 0 for none. */
  conversation: number
  /** Changes with every opening and return to the list. */
  epoch: number
  /** The conversation is on screen and has the member's attention. */
  visible: boolean
  /** Something else sounds or records. */
  busy: boolean
}

/** The right to one cue; used at most once. */
export interface SoundIntent {
  stamp: SoundSnapshot
  token: number
  eligible: boolean
  consumed: boolean
}

type TypingReceipt = Pick<SoundIntent, 'stamp' | 'token'>

export interface ChatSounds {
  /** Somebody types, or no longer; with the receipt of when the question was asked. */
  typing(on: boolean, receipt?: TypingReceipt): void
  typingRequest(): TypingReceipt
  intent(): SoundIntent
  sent(intent: SoundIntent | null | undefined): void
  /** Loads a gift's sound; null when none may be heard, else what plays it at its moment. */
  prepareGift(address: string): ((overlay: Element) => void) | null
  /** Silences everything, and whatever was asked for until now. */
  stop(): void
  /** For every press: browsers allow sound only after one. */
  unlock(event: Event): void
  isEnabled(): boolean
  setEnabled(on: boolean): void
  /** Another window of the site has changed an entry of the store, or all of them (null). */
  preferenceChanged(key: string | null): void
}

interface Options {
  snapshot(): SoundSnapshot
  /** Where the cue of a kind lies. */
  address(kind: 'typing' | 'send'): string
}

const cacheName = 'kvd-chat-sounds-v1'
const typingLastsMs = 7000
const latestGiftMs = 400
const watchEveryMs = 80
/** What was pressed opens first: the output takes the browser long. Within a second it still counts as asked for by hand. */
const startAfterMs = 600

const nobody: SoundSnapshot = { owner: '', conversation: 0, epoch: 0, visible: false, busy: true }

const sameMoment = (one: SoundSnapshot, other: SoundSnapshot): boolean =>
  one.owner === other.owner && one.conversation === other.conversation && one.epoch === other.epoch

export function createChatSounds({ snapshot, address }: Options): ChatSounds {
  let output: AudioContext | undefined
  let unlocked = false
  /** Rises with every stop. */
  let generation = 0
  const playing = new Set<AudioBufferSourceNode>()
  /** Cues that wait for their sound. */
  let waiting = 0
  let typingCue: { stamp: SoundSnapshot; heardAt: number; source?: AudioBufferSourceNode } | null = null

  const now = (): SoundSnapshot => guard(snapshot, nobody)

  const preferenceKey = (owner = now().owner): string => `kvd_chat_sounds_v1:${encodeURIComponent(owner)}`
  /** Choices that the store would not take. */
  const unstored = new Map<string, boolean>()
  const isEnabled = (owner?: string): boolean => {
    const key = preferenceKey(owner)
    return unstored.get(key) ?? recall(key) !== '0'
  }

  function allowed(stamp: SoundSnapshot): boolean {
    if (!unlocked || output?.state !== 'running') return false
    const current = now()
    const attended = current.owner !== '' && current.conversation > 0 && current.visible && !current.busy
    return attended && sameMoment(stamp, current) && isEnabled(current.owner)
  }

  const intent = (): SoundIntent => {
    const stamp = now()
    return { stamp, token: generation, eligible: allowed(stamp), consumed: false }
  }

  const loadSound = soundLoader(() => output)

  function play(sound: AudioBuffer, loop = false): AudioBufferSourceNode {
    const source = new AudioBufferSourceNode(output!, { buffer: sound, loop })
    source.connect(output!.destination)
    source.onended = () => playing.delete(source)
    playing.add(source)
    source.start()
    return source
  }

  /** Plays a sound once it has been loaded, if that is still wanted then. */
  async function playWhenLoaded(cue: SoundIntent, file: string, stillWanted = () => true): Promise<void> {
    waiting++
    watch(cue.stamp)
    const sound = await loadSound(file)
    waiting--
    if (sound && cue.token === generation && allowed(cue.stamp) && stillWanted()) play(sound)
  }

  function stopTyping(): void {
    const source = typingCue?.source
    typingCue = null
    if (source) end(source)
  }

  function end(source: AudioBufferSourceNode): void {
    playing.delete(source)
    source.onended = null
    source.stop()
    source.disconnect()
  }

  function stop(): void {
    generation++
    stopTyping()
    for (const source of playing) end(source)
    endWatch()
  }

  let watchTimer = 0

  /** While something sounds: silence follows within a moment when the page no longer allows it. */
  function watch(stamp: SoundSnapshot): void {
    watchTimer ||= window.setInterval(() => {
      if (!playing.size && !typingCue && !waiting) endWatch()
      else if (!allowed(stamp)) stop()
      else if (typingCue && sinceMs(typingCue.heardAt) > typingLastsMs) stopTyping()
    }, watchEveryMs)
  }

  function endWatch(): void {
    clearInterval(watchTimer)
    watchTimer = 0
  }

  async function startTyping(stamp: SoundSnapshot): Promise<void> {
    const cue = { stamp, heardAt: Date.now() } as NonNullable<typeof typingCue>
    typingCue = cue
    watch(stamp)
    const sound = await loadSound(address('typing'))
    if (typingCue !== cue) return
    if (sound && sinceMs(cue.heardAt) <= typingLastsMs && allowed(stamp)) cue.source = play(sound, true)
    else stopTyping()
  }

  function typing(on: boolean, receipt: TypingReceipt = intent()): void {
    if (receipt.token !== generation || !sameMoment(receipt.stamp, now())) return
    if (!on || !allowed(receipt.stamp)) return stopTyping()
    if (typingCue && sameMoment(typingCue.stamp, receipt.stamp)) typingCue.heardAt = Date.now()
    else void startTyping(receipt.stamp)
  }

  function sent(cue: SoundIntent | null | undefined): void {
    if (!cue || cue.consumed) return
    cue.consumed = true
    if (cue.eligible && cue.token === generation && allowed(cue.stamp)) void playWhenLoaded(cue, address('send'))
  }

  function prepareGift(file: string): ((overlay: Element) => void) | null {
    const cue = intent()
    if (!cue.eligible) return null
    void loadSound(file)
    return (overlay) => {
      const begunAt = Date.now()
      if (cue.consumed) return
      cue.consumed = true
      void playWhenLoaded(cue, file, () => overlay.isConnected && sinceMs(begunAt) <= latestGiftMs)
    }
  }

  /** A press that begins a scroll of the log is no wish to hear anything. */
  const mayUnlock = (event: Event): boolean =>
    event.isTrusted && !(event.type === 'pointerdown' && page.log.contains(event.target as Node))

  async function unlock(event: Event): Promise<void> {
    if (unlocked && output?.state === 'running') return
    const { owner, conversation, visible, busy } = now()
    if (!mayUnlock(event) || !owner || busy || !isEnabled(owner)) return
    const opensFromList = event.type === 'click' && !conversation && qxPageVisible() && document.hasFocus()
    if (!opensFromList && !(conversation && visible)) return
    await new Promise<void>((go) => setTimeout(() => go(start()), startAfterMs))
    unlocked = output?.state === 'running'
    if (!allowed(now())) return
    void loadSound(address('typing'))
    void loadSound(address('send'))
  }

  async function start(): Promise<void> {
    output ??= new AudioContext()
    await output.resume().catch(() => {})
  }

  function setEnabled(on: boolean): void {
    const key = preferenceKey()
    unstored.delete(key)
    if (!remember(key, on ? '1' : '0')) unstored.set(key, on)
    if (!on) stop()
  }

  function preferenceChanged(key: string | null): void {
    if (key !== null && key !== preferenceKey()) return
    unstored.delete(preferenceKey())
    if (!isEnabled()) stop()
  }

  return {
    typing,
    typingRequest: intent,
    intent,
    sent,
    prepareGift,
    stop,
    unlock: (event) => void guardAsync(() => unlock(event)),
    isEnabled,
    setEnabled,
    preferenceChanged,
  }
}

/** Fetches and decodes each sound once; one that failed is asked for again by the next cue. */
function soundLoader(output: () => AudioContext | undefined): (address: string) => Promise<AudioBuffer | undefined> {
  const sounds = new Map<string, Promise<AudioBuffer | undefined>>()
  const load = async (address: string) => {
    const bytes = await bytesOf(address)
    const sound = bytes && (await guardAsync(() => output()?.decodeAudioData(bytes)))
    if (!sound) sounds.delete(address)
    return sound
  }
  return (address) => {
    const known = sounds.get(address) ?? load(address)
    sounds.set(address, known)
    return known
  }
}

/** From the device when it was heard before; nothing while the site can't be reached, or on a slow line. */
async function bytesOf(address: string): Promise<ArrayBuffer | undefined> {
  const cache = await guardAsync(() => globalThis.caches?.open(cacheName))
  const kept = await guardAsync(() => cache?.match(address))
  // Earlier releases have kept pages, too, that a guest network had sent in place of a sound.
  if (kept && isFileItself(kept)) return kept.arrayBuffer()
  // There a sound would hold up the messages for half a minute.
  if (kvdQxReadIsSlowV709()) return undefined
  const answer = await fetch(address, { credentials: 'same-origin' }).catch(() => undefined)
  if (!answer || !isFileItself(answer)) return void answer?.body?.cancel()
  const copy = answer.clone()
  void guardAsync(() => cache?.put(address, copy))
  return answer.arrayBuffer().catch(() => undefined)
}
