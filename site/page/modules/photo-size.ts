/** Photos are made smaller before they go up: nobody sees the difference, and everybody would wait for it. */

/** Of the longer side, in px. */
const longestSide = 2048
/** Of the shorter one: a long screenshot must stay readable. */
const leastWidth = 1080
const quality = 0.85

/** Only what cameras make: drawings and screenshots would lose their sharp edges, moving pictures their movement. */
export async function prepareImageFile(file: File): Promise<File | undefined> {
  if (file.type !== 'image/jpeg') return undefined
  const picture = await createImageBitmap(file)
  try {
    const { width, height } = picture
    const scale = Math.max(longestSide / Math.max(width, height), leastWidth / Math.min(width, height))
    if (scale >= 1) return undefined
    const canvas = document.createElement('canvas')
    canvas.width = Math.round(width * scale)
    canvas.height = Math.round(height * scale)
    const drawing = canvas.getContext('2d')!
    drawing.imageSmoothingQuality = 'high'
    drawing.drawImage(picture, 0, 0, canvas.width, canvas.height)
    const smaller = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality))
    return smaller && smaller.size < file.size ? new File([smaller], file.name, { type: smaller.type }) : undefined
  } finally {
    picture.close()
  }
}
