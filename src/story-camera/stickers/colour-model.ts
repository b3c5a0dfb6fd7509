/** The colours of a part of a picture, as a few clusters, and how well other pixels fit them. */
import { apart, type Picture } from './picture-edges.ts'

/**
 * A group of similar Lab colours. The share is its part of the sampled pixels, from 0 to 1.
 */
interface Cluster {
  mean: number[]
  /** By channel, squared. */
  spread: number[]
  share: number
}

type ColourModel = Cluster[]

const clusterCount = 6
const rounds = 8
const sampleSize = 6000
const fewestPixels = 20
/**
 * Added to the variance of every channel, so that a cluster of one flat colour still has a spread
 * of 9 instead of 0, by which misfits would have to divide.
 */
const leastSpread = 9
const leastShare = 0.01

/** Fails for a part that hardly exists. */
export function colourModel({ lab }: Picture, belongs: (at: number) => boolean): ColourModel {
  // Three numbers of lab make one pixel, so these are pixel numbers, not places in the array.
  const members = Array.from({ length: lab.length / 3 }, (_, at) => at).filter(belongs)
  if (members.length < fewestPixels) throw new Error('No clear subject')
  // Takes every step-th pixel, which keeps the sample within its limit: 15,000 members give step 3
  // and 5,000 samples, 6,001 give step 2 and 3,001.
  const step = Math.ceil(members.length / sampleSize)
  const sample = Float32Array.from(members.filter((_, i) => i % step === 0).flatMap((at) => colourOf(lab, at)))
  const count = sample.length / 3
  let clusters = farColours(sample).map((mean) => ({ mean, spread: [0, 0, 0], share: 0 }))
  // The rounds of k-means: each sample joins its nearest centre, then the centres move to the mean
  // of their members.
  for (let round = 0; round < rounds; round++) {
    const centres = Float32Array.from(clusters.flatMap(({ mean }) => mean))
    const sums = clusters.map(() => ({ members: 0, sum: [0, 0, 0], squares: [0, 0, 0] }))
    for (let at = 0; at < count; at++) {
      const own = sums[nearest(sample, at, centres)]!
      own.members++
      for (let i = 0; i < 3; i++) {
        own.sum[i]! += sample[3 * at + i]!
        own.squares[i]! += sample[3 * at + i]! ** 2
      }
    }
    clusters = sums.map((own, at) => {
      // A cluster without members keeps its old centre for the next round. Its spread then means
      // nothing, but with a share of 0 it is dropped at the end unless it gains members.
      const mean = own.members ? own.sum.map((value) => value / own.members) : clusters[at]!.mean
      // The mean of the squares less the square of the mean: for 10 and 20 that is 250 - 225 = 25,
      // and 34 with the least spread.
      const spread = own.squares.map((value, i) => value / Math.max(1, own.members) - mean[i]! ** 2 + leastSpread)
      return { mean, spread, share: own.members / count }
    })
  }
  return clusters.filter(({ share }) => share > leastShare)
}

/** How badly each pixel fits, on a scale on which models can be compared. */
export function misfits({ lab }: Picture, model: ColourModel): Float32Array {
  // The part of the cost that doesn't depend on the pixel: wide and rare clusters start out
  // dearer. With the sum below it is the negative logarithm of a weighted normal distribution,
  // without a constant that is the same for any model.
  const costs = model.map(({ spread, share }) => 0.5 * Math.log(spread[0]! * spread[1]! * spread[2]!) - Math.log(share))
  return Float32Array.from({ length: lab.length / 3 }, (_, at) => {
    let best = Infinity
    for (let i = 0; i < model.length; i++) {
      const { mean, spread } = model[i]!
      let cost = costs[i]!
      for (let part = 0; part < 3; part++) cost += (0.5 * (lab[3 * at + part]! - mean[part]!) ** 2) / spread[part]!
      best = Math.min(best, cost)
    }
    return best
  })
}

const colourOf = (lab: Float32Array, at: number): number[] => [lab[3 * at]!, lab[3 * at + 1]!, lab[3 * at + 2]!]

/** Each is the colour farthest from those before. */
function farColours(sample: Float32Array): number[][] {
  // Starts from the first sample, so the same picture gives the same clusters. A sample of fewer
  // than six different colours must repeat some; nearest gives ties to the earlier centre, so the
  // copies stay empty.
  const found = [0]
  const away = Float32Array.from({ length: sample.length / 3 }, (_, at) => apart(sample, at, 0))
  while (found.length < clusterCount) {
    const next = away.indexOf(Math.max(...away))
    found.push(next)
    for (let at = 0; at < away.length; at++) away[at] = Math.min(away[at]!, apart(sample, at, next))
  }
  return found.map((at) => colourOf(sample, at))
}

function nearest(sample: Float32Array, at: number, centres: Float32Array): number {
  let [best, least] = [0, Infinity]
  for (let i = 0; i < clusterCount; i++) {
    const away = apart(sample, at, i, centres)
    if (away < least) [best, least] = [i, away]
  }
  return best
}
