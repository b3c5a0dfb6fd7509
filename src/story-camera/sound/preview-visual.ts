/**
 * What the sound panel shows of the story. A video is played anew, from an element of the panel's own: its sound goes
 * through the panel's mix, and the composer's element stays untouched.
 */
import type { StageSource } from '../story-layer.ts'

interface MediaRecord {
  element?: StageSource | Blob
  blob?: Blob
  file?: Blob
  src?: string
  url?: string
  type?: string
  kind?: string
}

export type PreviewMedia = StageSource | Blob | MediaRecord | string

interface PreviewVisual {
  visual: StageSource | null
  release(): void
}

const videoAddress = /\.(?:mp4|webm|mov|m4v)(?:[?#].*)?$/i

/**
 * The caller must call `release` when the visual is no longer shown: a blob's address and a
 * video's data are held until then.
 */
export function previewSource(media: PreviewMedia): PreviewVisual {
  const given: MediaRecord = typeof media === 'string' ? { src: media } : (media as MediaRecord)
  const element = (given.element ?? media) as StageSource | Blob
  // A canvas is shown as it is; there is nothing to load or to give back.
  if (element instanceof HTMLCanvasElement) return { visual: element, release() {} }
  const blob = element instanceof Blob ? element : (given.blob ?? given.file)
  const shown = element instanceof HTMLElement ? element : null
  const ownAddress = blob ? URL.createObjectURL(blob) : ''
  const address = ownAddress || shown?.currentSrc || shown?.src || given.src || given.url || ''
  // A video fed by a stream may have no address at all, so the stream is carried over separately.
  const stream = shown instanceof HTMLVideoElement ? shown.srcObject : null
  const isVideo =
    shown instanceof HTMLVideoElement ||
    /^video/i.test(blob?.type || given.type || given.kind || '') ||
    videoAddress.test(address)
  if (!address && !stream) return { visual: null, release() {} }
  // A still image can be shared with the composer, since showing it changes nothing about it. Only
  // videos, and media given without an element, go on to get an element here.
  if (shown && !isVideo) return { visual: shown, release() {} }

  const own = document.createElement(isVideo ? 'video' : 'img')
  if (own instanceof HTMLVideoElement) Object.assign(own, { playsInline: true, preload: 'auto', srcObject: stream })
  if (!stream) own.src = address
  return {
    visual: own,
    release() {
      if (own instanceof HTMLVideoElement) own.srcObject = null
      own.removeAttribute('src')
      // With its sources gone, `load` makes the video drop what it has buffered; the address is
      // revoked after that.
      if (own instanceof HTMLVideoElement) own.load()
      URL.revokeObjectURL(ownAddress)
    },
  }
}
