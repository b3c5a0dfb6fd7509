/**
 * The stickers that the member has saved in the chat. They belong to who is signed in: when somebody else takes over,
 * they leave the screen.
 */
import { build, html, isRecord } from '../../core/text.ts'
import { photoCanvas } from './photo-sticker.ts'
import { cropInk, sticker } from './sticker-art.ts'
import { addGrid, addPhotoTile, addTile, type PickerView } from './sticker-view.ts'

/** What the chat offers for them. */
type Page = Window & { kvdChatStickerBridge?: { owner?(): string; list?(): Promise<unknown> } }

const world = window as Page
const widest = 0.4

/**
 * Remembers whose stickers are being shown and compares that with the present owner after each
 * wait and whenever the page is seen again. The photo tile works without the chat, so it is added
 * before anything is asked.
 */
export function fillLibrary(view: PickerView): void {
  const { body, signal, pick } = view
  const grid = addGrid(body, 4)
  const photoTile = addPhotoTile(grid, view)
  const status = build(html`<p class="stickers-status" role="status">Matricák betöltése…</p>`)
  body.append(status)
  const bridge = world.kvdChatStickerBridge
  const owner = bridge?.owner?.()
  if (!owner || !bridge?.list) {
    status.textContent = 'A mentett matricák jelenleg nem érhetők el.'
    return
  }
  // Reads the bridge from the window anew, so one that was replaced or removed since counts as a
  // change of owner as well.
  const isTheirs = () => world.kvdChatStickerBridge?.owner?.() === owner
  const clear = () => grid.replaceChildren(photoTile)
  const check = () => {
    if (isTheirs()) return
    clear()
    status.textContent = 'A mentett matricák új profillal nyithatók meg.'
  }
  // Another profile can take over while this page is out of sight. Both listeners end with the
  // view, through its signal.
  window.addEventListener('focus', check, { signal })
  document.addEventListener('visibilitychange', check, { signal })
  void bridge.list().then(showList)

  function showList(answer: unknown): void {
    if (signal.aborted) return
    // A refusal, an unexpected shape and a changed owner all end in the same message.
    const stickers = isRecord(answer) && answer.ok && isTheirs() ? answer.stickers : null
    if (!Array.isArray(stickers)) {
      status.textContent = 'A mentett matricák most nem érhetők el.'
      return
    }
    // Only ids of 64 lowercase hexadecimal digits pass, so they can go into an address without
    // escaping. A row without an id turns into `undefined` as text and drops out; the labels
    // number what is left.
    const ids = stickers.map((row) => String(row?.id)).filter((id) => /^[\da-f]{64}$/.test(id))
    status.textContent = ids.length ? '' : 'Még nincsenek mentett matricáid.'
    ids.forEach((id, at) => {
      const label = `Mentett matrica ${at + 1}`
      const picture = html`<img src="${addressOf(id)}" alt="" loading="lazy" decoding="async" draggable="false" />`
      const tile = addTile(grid, label, picture, () => void open(tile, id, label))
    })
  }

  async function open(tile: HTMLButtonElement, id: string, label: string): Promise<void> {
    // Prevents a second tap from opening the same sticker while the first is still loading.
    tile.disabled = true
    try {
      if (!isTheirs()) throw new Error('other-owner')
      const art = cropInk(await photoCanvas(await fetchPicture(addressOf(id), signal), signal))
      // Asked again because fetching and decoding take time, and the owner may have changed
      // meanwhile.
      if (!isTheirs()) throw new Error('other-owner')
      // Limits the height as well as the width. A square would get 0.48 and is held at 0.4; art of
      // 200 by 400 gets 0.24, which makes it 0.48 high in the same unit.
      pick(sticker(label, art, Math.min(widest, (0.48 * art.width) / art.height)))
    } catch {
      if (signal.aborted) return
      status.textContent = 'A matricát most nem sikerült megnyitni.'
      if (!isTheirs()) clear()
    } finally {
      tile.disabled = false
    }
  }
}

const addressOf = (id: string): string => `${location.pathname}?api=chat_sticker_asset&id=${id}`

async function fetchPicture(address: string, signal: AbortSignal): Promise<Blob> {
  const answer = await fetch(address, {
    mode: 'same-origin',
    credentials: 'same-origin',
    redirect: 'error',
    cache: 'no-store',
    signal,
  })
  // An error page can arrive with a good status, so the type is checked too. Comparing only the
  // start lets parameters follow the type.
  if (!answer.ok || !answer.headers.get('Content-Type')?.startsWith('image/png')) throw new Error('no-sticker')
  return answer.blob()
}
