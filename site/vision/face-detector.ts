/** Finds the face in a picture, with its eyes. */
import type { Face, FaceDetector } from '../../src/story-camera/effects/vision.ts'
import { loadNetwork, type Files } from './interpreter.ts'
import { makeSquare } from './square.ts'

const side = 128
/** For each guess that the network makes: four numbers for the frame of the face, then its points. */
const numbersAGuess = 16
const pointsStart = 4
const points = 6

/** The middles of the places where the network looks: a fine grid twice, then a coarse one six times. */
const places = [
  [16, 2],
  [8, 6],
].flatMap(([cells = 0, times = 0]) =>
  Array.from({ length: cells * cells * times }, (_, i) => {
    const cell = Math.floor(i / times)
    return { x: ((cell % cells) + 0.5) / cells, y: (Math.floor(cell / cells) + 0.5) / cells }
  }),
)

export async function makeFaceDetector(
  files: Files,
  { model, confidence }: { model: string; confidence: number },
): Promise<FaceDetector> {
  const network = await loadNetwork(files, model)
  const read = makeSquare(side, -1)
  const leastScore = Math.log(confidence / (1 - confidence))

  /** The surest face alone: nobody asks for a second. */
  function detect(picture: HTMLCanvasElement): Face[] {
    const scale = side / Math.max(picture.width, picture.height)
    const width = picture.width * scale
    const height = picture.height * scale
    const left = (side - width) / 2
    const top = (side - height) / 2
    const [guesses, scores] = network.run(read(picture, [left, top, width, height])) as [Float32Array, Float32Array]
    let best = 0
    scores.forEach((score, i) => score > scores[best]! && (best = i))
    if (scores[best]! < leastScore) return []
    const place = places[best]!
    const at = (i: number) => guesses[best * numbersAGuess + pointsStart + i]!
    const keyPoints = Array.from({ length: points }, (_, i) => ({
      x: (place.x * side + at(2 * i) - left) / width,
      y: (place.y * side + at(2 * i + 1) - top) / height,
    }))
    return [{ keyPoints }]
  }

  return { detect, close: network.close }
}
