/** A picture of the device or of the network, ready to be drawn. Fails when it can't be opened. */
export async function loadPicture(source: Blob | string): Promise<HTMLImageElement> {
  const image = new Image()
  const ownAddress = source instanceof Blob ? URL.createObjectURL(source) : ''
  // What comes from elsewhere without leave would lock every surface that it is drawn on.
  if (!ownAddress && /^https?:/i.test(String(source))) image.crossOrigin = 'anonymous'
  image.src = ownAddress || String(source)
  try {
    await image.decode()
  } finally {
    if (ownAddress) URL.revokeObjectURL(ownAddress)
  }
  return image
}
