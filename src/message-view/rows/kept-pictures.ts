/** A row that is drawn anew would lose its pictures for as long as the browser needs to bring the new ones. */

const pictures = '.kvdPelorixMediaGroupImg, .kvdPelorixFileImage'

/** Pictures that are still there stay. Where another one comes, the last one is shown until that can be seen. */
export function keepingPictures(row: Element, draw: () => void): void {
  const before: (HTMLImageElement | undefined)[] = [...row.querySelectorAll<HTMLImageElement>(pictures)]
  draw()
  const now = [...row.querySelectorAll<HTMLImageElement>(pictures)]
  const same = now.map(({ src }) => {
    const at = before.findIndex((old) => old?.src === src)
    return at < 0 ? undefined : before.splice(at, 1, undefined)[0]
  })
  for (const [at, next] of now.entries()) {
    const old = same[at] ?? before[at]
    if (!old?.complete || old.className !== next.className) continue
    next.replaceWith(old)
    if (old.src === next.src) continue
    const show = () => old.replaceWith(next)
    void next.decode().then(show, show)
  }
}
