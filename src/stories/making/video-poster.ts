/** The still that stands for a new video: it came with the file, or is drawn from what the composer shows. */
import { kvdChatStoryCaptureThumbnail } from '../lists/story-media.ts'

/** A video's first frame is often black: this far in, in seconds, there is something to see. */
const stillMoment = 0.35

interface VideoPoster {
  /** Draws the still from the present frame, unless there is one or it is being made. */
  capture(): void
  /** A video that has no picture on screen yet goes to the moment of its still. */
  seek(): void
  /** The still, one that is being made, or nothing. */
  still(): Blob | Promise<Blob | null> | null
  dispose(): void
}

export function videoPoster(video: HTMLVideoElement, given: unknown): VideoPoster {
  let poster = given instanceof Blob ? given : null
  let job: Promise<Blob | null> | undefined
  let address = ''
  let isOver = false

  function show(): void {
    if (!poster || address || isOver) return
    address = URL.createObjectURL(poster)
    video.poster = address
  }

  function capture(): void {
    if (poster || job || video.seeking) return
    job = kvdChatStoryCaptureThumbnail(video, true)
    void job?.then((still) => {
      poster = still
      show()
    })
  }

  show()
  video.addEventListener('loadeddata', capture)
  video.addEventListener('seeked', capture)
  return {
    capture,
    seek() {
      const { duration, readyState } = video
      if (poster || readyState >= HTMLMediaElement.HAVE_CURRENT_DATA || !Number.isFinite(duration) || duration <= 0)
        return
      video.currentTime = Math.min(stillMoment, duration / 2)
    },
    still: () => poster ?? job ?? null,
    dispose() {
      isOver = true
      if (address) URL.revokeObjectURL(address)
    },
  }
}
