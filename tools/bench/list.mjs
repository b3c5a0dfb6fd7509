// The start of the chat and its list of conversations: what it downloads, the first paint, the answers that come all
// day, and a start without a network.
import { insertAtOnce } from './stopwatch.mjs'

/**
 * Has to be the key the client itself stores under, since warmStarts waits until something is
 * found there.
 */
const copyOfState = 'kvd_qxchat_state_cache_v309'

/**
 * Each part runs only when the caller asks for its rows, and closes its pages after its last one,
 * so the caller has to read to the end.
 */
export async function* listRows(site, times) {
  yield await download(site)
  yield* firstState(site, times)
  yield* laterStates(site, times)
  yield* warmStarts(site, times)
}

/** Runs at the start of every page. The client's first act is to mark the page as its own. */
function waitForList() {
  // A live collection: its length follows the page, so the conditions below need no new query.
  const rows = document.getElementsByClassName('kvdPelorixThreadBtn')
  // Only a setter, so the client's assignment leaves a time and no value. It works because this
  // runs before the client's script.
  Object.defineProperty(window, '__kvdSharedRelationshipsClient', {
    set() {
      stopwatch.at.script = performance.now()
    },
  })
  const isScreenFull = () => rows.length >= 12
  stopwatch.screen = stopwatch.until(isScreenFull)
  stopwatch.readable = stopwatch.until(isScreenFull, { painted: true })
  // With fewer than 300 conversations in the list this would never come true.
  stopwatch.list = stopwatch.until(() => rows.length >= 300, { markup: true })
}

/** When the first screen stood and when all of the list did, and what the browser is given in its place. */
const listOf = (page) =>
  page.evaluate(async (key) => {
    const { end: screen } = await stopwatch.screen
    const { end: list, at, markup } = await stopwatch.list
    return { screen, list, at, markup, state: stopwatch.answers.state, copy: localStorage.getItem(key) }
  }, copyOfState)

/** Scripts and style sheets of the page, and the service worker, as they come over the line. */
async function download(site) {
  const page = await site.visit({ slow: false })
  const bytes = await page.evaluate(async () => {
    // Asked for here so that it is among the resource entries, and read to its end so that its
    // size is known.
    await (await fetch('?pwa=sw')).blob()
    // Scripts and styles count only with a query: app.js?v=1 does, app.js does not.
    const isCode = ({ name }) => /\.(js|css)\?|pwa=sw/.test(name)
    const files = performance.getEntriesByType('resource').filter(isCode)
    return files.reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0)
  })
  await page.leave()
  return {
    what: 'Scripts and style sheets, compressed',
    unit: ' kB',
    needs: [bytes / 1000],
    goal: 203,
    elsewhere: true,
  }
}

async function* firstState(site, times) {
  // Both run again at each reload, so no run finds a copy left by the one before.
  const fresh = await site.visit({ init: [() => localStorage.clear(), waitForList] })
  const bare = await site.visit({ client: false })
  // Both rows hold this same array, so they may be yielded only after the loop has filled it.
  const floor = []
  const first = { what: 'Full state of 300 conversations until the screen is full', needs: [], floor, goal: 2 }
  const whole = { what: '… until the rest of the list has followed the first frame', needs: [], floor }
  for (let run = 0; run < times; run++) {
    await fresh.reload()
    const { screen, list, at, markup, state } = await listOf(fresh)
    await bare.reload()
    // From the arrival of the answer, which leaves out the network: an answer at 500 ms and a full
    // screen at 540 make 40.
    first.needs.push(screen - at['answer state'])
    whole.needs.push(list - at['answer state'])
    floor.push(await insertAtOnce(bare, markup, state))
  }
  yield* [first, whole]
  await Promise.all([fresh.leave(), bare.leave()])
}

async function* laterStates(site, times) {
  const phone = await site.visit({ init: [waitForList] })
  // Otherwise rows still being added would count as changes of the first answer.
  await phone.evaluate(() => stopwatch.list)
  /** What the next answer costs, and which parts of the page it touches. */
  const nextState = () =>
    phone.evaluate(async () => {
      const changes = []
      const observer = new MutationObserver((records) => changes.push(...records))
      observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true })
      await stopwatch.next('done state')
      observer.disconnect()
      // A text node has no closest, so its parent is asked. Changes outside a row give nothing and
      // are filtered out: three in one row and one in a heading make four changes but one row.
      const rowOf = ({ target }) => (target.closest ? target : target.parentElement)?.closest('.kvdPelorixThreadBtn')
      const rows = new Set(changes.map(rowOf).filter(Boolean))
      return { ms: stopwatch.at['done state'] - stopwatch.at['answer state'], changes: changes.length, rows: rows.size }
    })

  const same = { what: 'State in which nothing has changed', needs: [], goal: 1 }
  const sameChanges = { what: '… changes in the page', unit: '', needs: [], goal: 0 }
  // So short a time needs more runs.
  for (let run = 0; run < 4 * times; run++) {
    // Not awaited yet: the observer must be in place before the answer that the next line sets
    // off.
    const state = nextState()
    await phone.evaluate(() => stopwatch.hear('state'))
    const { ms, changes } = await state
    same.needs.push(ms)
    sameChanges.needs.push(changes)
  }
  yield same
  yield sameChanges

  const changed = { what: 'State in which one conversation has changed', needs: [] }
  const changedRows = { what: '… rows touched', unit: '', needs: [], goal: 1 }
  for (let run = 0; run < times; run++) {
    const state = nextState()
    // The number makes each message differ from the last.
    await site.say(site.conversations[0], `Itt vagyok, ${run}`)
    const { ms, rows } = await state
    changed.needs.push(ms)
    changedRows.needs.push(rows)
  }
  yield changed
  yield changedRows
  await phone.leave()
}

async function* warmStarts(site, times) {
  const phone = await site.visit({ worker: true, init: [waitForList] })
  const bare = await site.visit({ client: false })
  // Without a network a reload needs both: the worker in control to deliver the page, and the copy
  // to fill the list.
  await phone.waitForFunction((key) => localStorage.getItem(key) && navigator.serviceWorker.controller, copyOfState)

  const reload = { what: 'Reload until the list can be used', needs: [], goal: 780, elsewhere: true }
  for (let run = 0; run < times; run++) {
    await phone.reload()
    // The page's clock starts anew with each load, so the end is already the whole duration.
    reload.needs.push(await phone.evaluate(async () => (await stopwatch.readable).end))
  }
  yield reload

  const floor = []
  const first = { what: 'Start without a network until the screen is full', needs: [], floor, goal: 2 }
  const whole = { what: '… until the rest of the list has followed the first frame', needs: [], floor }
  await phone.context().setOffline(true)
  for (let run = 0; run < times; run++) {
    await phone.reload()
    const { screen, list, at, markup, copy } = await listOf(phone)
    await bare.reload()
    // No answer arrives offline, so the time runs from the client's first act instead.
    first.needs.push(screen - at.script)
    whole.needs.push(list - at.script)
    floor.push(await insertAtOnce(bare, markup, copy))
  }
  yield* [first, whole]
  await Promise.all([phone.leave(), bare.leave()])
}
