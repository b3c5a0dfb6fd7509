/*
 * Conversations are driven through the pages of Anna, Bence and Réka, and what the pages show is
 * compared with what the site has stored. Two further sign-ins, made once before the tests,
 * prepare groups and act as a member's other device without a page. A test usually creates a
 * conversation, lets members arrive and open it, acts on one page and waits for the effect on
 * another or in stored(). Where sending itself is at stake, a member's line is held, cut or taken
 * offline in between. The tests share one site, so the groups have titles of their own and a block
 * is lifted again.
 */
import type { Locator } from 'playwright'
import { beforeAll, expect, test } from 'vitest'
import { arrive, newGroup, openSite, send, site, soon, type Member } from './members.ts'
import type { SignedIn } from './server.ts'

openSite()

/**
 * Base64 of the picture that the test about taking back uploads as kép.png.
 */
const pixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** Anna and Bence at other devices, where they arrange what a test needs. */
let annasOther: SignedIn
let bencesOther: SignedIn

// The helpers below read these two variables when they are called, not when they are defined, so
// it is enough that both are filled before the first test.
beforeAll(async () => {
  ;[annasOther, bencesOther] = await Promise.all([site.signIn('Anna'), site.signIn('Bence')])
})

/** Their conversation, with a first message. */
async function annaWithBence(): Promise<number> {
  // The test about the emptied conversation asks for the same pair again and relies on getting the
  // same id. Each call of this helper adds one more "Szia!".
  const { conversation_id: cid } = await annasOther.api('create_private', { target: 'Bence' })
  await send(annasOther, cid, 'Szia!')
  return cid
}

/** The texts as the site has stored them. */
const stored = async (cid: number): Promise<string[]> =>
  (await annasOther.api('messages', { conversation_id: cid, limit: 100 })).messages.map(
    ({ body }: { body: string }) => body,
  )

/**
 * One title has to fit all members. That holds for groups; a private conversation is opened by the
 * other one's name, so it can't be opened for both in this way.
 */
async function openBoth(title: string, ...members: Member[]): Promise<void> {
  await Promise.all(members.map((member) => member.openConversation(title)))
}

test('a text stands at once, takes its place on the site in the same row, and reaches the others', async () => {
  await newGroup(annasOther, 'Vacsora', 'Sziasztok!')
  // Created second, this group stands above "Vacsora" in the lists. The last check of the test
  // thus proves that the new text has lifted "Vacsora" to the top.
  await newGroup(annasOther, 'Később', 'Sziasztok!')
  const members = await Promise.all([arrive('Anna'), arrive('Bence'), arrive('Réka', 'desktop')])
  const [anna, bence, reka] = members
  await openBoth('Vacsora', anna, bence)

  // Only the answers are held: the text still gets to the site and on to Bence, while Anna's page
  // has no word of it yet.
  anna.line.holdAnswers()
  await anna.write('Ki hoz bort?')
  // A handle stays with this one element, where a locator would search anew. If the page replaced
  // the row instead of completing it, the number would never appear on the handle.
  const row = await anna.message('Ki hoz bort?').elementHandle()
  expect(await row?.innerText()).toContain('Küldés')
  expect(await anna.composerText()).toBe('')
  await bence.message('Ki hoz bort?').waitFor()
  anna.line.mend()
  // The row gets its number from the site's answer, which could not arrive before the line was
  // mended.
  await soon(() => row?.getAttribute('data-mid')).toMatch(/^\d+$/)
  expect(await row?.isVisible()).toBe(true)
  // The text can come back to its author as news from the site as well, and must not make a second
  // row then.
  expect(await anna.message('Ki hoz bort?').count()).toBe(1)

  await soon(() => reka.row('Vacsora').innerText()).toContain('Ki hoz bort?')
  await Promise.all([anna, bence].map((member) => member.leaveConversation()))
  for (const member of members) await soon(async () => (await member.lists())[0]).toBe('Vacsora')
})

test('who writes at the same moment reads the same order, nothing twice and nothing missing', async () => {
  const cid = await newGroup(annasOther, 'Verseny', 'Sziasztok!')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await openBoth('Verseny', anna, bence)
  // Both writes of a round run side by side, so which of them comes first is left open. The next
  // round begins when both calls are done.
  for (let round = 1; round <= 20; round++) await Promise.all([anna.write(`a${round}`), bence.write(`b${round}`)])
  // The greeting and 20 rounds of two texts make 41, which stays below the limit of 100 in
  // stored().
  await soon(async () => (await stored(cid)).length).toBe(41)
  const order = await stored(cid)
  // The texts all differ, so a text stored twice in place of a lost one would leave 41 rows but
  // only 40 different ones.
  expect(new Set(order).size).toBe(41)
  // The order on the site is the measure. Comparing the two pages only with each other would let
  // the same mistake on both pass.
  await soon(() => anna.reads()).toEqual(order)
  await soon(() => bence.reads()).toEqual(order)
})

test('what was written without a network arrives once and in order, also after a reload', async () => {
  const cid = await newGroup(annasOther, 'Alagút', 'Sziasztok!')
  const anna = await arrive('Anna')
  await anna.openConversation('Alagút')
  await anna.goOffline()
  for (const text of ['egy', 'kettő', 'három']) await anna.write(text)
  // The reload happens while there is still no network, so the page, the greeting and the three
  // waiting texts all have to come from the device.
  await anna.page.reload()
  await soon(() => anna.reads()).toEqual(['Sziasztok!', 'egy', 'kettő', 'három'])
  await anna.goOnline()
  await soon(() => stored(cid)).toEqual(['Sziasztok!', 'egy', 'kettő', 'három'])
  // Read again only when nothing is left to send: the delivered texts must have taken the place of
  // the waiting ones, not joined them.
  await soon(() => anna.sends()).toBe(0)
  expect(await anna.reads()).toEqual(['Sziasztok!', 'egy', 'kettő', 'három'])
})

test('a site that dies between taking a text and saying so has it once', async () => {
  const cid = await newGroup(annasOther, 'Áramszünet', 'Sziasztok!')
  const anna = await arrive('Anna')
  await anna.openConversation('Áramszünet')
  anna.line.holdAnswers()
  await anna.write('Megvan?')
  // The line may be cut only after the site has the text, or this would be the plain case of a
  // text that never arrived.
  await soon(() => stored(cid)).toContain('Megvan?')
  // The held answer is lost with this. Anna's page can't tell now whether "Megvan?" was taken, and
  // the site has to recognise it if it comes again.
  anna.line.cut()
  await site.kill()
  await site.restart()
  // Written while the line is still cut, so two texts of different fate wait together and have to
  // keep their order.
  await anna.write('Hahó!')
  anna.line.mend()
  await soon(() => stored(cid)).toEqual(['Sziasztok!', 'Megvan?', 'Hahó!'])
  await soon(() => anna.sends()).toBe(0)
  expect(await anna.reads()).toEqual(['Sziasztok!', 'Megvan?', 'Hahó!'])
})

test('texts that wait when the session ends go out after the next login', async () => {
  const cid = await newGroup(annasOther, 'Kilépés', 'Sziasztok!')
  const anna = await arrive('Anna')
  await anna.openConversation('Kilépés')
  await anna.goOffline()
  for (const text of ['egy', 'kettő', 'három']) await anna.write(text)
  await anna.endSession()
  await anna.goOnline()
  // The network is back but the session is not, so the page ends up at the login with this mark in
  // its address.
  await anna.page.waitForURL(/session_expired=1/)
  // The waiting texts must not have gone out before the login; only the greeting is stored.
  expect(await stored(cid)).toEqual(['Sziasztok!'])
  await anna.logIn()
  await soon(() => stored(cid)).toEqual(['Sziasztok!', 'egy', 'kettő', 'három'])
})

test("a message's menu stands still over it, and a reaction reaches the others", async () => {
  await newGroup(annasOther, 'Eredmény', 'Sziasztok!', 'Nyertünk!')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await openBoth('Eredmény', anna, bence)
  const reactions = ({ page }: Member) =>
    page.locator('.kvdPelorixMsg', { hasText: 'Nyertünk!' }).locator('[data-react-pill]').allTextContents()

  // Half a word is left in the box on purpose; the last lines of the test complete it.
  await anna.types('Gratul')
  await anna.openMenuOf('Nyertünk!')
  const place = await anna.message('Nyertünk!').boundingBox()
  await bence.write('Mennyire?')
  // When Bence has nothing left to send, the site has his text and it can push Anna's messages up.
  // Measured earlier, the place would prove nothing.
  await soon(() => bence.sends()).toBe(0)
  expect(await anna.message('Nyertünk!').boundingBox()).toEqual(place)
  await anna.page.getByRole('button', { name: 'Szív' }).tap()
  await soon(() => reactions(bence)).toEqual(['❤️'])
  // The text that came in under the open menu has to show once the reaction is chosen.
  await anna.message('Mennyire?').waitFor()

  await bence.openMenuOf('Nyertünk!')
  await bence.page.getByRole('button', { name: 'További reakciók' }).click()
  // The keys go to the focused element without a click, so opening the further reactions has to
  // put the focus into their search.
  await bence.page.keyboard.type('kupa')
  await bence.page.keyboard.press('ArrowDown')
  await bence.page.keyboard.press('Enter')
  await soon(() => reactions(anna)).toEqual(['❤️', '🏆'])
  // Typed without touching the box first: "Gratul" and "álok!" only become one word if the focus
  // and the caret are in the box again after the menu.
  await anna.page.keyboard.type('álok!')
  expect(await anna.composerText()).toBe('Gratulálok!')
})

test('a finger on a short message means the message, not the reaction at its edge', async () => {
  await newGroup(annasOther, 'Rövid', 'Sziasztok!', 'Ja')
  const anna = await arrive('Anna')
  await anna.openConversation('Rövid')
  const pill = anna.message('Ja').locator('[data-react-pill]')
  await anna.openMenuOf('Ja')
  await anna.page.getByRole('button', { name: 'Szív' }).tap()
  await pill.waitFor()
  // Playwright taps the middle of the bubble. With a text as short as "Ja" the reaction's pill is
  // close to that point.
  await anna.message('Ja').locator('.kvdPelorixBubble').tap()
  await anna.openMenuOf('Ja')
  // Had the tap been taken for one on the pill, Anna's reaction would have been withdrawn and the
  // count would be 0.
  expect(await pill.count()).toBe(1)
})

test('what was being written waits behind an edit, which reaches the others, and answers what it should', async () => {
  await newGroup(annasOther, 'Kirándulás', 'Sziasztok!', 'Tízkro indulunk')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await openBoth('Kirándulás', anna, bence)
  // Without exact, a name matches as a part of longer ones too, and the click could find several
  // buttons.
  const choose = async (member: Member, text: string, entry: string) => {
    await member.openMenuOf(text)
    await member.page.getByRole('button', { name: entry, exact: true }).click()
  }
  await choose(anna, 'Sziasztok!', 'Válasz')
  await anna.types('Szendvicset is')
  // The box now holds two things in turn: the begun answer to "Sziasztok!" has to step back for
  // the text being edited.
  await choose(anna, 'Tízkro indulunk', 'Szerkesztés')
  await anna.page.keyboard.press('ControlOrMeta+A')
  await anna.page.keyboard.insertText('Tízkor indulunk')
  await anna.page.getByRole('button', { name: 'Módosítás mentése' }).tap()
  await bence.message('Tízkor indulunk').waitFor()

  // Not only the words come back but also what they answer, which the quote in Bence's row shows
  // two lines further down.
  await soon(() => anna.composerText()).toBe('Szendvicset is')
  await anna.page.getByRole('button', { name: 'Küldés', exact: true }).tap()
  await soon(() => bence.message('Szendvicset is').innerText()).toMatch(/Anna válaszolt neki: Anna\s+Sziasztok!/)

  await anna.types('Mikor érünk')
  await choose(anna, 'Szendvicset is', 'Szerkesztés')
  // Leaving in the middle of an edit drops the edit. The box must show the draft afterwards, not
  // the text of the edited message.
  await anna.leaveConversation()
  await anna.openConversation('Kirándulás')
  expect(await anna.composerText()).toBe('Mikor érünk')

  await bence.types('Hozok')
  // An answer that was only begun behaves otherwise than its words: after leaving, "Hozok" is
  // still there, but what it was to answer is forgotten.
  await choose(bence, 'Szendvicset is', 'Válasz')
  await bence.leaveConversation()
  await bence.openConversation('Kirándulás')
  // Added to the draft that was kept, so "Hozok" and " kávét" go out as one message.
  await bence.write(' kávét')
  await anna.message('Hozok kávét').waitFor()
  expect(await anna.message('Hozok kávét').innerText()).not.toContain('válaszolt')
})

test('a double tap presses once, and nothing of what comes to light under the finger', async () => {
  await newGroup(annasOther, 'Kapkodás', 'Első', 'Második')
  const anna = await arrive('Anna')
  const { page } = anna
  // Each click that reaches the window adds one mark to the title, which makes the title the
  // counter: empty for none, "!" for one, "!!" for two.
  await page.evaluate(() => addEventListener('click', () => (document.title += '!')))
  const input = await page.context().newCDPSession(page)
  const presses = async (target: Locator) => {
    // Measured once, before the first press. The second one hits the same spot even if something
    // else lies there by then.
    const { x, y, width, height } = (await target.boundingBox())!
    await page.evaluate(() => (document.title = ''))
    // A click count of 1 for both makes them two separate clicks to the browser, not a double
    // click.
    const place = { x: x + width / 2, y: y + height / 2, button: 'left', clickCount: 1 } as const
    // The protocol counts in seconds, so the two presses are 0.2 seconds apart.
    const begun = Date.now() / 1000
    // However long the machine takes between them.
    for (const timestamp of [begun, begun + 0.2]) {
      await input.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...place, timestamp })
      await input.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...place, timestamp })
    }
    return page.title()
  }
  expect(await presses(anna.row('Kapkodás'))).toBe('!')
  await anna.openMenuOf('Második')
  expect(await presses(page.locator('[data-overlay-react]').first())).toBe('!')
  // The reaction has to be there after both presses; a second one that counted could have taken it
  // off again.
  await anna.message('Második').locator('[data-react-pill]').waitFor()
  expect(await presses(page.locator('#kvdPelorixBack'))).toBe('!')
  await anna.row('Kapkodás').waitFor()
})

test('a text is taken back in front of everyone, and each removes the marker for themselves', async () => {
  const cid = await newGroup(annasOther, 'Titok', 'Sziasztok!', 'Ezt nem ide!', 'Mindegy.')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence', 'desktop')])
  await openBoth('Titok', anna, bence)
  await anna.openMenuOf('Ezt nem ide!')
  await anna.page.getByRole('button', { name: 'Törlés' }).tap()
  await anna.page.getByRole('button', { name: 'Visszavonás mindenkinél' }).tap()
  const withMarker = ['Sziasztok!', 'Visszavont egy üzenetet', 'Mindegy.']
  // Anna's own page is read at once, Bence's is waited for, since he learns it from the site.
  expect(await anna.reads()).toEqual(withMarker)
  await soon(() => bence.reads()).toEqual(withMarker)
  await bence.openMenuOf('Visszavont egy üzenetet')
  await bence.page.getByRole('button', { name: 'ELTÁVOLÍTÁS' }).click()
  expect(await bence.reads()).toEqual(['Sziasztok!', 'Mindegy.'])
  // A further message makes both pages take in something new. The marker must not return to Bence
  // through that, and must stay with Anna.
  await send(annasOther, cid, 'Hol tartottunk?')
  await soon(() => bence.reads()).toEqual(['Sziasztok!', 'Mindegy.', 'Hol tartottunk?'])
  await soon(() => anna.reads()).toEqual([...withMarker, 'Hol tartottunk?'])
})

test('what is taken back can be read nowhere any more: not in answers, not above the message box, not at full size', async () => {
  const cid = await newGroup(annasOther, 'Nyom')
  const form = new FormData()
  form.set('conversation_id', String(cid))
  form.set('file', new File([Buffer.from(pixel, 'base64')], 'kép.png', { type: 'image/png' }))
  const { message: photo } = await annasOther.api('send', form)
  const { message: words } = await annasOther.api('send', { conversation_id: cid, body: 'A kódom 4711' })
  // Then both are far above what an opening shows.
  await send(annasOther, cid, ...Array.from({ length: 60 }, (_, at) => `Sor ${at}`))
  // The answer quotes a message that the opened page has not loaded itself, so the quote has to be
  // kept up to date apart from the message's own row.
  await bencesOther.api('send', { conversation_id: cid, body: 'Melyik kódod?', reply_to: words.id })
  const bence = await arrive('Bence')
  await bence.openConversation('Nyom')
  const answer = bence.message('Melyik kódod?')
  await answer.getByText('A kódom 4711').waitFor()
  // The menu opened on the quote belongs to the quoted message, not to the answer around it, as
  // the bar above the box confirms.
  await answer.locator('.kvdPelorixReplyQuote').click({ button: 'right' })
  await bence.page.getByRole('button', { name: 'Válasz' }).tap()
  const bar = bence.page.locator('#kvdPelorixReplyDraftMeta')
  expect(await bar.innerText()).toBe('A kódom 4711')
  // Deleted from the other device while Bence has the words in two places: in the quote and in the
  // bar of his begun answer.
  await annasOther.api('delete_message', { message_id: words.id })
  await answer.getByText('Visszavont egy üzenetet').waitFor()
  await soon(() => bar.innerText()).toBe('Visszavont egy üzenetet')

  // Going to the top brings the older messages with the picture, which lay above the 60 lines.
  await bence.page.evaluate(() => document.querySelector('#kvdPelorixLog')!.scrollTo(0, 0))
  await bence.page.locator('.kvdPelorixFileImage').tap()
  const viewer = bence.page.locator('#kvdQxMediaViewer2')
  await viewer.locator('img').waitFor()
  await annasOther.api('delete_message', { message_id: photo.id })
  // Nobody closes the viewer here; it has to go by itself when its picture is taken back.
  await viewer.waitFor({ state: 'hidden' })
})

test("a conversation emptied on another device can't be read on", async () => {
  await annaWithBence()
  const anna = await arrive('Anna')
  await anna.openConversation('Bence')
  await anna.message('Szia!').waitFor()
  const { conversation_id: cid } = await annasOther.api('create_private', { target: 'Bence' })
  await annasOther.api('clear_conversation_for_me', { conversation_id: cid })
  await anna.message('Szia!').waitFor({ state: 'detached' })
})

test('whatever is written shows as harmless text', async () => {
  await newGroup(annasOther, 'Csínyek', 'Sziasztok!')
  const [anna, bence] = await Promise.all([arrive('Anna'), arrive('Bence')])
  await openBoth('Csínyek', anna, bence)
  // Markup with entities, 600 signs without a space to break at, writing from right to left with a
  // sign that turns the direction, and an address that would run a script.
  const texts = [
    '<img src=x onerror="document.title=1"><b>kövér</b> &amp; &lt;',
    '😀'.repeat(600),
    'שלום עולם \u202ehátra',
    'javascript:document.title=1',
  ]
  for (const text of texts) await anna.write(text)
  for (const member of [anna, bence]) {
    // The texts must come back letter by letter, so "&amp;" may not turn into "&" either.
    await soon(() => member.reads()).toEqual(['Sziasztok!', ...texts])
    const log = member.page.locator('#kvdPelorixLog')
    expect(await log.locator('.kvdPelorixText :is(img, b), a[href^="javascript:"]').count()).toBe(0)
    // The difference is what sticks out sideways. It is 0 only if the long row of faces is broken
    // within the log.
    expect(await log.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
  }
})

test('a conversation that takes no messages says so, and a text begun elsewhere stays', async () => {
  const cid = await annaWithBence()
  const left = await newGroup(annasOther, 'Elhagyott', 'Sziasztok!')
  await newGroup(annasOther, 'Nyitott', 'Sziasztok!')
  const anna = await arrive('Anna')
  await anna.openConversation('Nyitott')
  await anna.types('Majd befejezem')

  await anna.leaveConversation()
  await anna.openConversation('Bence')
  await anna.goOffline()
  await anna.page.getByText('Offline módban a mentett üzenetek olvashatók.').waitFor()
  // The draft belongs to "Nyitott". It must not show up in the conversation with Bence.
  expect(await anna.composerText()).toBe('')
  await anna.goOnline()

  await bencesOther.api('conversation_list_action', { conversation_id: cid, action: 'block', blocked: 1 })
  await anna.page.getByText('Ez a felhasználó nem elérhető.').waitFor()
  // The block is lifted once its notice has been seen, as the conversation of the two is shared
  // with other tests here.
  await bencesOther.api('conversation_list_action', { conversation_id: cid, action: 'block', blocked: 0 })

  await anna.leaveConversation()
  await anna.openConversation('Elhagyott')
  // Anna leaves on her other device while the page still shows the group and its box, so the page
  // learns of it at the latest when sending is refused.
  await annasOther.api('leave_group', { conversation_id: left })
  await anna.write('Itt vagytok?')
  await anna.page.getByText('Nem ment el: nincs jogosultság').waitFor()
  await anna.page.getByRole('button', { name: 'OK' }).click()
  // What was refused returns to the box, so nothing that was written is lost.
  expect(await anna.composerText()).toBe('Itt vagytok?')
  // Left in the box, it would go along into the next conversation.
  await anna.page.fill('#kvdPelorixIn', '')

  await anna.leaveConversation()
  await soon(() => anna.lists()).not.toContain('Elhagyott')
  await anna.openConversation('Nyitott')
  await soon(() => anna.composerText()).toBe('Majd befejezem')
})
