/** A row that is drawn anew would lose its pictures for as long as the browser needs to bring the new ones. */

const pictures = '.kvdPelorixMediaGroupImg, .kvdPelorixFileImage'

/** Each picture stays until the one in its place can be seen. */
export function keepingPictures(row: Element, draw: () => void): void {
  const before = [...row.querySelectorAll<HTMLImageElement>(pictures)]
  draw()
  for (const [at, next] of [...row.querySelectorAll<HTMLImageElement>(pictures)].entries()) {
    const old = before[at]
    if (!old?.complete || old.className !== next.className) continue
    next.replaceWith(old)
    if (old.src === next.src) continue
    const show = () => old.replaceWith(next)
    void next.decode().then(show, show)
  }
}
