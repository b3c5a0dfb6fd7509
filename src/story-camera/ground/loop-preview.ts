/** A boomerang in the story composer plays over and over, silently, whenever nothing covers it. */

const releaseMs = 650

export function loopPreview(composer: HTMLDialogElement, heldPointer?: number): void {
  const video = composer.querySelector<HTMLVideoElement>('video.kvdChatStoryMedia')
  if (!video) return
  const closed = new AbortController()
  const { signal } = closed
  Object.assign(video, {
    controls: false,
    muted: true,
    defaultMuted: true,
    playsInline: true,
    loop: true,
    autoplay: true,
  })
  if (heldPointer !== undefined) ignoreRelease(composer, heldPointer, signal)

  const play = () => {
    if (!composer.open || !video.isConnected) return
    const isCovered =
      document.hidden ||
      composer.hasAttribute('data-studio-page') ||
      document.querySelector('dialog.kvdChatStoryAudience[open]') !== null
    if (isCovered) video.pause()
    else if (video.paused) video.play().catch(() => {})
  }
  for (const event of ['canplay', 'pause']) video.addEventListener(event, play, { signal })
  composer.addEventListener('kvd:studio-resume', play, { signal })
  document.addEventListener('visibilitychange', play, { signal })
  // The events of dialogs don't bubble.
  document.addEventListener('close', play, { capture: true, signal })
  composer.addEventListener('close', () => closed.abort())
  play()
}

/** The finger may still be on the shutter, under which an editor tool has just appeared: its click is no press. */
function ignoreRelease(composer: HTMLDialogElement, pointer: number, closed: AbortSignal): void {
  const over = new AbortController()
  const end = () => over.abort()
  const options = { capture: true, signal: over.signal }
  const endLater = (event: PointerEvent) => event.pointerId === pointer && setTimeout(end, releaseMs)
  window.addEventListener('pointerdown', end, options)
  window.addEventListener('pointerup', endLater, options)
  window.addEventListener('pointercancel', endLater, options)
  closed.addEventListener('abort', end)
  const swallow = (event: MouseEvent) => {
    if (!event.isTrusted || !event.detail) return
    event.preventDefault()
    event.stopImmediatePropagation()
    end()
  }
  composer.addEventListener('click', swallow, options)
}
