/*
 * Runs the chat in browser pages and checks what a device keeps across reloads, lost networks and
 * broken storage. Bence, signed in once for the file, fills conversations through the API, while
 * Anna or Réka reads them in a page that is cut off, reloaded, crashed or robbed of its database.
 * Numbered texts make holes, repeats and wrong order visible, and scrolling compares them screen
 * by screen. Functions handed to the page's evaluate run there, so they can use nothing from this
 * module.
 */
import { beforeAll, expect, test } from 'vitest'
import { arrive, newcomer, newGroup, openSite, send, site, soon, type Member } from './members.ts'
import type { SignedIn } from './server.ts'

openSite()

let bence: SignedIn

beforeAll(async () => {
  bence = await site.signIn('Bence')
})

/**
 * Both ends are included: numbered(31, 33) gives three texts. The number stands first so that
 * parseInt can read it in the page.
 */
const numbered = (from: number, to: number): string[] =>
  Array.from({ length: to - from + 1 }, (_, at) => `${from + at}. üzenet`)

const strip = ({ page }: Member) => page.locator('#kvdQxNetStrip')

/** Scrolls to the first message or the last one. What is on screen in between must be whole and in order. */
async function scrollTo(text: string, member: Member, texts: string[]): Promise<void> {
  await member.page.locator('#kvdPelorixLog').hover()
  // Only the first text is looked for upwards; for any other the wheel turns down.
  const step = text === texts[0] ? -600 : 600
  // Nothing has been read at first, so the wheel turns at least once. The loop ends when the text
  // is the first or last one read; a text that never gets there keeps it going until the test
  // times out.
  for (let read: string[] = []; ![read[0], read.at(-1)].includes(text);) {
    await member.page.mouse.wheel(0, step)
    read = await member.reads()
    // With texts 1 to 60 and 12, 13, 15 read, the slice from index 11 is 12, 13, 14, and the hole
    // shows. An empty read passes, as slice(-1, -1) is empty too, and the scrolling goes on.
    const start = texts.indexOf(read[0]!)
    expect(read).toEqual(texts.slice(start, start + read.length))
  }
}

const scrollBack = (member: Member, texts: string[]) => scrollTo(texts[0]!, member, texts)

test('without a network the page starts as it was left, and is current once it is back', async () => {
  const texts = numbered(1, 60)
  const cid = await newGroup(bence, 'Lift', ...texts)
  const anna = await arrive('Anna')
  await anna.openConversation('Lift')
  await soon(async () => (await anna.reads()).at(-1)).toBe('60. üzenet')
  await anna.goOffline()
  await anna.page.reload()
  await soon(() => anna.isOnScreen('60. üzenet')).toBe(true)
  await soon(() => strip(anna).innerText()).toBe('Offline')
  await anna.leaveConversation()
  expect(await anna.lists()).toEqual(['Lift'])
  await anna.openConversation('Lift')
  await soon(() => anna.isOnScreen('60. üzenet')).toBe(true)

  // Sent while Anna is cut off, so it can reach her only by catching up after the network returns.
  await send(bence, cid, 'Kint vagy már?')
  await anna.goOnline()
  await soon(() => strip(anna).innerText()).toBe('Újra online')
  await soon(() => anna.isOnScreen('Kint vagy már?')).toBe(true)
  await soon(() => strip(anna).isVisible()).toBe(false)
})

test('the device forgets what is taken back while another view is open', async () => {
  const { api } = await site.signIn('Bence')
  const cid = await newGroup(bence, 'Széf', 'Sziasztok!')
  const { message } = await api('send', { conversation_id: cid, body: 'A kód 4711' })
  // The final check covers the text of the whole log, so a quotation in this reply must not keep
  // the code either.
  await api('send', { conversation_id: cid, body: 'Jegyezd meg!', reply_to: message.id })
  const anna = await arrive('Anna')
  await anna.openConversation('Széf')
  await anna.message('Jegyezd meg!').waitFor()
  await anna.leaveConversation()
  await api('delete_message', { message_id: message.id })
  // The next message comes after the word of that.
  await send(bence, cid, 'Mehet!')
  await anna.row('Széf').getByText('Mehet!').waitFor()
  await anna.goOffline()
  await anna.openConversation('Széf')
  await anna.message('Jegyezd meg!').waitFor()
  expect(await anna.page.locator('#kvdPelorixLog').innerText()).not.toContain('4711')
})

test.each(['a browser', 'the phone app'])('a long message is whole wherever %s shows it', async (place) => {
  // The length of the place keeps the two runs apart on the shared site: the titles are "Mese 9"
  // and "Mese 13".
  const title = `Mese ${place.length}`
  const tale = 'Egyszer volt, hol nem volt. '.repeat(100).trim()
  const cid = await newGroup(bence, title, 'Meséljek?')
  const anna = await arrive('Anna')
  if (place === 'the phone app') await anna.visitInApp()
  await anna.openConversation(title)
  await anna.message('Meséljek?').waitFor()
  await anna.leaveConversation()
  // The list has only its beginning.
  await send(bence, cid, tale)
  await anna.row(title).getByText('Egyszer volt').waitFor()
  await anna.openConversation(title)
  await soon(() => anna.reads()).toEqual(['Meséljek?', tale])
  await anna.leaveConversation()
  // With a newer message the row no longer shows the tale. What the log has of it offline must
  // come from the device, at its full 2799 characters.
  await send(bence, cid, 'Vége.')
  await anna.row(title).getByText('Vége.').waitFor()
  await anna.goOffline()
  await anna.openConversation(title)
  await soon(() => anna.reads()).toEqual(['Meséljek?', tale, 'Vége.'])
})

test('a conversation that the device has nothing of fills up once there is a network', async () => {
  await newGroup(await site.signIn('Anna'), 'Pince', ...numbered(1, 40))
  const anna = await arrive('Anna')
  // The conversation has never been opened on this device, so the list knows its row but there are
  // no messages to show.
  await anna.goOffline()
  await soon(() => strip(anna).innerText()).toBe('Offline')
  await anna.row('Pince').click()
  await anna.page.getByText('Nincs internetkapcsolat. Írni tudsz, elküldöm ha visszajött a net.').waitFor()
  await anna.goOnline()
  await soon(() => anna.isOnScreen('40. üzenet')).toBe(true)
})

test('a page that starts anew in a conversation begins with what was missed', async () => {
  const cid = await newGroup(bence, 'Folytatás', ...numbered(1, 40))
  const anna = await arrive('Anna')
  await anna.openConversation('Folytatás')
  await anna.message('40. üzenet').waitFor()
  // Anna's reading must have reached the server before her page goes away. Otherwise the new start
  // could begin at an older message than the 41st.
  await soon(async () => (await bence.api('messages', { conversation_id: cid })).messages.at(-1).seen.length).toBe(1)
  // An empty page ends the running chat, so none of the next fifty messages reaches it live.
  await anna.page.goto('about:blank')
  await send(bence, cid, ...numbered(41, 90))
  await anna.visit()
  await anna.message('90. üzenet').waitFor()
  // The newest message only has to be in the log, but the first missed one must be on the screen.
  await soon(() => anna.isOnScreen('41. üzenet')).toBe(true)
})

test('after two hundred missed messages the conversation has no hole', async () => {
  const cid = await newGroup(bence, 'Nyaralás', ...numbered(1, 30))
  const reka = await arrive('Réka', 'desktop')
  await reka.openConversation('Nyaralás')
  await soon(async () => (await reka.reads()).at(-1)).toBe('30. üzenet')
  await reka.page.goto('about:blank')
  await send(bence, cid, ...numbered(31, 230))
  await reka.visit()
  await soon(() => reka.message('31. üzenet').count()).toBe(1)
  // Where she begins to read, the log need not hold the newest yet.
  await reka.page.locator('#kvdPelorixLog').hover()
  // Each try turns the wheel once more, so the polling itself does the scrolling while later
  // messages are loaded.
  await soon(async () => {
    await reka.page.mouse.wheel(0, 600)
    return reka.isOnScreen('230. üzenet')
  }).toBe(true)
  // Going back over all 230 crosses the seam between the thirty read before and the two hundred
  // missed, where a hole would show.
  await scrollBack(reka, numbered(1, 230))
})

test('who has missed hundreds of messages begins at the first, and never sees the last ones before', async () => {
  const cid = await newGroup(bence, 'Hírek', ...numbered(1, 30))
  const anna = await arrive('Anna', 'desktop')
  await anna.openConversation('Hírek')
  await soon(async () => (await bence.api('messages', { conversation_id: cid })).messages.at(-1).seen.length).toBe(1)
  await anna.leaveConversation()
  await anna.page.goto('about:blank')
  await send(bence, cid, ...numbered(31, 480))
  await anna.visit()
  // Opening waits until the row counts the missed messages, so that the page already knows of
  // them.
  await soon(() => anna.row('Hírek').innerText()).toContain('99+')
  // The watch has to run before the click, or the first frames go unseen. The handle points to the
  // living array in the page, and jsonValue copies it only at the end.
  const newest = await anna.page.evaluateHandle(watchForEnd)
  await anna.row('Hírek').click()
  await soon(() => anna.isOnScreen('31. üzenet')).toBe(true)
  expect(await newest.jsonValue()).toEqual([])
})

/** In the page: notes what stands at the log's end in each frame, once it is one of the last messages. */
function watchForEnd(): string[] {
  const seen: string[] = []
  const look = () => {
    const log = document.getElementById('kvdPelorixLog')!.getBoundingClientRect()
    // The elements at this point come from the top down, so a message is found even under
    // something that lies over the log.
    const last = document
      .elementsFromPoint(log.left + log.width / 2, log.bottom - 60)
      .find((element) => element.matches('.kvdPelorixMsg'))
    const text = last?.querySelector('.kvdPelorixText')?.textContent ?? ''
    // "450. üzenet" gives 450 and is noted, "31. üzenet" is not. Without a message the text is
    // empty, and NaN is greater than nothing.
    if (parseInt(text) > 400) seen.push(text)
    requestAnimationFrame(look)
  }
  // The first look happens at once, the others once a frame for as long as the page lives. The
  // array returned here goes on filling.
  look()
  return seen
}

test('scrolling up to the first message never jumps', async () => {
  const texts = numbered(1, 250)
  await newGroup(bence, 'Napló', ...texts)
  const reka = await arrive('Réka', 'desktop')
  await reka.openConversation('Napló')
  await reka.message('250. üzenet').waitFor()
  const jumps = await reka.page.evaluateHandle(watchForJumps)
  await scrollBack(reka, texts)
  expect(await jumps.jsonValue()).toEqual([])
})

/** In the page: notes each frame in which a message moved in another way than the wheel can have moved it. */
function watchForJumps(): number[] {
  const log = document.getElementById('kvdPelorixLog')!
  const jumps: number[] = []
  let row: Element | undefined
  let top = 0
  const look = () => {
    // A message is compared with its own place one frame before. If it has left the document
    // meanwhile there is nothing to measure, and the frame counts as still.
    const moved = row?.isConnected ? row.getBoundingClientRect().top - top : 0
    // Scrolling up moves messages down, by 600 for one turn of the wheel. From 300 to 900 is fine;
    // from 300 to 250 gives -50 and is noted. The two pixels leave room for rounding.
    if (moved < -2 || moved > 700) jumps.push(moved)
    const { left, width, height } = log.getBoundingClientRect()
    // Chosen anew after measuring, so the next frame follows a message that is in view now.
    row = document.elementsFromPoint(left + width / 2, height / 2).find((element) => element.matches('.kvdPelorixMsg'))
    top = row?.getBoundingClientRect().top ?? 0
    requestAnimationFrame(look)
  }
  look()
  return jumps
}

test('two tabs show the same, each text once', async () => {
  await newGroup(bence, 'Két lap', 'Szia!')
  const first = await arrive('Réka', 'desktop')
  await first.openConversation('Két lap')
  const second = await first.newTab()
  await second.visit()
  await second.message('Szia!').waitFor()
  for (const text of ['egy', 'három']) {
    await first.write(text)
    await second.message(text).waitFor()
    await second.write(`${text} meg egy`)
    await first.message(`${text} meg egy`).waitFor()
  }
  const texts = ['Szia!', 'egy', 'egy meg egy', 'három', 'három meg egy']
  // Whole lists are compared, so a text that came both from the other tab and from the server
  // would show as a repeat.
  await soon(async () => [await first.reads(), await second.reads()]).toEqual([texts, texts])
})

test('a tab that dies while it stores messages leaves whole conversations behind', async () => {
  const texts = numbered(1, 120)
  const cid = await newGroup(bence, 'Összeomlás', ...texts.slice(0, 20))
  const reka = await arrive('Réka', 'desktop')
  await reka.openConversation('Összeomlás')
  // Not awaited: the messages must still be coming in when the tab crashes after the sixtieth.
  const sent = send(bence, cid, ...texts.slice(20))
  await reka.message('60. üzenet').waitFor()
  const protocol = await reka.page.context().newCDPSession(reka.page)
  // The answer never comes.
  void protocol.send('Page.crash').catch(() => {})
  await reka.page.waitForEvent('crash')
  // The rest has to be sent before the next tab starts, which then has to join what the dead one
  // stored to what it never got.
  await sent
  const next = await reka.newTab()
  await next.visit()
  await next.message('120. üzenet').waitFor()
  await scrollBack(next, texts)
})

test('a device without room still keeps what waits to be sent', async () => {
  const cid = await newGroup(bence, 'Tele', ...numbered(1, 60))
  const anna = await arrive('Anna')
  await anna.openConversation('Tele')
  await anna.message('60. üzenet').waitFor()
  await anna.goOffline()
  // Its copy of the conversation is what the client can do without.
  await anna.page.waitForFunction(() => Object.keys(localStorage).some((key) => key.startsWith('kvdQxChatMsgCache')))
  await anna.page.evaluate(fillStorage)
  const text = 'hosszú '.repeat(150).trim()
  await anna.write(text)
  // Still offline, so after the reload the text can come only from the device.
  await anna.page.reload()
  await soon(async () => (await anna.reads()).at(-1)).toBe(text)
  await anna.goOnline()
  await soon(async () => (await bence.api('messages', { conversation_id: cid, limit: 9 })).messages.at(-1).body).toBe(
    text,
  )
})

/**
 * Tries ever smaller pieces, from 1048576 characters down to one, until not even that fits.
 * Halving 1 gives 0 and ends the loop. The key moves on after a failure too, so no piece replaces
 * another.
 */
function fillStorage(): void {
  let length = 1 << 20
  for (let at = 0; length; at++) {
    try {
      localStorage.setItem(`other:${at}`, 'x'.repeat(length))
    } catch {
      length >>= 1
    }
  }
}

/** In the page: the connections of before are lost, as on an iPhone after a while in a pocket. */
function loseConnections(): void {
  // The methods are kept as they are at the call. After a second call in the same page the new
  // wrappers go through the old ones, and connections opened between the two calls are lost as
  // well.
  const { transaction } = IDBDatabase.prototype
  const { open } = IDBFactory.prototype
  const fresh = new WeakSet<IDBDatabase>()
  IDBFactory.prototype.open = function (...by) {
    const request = open.apply(this, by)
    // This listener is added before the caller gets the request, so the database counts as fresh
    // by the time the page's own success handler starts a transaction.
    request.addEventListener('success', () => fresh.add(request.result))
    return request
  }
  IDBDatabase.prototype.transaction = function (...by) {
    if (fresh.has(this)) return transaction.apply(this, by)
    throw new DOMException('Connection to Indexed Database server lost', 'UnknownError')
  }
}

test('who reads on after the device was put away misses nothing', async () => {
  const texts = numbered(1, 450)
  await newGroup(bence, 'Regény', ...texts)
  const reka = await arrive('Réka', 'desktop')
  await reka.openConversation('Regény')
  await reka.message('450. üzenet').waitFor()
  await scrollBack(reka, texts)
  await reka.page.evaluate(loseConnections)
  // The page still holds connections from before, which now throw at each transaction. To read
  // down to the end without a hole it must open a new one or do without.
  await scrollTo('450. üzenet', reka, texts)
  await reka.page.evaluate(loseConnections)
  // The reload brings untouched prototypes, so only the work under way at the moment of the loss
  // is hit.
  await reka.page.reload()
  await reka.message('450. üzenet').waitFor()
  await scrollBack(reka, texts)
})

/**
 * Two different failures: an error thrown at once, which can be caught, and a request on which no
 * event ever fires, so that whoever just waits for it waits forever.
 */
const brokenDatabases = {
  'refuses to open': () => {
    IDBFactory.prototype.open = () => {
      throw new DOMException('Refused', 'UnknownError')
    }
  },
  'never answers': () => {
    IDBFactory.prototype.open = () => new EventTarget() as IDBOpenDBRequest
  },
}

test.each(Object.entries(brokenDatabases))('the chat works with a database that %s', async (what, breakDatabase) => {
  const texts = numbered(1, 150)
  const title = `Adatbázis ${what}`
  const cid = await newGroup(bence, title, ...texts)
  const reka = await newcomer('Réka', 'desktop')
  reka.failures.expected = true
  // The script runs before the page's own in each document it loads, so it has to be added before
  // the first visit. That is why this member does not simply arrive.
  await reka.page.addInitScript(breakDatabase)
  await reka.visit()
  await reka.logIn()
  await reka.openConversation(title)
  await reka.message('150. üzenet').waitFor()
  await scrollBack(reka, texts)
  await reka.leaveConversation()
  await send(bence, cid, 'Vége')
  await reka.openConversation(title)
  await reka.message('Vége').waitFor()
})

test('the next account on the device sees nothing of the last one', async () => {
  const { conversation_id: cid } = await bence.api('create_private', { target: 'Anna' })
  await send(bence, cid, 'Csak neked')
  await newGroup(bence, 'Közös', 'Mindenkinek')
  const anna = await arrive('Anna')
  await anna.openConversation('Bence')
  await anna.write('Piszkozat és titok')
  // One text is sent and one only typed, as the two may be kept in different places on the device.
  await anna.types('Ezt még nem küldtem el')
  await anna.endSession()
  await anna.page.reload()
  await anna.logIn('titok', 'Réka')
  await anna.row('Közös').waitFor()
  // This needs Réka to have no private conversation with Bence yet. The next test creates one, so
  // the order of the two matters.
  expect(await anna.lists()).not.toContain('Bence')
  await anna.openConversation('Közös')
  expect(await anna.composerText()).toBe('')
  // Offline, the page shows what the device has stored, so leftovers of Anna's would come to light
  // here.
  await anna.goOffline()
  await anna.page.reload()
  await anna.message('Mindenkinek').waitFor()
  await anna.leaveConversation()
  expect(await anna.lists()).not.toContain('Bence')
})

test("a page whose member is no longer the one signed in becomes the new one's, before anything is drawn", async () => {
  await newGroup(bence, 'Ketten', 'Ki ír itt?')
  const { conversation_id: cid } = await bence.api('create_private', { target: 'Réka' })
  await send(bence, cid, 'Csak neked')
  const reka = await arrive('Réka', 'desktop')
  await reka.openConversation('Bence')
  const other = await reka.newTab()
  await other.visit()
  await other.message('Csak neked').waitFor()
  // The first tab sleeps meanwhile: awake it may see the session end, and leave for the login.
  await reka.page.route('**/*', (request) => request.abort())
  // Both tabs share the browser's session, so this login changes the member under the sleeping
  // first tab, too.
  await other.visit('?force_login=1')
  await other.logIn('titok', 'Anna')
  await other.row('Ketten').waitFor()

  await reka.page.unroute('**/*')
  // Stands for the member coming back to the tab, upon which the page has to notice who is signed
  // in now.
  await reka.page.evaluate(() => dispatchEvent(new Event('focus')))
  await reka.page.locator('[data-admin-name="Anna"]').waitFor()
  await reka.row('Ketten').waitFor()
  expect(await reka.page.getByText('Csak neked').count()).toBe(0)
})

test('an hour with a line that answers rubbish passes without a trace', async () => {
  const cid = await newGroup(bence, 'Szálloda', 'Megjöttél?')
  const anna = await newcomer('Anna')
  // Has to come before the first visit, so that the page's timers run on this clock from the
  // start.
  await anna.page.clock.install()
  await anna.visit()
  await anna.logIn()
  await anna.openConversation('Szálloda')
  anna.failures.expected = true
  anna.line.answerWithRubbish()
  await anna.write('Most jelentkezem be')
  await anna.page.clock.runFor('01:00')
  await send(bence, cid, 'Halló?')
  // Running for a minute fires each timer on the way. Jumping an hour ahead fires those due once
  // at most, like a device that slept.
  await anna.page.clock.fastForward('01:00:00')
  expect(await anna.reads()).toEqual(['Megjöttél?', 'Most jelentkezem be'])
  anna.line.mend()
  // The order is the server's: Bence's message got there while Anna's was still waiting on her
  // device.
  await soon(() => anna.reads()).toEqual(['Megjöttél?', 'Halló?', 'Most jelentkezem be'])
  await soon(() => anna.sends()).toBe(0)
})

test('a connection that dies without a word is replaced', async () => {
  const cid = await newGroup(bence, 'Hálózatváltás', 'Itt vagy?')
  const anna = await newcomer('Anna')
  await anna.page.clock.install()
  await anna.visit()
  // Set up before the login, or the socket could open unnoticed. A sent frame shows that the
  // connection is in use before it is cut off.
  const opened = anna.page.waitForEvent('websocket').then((socket) => socket.waitForEvent('framesent'))
  await anna.logIn()
  await anna.openConversation('Hálózatváltás')
  await opened
  anna.line.strand()
  await send(bence, cid, 'Halló?')
  // Forty seconds on the page's clock must be enough to notice the silence, open another
  // connection and fetch what was missed.
  await anna.page.clock.runFor('00:40')
  await anna.message('Halló?').waitFor()
})
