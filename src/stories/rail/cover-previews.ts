/**
 * Reactions fly over the cover card of the member's own story on the home page: first those of earlier, then each as it
 * comes, and only while the card can be seen. This opens nothing and marks nothing as seen.
 */
import { chat } from '../../core/chat.ts'
import { onStatePublished } from '../../core/model/publish-state.ts'
import { same } from '../../core/names.ts'
import { qxPageVisible } from '../../core/page.ts'
import {
  isDeviceStory,
  isStoryId,
  kvdChatStoryActive,
  kvdChatStoryOnServer,
  kvdChatStoryOwner,
  type Story,
} from '../lists/story-model.ts'
import { type FlightQueue, kvdStoryFlightQueue187 } from '../reactions/flight-queue.ts'
import { kvdStoryReactionReader187, type ReactionReader } from '../reactions/reaction-feed.ts'
import { kvdStoryFlight187 } from '../reactions/reaction-flights.ts'
import { onCoverShown } from './cover-card.ts'

/**
 * The wait runs from one answer to the next question, so a slow server never has two questions
 * from one reader at once.
 */
const pollMs = 2600

/** What a story's reactions have come to. It outlives the card, so that a new one replays nothing. */
interface Feed {
  record: Story
  queue: FlightQueue
  reader: ReactionReader
}

interface Binding {
  feed: Feed
  plane: HTMLElement
  isVisible(): boolean
  detach(): void
}

/**
 * Keyed by story id. An entry leaves through `stop`, and a feed that is no longer the entry under
 * its id counts as over.
 */
const kvdStoryMiniFeeds187 = new Map<string, Feed>()
/** The one plane over which reactions fly now. */
let kvdStoryMiniBinding187: Binding | null = null
/** To whom the feeds belong. */
let kvdStoryMiniOwner187 = ''
let kvdStoryMiniSession187: string | undefined

/** The card that is there, also while nothing can be shown over it. */
let card: [plane: HTMLElement, record: Story, owner: string] | undefined

export function installCoverPreviews(): void {
  onCoverShown(kvdStoryPreviewAttach187)
  // Most published states change neither account nor session and end here. After a reset no plane
  // is bound, so the same card can be bound afresh.
  onStatePublished(() => {
    if (belongsToSession()) return
    kvdStoryResetPreviews187()
    if (card) kvdStoryBindPreview187(...card)
  })
}

export function kvdStoryPreviewAttach187(plane: HTMLElement, record: Story, owner: string): void {
  card = [plane, record, owner]
  kvdStoryBindPreview187(...card)
}

/** Ends everything: it belonged to another account or session. */
export function kvdStoryResetPreviews187(): void {
  kvdStoryMiniBinding187?.detach()
  // `stop` deletes from the map during this loop, which a Map's iterator allows.
  for (const feed of kvdStoryMiniFeeds187.values()) stop(feed)
  kvdStoryMiniOwner187 = kvdChatStoryOwner()
  kvdStoryMiniSession187 = chat.state?.stories_csrf
}

const belongsToSession = (): boolean =>
  kvdStoryMiniOwner187 === kvdChatStoryOwner() && kvdStoryMiniSession187 === chat.state?.stories_csrf

/**
 * Once the entry is gone, the feed's `isCurrent` is false, so an answer still on its way is
 * dropped.
 */
function stop({ record, queue, reader }: Feed): void {
  kvdStoryMiniFeeds187.delete(record.id)
  queue.stop()
  reader.stop()
}

function kvdStoryBindPreview187(plane: HTMLElement, record: Story, owner: string): void {
  if (!owner || owner !== kvdChatStoryOwner() || !same(record.owner, owner)) return
  if (isDeviceStory(record) || !isStoryId(record.id) || !kvdChatStoryOnServer()) return
  if (Number(chat.state?.story_reactions_supported) !== 1) return
  // This must come before the comparison of planes: the reset clears the binding, else a card kept
  // across a change of session would pass for bound.
  if (!belongsToSession()) kvdStoryResetPreviews187()
  if (kvdStoryMiniBinding187?.plane === plane) return
  kvdStoryMiniBinding187?.detach()
  for (const feed of kvdStoryMiniFeeds187.values()) if (!kvdChatStoryActive(feed.record)) stop(feed)
  // A feed that is already there keeps its cursor and its waiting reactions, so a new card goes on
  // where the old one stopped.
  bind(plane, kvdStoryMiniFeeds187.get(record.id) ?? feedOf(record))
}

function feedOf(record: Story): Feed {
  // `feed` is declared further down. That works because queue and reader only store these
  // functions and call them later.
  const isCurrent = () =>
    kvdStoryMiniFeeds187.get(record.id) === feed &&
    kvdChatStoryOnServer() &&
    belongsToSession() &&
    kvdChatStoryActive(record)
  const isVisible = () => isCurrent() && kvdStoryMiniBinding187?.feed === feed && kvdStoryMiniBinding187.isVisible()
  // The plane is looked up at each launch, not kept, so the same queue can fly over a later card.
  const queue = kvdStoryFlightQueue187(
    isVisible,
    (key, slot) => kvdStoryFlight187(kvdStoryMiniBinding187?.plane, key, slot, true),
    () => {},
    true,
  )
  const fly = (runs: Parameters<FlightQueue['append']>[0]) => {
    queue.append(runs)
    queue.resume()
  }
  // The replay counts only until a first answer sets the cursor. With the cursor at 7 the next
  // question asks for what came after 7: an answer at 7 brings nothing, one at 9 flies. A failed
  // answer leaves the cursor alone, and the polling goes on.
  const reader = kvdStoryReactionReader187(
    record.id,
    isCurrent,
    isVisible,
    () => true,
    fly,
    () => {},
    pollMs,
  )
  const feed = { record, queue, reader }
  kvdStoryMiniFeeds187.set(record.id, feed)
  return feed
}

function bind(plane: HTMLElement, feed: Feed): void {
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  const detached = new AbortController()
  // Stays false until the observer's first report, which comes soon after `observe` and starts the
  // feed through `update`.
  let isOnScreen = false
  const update = () => {
    if (binding.isVisible()) {
      feed.queue.resume()
      feed.reader.wake()
    } else {
      // Flights in the air are removed, but those still waiting stay in the queue for the next
      // `resume`.
      feed.queue.pause(true)
      feed.reader.pause()
    }
  }
  const sight = new IntersectionObserver((reports) => {
    // Several reports may come together; the last is the newest. A card that merely touches the
    // edge intersects with a ratio of 0 and doesn't count.
    const { isIntersecting, intersectionRatio } = reports.at(-1)!
    isOnScreen = isIntersecting && intersectionRatio > 0
    update()
  })
  const dialogs = new MutationObserver(update)
  const binding: Binding = {
    feed,
    plane,
    isVisible: () =>
      isOnScreen &&
      plane.isConnected &&
      qxPageVisible() &&
      !stillness.matches &&
      !document.querySelector('dialog[open]'),
    // Lets go of the plane but not of the feed, which stays in the map with its cursor.
    detach() {
      detached.abort()
      sight.disconnect()
      dialogs.disconnect()
      feed.queue.pause(true)
      feed.reader.pause()
      kvdStoryMiniBinding187 = null
    },
  }
  kvdStoryMiniBinding187 = binding
  sight.observe(plane)
  // A dialog that opens or closes changes its `open` attribute, wherever it is in the document,
  // and so pauses or resumes the flights.
  dialogs.observe(document, { subtree: true, attributeFilter: ['open'] })
  document.addEventListener('visibilitychange', update, { signal: detached.signal })
  stillness.addEventListener('change', update, { signal: detached.signal })
}
