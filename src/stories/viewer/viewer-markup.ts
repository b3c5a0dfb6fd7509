/**
 * What stands in the viewer, which depends on whose story it is: another member's, one's own, or one's own from the
 * archive.
 */
import back from '../../../art/icons/back.svg'
import close from '../../../art/icons/close.svg'
import download from '../../../art/icons/download.svg'
import lock from '../../../art/icons/lock.svg'
import more from '../../../art/icons/more.svg'
import next from '../../../art/icons/next.svg'
import soundOff from '../../../art/icons/sound-off.svg'
import trash from '../../../art/icons/trash.svg'
import { icon } from '../../core/icons.ts'
import { avatarHtml } from '../../core/model/avatars.ts'
import { displayName } from '../../core/names.ts'
import { build, html, noMarkup, type Markup } from '../../core/text.ts'
import { kvdChatStoryAudienceText } from '../audience/audience.ts'
import { isDeviceStory, kvdChatStoryOnServer, kvdChatStoryTime } from '../lists/story-model.ts'
import type { DeviceStory, Story, StoryViewer } from '../lists/story-model.ts'
import { kvdStoryRingIcon187 } from './ring-icon.ts'
import type { StoryOrder } from './story-order.ts'

interface ViewerKind {
  story: Story
  order: StoryOrder
  isOwn: boolean
  isArchived: boolean
}

const button = (name: string, label: string, content: Markup, isDisabled = false): Markup =>
  html`<button type="button" class="${name}" aria-label="${label}" ${isDisabled && 'disabled'}>${content}</button>`

export const canPublish = (story: Story): story is DeviceStory => isDeviceStory(story) && kvdChatStoryOnServer()

/** Builds the dialog without its media, whose place is before the footer. */
export function buildViewer(kind: ViewerKind): StoryViewer {
  const { story, isOwn, isArchived } = kind
  const isOwner = isOwn && !isArchived
  const name = displayName(story.owner)
  const steps = stepButtons(kind.order)
  const dialog = build<StoryViewer>(html`
    <dialog
      class="kvdChatStoryDialog kvdChatStoryViewer ${isOwner && 'kvdStoryOwner187'} ${isArchived && 'is-archived'}"
      aria-label="${isOwn ? 'Saját történet' : name}"
      tabindex="-1"
    >
      <div class="kvdChatStoryViewerChrome">
        ${progressTrack(kind)}
        <div class="kvdChatStoryDialogHeader">
          <div class="kvdChatStoryViewerIdentity">
            ${avatarHtml(story.owner, '', '', true)}
            <span class="kvdChatStoryViewerAuthor"><strong>${name}</strong> <span>${ageText(kind)}</span></span>
          </div>
          ${isOwner && !isDeviceStory(story) && heartButton()}
          ${isOwn && story.kind === 'video' && button('kvdChatStorySound', 'Hang bekapcsolása', icon(soundOff))}
          ${button('kvdChatStoryPlayback', '', noMarkup)} ${isOwn && actionsButton}
          ${button('kvdChatStoryClose', 'Bezárás', icon(close))}
        </div>
        ${isOwn && actionsSheet(kind)}
      </div>
      <footer>
        <div class="kvdChatStoryViewerDetails">
          <span class="kvdChatStoryViewerStatus" role="status">Betöltés…</span>
        </div>
        ${isOwner ? addButton() : steps}
      </footer>
      ${isOwn && shade}
    </dialog>
  `)
  if (isOwner) moveIntoSheet(dialog, steps)
  return dialog
}

/** Makes a button an entry of the actions sheet, whose text is the button's name. */
function kvdStoryMenuTool187(sheet: Element, tool: Element): void {
  tool.classList.add('kvdStoryMenuTool187')
  sheet.append(tool)
}

const actionsButton = html`
  <button type="button" class="kvdChatStoryViewerActions" aria-label="Történet műveletei" aria-expanded="false">
    ${icon(more)}
  </button>
`

const shade = html`
  <button type="button" class="kvdChatStoryViewerShade" aria-label="Műveletek bezárása" tabindex="-1" hidden></button>
`

const heartButton = (): Markup => button('kvdStoryHeaderHeart187', 'Reakciók és megtekintők', kvdStoryRingIcon187(true))

const addButton = (): Markup =>
  button('kvdChatStoryViewerAdd', 'Új hozzáadása', html`${kvdStoryRingIcon187(false)}<span>Új hozzáadása</span>`)

/** One segment for each story of the member: those before this one are full. */
function progressTrack({ story, order }: ViewerKind): Markup {
  const stories = order.ofMember()
  const count = Math.max(1, stories.length)
  const current = Math.max(
    0,
    stories.findIndex(({ id }) => id === story.id),
  )
  const classOf = (at: number) => (at < current ? 'is-over' : at === current && 'is-current')
  const segments = Array.from(
    { length: count },
    (_, at) => html`<span class="kvdChatStoryProgress ${classOf(at)}"><i></i></span>`,
  )
  return html`<div class="kvdChatStoryProgressTrack" aria-hidden="true">${segments}</div>`
}

function stepButtons(order: StoryOrder): Markup {
  const [before, after] = [order.previous(), order.next()]
  if (!before && !after) return noMarkup
  return html`<div class="kvdChatStorySequence">
    ${button('kvdChatStoryPrevious', 'Előző történet', icon(back), !before)}
    ${button('kvdChatStoryNext', 'Következő történet', icon(next), !after)}
  </div>`
}

function actionsSheet({ story, isArchived }: ViewerKind): Markup {
  const remove = story.kind === 'video' ? 'Videó törlése' : 'Fénykép törlése'
  const audience = canPublish(story) ? 'Közzététel' : 'Történet láthatóságának módosítása'
  const entry = (name: string, label: string, drawing: string) =>
    button(name, label, html`${icon(drawing)}<span>${label}</span>`)
  return html`<div class="kvdChatStoryViewerSheet" role="group" aria-label="Történet műveletei" hidden>
    ${!isArchived && html`<p class="kvdStoryAudienceMeta187">${detailText(story)}</p>`}
    ${!isArchived && entry('kvdChatStoryAudienceButton', audience, lock)}
    ${entry('kvdChatStorySave', 'Mentés', download)}${entry('kvdChatStoryRemove', remove, trash)}
  </div>`
}

/** An own story has room for two buttons in its header: the others stand in the sheet, before what it can do. */
function moveIntoSheet(dialog: Element, steps: Markup): void {
  const sheet = dialog.querySelector('.kvdChatStoryViewerSheet')!
  const actions = sheet.querySelectorAll('button')
  const tools = '.kvdChatStorySound, .kvdChatStoryPlayback, .kvdChatStoryClose'
  const found = [...dialog.querySelectorAll(tools)]
  if (steps !== noMarkup) found.push(...build(steps).children)
  for (const tool of found) kvdStoryMenuTool187(sheet, tool)
  sheet.append(...actions)
}

/** What the owner reads about a story. */
export function detailText(story: Story, isArchived = false): string {
  if (isArchived) return 'Archivált történet'
  return (isDeviceStory(story) ? 'Ezen a telefonon · ' : '') + kvdChatStoryAudienceText(story)
}

export const day = new Intl.DateTimeFormat('hu-HU', { year: 'numeric', month: 'short', day: 'numeric' })

function ageText({ story, isArchived }: ViewerKind): string {
  const madeAt = kvdChatStoryTime(story)
  if (isArchived) return day.format(madeAt)
  const minutes = Math.max(0, Math.floor((Date.now() - madeAt) / 60_000))
  if (minutes < 1) return 'Épp most'
  return minutes < 60 ? `${minutes} p.` : `${Math.floor(minutes / 60)} ó.`
}
