/** The archive: the member's own stories whose day is over, from the server and from this device. */
import back from '../../../art/icons/back.svg'
import { time } from '../../core/clock.ts'
import { guardAsync } from '../../core/guard.ts'
import { icon } from '../../core/icons.ts'
import { doors } from '../../core/later.ts'
import { patchList, type ListItem } from '../../core/list-patch.ts'
import { same } from '../../core/names.ts'
import { newestOnly } from '../../core/newest-only.ts'
import { page, setText } from '../../core/page.ts'
import { build, html } from '../../core/text.ts'
import { api } from '../../core/wire/transport.ts'
import { kvdChatStoryTransaction } from '../lists/device-stories.ts'
import { isCurrent, onStoriesChanged, onStoryExpired } from '../lists/story-lists.ts'
import {
  kvdChatStory,
  kvdChatStoryActive,
  kvdChatStoryOnServer,
  kvdChatStoryOwner,
  kvdChatStoryServerItem,
  kvdChatStoryTime,
  type Story,
  type StoryArchive,
} from '../lists/story-model.ts'
import { kvdChatStoryPruneThumbnailUrls, kvdChatStoryThumbnail } from './story-covers.ts'
import { kvdChatStoryOpen } from './story-viewer.ts'
import { day } from './viewer-markup.ts'

/** Films load before they are scrolled to. */
const nearMargin = '140px 0px'

interface OpenArchive extends StoryArchive {
  status: HTMLElement
  grid: HTMLElement
  /** Addresses of the stills of device stories, by story. */
  urls: Map<string, string>
  /** Gives films their addresses when their tiles come near. */
  observer: IntersectionObserver
}

let shown: OpenArchive | undefined
const answers = newestOnly()

export function installStoryArchive(): void {
  doors.kvdChatStoryOpenArchive = kvdChatStoryOpenArchive
  // One that is listed may have been deleted in its viewer.
  onStoriesChanged(() => shown?.grid.querySelector('button') && kvdChatStoryRenderArchive(shown))
  onStoryExpired(() => shown && void kvdChatStoryLoadArchive(shown))
}

export function kvdChatStoryOpenArchive(): void {
  const owner = kvdChatStoryOwner()
  if (!owner || shown?.dialog.open) return
  const dialog = buildDialog()
  const [status, grid] = [...dialog.children].slice(1) as [HTMLElement, HTMLElement]
  const observer = new IntersectionObserver(loadNear, { root: grid, rootMargin: nearMargin })
  const archive = { owner, server: kvdChatStoryOnServer(), dialog, status, grid, items: [], urls: new Map(), observer }
  dialog.querySelector('button')!.addEventListener('click', () => dialog.close())
  grid.addEventListener('click', ({ target }) => openStory(archive, target as Element))
  dialog.addEventListener('close', () => leave(archive))
  patchList(grid, tilesToCome)
  page.panel.append(dialog)
  kvdChatStory.archive = shown = archive
  dialog.showModal()
  void kvdChatStoryLoadArchive(archive)
}

const buildDialog = (): HTMLDialogElement =>
  build<HTMLDialogElement>(
    html`<dialog class="kvdChatStoryDialog kvdChatStoryArchive" aria-label="Történetarchívum">
      <header class="storyTop">
        <button type="button" aria-label="Vissza">${icon(back)}</button>
        <h2>Történetarchívum</h2>
      </header>
      <p class="kvdChatStoryArchiveStatus" role="status">Betöltés…</p>
      <div class="kvdChatStoryArchiveGrid"></div>
    </dialog>`,
  )

/** Grey, while the first load runs. */
const tilesToCome: ListItem[] = Array.from({ length: 9 }, (_, at) => ({
  key: String(at),
  signature: '',
  markup: () => html`<i></i>`,
}))

function loadNear(entries: IntersectionObserverEntry[], observer: IntersectionObserver): void {
  for (const { isIntersecting, target } of entries) {
    if (!isIntersecting || !(target instanceof HTMLVideoElement)) continue
    target.src = target.dataset.storyPreviewSrc!
    observer.unobserve(target)
  }
}

function openStory(archive: OpenArchive, pressed: Element): void {
  const id = pressed.closest<HTMLElement>('.kvdChatStoryArchiveTile')?.dataset.storyId
  const story = archive.items.find((item) => item.id === id)
  if (story) kvdChatStoryOpen(story, archive)
}

function leave(archive: OpenArchive): void {
  archive.observer.disconnect()
  kvdChatStoryPruneThumbnailUrls(archive.urls)
  archive.dialog.remove()
  if (kvdChatStory.archive === archive) kvdChatStory.archive = null
  if (shown === archive) shown = undefined
}

async function kvdChatStoryLoadArchive(archive: OpenArchive): Promise<void> {
  const { owner, server, dialog, grid, status } = archive
  const isNewest = answers.begin()
  const stories = await findStories(owner, server)
  if (!isNewest() || !dialog.open || !isCurrent(owner, server)) return
  if (stories) {
    archive.items = stories.filter(
      (story) => same(story.owner, owner) && kvdChatStoryTime(story) > 0 && !kvdChatStoryActive(story),
    )
    return kvdChatStoryRenderArchive(archive)
  }
  setText(status, 'A történetarchívum nem tölthető be.')
  if (!archive.items.length) patchList(grid, [])
}

/** Newest first; undefined when there are none of those who have answered, and somebody has not. */
async function findStories(owner: string, server: boolean): Promise<Story[] | undefined> {
  const [kept, answer] = await Promise.all([
    guardAsync(() => kvdChatStoryTransaction('archive', owner)),
    server ? api<{ stories: unknown }>('story_archive', {}, 'GET') : undefined,
  ])
  if (!answer) return kept
  const { ok, stories } = answer
  const shared = ok && Array.isArray(stories) ? stories.filter(kvdChatStoryServerItem) : undefined
  const found = [...(kept ?? []), ...(shared ?? [])]
  if (!found.length && !(kept && shared)) return undefined
  return found.sort((one, other) => kvdChatStoryTime(other) - kvdChatStoryTime(one))
}

function kvdChatStoryRenderArchive({ items, grid, status, urls, observer }: OpenArchive): void {
  kvdChatStoryPruneThumbnailUrls(urls, new Set(items.map(({ id }) => id)))
  patchList(grid, items.map(tile))
  items.forEach((story, at) => addStill(grid.children[at] as HTMLElement, story, urls, observer))
  setText(status, items.length ? '' : 'Még nincs lejárt történeted.')
}

function tile(story: Story): ListItem {
  const madeAt = kvdChatStoryTime(story)
  const date = day.format(madeAt)
  return {
    key: story.id,
    signature: '',
    markup: () =>
      html`<button type="button" class="kvdChatStoryArchiveTile" aria-label="Történet · ${date} ${time(madeAt / 1000)}">
        <time datetime="${new Date(madeAt).toISOString()}">${date}</time>${
          story.kind === 'video' && html`<span class="kvdChatStoryArchivePlay" aria-hidden="true">▶︎</span>`
        }
      </button>`,
  }
}

/** Once for each tile: a still that couldn't be loaded has gone from it. */
function addStill(tile: HTMLElement, story: Story, urls: OpenArchive['urls'], observer: IntersectionObserver): void {
  if (tile.dataset.storyId) return
  tile.dataset.storyId = story.id
  const still = kvdChatStoryThumbnail(story, urls, true)
  tile.prepend(still)
  if (still.dataset.storyPreviewSrc) observer.observe(still)
}
