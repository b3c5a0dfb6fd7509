/**
 * Photos are made smaller before they go up: nobody sees the difference, and everybody would wait for it. Those that only
 * some browsers can show become ordinary ones, where this one can.
 */

/** Of the longer side, in px. */
const longestSide = 2048
/** Of the shorter one: a long screenshot must stay readable. */
const leastWidth = 1080
const quality = 0.85

/** What iPhones make can be seen only there. */
export const isUnseen = ({ type, name }: File): boolean => /hei[cf]$/i.test(type || name)

/** Only what cameras make: drawings and screenshots would lose their sharp edges, moving pictures their movement. */
export async function prepareImageFile(file: File): Promise<File | undefined> {
  // AVIF is a mere file to those who get it.
  const mustChange = isUnseen(file) || /avif$/i.test(file.type || file.name)
  if (file.type !== 'image/jpeg' && !mustChange) return undefined
  // One that this browser can't read goes as it is.
  const picture = await createImageBitmap(file).catch(() => undefined)
  if (!picture) return undefined
  try {
    // A moving one would stand still.
    if (mustChange && (await file.slice(8, 12).text()) === 'avis') return undefined
    const { width, height } = picture
    const fitting = Math.max(longestSide / Math.max(width, height), leastWidth / Math.min(width, height))
    if (fitting >= 1 && !mustChange) return undefined
    const scale = Math.min(1, fitting)
    const canvas = document.createElement('canvas')
    canvas.width = Math.round(width * scale)
    canvas.height = Math.round(height * scale)
    const drawing = canvas.getContext('2d')!
    drawing.imageSmoothingQuality = 'high'
    // What can be seen through would become black.
    drawing.fillStyle = 'white'
    drawing.fillRect(0, 0, canvas.width, canvas.height)
    drawing.drawImage(picture, 0, 0, canvas.width, canvas.height)
    const smaller = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/jpeg', quality))
    if (!smaller || (smaller.size >= file.size && !mustChange)) return undefined
    return new File([smaller], file.name.replace(/\.(hei[cf]|avif)$/i, '.jpg'), { type: smaller.type })
  } finally {
    picture.close()
  }
}
