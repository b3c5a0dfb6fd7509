/** The home view's pages with sample rows. */
import archive from '../../art/icons/archive.svg'
import bellActive from '../../art/icons/bell-active.svg'
import bell from '../../art/icons/bell.svg'
import block from '../../art/icons/block.svg'
import chatsActive from '../../art/icons/chats-active.svg'
import chats from '../../art/icons/chats.svg'
import compose from '../../art/icons/compose.svg'
import devices from '../../art/icons/devices.svg'
import eyeHidden from '../../art/icons/eye-hidden.svg'
import gift from '../../art/icons/gift.svg'
import info from '../../art/icons/info.svg'
import menuActive from '../../art/icons/menu-active.svg'
import menu from '../../art/icons/menu.svg'
import muteBell from '../../art/icons/mute-bell.svg'
import peopleActive from '../../art/icons/people-active.svg'
import people from '../../art/icons/people.svg'
import pin from '../../art/icons/pin.svg'
import trash from '../../art/icons/trash.svg'
import unread from '../../art/icons/unread.svg'
import { icon } from '../../src/core/icons.ts'
import { html, type Markup } from '../../src/core/text.ts'
import { avatar, groupAvatar, seenBy } from './people.ts'

/**
 * The keys do three jobs: they form the Page type, they are written as data-chat-tab, and their
 * order is the order of the buttons in the bar.
 */
const tabs = { chats, people, notifications: bell, menu }
/**
 * Needs the same keys as tabs, because tabBar looks up the current page's filled icon here.
 */
const activeTabs = { chats: chatsActive, people: peopleActive, notifications: bellActive, menu: menuActive }

/**
 * Derived from tabs, so a new tab widens the type, and the compiler then asks for its heading in
 * the titles of states.ts.
 */
export type Page = keyof typeof tabs

/**
 * An empty title means the chat list: the heading shows the logo with the site's name and the
 * compose button is visible. Any other title, such as Emberek, replaces the logo and puts the
 * hidden attribute on the button.
 */
export const homeHeader = (title = ''): Markup =>
  html`<header class="kvdChatHomeHeader">
    <h1 class="kvdChatHomeTitle">
      ${title || html`<img class="kvdChatHomeLogo" src="../art/sign/logo.svg" alt="" />pelorix.hu`}
    </h1>
    <button type="button" class="kvdChatHomeCompose" aria-label="Új beszélgetés" ${title && 'hidden'}>
      ${icon(compose)}
    </button>
  </header>`

/**
 * Only the current page's button gets is-active and the filled icon. The unread mark on chats and
 * the story mark on people are there on every page, so both can be seen in active and inactive
 * form. Conditions that fail give false, which the markup counts on html to leave out.
 */
export const tabBar = (page: Page): Markup =>
  html`<nav class="kvdChatHomeNav" aria-label="Chat főmenü">
    ${Object.entries(tabs).map(
      ([key, drawing]) =>
        html`<button
          type="button"
          class="kvdChatHomeNavButton ${key === page && 'is-active'} ${key === 'chats' && 'has-unread'} ${
            key === 'people' && 'has-new-story'
          }"
          data-chat-tab="${key}"
        >
          ${icon(key === page ? activeTabs[page] : drawing)}<span class="kvdChatHomeNavBadge"></span>
        </button>`,
    )}
  </nav>`

/**
 * One line of a list. The chat rows, the archive and the notifications share it, so a change here
 * or in threadRow shows in all of them.
 */
interface Row {
  /**
   * Finished markup, so that one member's avatar, a group's pie or a plain icon can stand in the
   * same place.
   */
  face: Markup
  title: string
  sub: Markup | string
  /**
   * Shown as a badge beside the title. Exactly the word online also adds is-online-now, while a
   * text like 12 perce gives a plain badge.
   */
  presence?: string
  /**
   * The SVG text of an icon. An empty string leaves the flag out, which lets a copied row drop the
   * one it had.
   */
  flag?: string
  side?: Markup
  classes?: string
  /**
   * Marks the row as the one under a long press, for the state with the thread menu.
   */
  held?: boolean
}

/**
 * Builds one row from left to right: face, text, side. Optional parts are joined with && and
 * vanish when their field is missing. Every row has the same data-cid, so code cannot tell sample
 * rows apart by it. The long press attribute is passed as markup because it brings its own quotes.
 */
const threadRow = ({ face, title, sub, presence, flag, side, classes = '', held }: Row): Markup =>
  html`<button type="button" class="kvdPelorixThreadBtn ${classes}" data-cid="1" ${held && html`data-longpress="1"`}>
    ${face}<span class="kvdPelorixThreadText"
      ><span class="kvdPelorixThreadTitleRow"
        ><span class="kvdPelorixThreadTitle">${title}</span>${
          presence &&
          html`<span class="kvdPelorixThreadLastSeenBadge ${presence === 'online' && 'is-online-now'}"
            >${presence}</span
          >`
        }${
          flag &&
          html`<span class="kvdPelorixThreadFlags"><span class="kvdPelorixThreadFlag">${icon(flag)}</span></span>`
        }</span
      ><span class="kvdPelorixThreadSub">${sub}</span></span
    >${side}
  </button>`

/**
 * The right end of a row: the time, then optionally an unread count or the small faces of those
 * who have read the message.
 */
const side = (time: string, more: Markup | string = ''): Markup =>
  html`<span class="kvdPelorixThreadSide"><span class="kvdPelorixThreadTime">${time}</span>${more}</span>`

/**
 * Takes text and not a number, so that a capped count like 99+ can be shown.
 */
const count = (text: string): Markup => html`<span class="kvdPelorixThreadUnread">${text}</span>`

/**
 * Takes the place of the last message in a row's sub line. The three empty elements stand for the
 * dots.
 */
const typing = html`<span class="kvdPelorixThreadTyping"
  ><span class="kvdPelorixThreadTypingLabel">Réka ír</span
  ><span class="kvdPelorixThreadTypingDots"><i></i><i></i><i></i></span
></span>`

const online = (name: string): Markup => avatar(name, 'is-online-ring')

/**
 * Order matters: the first two get the blue story mark in the strip below.
 */
const here = ['Réka', 'Bence', 'Zsófi', 'Lilla', 'Máté', 'Nóra', 'Dani', 'Eszter']

/**
 * The strip of stories above the rows. With i < 2, Réka and Bence are marked blue and the other
 * six are not, while all eight count as online.
 */
const top = html`<div class="kvdQxHomeTop">
  <div class="kvdQxHomeStories">
    ${here.map(
      (name, i) =>
        html`<button type="button" class="kvdQxHomeStoryBtn ${i < 2 && 'is-story-blue'} is-online">
          <span class="kvdQxHomeStoryAvatar">${online(name)}</span><span class="kvdQxHomeStoryName">${name}</span>
        </button>`,
    )}
  </div>
</div>`

/**
 * Each row shows a different case: typing, unread counts, a muted group, a very long title, a
 * member who cannot be reached, and groups of two to six faces for the pie. Other lists take rows
 * by position: heldList uses index 0, folders uses 5 and 9. Add new rows at the end, or correct
 * those indexes too.
 */
const rows: Row[] = [
  {
    face: online('Réka'),
    title: 'Réka',
    presence: 'online',
    flag: pin,
    sub: typing,
    side: side('14:32'),
    classes: 'is-typing is-story-blue',
  },
  {
    face: groupAvatar('Bence', 'Zsófi', 'Máté'),
    title: 'Balatoni hétvége',
    sub: 'Ki hozza a grillt? Nálam van szén',
    side: side('14:21', count('3')),
    classes: 'has-unread',
  },
  {
    face: online('Bence'),
    title: 'Bence',
    presence: 'online',
    sub: 'Bence képet küldött',
    side: side('13:58', count('99+')),
    classes: 'has-unread',
  },
  {
    face: avatar('Zsófi'),
    title: 'Zsófi',
    presence: '12 perce',
    sub: 'Te: Akkor hatkor a mólónál!',
    side: side('12:40', seenBy('Zsófi')),
  },
  {
    face: groupAvatar('Lilla', 'Gergő'),
    title: 'Kedd esti futás',
    flag: muteBell,
    sub: 'Némítva · Te: Ma kihagyom, bocsi',
    side: side('11:05', seenBy('Lilla', 'Gergő')),
  },
  {
    face: groupAvatar('Eszter', 'Dani', 'Nóra', 'Lilla'),
    title: 'Névnapi meglepetés Legeslegmegszentségteleníthetetlenebbéknél',
    sub: 'Nóra: Megvan a torta!',
    side: side('09:47'),
  },
  {
    face: groupAvatar('Eszter', 'Dani', 'Nóra', 'Lilla', 'Máté'),
    title: 'Társasház',
    sub: 'Dani: Holnap jön a kéményseprő',
    side: side('08:15'),
  },
  {
    face: groupAvatar('Eszter', 'Dani', 'Vera', 'Lilla', 'Máté', 'Tamás'),
    title: 'Kórus',
    sub: 'Lilla: Kottát hozzatok',
    side: side('08:02'),
  },
  { face: avatar('Vera'), title: 'Vera', presence: '3 órája', sub: 'Vera hangüzenetet küldött', side: side('07:30') },
  {
    face: avatar('Tamás'),
    title: 'Tamás',
    sub: 'Te: Köszi, nem kérek többet',
    flag: block,
    classes: 'is-unavailable',
    side: side('22:31'),
  },
]

const threadList = (...content: Markup[]): Markup => html`<div class="kvdPelorixThreadList">${content}</div>`

/**
 * Passing threadRow straight to map works because it takes one parameter; map also hands over the
 * index, which a second parameter would receive.
 */
export const chatList = threadList(top, ...rows.map(threadRow))
/**
 * The same list with the first row held. The spread makes a copy, so the row in rows, and with it
 * chatList, stays without the mark.
 */
export const heldList = threadList(top, threadRow({ ...rows[0]!, held: true }), ...rows.slice(1).map(threadRow))
/**
 * Leaves out the strip of stories as well, so the notice is all that the list holds.
 */
export const emptyList = threadList(html`<div class="kvdQxThreadNotice is-error">Még nincs beszélgetés.</div>`)

const back = html`<button type="button" class="kvdQxArchiveBackBtn">
  <span aria-hidden="true">‹</span><b>Vissza a beszélgetésekhez</b>
</button>`
const section = (title: string): Markup => html`<div class="kvdQxThreadSection">${title}</div>`

/**
 * Three sections in one list. The first two rows are copies of sample chats in which later fields
 * replace earlier ones: the archived group gets a badge instead of its time, and the blocked
 * member loses the block icon through the empty flag. Classes are replaced, not added, so
 * is-unavailable is gone from that second copy.
 */
export const folders = threadList(
  back,
  section('Archivált beszélgetések'),
  threadRow({ ...rows[5]!, side: html`<span class="kvdQxArchiveRestoreBadge">Archív</span>` }),
  section('Tiltott beszélgetések'),
  threadRow({
    ...rows[9]!,
    flag: '',
    sub: 'Koppintás: tiltás feloldása',
    classes: 'is-blocked kvdQxBlockedThreadBtn',
    side: html`<span class="kvdQxArchiveRestoreBadge kvdQxBlockedRestoreBadge">Feloldás</span>`,
  }),
  section('Elrejtett tagok'),
  threadRow({
    face: avatar('Kata', '', true),
    title: 'Kata',
    sub: 'Elrejtve · kattintásra visszahozod a listába',
    classes: 'kvdQxContactBtn kvdQxHiddenMemberBtn',
    side: html`<span class="kvdQxHiddenRestorePill">Visszahoz</span>`,
  }),
)

/**
 * The contact part and the control are siblings, because a button may not contain another button.
 * The ring around the face depends on the exact words Aktív most; any other presence leaves it
 * out. The feedback element is written even when it is empty.
 */
const person = (name: string, presence: string, control: Markup, feedback = ''): Markup =>
  html`<div class="kvdChatPersonRow">
    <button type="button" class="kvdChatPersonContact">
      ${avatar(name, presence === 'Aktív most' ? 'is-online-ring' : '')}<span class="kvdChatPersonCopy"
        ><span class="kvdChatPersonName">${name}</span><span class="kvdChatPersonPresence">${presence}</span></span
      ></button
    >${control}
    <div class="kvdChatFriendFeedback" role="status">${feedback}</div>
  </div>`

/**
 * This and the next three are the controls for the possible relations: already a friend, not yet
 * asked, asked by this member, and asked by the other one.
 */
const friend = html`<button type="button" class="kvdChatPersonAction is-status kvdChatFriendManage">Ismerős</button>`
const ask = html`<button type="button" class="kvdChatPersonAction">Ismerősnek jelölés</button>`
const cancel = html`<button type="button" class="kvdChatPersonAction is-secondary">Visszavonás</button>`
/**
 * Two buttons in one wrapper, as a request that has come in can be accepted or refused. It fills
 * the same control slot as the single buttons.
 */
const answer = html`<div class="kvdChatFriendInlineActions">
  <button type="button" class="kvdChatPersonAction">Elfogadás</button
  ><button type="button" class="kvdChatPersonAction is-secondary">Elutasítás</button>
</div>`

/**
 * Shows each friendship control at least once, and Dani's row also has a feedback text. The long
 * name tests the width, and as it has no colours in people.ts, its avatar falls back to the
 * initial. The numbers in the filter and request buttons are fixed text, not counted from the
 * rows.
 */
export const peoplePage = html`<section class="kvdChatAuxView" data-chat-view="people">
  <div>
    <div class="kvdChatPeopleFilters" role="group">
      <button type="button" class="kvdChatPeopleFilter" aria-pressed="true">6 aktív</button
      ><button type="button" class="kvdChatPeopleFilter" aria-pressed="false">Összes</button>
    </div>
  </div>
  <div class="kvdChatFriendRequestActions">
    <button type="button" class="kvdChatFriendRequests">Ismerősnek jelölések · 1</button
    ><button type="button" class="kvdChatFriendRequests">Küldött</button>
  </div>
  <div>
    ${person('Kata', '2 perce', answer)} ${person('Réka', 'Aktív most', friend)}
    ${person('Bence', 'Aktív most', friend)} ${person('Nóra', 'Aktív most', ask)}
    ${person('Dani', 'Aktív most', cancel, 'Jelölés elküldve.')} ${person('Maximiliána-Franciska', 'Aktív most', ask)}
    ${person('Eszter', '3 órája', friend)}
  </div>
</section>`

/**
 * What stands in place of the people page when no one is active; it has neither filters nor
 * requests.
 */
export const nobody = html`<section class="kvdChatAuxView">
  <p class="kvdChatHomeEmpty">Most nincs aktív tag.</p>
</section>`

/**
 * Wears the avatar's class with an icon inside, so it fits a row's face and takes the same place
 * as a member's picture.
 */
const notice = (drawing: string): Markup =>
  html`<span class="kvdPelorixAvatar kvdChatNotificationIcon">${icon(drawing)}</span>`

/**
 * One unread notice with time and count, and one with neither, to show a row whose right side is
 * empty.
 */
export const notificationsPage = html`<section class="kvdChatAuxView">
  <h2 class="kvdChatHomeSectionTitle">Új</h2>
  ${threadRow({ face: notice(info), title: 'Weboldal értesítések', sub: 'Új hozzászólás érkezett a fotóalbumodhoz', side: side('13:05', count('2')), classes: 'has-unread' })}
  ${threadRow({ face: notice(devices), title: 'Bejelentkezett eszközök', sub: 'Pixel 8 · Android' })}
</section>`

export const noNotifications = html`<section class="kvdChatAuxView">
  <h2 class="kvdChatHomeSectionTitle">Nincs új értesítés.</h2>
</section>`

/**
 * Icon, label and an optional class, in the order in which the sheet lists them. Only the last
 * entry has a class; for the others it is undefined and adds nothing.
 */
const threadEntries: [string, string, string?][] = [
  [pin, 'Rögzítés levétele'],
  [archive, 'Archiválás'],
  [bell, 'Némítás'],
  [gift, 'Ajándék / cucc küldése'],
  [eyeHidden, 'Ki láthat engem'],
  [people, 'Csoportos chat: Réka'],
  [unread, 'Olvasatlanná jelölés'],
  [block, 'Tiltás'],
  [trash, 'Beszélgetés törlése', 'is-danger'],
]

/**
 * An overlay for the whole window, with a shade behind the sheet. The state appends it to the body
 * over heldList, so the held row lies under it.
 */
export const threadMenu = html`<div id="kvdQxThreadMenuOverlay">
  <div class="kvdQxThreadMenuShade"></div>
  <div class="kvdQxThreadMenuSheet" role="menu">
    ${threadEntries.map(
      ([drawing, label, danger]) =>
        html`<button type="button" class="kvdQxThreadMenuItem ${danger}" role="menuitem">
          <span class="kvdQxThreadMenuIcon">${icon(drawing)}</span><span class="kvdQxThreadMenuLabel">${label}</span>
        </button>`,
    )}
  </div>
</div>`
