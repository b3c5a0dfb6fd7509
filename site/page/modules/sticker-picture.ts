/** Makes a sticker of any picture: small, and kept with its see-through parts. */

/** Of the longer side, in px. */
const longestSide = 512

export async function stickerFrom(file: File): Promise<Blob> {
  const picture = await createImageBitmap(file)
  const scale = Math.min(1, longestSide / Math.max(picture.width, picture.height))
  const [width, height] = [Math.ceil(picture.width * scale), Math.ceil(picture.height * scale)]
  const canvas = new OffscreenCanvas(width, height)
  const drawing = canvas.getContext('2d')!
  // A photo has corners, a drawing its own outline.
  if (file.type === 'image/jpeg') {
    drawing.roundRect(0, 0, width, height, Math.min(width, height) / 8)
    drawing.clip()
  }
  drawing.imageSmoothingQuality = 'high'
  drawing.drawImage(picture, 0, 0, width, height)
  picture.close()
  return canvas.convertToBlob({ type: 'image/png' })
}
