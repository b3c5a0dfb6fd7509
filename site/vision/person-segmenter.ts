/** Tells the people in a picture from what is behind them. */
import type { PersonSegmenter } from '../../src/story-camera/effects/vision.ts'
import { loadNetwork, type Files } from './interpreter.ts'
import { makeSquare } from './square.ts'

const side = 256

export async function makePersonSegmenter(files: Files, { model }: { model: string }): Promise<PersonSegmenter> {
  const network = await loadNetwork(files, model)
  const read = makeSquare(side, 0)
  return {
    segment(picture, _, done) {
      const [data] = network.run(read(picture)) as [Float32Array]
      done([{ width: side, height: side, data }])
    },
    close: network.close,
  }
}
