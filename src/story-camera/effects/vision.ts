/**
 * The site's vision runtime, which finds faces and people in a picture. It is large and loads only when an effect needs
 * it; a site without it has every effect but those.
 */
import { fileAddress } from '../module-folder.ts'

interface Point {
  /** Fractions of the picture's sides. */
  x: number
  y: number
}

export interface Face {
  /** The first two are the eyes. */
  keyPoints: Point[]
}

export interface FaceDetector {
  /** `ms` must be greater than at the call before. */
  detect(picture: HTMLCanvasElement, ms: number): Face[]
  close(): void
}

export interface PersonMask {
  width: number
  height: number
  /** How surely each pixel belongs to it, 0 to 1. */
  data: Float32Array
}

export interface PersonSegmenter {
  /** Of two masks the second is the person. The answer may come during the call or later. */
  segment(picture: HTMLCanvasElement, ms: number, done: (masks: PersonMask[]) => void): void
  close(): void
}

interface Runtime {
  loadFiles(folder: string): Promise<unknown>
  makeFaceDetector(files: unknown, options: { model: string; confidence: number }): Promise<FaceDetector>
  makePersonSegmenter(files: unknown, options: { model: string }): Promise<PersonSegmenter>
}

/** One load for all who ask. A failed one is forgotten, so that the next request tries again. */
export function loadedOnce<T>(load: () => Promise<T>): () => Promise<T> {
  let loading: Promise<T> | undefined
  return () =>
    (loading ??= load().catch((failure: unknown) => {
      loading = undefined
      throw failure
    }))
}

let tries = 0
const loadRuntime = loadedOnce(async () => {
  // Browsers remember a module that failed by its address.
  const again = tries++ ? `?again=${tries}` : ''
  const runtime = (await import(/* @vite-ignore */ fileAddress(`vision/vision_bundle.js${again}`))) as Runtime
  return { runtime, files: await runtime.loadFiles(fileAddress('vision/wasm')) }
})

export async function loadFaceDetector(): Promise<FaceDetector> {
  const { runtime, files } = await loadRuntime()
  return runtime.makeFaceDetector(files, { model: fileAddress('vision/face.tflite'), confidence: 0.5 })
}

export async function loadPersonSegmenter(): Promise<PersonSegmenter> {
  const { runtime, files } = await loadRuntime()
  return runtime.makePersonSegmenter(files, { model: fileAddress('vision/person.tflite') })
}
