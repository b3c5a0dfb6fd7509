/*
 * Drives pages of the chat through the ways into and out of a conversation, and checks what is
 * then on screen, counted as read and kept in the browser's history. Bence, signed in once for all
 * tests, creates groups and sends messages without a page, while Anna's pages show the result. The
 * tests share one site, and rows are found by title, so each group needs a title of its own. What
 * a page shows with a delay is awaited with soon; a plain expect stands where a jump or change
 * would already have happened.
 */
import { beforeAll, expect, test } from 'vitest'
import { arrive, newGroup, openSite, send, site, soon, type Member } from './members.ts'
import type { SignedIn } from './server.ts'

openSite()

let bence: SignedIn

beforeAll(async () => {
  bence = await site.signIn('Bence')
})

const numbered = (count: number): string[] => Array.from({ length: count }, (_, at) => `${at + 1}. üzenet`)

/**
 * Rounded because the position may be fractional, and the tests compare it exactly, as with end -
 * 60.
 */
const scrollTop = ({ page }: Member) => page.locator('#kvdPelorixLog').evaluate((log) => Math.round(log.scrollTop))

/**
 * Gives an empty list when there is no badge, instead of waiting for one, so that "all read" can
 * be checked as [].
 */
const unread = (member: Member, title: string) => member.row(title).locator('.kvdPelorixThreadUnread').allInnerTexts()

/** The conversation on screen, '' for the list. */
const place = ({ page }: Member): Promise<string> =>
  page.locator('#kvdPelorixPanel').evaluate((panel) => {
    // The title alone does not decide it: in home-mode the answer is '' whatever the title element
    // holds.
    const title = panel.querySelector<HTMLElement>('#kvdPelorixMainTitle')?.innerText ?? ''
    return panel.classList.contains('home-mode') ? '' : title
  })

test('many unread messages: the first one is in view, and all count as read', async () => {
  const cid = await newGroup(bence, 'Hosszú hét', ...numbered(30))
  const [anna, other] = await Promise.all([arrive('Anna'), arrive('Anna', 'desktop')])
  // The first round opens a conversation that Anna has never seen, the second one that she has
  // read and left.
  for (const [first, last] of [
    ['1. üzenet', '30. üzenet'],
    ['új 1', 'új 30'],
  ] as const) {
    // Both pages must show the badge first, or the check for an empty one on the other page could
    // pass before the messages have even arrived.
    for (const member of [anna, other]) await soon(() => unread(member, 'Hosszú hét')).toEqual(['30'])
    await anna.openConversation('Hosszú hét')
    await soon(() => anna.isOnScreen(first)).toBe(true)
    // Proves that the 30 messages do not fit on the screen, so the conversation was opened at the
    // first unread one and not at its end.
    expect(await anna.isOnScreen(last)).toBe(false)
    await soon(() => unread(other, 'Hosszú hét')).toEqual([])
    await send(bence, cid, `${last} után`)
    await anna.message(`${last} után`).waitFor()
    expect(await anna.isOnScreen(first)).toBe(true)

    await anna.leaveConversation()
    await soon(() => unread(anna, 'Hosszú hét')).toEqual([])
    // Sent after Anna has left, so that they count as unread. She has read everything before,
    // which makes the badge exactly 30 again; after the second round nothing more is sent.
    if (first !== 'új 1') await send(bence, cid, ...Array.from({ length: 30 }, (_, at) => `új ${at + 1}`))
  }
})

test('who reads further up is left in peace, who stands at the end goes along', async () => {
  const cid = await newGroup(bence, 'Folyam', ...numbered(60))
  const anna = await arrive('Anna', 'desktop')
  await anna.openConversation('Folyam')
  await anna.message('60. üzenet').waitFor()
  await anna.page.locator('#kvdPelorixLog').hover()
  // The wheel is turned again on each try, as one turn of 1000 pixels need not reach the end of 60
  // messages.
  await soon(async () => {
    await anna.page.mouse.wheel(0, 1000)
    return anna.isOnScreen('60. üzenet')
  }).toBe(true)
  await send(bence, cid, 'Lent vagy?')
  await soon(() => anna.isOnScreen('Lent vagy?')).toBe(true)

  const end = await scrollTop(anna)
  await anna.page.mouse.wheel(0, -60)
  await soon(() => scrollTop(anna)).toBe(end - 60)
  // Returning to the window and a first letter are no wish to be taken to the end.
  await anna.page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await anna.types('Sz')
  // The second frame's callback runs after the first frame, so an unwanted jump would have
  // happened by now. Waiting with soon would prove nothing, since the position is right from the
  // start.
  await anna.page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  expect(await scrollTop(anna)).toBe(end - 60)

  await anna.page.locator('#kvdPelorixLog').hover()
  // Together with the 60 pixels from before, this makes 1000 above the end. The pointer has to be
  // over the log for the wheel to move it.
  await anna.page.mouse.wheel(0, -940)
  await soon(() => scrollTop(anna)).toBe(end - 1000)
  for (const text of ['Fent', 'vagy?']) {
    await send(bence, cid, text)
    await anna.message(text).waitFor()
  }
  expect(await scrollTop(anna)).toBe(end - 1000)
})

test('the sender sees how far a message has come', async () => {
  await newGroup(bence, 'Nyugta', 'Szia!')
  const anna = await arrive('Anna')
  await anna.openConversation('Nyugta')
  await anna.write('Megkaptad?')
  await soon(() => anna.message('Megkaptad?').innerText()).toContain('Elküldve')
  // Being signed in does not count as delivery: the message stays at Elküldve until Bence has a
  // page open.
  const other = await arrive('Bence', 'desktop')
  await soon(() => anna.message('Megkaptad?').innerText()).toContain('Kézbesítve')
  await anna.leaveConversation()
  await other.openConversation('Nyugta')
  // A text, because state is a variable of the page and not of this test. Waiting for it makes
  // sure that the reading reached Anna while the conversation was closed.
  const readers = () => anna.page.evaluate('state.conversations.find(({ name }) => name === "Nyugta").seen.length')
  await soon(readers).toBe(1)
  await anna.openConversation('Nyugta')
  await soon(() => anna.message('Megkaptad?').innerText()).toContain('Olvasott')
  await anna.write('És most?')
  await soon(() => anna.message('És most?').innerText()).toContain('Olvasott')
  // Without a network, the reloaded page can show the receipt only from what the browser has kept.
  await anna.goOffline()
  await anna.page.reload()
  await soon(() => anna.message('És most?').innerText()).toContain('Olvasott')
})

test('an address, a notification, back and forward end where they should', async () => {
  const titles = ['Első', 'Második', 'Harmadik']
  const ids: number[] = []
  for (const title of titles) ids.push(await newGroup(bence, title, `Ez itt: ${title}`))
  const anna = await arrive('Anna')
  const tab = await anna.newTab()
  await tab.visit(`#c=${ids[0]}`)
  await soon(() => place(tab)).toBe('Első')
  await tab.message('Ez itt: Első').waitFor()
  // Left open on purpose, for the check after the switch to the other conversation.
  await tab.page.click('#kvdPelorixHeaderMenuBtn')

  // What the worker tells the page when its notification has been tapped.
  const [, , last] = ids
  await tab.page.evaluate((id) => {
    const data = { type: 'KVD_QXCHAT_PUSH_OPEN', data: { conversation_id: id } }
    navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data, origin: location.origin }))
  }, last)
  await tab.message('Ez itt: Harmadik').waitFor()
  expect(await place(tab)).toBe('Harmadik')
  // The menu of the conversation before would now work on this one.
  expect(await tab.page.locator('#kvdQxHeaderThreadMenu').isVisible()).toBe(false)

  // From a conversation back leads to the list, and from there nowhere else.
  for (const [at, title] of titles.entries()) {
    await anna.openConversation(title)
    // The address has to change first, or Back could leave from the entry before.
    await anna.page.waitForURL(`**c=${ids[at]}`)
    await anna.page.goBack()
    await soon(() => place(anna)).toBe('')
  }
  await anna.page.goForward()
  // Waiting for the row makes sure that the list is drawn before the place is read, just once.
  await anna.row('Első').waitFor()
  expect(await place(anna)).toBe('')
})

test('a start reopens the last conversation, and Back leads from there to the list', async () => {
  await newGroup(bence, 'Napló', 'Szia!')
  const anna = await arrive('Anna')
  await anna.openConversation('Napló')
  const start = async () => {
    const tab = await anna.newTab()
    await tab.visit()
    await tab.page.waitForURL('**c=*')
    return tab
  }
  // Nothing is touched in this tab before Escape, while the other one gets a tap first: browsers
  // may treat history entries differently when a page adds them without a user's action.
  const untouched = await start()
  // To the browser, a phone's Back and an Escape are the same wish.
  await untouched.page.keyboard.press('Escape')
  await soon(() => place(untouched)).toBe('')

  await anna.page.reload()
  await soon(() => place(anna)).toBe('Napló')
  const pressed = await start()
  await pressed.page.locator('#kvdPelorixMainTitle').tap()
  for (const member of [anna, pressed]) {
    await member.page.goBack()
    await soon(() => place(member)).toBe('')
  }
})

test('in the phone app one Back leads to the list, and the next out of the chat', async () => {
  await newGroup(bence, 'Zseb', 'Szia!')
  const anna = await arrive('Anna')
  await anna.visitInApp()
  // The answer tells the app whether the page has used up the Back: thread_closed if it closed a
  // conversation, not_handled if the app has to act itself.
  const back = () => anna.page.evaluate('kvdPelorixHandleNativeBack()')
  await anna.openConversation('Zseb')
  expect(await back()).toBe('thread_closed')
  await soon(() => place(anna)).toBe('')
  expect(await back()).toBe('not_handled')
  // What the app does then.
  await anna.page.goBack()
  expect(anna.page.url()).toContain('/phone/')
})

test('a link gets its card', async () => {
  await newGroup(bence, 'Linkek', 'Szia!')
  const anna = await arrive('Anna')
  await anna.openConversation('Linkek')
  await anna.write('Nézd: https://pelda.example/cikk')
  // The waiting is the check: without a card it runs into its time limit and the test fails.
  await anna.page.locator('.kvdPelorixLinkPreviewOut').waitFor()
})
