/**
 * The phone's own pictures and videos, which the Android app hands to a gallery in small pictures, page by page. A token
 * binds each answer to one request.
 */
import { bridges, callBridge } from '../../core/device/android-app.ts'
import { qxPageVisible } from '../../core/page.ts'
import { isRecord } from '../../core/text.ts'
import { kvdChatStoryId } from '../lists/story-model.ts'
import type { FileChooser } from './file-chooser.ts'
import { photoTile } from './gallery-markup.ts'

const mostInAnswer = 6
/** 64 KB in Base64. */
const longestPicture = 87_384

interface Place {
  /** Where the tiles stand, before `choose`. */
  grid: HTMLElement
  choose: HTMLElement
  /** Tiles that make room for the phone's. */
  recent: readonly HTMLElement[]
  chooser: FileChooser
  isCurrent(): boolean
  /** In the phone's own pixels. */
  tileWidth(): number
}

interface PhoneGallery {
  request(): void
  /** The grid was scrolled. */
  loadNextPage(): void
  clear(): void
}

const app = () => bridges(['PelorixNative'])[0] ?? {}
const appCan = (method: string): boolean => typeof app()[method] === 'function'

/** Tells the app that a file chooser for stories comes. */
export const prepareGallery = (): void => void callBridge(app(), 'prepareStoryGallery')

export function phoneGallery(place: Place, signal: AbortSignal): PhoneGallery {
  const { grid, choose, recent, chooser, isCurrent, tileWidth } = place
  const tiles = new Map<number, HTMLElement>()
  let token = ''
  let isLoading = false
  let hasMore = false

  function request(): void {
    if (token || !isCurrent() || !qxPageVisible()) return
    token = kvdChatStoryId()
    isLoading = true
    const answer = appCan('requestStoryOutroGallery')
      ? callBridge(app(), 'requestStoryOutroGallery', token, tileWidth())
      : callBridge(app(), 'requestStoryOutroPhotos', token)
    if (answer) return
    token = ''
    isLoading = false
  }

  function receive(event: Event): void {
    const { detail } = event as CustomEvent
    if (!token || !isRecord(detail) || detail.requestToken !== token || !Array.isArray(detail.photos)) return
    if (!isCurrent() || !qxPageVisible()) return
    detail.photos.slice(0, mostInAnswer).forEach(add)
    makeRoom()
    if (detail.complete === false) return
    isLoading = false
    hasMore = detail.more === true
    loadNextPage()
  }

  function add(photo: unknown): void {
    if (!isRecord(photo)) return
    const { index, jpeg, durationMs } = photo
    if (!isPosition(index) || tiles.has(index)) return
    const videoMs = Number.isFinite(durationMs) ? Number(durationMs) : undefined
    if (!isPicture(jpeg) && (jpeg !== '' || videoMs === undefined)) return
    const tile = photoTile(jpeg && `data:image/jpeg;base64,${jpeg}`, videoMs)
    tile.addEventListener('click', () =>
      chooser.open(() => callBridge(app(), 'chooseStoryOutroPhoto', token, index) || prepareGallery()),
    )
    tiles.set(index, tile)
    choose.before(tile)
  }

  function makeRoom(): void {
    for (const tile of recent) tile.hidden = tiles.size > 0
    choose.hidden = tiles.size > 0 && appCan('loadMoreStoryOutroGallery')
  }

  function loadNextPage(): void {
    if (!hasMore || isLoading || chooser.isOpen || !isCurrent() || !qxPageVisible()) return
    const below = grid.scrollHeight - grid.clientHeight - grid.scrollTop
    if (below > grid.clientWidth / 3) return
    isLoading = true
    if (!callBridge(app(), 'loadMoreStoryOutroGallery', token)) isLoading = false
  }

  function clear(): void {
    if (!token) return
    callBridge(app(), 'clearStoryOutroPhotos', token)
    token = ''
    isLoading = hasMore = false
    for (const tile of tiles.values()) tile.remove()
    tiles.clear()
    makeRoom()
  }

  window.addEventListener('kvd:story-outro-photos', receive, { signal })
  window.addEventListener('focus', request, { signal })
  document.addEventListener('visibilitychange', () => (qxPageVisible() ? request() : clear()), { signal })
  return { request, loadNextPage, clear }
}

const isPosition = (index: unknown): index is number => Number.isSafeInteger(index) && Number(index) >= 0

const isPicture = (jpeg: unknown): jpeg is string =>
  typeof jpeg === 'string' && jpeg.length <= longestPicture && /^\/9j\/[a-z\d+/=]*$/i.test(jpeg)
