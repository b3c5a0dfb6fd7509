/**
 * Publishes an edited story through the chat's own save, which knows about audience, upload and retries: the edited
 * media takes the place of the picked file in the one request, or the one store write, that carries it out of the page.
 */
import { isRecord, parseJson } from '../../core/text.ts'
import type { StoryExport } from './story-export-186.ts'

const waitMs = 45_000

/** The composer says where the story goes by the name of its button. */
export const isServerStory = (publish: HTMLButtonElement): boolean => publish.ariaLabel === 'Azonnali megosztás'

interface Delivery {
  encoded: StoryExport
  onAccepted(): void
  /** True once for the picked file, and never after the delivery has ended. */
  takes(file: unknown): boolean
}

export function deliverStory(
  publishButton: HTMLButtonElement,
  source: Blob,
  encoded: StoryExport,
  onAccepted: () => void,
): () => void {
  let isOver = false
  const takes = (file: unknown) => !isOver && isSource(file, source) && (undo(), true)
  const intercept = isServerStory(publishButton) ? interceptUpload : interceptStoreWrite
  const takeBack = intercept({ encoded, onAccepted, takes })
  const late = setTimeout(undo, waitMs)
  try {
    publishButton.click()
  } catch (failure) {
    undo()
    throw failure
  }
  return undo

  /** What somebody else installed on top meanwhile stays, and goes on calling us: then we only pass on. */
  function undo(): void {
    isOver = true
    clearTimeout(late)
    takeBack()
  }
}

const isSource = (value: unknown, source: Blob): boolean =>
  value instanceof Blob && value.size === source.size && value.type === source.type

function interceptUpload({ encoded, onAccepted, takes }: Delivery): () => void {
  const send = window.fetch
  const intercept: typeof fetch = async (input, init) => {
    const form = storyForm(input, init)
    if (!form || !takes(form.get('file'))) return send(input, init)
    form.set('file', encoded.file, encoded.name)
    form.set('poster', encoded.poster, 'boritokep.jpg')
    const response = await send(input, init)
    if (response.ok)
      void response
        .clone()
        .text()
        .then(readAnswer, () => {})
    return response
  }
  const readAnswer = (body: string) => {
    const answer = parseJson(body)
    if (isRecord(answer) && answer.ok === true) onAccepted()
  }
  window.fetch = intercept
  return () => {
    if (window.fetch === intercept) window.fetch = send
  }
}

function storyForm(input: RequestInfo | URL, init: RequestInit | undefined): FormData | null {
  const address = new URL(input instanceof Request ? input.url : input, document.baseURI)
  const isStory = address.origin === location.origin && address.searchParams.get('api') === 'story_create'
  if (!isStory || init?.method?.toUpperCase() !== 'POST' || !(init.body instanceof FormData)) return null
  return init.body.has('audience') && init.body.has('members') ? init.body : null
}

function interceptStoreWrite({ encoded, onAccepted, takes }: Delivery): () => void {
  const stores = window.IDBObjectStore?.prototype
  const put = stores?.put
  if (!put) throw new Error('A helyi tárhely nem elérhető.')
  function intercept(this: IDBObjectStore, ...[value, ...key]: Parameters<typeof put>): IDBRequest<IDBValidKey> {
    const isStories = this.name === 'storyItems' && this.transaction.db.name === 'talvenor-android-story-preview'
    if (!isStories || !takes(value?.file)) return put.call(this, value, ...key)
    this.transaction.addEventListener('complete', onAccepted, { once: true })
    const { file, name, poster } = encoded
    return put.call(this, { ...value, file, name, kind: file.type.split('/')[0], thumbnail: poster }, ...key)
  }
  stores.put = intercept
  return () => {
    if (stores.put === intercept) stores.put = put
  }
}
