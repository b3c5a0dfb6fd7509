/**
 * The viewer: one story over the whole screen. It goes on by itself to the member's next one, which gets a viewer of its
 * own, and after the last hands its dialog over to the gallery that invites to a new story.
 */
import { chat } from '../../core/chat.ts'
import { guardAsync } from '../../core/guard.ts'
import { doors } from '../../core/later.ts'
import { same } from '../../core/names.ts'
import { chatAsks, page, qxPageVisible, setText } from '../../core/page.ts'
import { filmTooLarge, watchFilm } from '../../message-view/media/films.ts'
import {
  isDeviceStory,
  kvdChatStory,
  kvdChatStoryMediaPath,
  kvdChatStoryOwner,
  type Story,
  type StoryArchive,
} from '../lists/story-model.ts'
import { isOwnStory } from '../lists/visible-stories.ts'
import { kvdChatStoryOpenMediaGallery } from '../making/story-gallery.ts'
import { kvdStoryPlaceFlightPlane187 } from '../reactions/flight-plane.ts'
import { kvdChatStoryListenForReactions, type ReactionListener } from '../reactions/reaction-feed.ts'
import { kvdChatStoryOwnerViewers } from '../reactions/viewers-panel.ts'
import { answerOwnActions } from './own-story-actions.ts'
import { kvdChatStoryReplyBar } from './reply-bar.ts'
import type { StoryOrder } from './story-order.ts'
import { storyPlayback } from './story-playback.ts'
import { kvdChatStoryMarkViewed } from './story-views.ts'
import { followHolds } from './viewer-gestures.ts'
import { buildViewer, detailText } from './viewer-markup.ts'
import { placeMedia } from './viewer-media.ts'
import { followSheet } from './viewer-sheet.ts'

interface Shown {
  story: Story
  /** The signed-in member. */
  owner: string
  archive?: StoryArchive | null
  order: StoryOrder
  /** Shows another one in its place. */
  open(next: Story): void
}

interface Viewer {
  show(): void
  /** Takes away everything that was made for it. */
  end(): void
}

export function makeViewer({ story, owner, archive, order, open }: Shown): Viewer {
  const isOwn = isOwnStory(story)
  const isFilm = story.kind === 'video'
  const isLocal = isDeviceStory(story)
  const isArchived = Boolean(archive)
  const dialog = Object.assign(buildViewer({ story, order, isOwn, isArchived }), { story, archived: isArchived })
  const part = <T extends HTMLElement>(name: string) => dialog.querySelector<T>(`.kvdChatStory${name}`)!
  const { media, surface, address, load, dispose } = placeMedia(dialog, isOwn)
  const status = part('ViewerStatus')
  const ended = new AbortController()
  /** Loads the picture that follows, so that no black comes between. */
  const ahead = new Image()
  let listener: ReactionListener | null = null
  let closeOutro: (() => void) | undefined
  let isReady = false
  let isReported = false

  const isSignedIn = (): boolean => kvdChatStoryOwner() === owner
  const tell = (text: string): void => setText(status, text)
  const sync = (): void => playback.sync()
  const sheet = followSheet(dialog, sync)
  const isHolding = followHolds(surface, { changed: sync, step: stepBy })
  const canAnswer = !isOwn && !isLocal && chat.state?.story_replies_supported === 1
  const replies = canAnswer ? kvdChatStoryReplyBar(dialog, story, owner, status, sync, finishIfEnded) : undefined
  const viewers = isOwn && !isLocal ? kvdChatStoryOwnerViewers(dialog, story, owner, media, sync, addStory) : undefined

  /** By what the chat says, or by a story of the member's own that could not be shared and is back. */
  const isCovered = (): boolean => chatAsks() || Boolean(kvdChatStory.composer?.open)

  const isHeld = (): boolean =>
    isCovered() || sheet.isOpen || !qxPageVisible() || isHolding() || Boolean(viewers?.expanded || replies?.paused)

  const playback = storyPlayback({
    dialog,
    media,
    progress: part('Progress.is-current > i'),
    button: part<HTMLButtonElement>('Playback'),
    isHeld,
    sheet: () => (!sheet.isOpen ? 'closed' : isArchived ? 'open' : 'open with button'),
    followed() {
      listener?.resume()
      finishIfEnded()
    },
    ended() {
      reportView()
      if (!sheet.isOpen) finish()
    },
  })

  function showReady(): void {
    isReady = true
    tell(isArchived || isLocal ? detailText(story, isArchived) : '')
    if (!isFilm) reportView()
    playback.start()
    const next = nextOfMember()
    if (next?.kind === 'image' && !isDeviceStory(next)) ahead.src = kvdChatStoryMediaPath(next, isArchived)
  }

  /** Once: a picture when it can be seen, a film when it has been. */
  function reportView(): void {
    if (isReported || isArchived || !dialog.open || !qxPageVisible()) return
    isReported = true
    void guardAsync(() => kvdChatStoryMarkViewed(story, owner))
  }

  function nextOfMember(): Story | undefined {
    const next = order.next()
    return next && same(next.owner, story.owner) ? next : undefined
  }

  function goTo(next: Story | undefined): void {
    if (!next || !dialog.open || !isSignedIn()) return
    dialog.close()
    // The browser tells of the closed dialog a moment later, when the next one is open.
    kvdChatStory.dialog = null
    open(next)
  }

  function stepBy(offset: -1 | 1): void {
    goTo(offset < 0 ? order.previous() : order.next())
  }

  /** The story is over: the member's next one, or the gallery. Reactions that are still flying are waited for. */
  function finish(): void {
    if (!dialog.open || isArchived || closeOutro || viewers?.expanded || isCovered() || !isSignedIn()) return
    if (replies?.holdsEnd || (listener && (isPaused() || listener.holdsEnd))) return
    const next = nextOfMember()
    if (next) return goTo(next)
    playback.stop()
    closeOutro = kvdChatStoryOpenMediaGallery(dialog, owner)
  }

  function finishIfEnded(): void {
    if ((replies || listener) && playback.hasEnded) finish()
  }

  function isPaused(): boolean {
    return playback.isPaused || isHeld()
  }

  function addStory(): void {
    dialog.close()
    doors.kvdChatStoryPick?.()
  }

  /** After a deletion. */
  function leave(): void {
    const next = order.next() ?? order.previous()
    if (next) goTo(next)
    else dialog.close()
  }

  function pressKey(press: KeyboardEvent): void {
    const offset = press.key === 'ArrowLeft' ? -1 : press.key === 'ArrowRight' ? 1 : 0
    if (offset && !closeOutro && !viewers?.expanded && !sheet.isOpen) stepBy(offset)
  }

  /** Escape, and a phone's Back: one layer after the other. */
  function cancel(event: Event): void {
    if (event.target !== dialog || !(sheet.isOpen || viewers?.expanded)) return
    event.preventDefault()
    if (sheet.isOpen) sheet.close()
    else viewers!.collapse()
  }

  function listen(): void {
    const presses: Record<string, () => void> = {
      '.kvdChatStoryClose': () => dialog.close(),
      '.kvdChatStoryPrevious': () => stepBy(-1),
      '.kvdChatStoryNext': () => stepBy(1),
      '.kvdChatStoryPlayback': sheet.close,
      '.kvdChatStoryViewerAdd': addStory,
      '.kvdStoryHeaderHeart187': () => viewers?.summary.click(),
    }
    for (const [name, press] of Object.entries(presses)) dialog.querySelector(name)?.addEventListener('click', press)
    dialog.addEventListener('keydown', pressKey)
    dialog.addEventListener('cancel', cancel)
    dialog.addEventListener('close', (event) => event.target === dialog && end())
    const fail = (reason: string) => {
      playback.stop()
      // Taps still go there, but nobody needs the browser's sign for a broken picture.
      media.style.opacity = '0'
      tell(reason)
    }
    if (media instanceof HTMLVideoElement) watchFilm(media, () => fail(filmTooLarge))
    media.addEventListener(isFilm ? 'loadedmetadata' : 'load', showReady, { once: true })
    media.addEventListener('error', () => fail('A média nem jeleníthető meg.'))
    const look = () => {
      if (isReady && !isFilm) reportView()
      sync()
    }
    document.addEventListener('visibilitychange', look, { signal: ended.signal })
    // What the chat says comes into this dialog and leaves it once it is read; the member's own story comes beside it.
    let wasCovered = false
    const above = new MutationObserver(() => {
      if (wasCovered === isCovered()) return
      wasCovered = !wasCovered
      sync()
    })
    for (const place of [dialog, page.panel]) above.observe(place, { childList: true })
    ended.signal.addEventListener('abort', () => above.disconnect())
  }

  function show(): void {
    if (replies) dialog.append(replies.form)
    if (viewers) {
      part('ViewerDetails').append(viewers.summary)
      dialog.append(viewers.panel)
    }
    dialog.classList.toggle('kvdChatStoryWithReply', Boolean(replies))
    dialog.classList.toggle('kvdChatStoryOwner', Boolean(viewers))
    if (isOwn) answerOwnActions({ dialog, owner, archive, address, tell, closeSheet: sheet.close, leave })
    listen()
    load()
    page.panel.append(dialog)
    kvdChatStory.dialog = dialog
    dialog.showModal()
    // Else the first button would have it, and Enter would press what nobody has chosen.
    dialog.focus()
    kvdStoryPlaceFlightPlane187(dialog, media, surface)
    viewers?.refresh()
    if (!viewers || isArchived) return
    listener = kvdChatStoryListenForReactions(dialog, story, owner, media, viewers, finishIfEnded, isPaused)
  }

  function end(): void {
    ended.abort()
    closeOutro?.()
    playback.stop()
    dispose()
    ahead.removeAttribute('src')
    dialog.remove()
    if (kvdChatStory.dialog === dialog) kvdChatStory.dialog = null
  }

  return { show, end }
}
