// A community after five years (large-community.ts). "Held" is how long the server's one thread answers nobody: the
// longest wait of somebody who asks it all the time.
import Libsql from 'libsql'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as passing } from 'node:timers/promises'
import { root } from '../setup.mjs'
import { askersOf, heldBy } from './requests.mjs'
import { bundled, serve } from './site.mjs'

/**
 * All rows share one site, and each part finishes before the next begins. The order matters:
 * `leavingRows` deletes ordinary members whom the parts before it ask as, so it comes last. The
 * `finally` closes the site also when a part throws or the caller stops early.
 */
export async function* growthRows({ buildFolder, visit }, times) {
  const { site, close } = await openLargeSite(buildFolder)
  try {
    yield* readingRows(site)
    yield* archiveRows(site, times)
    yield* editRows(site, times)
    yield* noticeRows(site)
    yield* stateRows(site, times)
    yield* missedRows(site, times)
    yield* arrivalRows(site, times)
    yield* returnRows(site)
    yield* phoneRows(site, visit, times)
    yield* leavingRows(site)
  } finally {
    close()
  }
}

/** The folder is made once, and each run works on a copy. */
async function openLargeSite(buildFolder) {
  const { makeLargeCommunity, openLargeCommunity } = await bundled('tools/bench/large-community.ts')
  // A hash of the source names the folder, so that a change to the large community has it made
  // anew instead of taking up the old one.
  const version = createHash('sha256')
    .update(readFileSync(join(root, 'tools/bench/large-community.ts')))
    .digest('hex')
  const kept = join(root, `node_modules/.cache/large-community-${version.slice(0, 12)}`)
  if (!existsSync(kept)) {
    // Takes along folders of other versions and also unfinished ones, whose names begin alike.
    const older = readdirSync(dirname(kept)).filter((name) => name.startsWith('large-community-'))
    for (const name of older) rmSync(join(dirname(kept), name), { recursive: true })
    // Made under a name of its own and renamed when complete. A run that is broken off therefore
    // leaves nothing under the name that later runs look for.
    const unfinished = `${kept}-${process.pid}`
    mkdirSync(unfinished, { recursive: true })
    makeLargeCommunity(unfinished)
    renameSync(unfinished, kept)
  }
  const dataFolder = mkdtempSync(join(tmpdir(), 'chat-bench-'))
  // Shares the blocks with the original where the file system can, and makes an ordinary copy
  // elsewhere. Either way what the site writes stays out of the kept folder.
  copyFileSync(join(kept, 'chat.db'), join(dataFolder, 'chat.db'), constants.COPYFILE_FICLONE)
  const community = openLargeCommunity(dataFolder)
  const { address, close } = await serve(buildFolder, dataFolder)
  // Beside the members and groups, the parts need the address to send a phone to and the folder to
  // look into the database.
  return { site: { ...community, dataFolder, address, ...askersOf(community, address) }, close }
}

async function* readingRows(site) {
  for (const [count, group] of [
    ['230,000', site.largeGroup],
    ['26,000', site.tenthGroup],
  ]) {
    const row = { what: `${count} messages are read with one tap: the site is held`, needs: [], goal: 50 }
    // One tap reads everything, so a member is good for one sample; three members stand in for
    // repeated runs. `missedRows` takes the last of the absent ones, who must still have it all
    // unread.
    for (const member of site.absent.slice(0, 3)) {
      const mark = () =>
        site.send(member, 'mark_read_fast', { conversation_id: group, message_ids: [], consume_all: 1 })
      row.needs.push((await heldBy(site, mark)).held)
    }
    yield row
  }
}

async function* archiveRows(site, times) {
  const size = { what: 'A page for the archive of a large group, packed', unit: ' kB', needs: [], goal: 25 }
  const held = { what: '… the site is held', needs: [], goal: 20 }
  for (let run = 0; run < times; run++) {
    const load = () =>
      site.ask(site.ordinary[0], 'messages', { conversation_id: site.largeGroup, limit: 320, archive_sync: 1 })
    const { held: ms, result } = await heldBy(site, load, 0)
    // In thousands of bytes: 24,600 become 24.6 kB. Rows whose titles say packed take `bytes`, the
    // others `length`.
    size.needs.push(result.bytes / 1000)
    held.needs.push(ms)
  }
  yield size
  yield held
}

async function* editRows(site, times) {
  const size = { what: 'After an edit in a large group each open device loads', unit: ' kB', needs: [], goal: 50 }
  const held = { what: '… the site is held', needs: [], goal: 20 }
  const [member] = site.ordinary
  const group = { conversation_id: site.largeGroup }
  // Loaded once, outside the measurement, to learn which messages an open device holds; their
  // first and last ids bound the page that is asked for in every run.
  const { answer } = await site.ask(member, 'messages', { ...group, limit: 80, lean: 1 })
  const ids = answer.messages.map(({ id }) => id)
  const page = { ...group, content_sync: 1, after: ids.at(-1), content_floor: ids[0] }
  for (let run = 0; run < times; run++) {
    // Two requests, one after the other, count as one load: 30,000 and 8,000 make 38 kB against
    // the goal.
    const load = async () => [
      await site.ask(member, 'messages', page),
      await site.ask(member, 'seen_status', { ...group, ids: ids.join() }),
    ]
    const { held: ms, result } = await heldBy(site, load, 0)
    size.needs.push(result.reduce((sum, { length }) => sum + length, 0) / 1000)
    held.needs.push(ms)
  }
  yield size
  yield held
}

async function* noticeRows(site) {
  const size = { what: 'Notices that were long unread open with', unit: ' kB', needs: [], goal: 500 }
  const held = { what: '… the site is held', needs: [], goal: 50 }
  // One sample for each member and none repeated, because opening with `mark_read` ends the state
  // that is to be measured.
  for (const member of site.unaware) {
    const fields = { conversation_id: site.notices, limit: 40, lean: 1, open_anchor: 1, content_sync: 1, mark_read: 1 }
    const { held: ms, result } = await heldBy(site, () => site.ask(member, 'messages', fields), 0)
    size.needs.push(result.length / 1000)
    held.needs.push(ms)
  }
  yield size
  yield held
}

async function* stateRows(site, times) {
  for (const [who, member] of [
    ['an ordinary member', site.ordinary[1]],
    ['a member with 1,200 conversations', site.talkative],
  ]) {
    const size = { what: `After each message ${who} loads, packed`, unit: ' kB', needs: [], goal: 9 }
    const held = { what: '… the site is held', needs: [], goal: 10 }
    let state = (await site.ask(member, 'state')).answer
    // From the first, full state, which has to list a private conversation; later answers replace
    // `state` but are asked for their tokens alone.
    const { id } = state.conversations.find(({ type }) => type === 'private')
    for (let run = 0; run < times; run++) {
      // Sent before the measurement starts, so that the row holds what loading the change costs
      // and not the sending.
      await site.send(member, 'send', { conversation_id: id, body: `Itt vagyok ${run}` })
      const tokens = { state_fingerprint: state.state_fingerprint, state_probe: state.state_probe, state_changes: 1 }
      const { held: ms, result } = await heldBy(site, () => site.ask(member, 'state', tokens), 0)
      // The next run shows the tokens of this answer. With those of the first state, the changes
      // to load would pile up from run to run.
      state = result.answer
      size.needs.push(result.bytes / 1000)
      held.needs.push(ms)
    }
    yield size
    yield held
  }
}

/** They have the chat open, but have not looked into the large group for years. */
async function* missedRows(site, times) {
  const row = { what: 'A message where somebody has 230,000 unread ones: the site is held', needs: [], goal: 10 }
  // Not among the first three, whose messages `readingRows` has marked as read.
  const member = site.absent.at(-1)
  let state = (await site.ask(member, 'state')).answer
  for (let run = 0; run < times; run++) {
    await site.send(site.ordinary[0], 'send', { conversation_id: site.largeGroup, body: `Itt vagyok ${run}` })
    const tokens = { state_fingerprint: state.state_fingerprint, state_probe: state.state_probe, state_changes: 1 }
    const { held, result } = await heldBy(site, () => site.ask(member, 'state', tokens), 0)
    state = result.answer
    row.needs.push(held)
  }
  yield row
}

async function* arrivalRows(site, times) {
  const size = { what: 'After a new start of the site each member loads, packed', unit: ' kB', needs: [], goal: 50 }
  const held = { what: '… the site is held', needs: [], goal: 20 }
  const presence = { what: 'Somebody comes or goes: the site is held for each who hears of it', needs: [], goal: 10 }
  // What one member has asked for lies in the memory then.
  for (const member of site.ordinary.slice(0, times)) {
    const { state_fingerprint } = (await site.ask(member, 'state')).answer
    const { presence_probe } = (await site.ask(member, 'presence_overview')).answer
    // Keeps the fingerprint up to its first dot and drops the rest, so `abc.def` becomes `abc.`;
    // the probe is a made-up one. The member thus comes with part of what they knew, as
    // `returnRows` has them do too.
    const tokens = { state_fingerprint: `${state_fingerprint.split('.')[0]}.`, state_probe: 'x', state_changes: 1 }
    const { held: ms, result } = await heldBy(site, () => site.ask(member, 'state', tokens), 0)
    size.needs.push(result.bytes / 1000)
    held.needs.push(ms)
    const look = () => site.ask(member, 'presence_overview', { presence_probe })
    presence.needs.push((await heldBy(site, look, 0)).held)
  }
  yield* [size, held, presence]
}

/** The site has started anew, and whoever had the chat open comes back within a second or two. */
async function* returnRows(site) {
  const row = { what: `${site.online.length} members come back at once: the site is held`, needs: [], goal: 200 }
  // Filled before the rush, one member after the other, so that these requests do not count
  // towards the time the site is held.
  const directories = new Map()
  for (const member of site.online) {
    const { answer } = await site.ask(member, 'state', {}, { visible: false })
    directories.set(member, answer.state_fingerprint.split('.')[0])
  }

  async function comeBack(member) {
    // Spreads the arrivals over nine tenths of a second.
    await passing(900 * Math.random())
    const socket = site.listen(member)
    await once(socket, 'open')
    let presence_probe = 'x'
    // The question under way, if there is one. Frames that come meanwhile start no second one;
    // once it is answered this is empty again, and the next frame may ask.
    let asking
    const lookWhoIsThere = async () => {
      // Waits between 70 and 190 ms, so that several frames in a row lead to one request.
      await passing(70 + 120 * Math.random())
      presence_probe = (await site.ask(member, 'presence_overview', { presence_probe })).answer.presence_probe
      asking = undefined
    }
    socket.on('message', (frame) => {
      if (JSON.parse(frame).kind === 'presence') asking ??= lookWhoIsThere()
    })
    const tokens = { state_fingerprint: `${directories.get(member)}.`, state_probe: 'x', state_changes: 1 }
    presence_probe = (await site.ask(member, 'state', tokens)).answer.presence_probe
    // Handed back open: whoever has come goes on hearing of the others until the measurement is
    // over, and the sockets are ended after it.
    return socket
  }

  // Who has come is told twice meanwhile.
  const { held, result } = await heldBy(site, () => Promise.all(site.online.map(comeBack)), 12_000)
  for (const socket of result) socket.terminate()
  row.needs.push(held)
  yield row
}

/** Of the member with 1,200 conversations. */
async function* phoneRows(site, visit, times) {
  const faces = { what: 'A start with 1,200 conversations fetches members’ pictures', unit: '', needs: [], goal: 150 }
  const message = { what: 'A phone’s work for each message that arrives then', needs: [], goal: 100 }
  const phone = await visit({ on: site.address, member: site.sessions[site.talkative], worker: true, slow: false })
  // A set, so a picture that is asked for twice counts once.
  const asked = new Set()
  phone.context().on('request', (request) => request.url().includes('pelorix_avatars') && asked.add(request.url()))
  // The listener came after the first visit, so this reload is the start that is counted.
  await phone.reload()
  await phone.waitForFunction(() => document.getElementsByClassName('kvdPelorixThreadBtn').length > 1000)
  await phone.waitForTimeout(3000)
  faces.needs.push(asked.size)
  yield faces

  // Only from here on is time measured; the start before was a matter of counting.
  await phone.slowDown()
  const [friend] = site.ordinary
  for (let run = 0; run < times; run++) {
    // Begins to wait before the message is sent and is awaited after it. The time runs from the
    // answer to the end of its handling, which leaves out server and network.
    const done = phone.evaluate(async () => {
      await stopwatch.next('done state')
      return stopwatch.at['done state'] - stopwatch.at['answer state']
    })
    // The conversation is worked out from the member's id: friend 2 would write into conversation
    // 1. This rests on the order in which the large community hands out its ids.
    await site.send(friend, 'send', { conversation_id: friend - 1, body: `Itt vagyok ${run}` })
    message.needs.push(await done)
    await phone.waitForTimeout(500)
  }
  yield message
  await phone.leave()
}

/** Until the last that they leave behind is gone. */
async function* leavingRows(site) {
  const row = { what: 'A member leaves for good: the site is held', needs: [], goal: 50 }
  // A second, read-only connection to the database that the site is working on.
  const db = new Libsql(join(site.dataFolder, 'chat.db'), { readonly: true })
  const leaving = db.prepare('SELECT count(*) AS count FROM members WHERE gone')
  for (const member of site.ordinary.slice(2, 5)) {
    const leave = async () => {
      await site.send(member, 'delete_self_account', { confirm_delete: 1 })
      // The answer to the request is not the end of the work. Asking until no member is marked as
      // gone keeps the clearing up within the measurement.
      while (leaving.get().count) await passing(100)
    }
    row.needs.push((await heldBy(site, leave)).held)
  }
  db.close()
  yield row
}
