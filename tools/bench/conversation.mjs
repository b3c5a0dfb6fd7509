// Conversations: opening them, and messages on their way from one member to the other.
import { insertAtOnce } from './stopwatch.mjs'

/**
 * Takes the conversation itself, whereas `messageOf` takes a bare id; whoever has only an id wraps
 * it, as `leftRows` does.
 */
const rowOf = ({ id }) => `.kvdPelorixThreadBtn[data-cid="${id}"]`
const messageOf = (id) => `#kvdPelorixLog > [data-mid="${id}"]`

/** Taps a conversation in the list, and tells when its newest message stands in the log and when it can be read. */
export async function open(phone, conversation) {
  // Asked for before the tap and awaited by the caller after it. Were it asked for afterwards, the
  // message could already stand there, and the times would come out too late.
  const opened = phone.evaluate(async (selector) => {
    // Left running while the next line waits, so that both moments belong to one opening. Callers
    // get its `at`, `end` and `markup`, with `seen` added.
    const standing = stopwatch.until(() => document.querySelector(selector), { markup: true })
    const seen = await stopwatch.until(() => stopwatch.isInView(selector), { painted: true })
    return { ...(await standing), seen: seen.end }
  }, messageOf(conversation.newest))
  await phone.locator(rowOf(conversation)).click()
  return opened
}

export const goBack = async (phone) => {
  await phone.locator('#kvdPelorixBack').click()
  await phone.locator('.kvdPelorixThreadList').waitFor()
}

export async function* conversationRows(site, times) {
  const phone = await site.visit({ worker: true })
  const bare = await site.visit({ client: false })
  // Leaves out the first, which `messageRows` writes into, and the second with its 5,000 messages.
  // Nine runs take the third to the eleventh, which have 120 messages apiece.
  const conversations = site.conversations.slice(2, 2 + times)

  const first = { what: 'Opening a conversation, less frame and server', needs: [], floor: [], goal: 2 }
  const whole = { what: 'Opening a conversation until it can be read', needs: [], goal: 350, elsewhere: true }
  for (const conversation of conversations) {
    const { at, end, seen, markup } = await open(phone, conversation)
    // Adds up two stretches and drops the wait between them. With the click at 100, its handling
    // done at 130, the answer at 180 and the message standing at 240, that is 30 + 60 = 90 ms, not
    // 140.
    first.needs.push(at['done click'] - at.click + end - at['answer messages'])
    first.floor.push(await insertAtOnce(bare, markup))
    whole.needs.push(seen - at.click)
    await goBack(phone)
  }
  yield first
  yield whole

  const kept = { what: 'Opening a remembered conversation without a network', needs: [], floor: [], goal: 2 }
  // Without a worker in control of the page, the reload below would find nothing to load from once
  // the network is off.
  await phone.waitForFunction(() => navigator.serviceWorker.controller)
  await phone.context().setOffline(true)
  await phone.reload()
  // The same conversations as above, because those are the ones this phone has already opened.
  for (const conversation of conversations) {
    const { at, end, markup } = await open(phone, conversation)
    // No answer of the server has to be taken out here, so the whole stretch from the tap counts.
    kept.needs.push(end - at.click)
    kept.floor.push(await insertAtOnce(bare, markup))
    await goBack(phone)
  }
  yield kept
  await phone.leave()
  await bare.leave()
  yield* messageRows(site, times)
  yield await leftRows(site)
}

async function* messageRows(site, times) {
  const [conversation] = site.conversations
  const [writer, reader] = [await site.visit({ device: 'desktop', member: site.writer }), await site.visit()]
  await Promise.all([writer, reader].map((phone) => open(phone, conversation)))

  const own = { what: 'Enter until the own message stands in the log', needs: [], goal: 48, elsewhere: true }
  const drawn = { what: '… and is drawn', needs: [] }
  const theirs = { what: 'Enter until the other member can read it', needs: [], goal: 58, elsewhere: true }
  const gathered = { what: '… less the time that events gather', needs: [], floor: [], goal: 2 }
  const loaded = { what: 'Frame of the socket until the message stands, less that time', needs: [] }
  for (let run = 0; run < times; run++) {
    // New in each run, since the watch compares the text of the last row: a message of an earlier
    // run must not end it.
    const text = `Üzenet ${run} ${Math.random()}`
    // The reader's watch has to stand before the writer presses Enter; what it found later would
    // be timed too late.
    const received = await watchFor(reader, text)
    const sent = await send(writer, text)
    const { end, at, origin } = await received()
    const gathering = at['ask messages'] - at['frame message']
    // Each page counts from its own start, so the origins make the two clocks comparable. A
    // reader's origin of 5000 and end of 900 give 5900, a writer's 4800 and keydown of 1000 give
    // 5800: the message took 100 ms.
    const whole = origin + end - sent.origin - sent.at.keydown
    own.needs.push(sent.stands - sent.at.keydown)
    drawn.needs.push(sent.end - sent.at.keydown)
    theirs.needs.push(whole)
    gathered.needs.push(whole - gathering)
    // Counting from the request leaves out the gathering: with the frame at 100, the request at
    // 150 and the end at 210, it is 60 ms.
    loaded.needs.push(end - at['ask messages'])
  }
  const row = await reader.evaluate(() => [...document.querySelectorAll('.kvdPelorixMsg')].at(-1).outerHTML)
  const markup = await reader.locator('#kvdPelorixLog').innerHTML()
  await Promise.all([writer.leave(), reader.leave()])
  // The rows are yielded only after this, because `gathered` is printed as a ratio to this floor.
  // Row and markup had to be taken before the reader's page was left.
  gathered.floor = await bareRoad(site, conversation, { row, markup }, times)
  yield* [own, drawn, theirs, gathered, loaded]
}

/** The road of a message without the client: a request, a frame, a request, and a finished row. */
async function bareRoad(site, { id, newest }, { row, markup }, times) {
  const [writer, reader] = [
    await site.visit({ device: 'desktop', member: site.writer, client: false }),
    await site.visit({ client: false }),
  ]
  await insertAtOnce(reader, markup)
  await reader.evaluate(
    ([address, row]) => {
      const log = document.getElementById('kvdPelorixLog')
      const socket = new WebSocket(window.__kvdPelorixRealtimeUrl)
      const show = async (drawn) => {
        // The answer is parsed and dropped; what is shown is the finished row. So loading and
        // parsing are paid for, but no building of rows.
        JSON.parse(await (await fetch(address)).text())
        log.insertAdjacentHTML('beforeend', row)
        log.scrollTo(0, log.scrollHeight)
        // As time since the epoch, so that it can be set against the moment the writer's page
        // answers.
        drawn(performance.timeOrigin + (await stopwatch.until(() => true, { painted: true })).end)
      }
      // Makes a new promise for each run and must be called before the message is sent. It returns
      // nothing, as `evaluate` would otherwise wait for a message that nobody has sent yet.
      window.receive = () => {
        window.received = new Promise((drawn) => {
          socket.onmessage = ({ data }) => JSON.parse(data).kind === 'message' && show(drawn)
        })
      }
      // Settles when the socket is open, so that the first run cannot miss its frame.
      return new Promise((open) => (socket.onopen = open))
    },
    [`?api=messages&conversation_id=${id}&after=${newest}&limit=1`, row],
  )
  const needs = []
  for (let run = 0; run < times; run++) {
    await reader.evaluate(() => window.receive())
    const sent = await writer.evaluate(
      (message) => {
        const at = performance.timeOrigin + performance.now()
        const headers = { 'Content-Type': 'application/json' }
        // Not awaited: the page answers with the moment before the request, and the road is timed
        // at the reader's end.
        void fetch('?api=send', { method: 'POST', headers, body: JSON.stringify(message) })
        return at
      },
      { conversation_id: id, body: `Üzenet ${run}`, client_nonce: `bench.${Math.random()}` },
    )
    needs.push((await reader.evaluate(() => window.received)) - sent)
  }
  await Promise.all([writer.leave(), reader.leave()])
  return needs
}

/**
 * Watches for a message with this text at the end of the log. The answer settles when it is drawn, and tells also when it
 * stood there.
 */
async function watchFor(phone, text) {
  await phone.evaluate((text) => {
    // A live collection, so the last row is looked up anew at each check without another query.
    const rows = document.getElementsByClassName('kvdPelorixMsg')
    const isThere = () => rows[rows.length - 1]?.dataset.body === text
    const standing = stopwatch.until(isThere)
    const drawn = stopwatch.until(isThere, { painted: true })
    // Kept in the page rather than returned, so that this call ends at once and the caller can go
    // on to send. A second watch in the same page would replace it.
    stopwatch.message = Promise.all([standing, drawn])
  }, text)
  return () =>
    phone.evaluate(async () => {
      const [{ end: stands }, drawn] = await stopwatch.message
      // `end` and `at` are those of the drawn message; `stands` is the earlier moment when it was
      // in the log.
      return { ...drawn, stands, origin: performance.timeOrigin }
    })
}

export async function send(phone, text) {
  await phone.locator('#kvdPelorixIn').click()
  // Puts the text in without key events, so that the keydown which is timed is that of Enter.
  await phone.keyboard.insertText(text)
  const sent = await watchFor(phone, text)
  await phone.keyboard.press('Enter')
  return sent()
}

/** Rows that are neither on screen nor among the three conversations that are kept as they were left. */
async function leftRows(site) {
  // Not slowed down, as rows are counted here and nothing is timed.
  const phone = await site.visit({ slow: false })
  for (const { id, newest } of site.conversations.slice(2, 52)) {
    await phone.locator(rowOf({ id })).dispatchEvent('click')
    await phone.locator(messageOf(newest)).waitFor()
    // So quick a second tap would be taken for a mistake.
    await phone.locator('#kvdPelorixBack').dispatchEvent('click')
    await phone.locator('.kvdPelorixThreadList').waitFor()
  }
  const row = { what: 'Rows left over after 50 conversations', unit: '', needs: [], goal: 0 }
  for (let count = 0; count < 3; count++) {
    await phone.waitForTimeout(300)
    row.needs.push(await countLeftRows(phone))
  }
  await phone.leave()
  return row
}

/** The browser may need more than one round to find what nobody holds, and must not hold what was counted. */
async function countLeftRows({ devtools }) {
  await devtools.send('HeapProfiler.collectGarbage')
  const { result } = await devtools.send('Runtime.evaluate', { expression: 'HTMLDivElement.prototype' })
  const { objects } = await devtools.send('Runtime.queryObjects', { prototypeObjectId: result.objectId })
  // Runs with the list of all divs as `this`. Detached rows are counted by the root they hang
  // from, and the three fullest roots are let off as the kept conversations: 120, 120, 120 and 3
  // rows leave 3.
  const { result: count } = await devtools.send('Runtime.callFunctionOn', {
    objectId: objects.objectId,
    functionDeclaration: `function () {
      const roots = new Map()
      for (const row of this) {
        if (row.isConnected || !row.classList.contains('kvdPelorixMsg')) continue
        roots.set(row.getRootNode(), (roots.get(row.getRootNode()) ?? 0) + 1)
      }
      return [...roots.values()].sort((one, other) => other - one).slice(3).reduce((sum, rows) => sum + rows, 0)
    }`,
  })
  await devtools.send('Runtime.releaseObject', { objectId: objects.objectId })
  return count.value
}
