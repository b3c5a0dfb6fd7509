/** Networks see a small square of numbers: three colours a pixel. */

type Place = [x: number, y: number, width: number, height: number]

/** `lowest` is what the network takes for black; white is 1. */
export function makeSquare(side: number, lowest: 0 | -1): (picture: HTMLCanvasElement, place?: Place) => Float32Array {
  const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side })
  const context = canvas.getContext('2d', { alpha: false, willReadFrequently: true })!
  const numbers = new Float32Array(side * side * 3)
  return (picture, place = [0, 0, side, side]) => {
    context.fillRect(0, 0, side, side)
    context.drawImage(picture, ...place)
    const { data } = context.getImageData(0, 0, side, side)
    for (let pixel = 0; pixel < side * side; pixel++) {
      for (let colour = 0; colour < 3; colour++) {
        numbers[3 * pixel + colour] = lowest + ((1 - lowest) * data[4 * pixel + colour]!) / 255
      }
    }
    return numbers
  }
}
