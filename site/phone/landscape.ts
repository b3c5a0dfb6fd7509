/** Pictures for a phone on which nobody has taken any yet: hills under the sun or the moon, each in a light of its own. */

const width = 1080
const height = 1440
const hues = [14, 206, 252, 338, 188, 30, 226, 286]

export async function drawLandscape(number: number): Promise<File> {
  const canvas = new OffscreenCanvas(width, height)
  const surface = canvas.getContext('2d')!
  const hue = hues[number % hues.length]!
  const isNight = number % 3 === 2
  const light = (share: number) => (isNight ? 8 + 30 * share : 38 + 50 * share)

  const sky = surface.createLinearGradient(0, 0, 0, height * 0.6)
  sky.addColorStop(0, `hsl(${hue + 24} 42% ${light(0.3)}%)`)
  sky.addColorStop(1, `hsl(${hue} 64% ${light(0.9)}%)`)
  surface.fillStyle = sky
  surface.fillRect(0, 0, width, height)

  surface.fillStyle = isNight ? '#fdf6dc' : '#fffbe8'
  surface.beginPath()
  surface.arc(width * (0.25 + 0.5 * ((number * 0.37) % 1)), height * 0.3, isNight ? 56 : 92, 0, 7)
  surface.fill()

  for (let row = 0; row < 5; row++) {
    surface.fillStyle = `hsl(${hue + row * 5} 30% ${light(0.55 - row * 0.13)}%)`
    surface.beginPath()
    surface.moveTo(0, height)
    for (let x = 0; x <= width; x += 12) {
      const wave = Math.sin(x / (150 + 40 * row) + number * 1.7 + row * 2) + 0.4 * Math.sin(x / 47 + row + number)
      surface.lineTo(x, height * (0.46 + 0.11 * row) - 46 * wave)
    }
    surface.lineTo(width, height)
    surface.fill()
  }
  const picture = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.86 })
  return new File([picture], `taj-${number + 1}.jpg`, { type: picture.type })
}
