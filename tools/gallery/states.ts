/**
 * Every state of the page, as what the client does to the page that the site delivers. A state is a function that runs
 * in the browser on the fresh page: it fills the log and sets the marks that the client would set.
 */
import { chatBody } from '../../site/page/shell.ts'
import { loginPage } from '../../site/page/login.ts'
import { $, findElements, page, setHidden } from '../../src/core/page.ts'
import { build, fill, html, type Markup } from '../../src/core/text.ts'
import { placeMenu } from '../../src/home/menu-panel.ts'
import { markGroups } from '../../src/home/menu-scope.ts'
import { everyState, inGroup, links, media, withReka } from './conversations.ts'
import {
  chatList,
  emptyList,
  folders,
  heldList,
  homeHeader,
  nobody,
  noNotifications,
  notificationsPage,
  peoplePage,
  tabBar,
  threadMenu,
  type Page,
} from './home.ts'
import { dialog, emojiPanel, headerMenu } from './layers.ts'
import { avatar, colours, groupAvatar } from './people.ts'

/**
 * The empty title for chats makes homeHeader show the logo and the compose button.
 */
const titles: Record<Page, string> = { chats: '', people: 'Emberek', notifications: 'Értesítések', menu: 'Menü' }

/**
 * Puts the header before the log and the tab bar at the panel's end, around what the page already
 * has. With null as content the log keeps what the site delivered, which is the loading state. The
 * title follows the tab unless it is given, as for the archive, which stays on the chats tab under
 * its own heading.
 */
function home(current: Page, content: Markup | null, title = titles[current]): void {
  page.panel.classList.add('kvdChatTabbedHome')
  page.log.before(build(homeHeader(title)))
  page.panel.append(build(tabBar(current)))
  if (content) fill(page.log, content)
}

/**
 * Sets the whole class, so a former mode cannot remain beside the new one.
 */
function strip(mode: 'offline' | 'online', text: string): void {
  const element = $('kvdQxNetStrip')!
  element.className = `kvdQxNetStrip is-${mode}`
  element.textContent = text
  setHidden(element, false)
}

/**
 * Turns the fresh page into an open conversation. It must run before the steps that write, reply
 * or open layers, because it resets the send button and fills the log they work on. A string
 * instead of rows gives a notice, such as the one while loading.
 */
function conversation(rows: Markup | string, group = false): void {
  page.panel.classList.remove('home-mode')
  // Anna's colours go on the panel under their own prefix, apart from those that each row brings.
  page.panel.style.cssText = colours('Anna', 'my')
  $('kvdPelorixMainTitle')!.textContent = group ? 'Balatoni hétvége' : 'Réka'
  page.roomStatus!.className = 'is-online-now'
  fill(
    page.roomStatus!,
    html`<i class="kvdPelorixHeaderDot"></i
      ><span class="kvdPelorixHeaderLastSeen is-online-now">${group ? 'online' : 'Réka · online'}</span>`,
  )
  page.privateNotice!.className = group ? 'show kvdGroupMembersHeader' : 'show kvdPrivateOtherHeader'
  page.privateNotice!.textContent = group ? 'Bence, Máté, Zsófi, Anna' : 'Réka · online'
  const face = group ? groupAvatar('Bence', 'Zsófi', 'Máté') : avatar('Réka')
  document
    .querySelector('.kvdPelorixTitle')!
    .before(build(html`<div class="kvdChatConversationAvatar ${!group && 'is-story-blue'}">${face}</div>`))
  for (const button of [page.voiceHeadBtn, page.headerMenuBtn]) button!.style.display = 'inline-flex'
  if (typeof rows === 'string') fill(page.log, html`<div class="kvdQxThreadNotice">${rows}</div>`)
  else fill(page.log, rows)
  // Only after the log is filled, since it reads the finished rows.
  markRuns()
  // An empty composer offers the quick gift on the send button; write takes it off again.
  fill(page.send!, html`<span class="kvdQxQuickGiftBtnVis">🍺</span>`)
  page.send!.className = 'kvdQxQuickGiftMode'
  page.log.scrollTop = page.log.scrollHeight
  // Pictures that load later make the log taller, so it is scrolled to the end again each time.
  // Load events do not bubble, hence the capturing listener.
  page.log.addEventListener('load', () => (page.log.scrollTop = page.log.scrollHeight), { capture: true })
}

/** Marks what one member wrote in a row, as the client does. */
function markRuns(): void {
  const status = (row: Element) => row.querySelector<HTMLElement>('[data-delivery-state]')?.dataset.deliveryState
  for (const row of page.log.querySelectorAll<HTMLElement>('.kvdPelorixMsg')) {
    const next = row.nextElementSibling as HTMLElement | null
    // A run needs the very next element to have the same sender. A date separator has none, so it
    // ends the run, as does the end of the log.
    if (!next || next.dataset.sender !== row.dataset.sender) continue
    row.toggleAttribute('data-run-followed', true)
    next.toggleAttribute('data-run-continued', true)
    // Marks the earlier of two messages when the later one repeats its status. Of two that are
    // both read, the first is marked; a delivered one before a sent one is not. Two without any
    // state count as equal.
    row.toggleAttribute('data-status-repeated', status(row) === status(next))
  }
}

/**
 * Uncovers the typing line with a fixed height and leaves its other content alone, as only the
 * text element is changed.
 */
function typingPeer(): void {
  page.typingBox!.className = ''
  page.typingBox!.style.cssText = 'display:flex;height:20px'
  page.typingBox!.querySelector('.kvdPelorixTypingText')!.textContent = 'Réka ír'
}

/**
 * Needs conversation first. Assigning innerText turns a line break in the text into a br element,
 * which the long sample uses. The last line removes the gift from the send button.
 */
function write(text: string): void {
  page.inp!.innerText = text
  page.panel.classList.add('kvdQxComposerHasText')
  page.send!.className = 'kvdSendHasText'
  page.send!.textContent = ''
}

/**
 * Fills the reply draft that the page already holds hidden. The quoted text is long enough to show
 * how one line is cut.
 */
function reply(): void {
  $('kvdPelorixReplyDraft')!.hidden = false
  $('kvdPelorixReplyDraftLabel')!.textContent = 'Válasz neki: Réka'
  $('kvdPelorixReplyDraftMeta')!.textContent = 'Szombaton tízkor indulunk, nálatok találkozunk, és onnan együtt megyünk'
}

/** Shows the menu's entries as the scope rules would for a member without special rights. */
function menu(hidden: RegExp): HTMLElement {
  const panel = page.menuPanel!
  for (const element of panel.children as Iterable<HTMLElement>) {
    // Id and class are joined into one string, so the pattern may match in either.
    const shown = !hidden.test(element.id + element.className)
    // Entries without this attribute are not subject to the scope rules and are left as they are.
    // The value 0 is a string and so still counts as present.
    if (!element.dataset.kvdMenuHidden) continue
    element.hidden = !shown
    element.classList.toggle('kvdQxMenuHidden', !shown)
    element.dataset.kvdMenuHidden = shown ? '0' : '1'
    element.setAttribute('aria-hidden', String(!shown))
  }
  $('kvdPelorixAvailabilityBtn')?.setAttribute('aria-checked', 'true')
  panel.querySelector('[data-pelorix-font="2"]')?.classList.add('active')
  for (const tools of panel.querySelectorAll<HTMLElement>('.kvdPelorixFontTools')) tools.style.display = 'grid'
  // After the loop, when it is settled which entries are hidden.
  markGroups(panel)
  panel.setAttribute('aria-hidden', 'false')
  return panel
}

/**
 * These lists are parts of a regular expression, matched with case and anywhere in an entry's id
 * or class. The names say where entries belong, so each menu hides the other's list: the home menu
 * hides onlyInConversations, the floating one onlyAtHome. A new entry whose id happens to contain
 * a listed piece, such as Sent, is hidden as well.
 */
const never = 'Halvo|GiftPerm|ThemeLib|PushMute|WebNotify|Install|Android|SosStatus|SosPanel'
const onlyInConversations = 'GiftBtn|Sent|GroupMember|NewGroup|Clear|LeaveGroup|DeleteGroup|ConversationIncoming'
const onlyAtHome =
  'Identity|ProfileOpen|Reminder|Archived|Blocked|HiddenMembers|MemberVis|LoginDev|Availability|kvdPelorixIncoming|PushBtn|Font|Sos'

/**
 * home fills the log with an empty section, and only then can the panel be moved into it. Append
 * moves the one panel that the page has, with its entries already sorted out by menu; it makes no
 * copy.
 */
function menuPage(): void {
  const panel = menu(new RegExp(`${never}|${onlyInConversations}`))
  home('menu', html`<section class="kvdChatAuxView"></section>`)
  panel.classList.add('kvdChatHomeMenu')
  $('kvdQxMenuIdentityTop')!.style.display = 'flex'
  const face = $('kvdQxMenuIdentityAvatar')!
  face.className = 'has-img'
  face.style.backgroundImage = 'url(../art/portraits/anna.webp)'
  $('kvdQxMenuIdentityName')!.textContent = 'Anna'
  page.log.firstElementChild!.append(panel)
}

/**
 * Hides the group entries too, as the conversation behind it is with one member. The panel is
 * moved to the body before placeMenu runs, so that it is placed where it will stand.
 */
function floatingMenu(): void {
  const panel = menu(new RegExp(`${never}|${onlyAtHome}|AddGroup|RemoveGroup|LeaveGroup|DeleteGroup`))
  panel.classList.add('kvdPelorixMenuPanelDetachedV254')
  document.body.append(panel)
  placeMenu()
}

/**
 * The menu is appended first, because its box is then looked up in the document.
 */
function openHeaderMenu(): void {
  document.body.append(build(headerMenu))
  const box = document.querySelector<HTMLElement>('.kvdQxHeaderThreadMenuBox')!
  const { right, bottom } = page.headerMenuBtn!.getBoundingClientRect()
  // Between 286 and 344 pixels wide, otherwise the window less 10 on each side. A window of 412
  // gives 344.
  const width = Math.min(344, Math.max(286, innerWidth - 20))
  // Aligns the right edges of box and button, but keeps 10 pixels free at both sides of the
  // window. In a window of 412, with the button ending at 400, left is 56.
  const left = Math.max(10, Math.min(innerWidth - width - 10, right - width))
  box.style.cssText = `left:${left}px;top:${bottom + 8}px;width:${width}px`
}

/**
 * Lays the message overlay over the last bubble of the log, so a conversation must be open.
 * Without a part the reaction bar and the action sheet stay as they are; with one, both are hidden
 * and only that part is shown.
 */
function overlay(part?: string): void {
  const layer = $('kvdPelorixMsgOverlay')!
  // The class is set by show before the state runs.
  const touch = document.documentElement.classList.contains('kvd-qxchat-mobile-like')
  const rows = page.log.querySelectorAll('.kvdPelorixBubble')
  const bubble = rows[rows.length - 1]!.getBoundingClientRect()
  setHidden(layer, false)
  layer.classList.toggle('kvdMsgTouchContext', touch)
  const centre = Math.max(16, Math.min(innerWidth - 250, bubble.left + bubble.width / 2))
  // On touch the reactions go above the bubble and the actions below it. Otherwise both go below,
  // and are kept inside the window: at a height of 800 and a bubble ending at 700, the reactions
  // stand at 632 and the actions at 692.
  const react = touch ? bubble.top - 6 : Math.min(innerHeight - 168, bubble.bottom + 8)
  const action = touch ? bubble.bottom + 8 : Math.min(innerHeight - 104, react + 60)
  layer.style.cssText = `--kvd-ctx-menu-x:${centre}px;--kvd-ctx-react-y:${react}px;--kvd-ctx-action-y:${action}px;--kvd-ctx-lit-top:${bubble.top}px;--kvd-ctx-lit-bottom:${bubble.bottom}px`
  const picks = [...layer.querySelectorAll('.kvdPelorixMsgReactPick')]
  // The list must have as many emoji as the bar has buttons, since they are paired by position.
  picks.forEach((pick, i) => (pick.textContent = ['❤️', '😆', '😮', '😢', '😡', '👍'][i]!))
  picks[0]!.setAttribute('aria-pressed', 'true')
  layer.querySelector<HTMLElement>('[data-overlay-action="edit"]')!.style.display = 'none'
  if (!part) return
  for (const id of ['kvdPelorixMsgReactBar', 'kvdPelorixMsgActionSheet']) setHidden($(id), true)
  setHidden($(part), false)
}

/**
 * Opens the overlay on this sheet and fills in its texts. They are paired by position with the
 * strong elements, each of which needs an element after it for the explanation.
 */
function deleteSheet(): void {
  overlay('kvdPelorixMsgDeleteSheet')
  const sheet = $('kvdPelorixMsgDeleteSheet')!
  const texts = [
    ['Visszavonás mindenkinél', 'Ezt az üzenetet a chat összes résztvevőjénél visszavonod.'],
    ['Visszavonás nálam', 'Csak nálad rejti el ezt az üzenetet.'],
  ]
  sheet.firstElementChild!.textContent = 'Kinél szeretnéd visszavonni?'
  sheet.querySelectorAll('strong').forEach((strong, i) => {
    strong.textContent = texts[i]![0]!
    strong.nextElementSibling!.textContent = texts[i]![1]!
  })
}

/**
 * Opens the overlay with the confirmation as its only part, then gives it a title and text.
 */
function deleteQuestion(): void {
  overlay('kvdPelorixDeleteConfirm')
  $('kvdPelorixConfirmTitle')!.textContent = 'Eltávolítod?'
  $('kvdPelorixConfirmText')!.textContent = 'A visszavont üzenet helye is eltűnik a beszélgetésedből.'
}

/**
 * The panel is filled here since the emoji markup is not part of the delivered page. The button is
 * marked as expanded to agree with it.
 */
function openEmoji(): void {
  const panel = $('kvdPelorixSmiles')!
  panel.className = 'open'
  fill(panel, emojiPanel)
  $('kvdPelorixSmile')!.setAttribute('aria-expanded', 'true')
}

/**
 * The empty line sets the chat's name apart and shows how the dialog treats line breaks.
 */
const question = 'Törlöd / elhagyod ezt a csoportos beszélgetést?\n\nBalatoni hétvége'

/** In each state the page is fresh. Several steps in one state are written one after another. */
const states: Record<string, () => void> = {
  chats: () => home('chats', chatList),
  'chats-offline': () => (home('chats', chatList), strip('offline', 'Offline')),
  'chats-empty': () => home('chats', emptyList),
  'chats-loading': () => home('chats', null),
  folders: () => home('chats', folders, 'Archívum'),
  'thread-menu': () => (home('chats', heldList), void document.body.append(build(threadMenu))),
  people: () => home('people', peoplePage),
  'people-empty': () => home('people', nobody),
  notifications: () => home('notifications', notificationsPage),
  'notifications-empty': () => home('notifications', noNotifications),
  menu: menuPage,
  conversation: () => (conversation(withReka), typingPeer()),
  group: () => conversation(inGroup, true),
  media: () => conversation(media),
  links: () => conversation(links),
  'states-of-messages': () => (conversation(everyState), page.panel.classList.add('kvdQxChatReadonly')),
  'conversation-loading': () => conversation('Beszélgetés betöltése…'),
  'conversation-offline': () => (conversation(withReka), strip('offline', 'Offline')),
  'conversation-online': () => (conversation(withReka), strip('online', 'Újra online')),
  writing: () => (conversation(withReka), write('Hozzunk gyufát is?')),
  'writing-long': () => (
    conversation(withReka),
    write('Hozzunk gyufát is? És a nagy takarót, mert este már hűvös van a parton.\nMég valami?'),
    page.panel.classList.add('kvdComposerMultiline')
  ),
  // The draft of a reply is laid over a composer that already has text; both steps rely on the
  // conversation being there.
  replying: () => (conversation(withReka), write('Tökéletes'), reply()),
  editing: () => (conversation(withReka), write('Foglaljuk le most'), page.panel.classList.add('kvdComposerEditing')),
  'editing-empty': () => (
    conversation(withReka),
    page.panel.classList.add('kvdComposerEditing'),
    page.inp!.setAttribute('aria-invalid', 'true')
  ),
  tools: () => (conversation(withReka), page.panel.classList.add('kvdKeyboardToolsOpen')),
  emoji: () => (conversation(withReka), openEmoji()),
  'header-menu': () => (conversation(withReka), openHeaderMenu()),
  'main-menu': () => (conversation(withReka), floatingMenu()),
  // No part is named, so this shows the overlay with its bar and action sheet.
  actions: () => (conversation(inGroup, true), overlay()),
  'more-sheet': () => (conversation(inGroup, true), overlay('kvdPelorixMsgMoreSheet')),
  'delete-sheet': () => (conversation(inGroup, true), deleteSheet()),
  'delete-question': () => (conversation(inGroup, true), deleteQuestion()),
  confirm: () => (home('chats', chatList), void document.body.append(build(dialog('confirm', question)))),
  alert: () => (
    home('chats', chatList),
    void document.body.append(build(dialog('alert', 'Nem ment el: server_timeout')))
  ),
  prompt: () => (
    home('chats', chatList),
    void document.body.append(build(dialog('prompt', 'Becenév ehhez a beszélgetéshez:')))
  ),
}

/**
 * Complete HTML documents, made once when the module loads; show uses only what is inside their
 * body. Keep login at the start of every key here, and out of the keys above, because gallery.mjs
 * chooses the style sheet by that beginning.
 */
const logins: Record<string, string> = {
  login: loginPage(),
  'login-wrong': loginPage({ name: 'anna', message: 'Hibás azonosító vagy jelszó.' }),
  'login-pause': loginPage({
    name: 'anna',
    message: 'Túl sok sikertelen próbálkozás. Várj egy kicsit, és próbáld újra.',
    pauseSeconds: 272,
  }),
}

/**
 * The order of the list in the gallery, with the login pages last. The names also serve as hash
 * and as file name of the pictures.
 */
export const names = [...Object.keys(states), ...Object.keys(logins)]

/** Shows one state in this window. */
export function show(name: string): void {
  // Desktop needs both a wide window and a pointer that is not coarse. The frame of 412 pixels is
  // therefore always mobile, and the one of 1280 is desktop only on a device with a fine pointer.
  const desktop = innerWidth > 900 && !matchMedia('(pointer: coarse)').matches
  document.documentElement.className = `kvd-client-web ${desktop ? 'kvd-qxchat-desktop-web' : 'kvd-qxchat-mobile-like'}`
  const login = logins[name]
  if (login) {
    document.body.className = 'kvdQxLoginModern'
    // Cuts off all up to the opening body tag and all from the closing one. The class [^] matches
    // any character, line breaks included.
    document.body.innerHTML = login.replace(/[^]*<body[^>]*>|<\/body>[^]*/g, '')
    return
  }
  document.body.innerHTML = chatBody('Anna')
  // Must come after the markup is in place and before the state, because the states reach the
  // elements through page.
  findElements()
  // A name that is not listed leaves the page as the site delivers it and raises no error.
  states[name]?.()
}
