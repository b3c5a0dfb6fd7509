/**
 * The phone's gallery. Stories are made of what lies there: the page gets small pictures of it, page by page, and the
 * file itself when its next file chooser opens. What the member saves of a story comes here, too.
 */
import { hexOf } from '../../src/core/text.ts'
import { drawLandscape } from './landscape.ts'
import { smallPicture } from './small-picture.ts'

const firstPictures = 20
const inPage = 12
const inEvent = 6

interface PageRequest {
  token: string
  tileWidth: number
  files: File[]
  shown: number
}

interface Export {
  type: string
  size: number
  pieces: Uint8Array<ArrayBuffer>[]
}

/** Newest first; a new phone has some already. */
let files: Promise<File[]> | undefined
let request: PageRequest | undefined
let chosen: File | undefined
const incoming = new Map<string, Export>()

const filesHere = (): Promise<File[]> =>
  (files ??= Promise.all(Array.from({ length: firstPictures }, (_, at) => drawLandscape(at))))

/** Puts pictures and videos on the phone. */
export function addToGallery(added: readonly File[]): void {
  const before = filesHere()
  files = before.then((known) => [...added, ...known])
}

export const gallery = {
  prepareStoryGallery: (): void => {},
  requestStoryOutroGallery(token: string, tileWidth: number): boolean {
    request = { token, tileWidth, files: [], shown: 0 }
    void begin(request)
    return true
  },
  loadMoreStoryOutroGallery(token: string): boolean {
    if (request?.token !== token || request.shown >= request.files.length) return false
    void sendPage(request)
    return true
  },
  chooseStoryOutroPhoto(token: string, index: number): boolean {
    chosen = request?.token === token ? request.files[index] : undefined
    return chosen !== undefined
  },
  clearStoryOutroPhotos(token: string): void {
    if (request?.token === token) request = undefined
  },

  beginStoryFileExport(type: string, size: number): string {
    const token = hexOf(crypto.getRandomValues(new Uint8Array(8)))
    incoming.set(token, { type, size, pieces: [] })
    return token
  },
  writeStoryFileExport(token: string, piece: string): boolean {
    const bytes = Uint8Array.from(atob(piece), (sign) => sign.charCodeAt(0))
    return Boolean(incoming.get(token)?.pieces.push(bytes))
  },
  finishStoryFileExport(token: string, isWhole: boolean): boolean {
    const { type = '', size, pieces = [] } = incoming.get(token) ?? {}
    incoming.delete(token)
    const file = new File(pieces, `tortenet.${type.startsWith('video/') ? 'mp4' : 'jpg'}`, { type })
    if (!isWhole || file.size !== size) return false
    addToGallery([file])
    return true
  },
}

async function begin(page: PageRequest): Promise<void> {
  page.files = await filesHere()
  await sendPage(page)
}

async function sendPage(page: PageRequest): Promise<void> {
  const end = Math.min(page.shown + inPage, page.files.length)
  while (page.shown < end) {
    const from = page.shown
    page.shown = Math.min(from + inEvent, end)
    const part = page.files.slice(from, page.shown)
    const photos = await Promise.all(
      part.map(async (file, at) => ({ index: from + at, ...(await smallPicture(file, page.tileWidth)) })),
    )
    if (request !== page) return
    const detail = {
      requestToken: page.token,
      photos,
      complete: page.shown === end,
      more: end < page.files.length,
    }
    window.dispatchEvent(new CustomEvent('kvd:story-outro-photos', { detail }))
  }
}

/** The chosen file takes the place of the next file chooser. */
export function answerFileChoosers(): void {
  window.addEventListener('click', takeChooser, true)
}

function takeChooser(press: MouseEvent): void {
  const { target: input } = press
  if (!chosen || !(input instanceof HTMLInputElement) || input.type !== 'file') return
  press.preventDefault()
  const transfer = new DataTransfer()
  transfer.items.add(chosen)
  chosen = undefined
  setTimeout(() => {
    input.files = transfer.files
    input.dispatchEvent(new Event('change', { bubbles: true }))
  })
}
