/**
 * Under another member's story: a field to answer in private, and the reactions, which rise over the story as they are
 * tapped. Everything goes to the story's author as a message.
 */
import sendSign from '../../../art/icons/send.svg'
import { chat } from '../../core/chat.ts'
import { icon } from '../../core/icons.ts'
import { kvdChatFriendConnectionUnverified, kvdChatFriendStatus } from '../../core/model/friend-gate.ts'
import { setText } from '../../core/page.ts'
import { build, html, trimmed } from '../../core/text.ts'
import { kvdQxLoadStateSoon } from '../../core/wire/state-refresh.ts'
import { kvdChatStoryOwner, type Story } from '../lists/story-model.ts'
import { kvdChatStoryFlyReaction, kvdChatStoryTrackFlight } from '../reactions/reaction-flights.ts'
import { reactionSending } from '../reactions/reaction-sending.ts'
import { answersTo } from '../reactions/story-answers.ts'
import {
  isStoryReaction,
  kvdChatStoryReactionIcon,
  kvdChatStoryReactions,
  type StoryReaction,
} from '../reactions/story-reactions.ts'
import { draftFor, leaveDraft, sendDraft } from './reply-draft.ts'
import { fitAboveKeyboard } from './reply-keyboard.ts'
import { followRow } from './reply-row.ts'

/**
 * The viewer places the form and reads the two getters whenever it decides whether the story may
 * run on, so they are worked out at each reading.
 */
export interface StoryReplyBar {
  form: HTMLFormElement
  /** The member writes, or moves the line: the story waits. */
  readonly paused: boolean
  /** The member's own reactions are in the air: the story's end waits. */
  readonly holdsEnd: boolean
}

/** `status` is the viewer's line for what the member is told. */
export function kvdChatStoryReplyBar(
  dialog: HTMLDialogElement,
  record: Story,
  owner: string,
  status: HTMLElement,
  syncPlayback: () => void,
  onFlightsDone: () => void,
): StoryReplyBar {
  // Compared in isSignedIn: a changed token stops the sending even if the name is the same.
  const session = chat.state?.stories_csrf
  const form = build<HTMLFormElement>(formMarkup())
  const field = form.querySelector('input')!
  const button = form.querySelector<HTMLButtonElement>('.kvdChatStoryReplySend')!
  const flights = new Set<Element>()
  // The same object for every viewer of this story, so words left unsent earlier are back in the
  // field.
  const draft = draftFor(owner, record)
  let flown = 0

  // Sending depends on this alone and so goes on after the dialog has closed. isCurrent asks for
  // more, because telling and tapping need the open story.
  const isSignedIn = (): boolean => kvdChatStoryOwner() === owner && chat.state?.stories_csrf === session
  const send = answersTo(record, owner, isSignedIn)
  const isCurrent = (): boolean => dialog.open && isSignedIn() && !dialog.classList.contains('kvdChatStoryOutroOpen')
  // The answer matters to sendDraft: when a failure could not be told here, it hands the text over
  // to the conversation instead.
  const tell = (text: string): boolean => {
    if (isCurrent()) setText(status, text)
    return isCurrent()
  }
  const reactions = reactionSending({ story: record, owner, send, isSignedIn, tell })
  const isMoved = followRow(form, field, syncPlayback)

  // The field is written only when it differs, so a repaint while typing leaves the caret alone.
  // Blank text hides the button; text on its way disables it.
  function paint(): void {
    if (field.value !== draft.text) field.value = draft.text
    button.hidden = !trimmed(draft.text)
    button.disabled = draft.isOnItsWay
  }

  /** Tells the member why not. */
  function mayAnswer(): boolean {
    const reason = refusal(record.owner)
    if (reason) tell(reason)
    return !reason
  }

  async function answer(): Promise<void> {
    // Enter can submit the form whatever the button looks like, so its conditions are checked here
    // again.
    if (!trimmed(draft.text) || draft.isOnItsWay || !isCurrent()) return
    // Set even if the answer is then refused: leaveDraft takes it as a sign that the member meant
    // to send this, and keeps the words in the conversation.
    draft.isFinished = true
    if (!mayAnswer() || !(await sendDraft(draft, send))) return
    // Words typed while the message was on its way are still in the draft, and then the field
    // keeps the focus.
    if (!draft.text) field.blur()
    if (isSignedIn()) kvdQxLoadStateSoon(0)
  }

  // The flight doesn't wait for the server. With reduced motion there is none, but the reaction is
  // sent all the same.
  function react(key: StoryReaction, from: Element): void {
    if (!isCurrent() || !mayAnswer()) return
    if (!matchMedia('(prefers-reduced-motion: reduce)').matches) fly(key, from)
    reactions.add(key)
  }

  function fly(key: StoryReaction, from: Element): void {
    const flight = kvdChatStoryFlyReaction(dialog, key, from, flown++)
    if (!flight) return
    flights.add(flight)
    kvdChatStoryTrackFlight(flight, () => {
      // Told once, when the last flight lands. Flights that leave has cleared are no longer in the
      // set, so a late callback for them reports nothing.
      if (flights.delete(flight) && !flights.size) onFlightsDone()
    })
  }

  // Reactions still waiting for more taps go out now. The draft is given up only if this viewer is
  // the one showing it: another may have taken it over, and a close after the outro finds shown
  // already unset.
  function leave(): void {
    for (const flight of flights) flight.remove()
    flights.clear()
    reactions.flush()
    if (draft.shown === shown) leaveDraft(draft)
  }

  // The latest viewer to open the draft replaces the one before, and repaints and news go to it.
  const shown = (draft.shown = { repaint: paint, tell })
  paint()
  // Read-only rather than disabled, so that a tap still arrives and can be answered with the
  // reason. Checked again at each touch and focus, because the friendship or the connection may
  // have changed.
  const lock = () => (field.readOnly = refusal(record.owner) !== '')
  lock()
  for (const event of ['pointerdown', 'focus']) field.addEventListener(event, lock)
  field.addEventListener('click', () => field.readOnly && mayAnswer())
  for (const event of ['focus', 'blur']) field.addEventListener(event, syncPlayback)
  field.addEventListener('input', () => {
    draft.text = field.value
    paint()
  })
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    void answer()
  })
  // One listener serves all the reactions. A tap usually lands on the drawing inside a button,
  // hence closest.
  form.addEventListener('click', ({ target }) => {
    const pressed = (target as Element).closest<HTMLElement>('.kvdChatStoryReaction')
    if (pressed && isStoryReaction(pressed.dataset.reaction)) react(pressed.dataset.reaction, pressed)
  })
  // A button that takes the focus closes the keyboard.
  form.addEventListener('mousedown', (press) => {
    // Only while the field has the focus; the click itself still comes.
    if (field === document.activeElement && (press.target as Element).closest('button')) press.preventDefault()
  })
  // The arrows move the caret here and must not reach key handlers further out.
  form.addEventListener('keydown', (press) => /^Arrow(Left|Right)$/.test(press.key) && press.stopPropagation())
  for (const event of ['close', 'kvd-story-outro']) dialog.addEventListener(event, leave)
  fitAboveKeyboard(dialog, field)

  return {
    form,
    // Also true for an empty field that merely has the focus.
    get paused() {
      return field === document.activeElement || isMoved()
    },
    get holdsEnd() {
      return flights.size > 0
    },
  }
}

/** Why the member can't answer now; "" when nothing is in the way. */
function refusal(author: string): string {
  // The connection comes first: without it the friendship can't be confirmed, and asking for one
  // would mislead.
  if (kvdChatFriendConnectionUnverified()) return 'A válaszküldéshez internetkapcsolat kell.'
  const isFriend = kvdChatFriendStatus(author) === 'accepted'
  return isFriend ? '' : 'A válaszhoz előbb vissza kell igazolni az ismerősjelölést.'
}

/**
 * The buttons follow the order of the keys in kvdChatStoryReactions. The length limit holds for
 * typing, not for text that paint puts in.
 */
const formMarkup = () => html`
  <form class="kvdChatStoryReply" autocomplete="off">
    <div class="kvdChatStoryReplyField">
      <input
        type="text"
        placeholder="Üzenet küldése…"
        aria-label="Válasz a történetre"
        enterkeyhint="send"
        maxlength="1200"
      />
      <button type="submit" class="kvdChatStoryReplySend round" aria-label="Válasz küldése" hidden>
        ${icon(sendSign)}
      </button>
    </div>
    ${Object.entries(kvdChatStoryReactions).map(([key, [label]]) => reactionButton(key as StoryReaction, label))}
  </form>
`

/**
 * Without its type the button would submit the form, and a tap would send the text as well.
 */
const reactionButton = (key: StoryReaction, label: string) =>
  html`<button type="button" class="kvdChatStoryReaction round" data-reaction="${key}" aria-label="${label}">
    ${kvdChatStoryReactionIcon(key)}
  </button>`
