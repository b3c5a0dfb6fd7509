// One member with a script has left on the site whatever the limits allow in a day, groups and stories in a week. A row
// for every request that then is more than three times the work, and more than 5 ms: all others wait for it, whether a
// friend asks or that member. Only Linux tells how much the one thread that answers has worked.
import Libsql from 'libsql'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as passing } from 'node:timers/promises'
import { askersOf } from './requests.mjs'
import { bundled, serve } from './site.mjs'

const longestMs = 5
const mostTimes = 3

/** Their ids. The friend runs the site, and so sees all that there is to see. */
const [hostile, friend] = [1, 2]
const friendsName = 'Bence Kovács'

/** Each fills a group of its own: how many messages, and what stands in their columns. */
const ordinary = [500, { body: `'Ha ráérsz, nézd meg: http://a.hu/' || i`, sender_id: '3 + i % 400' }]
const longText = `replace(hex(zeroblob(800)), '00', 'http://a.hu ')`
const left = {
  'messages taken back': [400_000, { deleted_at: 1 }],
  'long texts full of links': [1000, { body: longText, reply_to: 1 }],
  'files of a letter': [300_000, { file: `'msg_' || i || '.txt'`, file_mime: `'text/plain'` }],
  'short links': [400_000, { body: `'http://a.hu/' || i` }],
  'photos of one album': [300_000, { body: `'a'`, client_nonce: `'media_batch_1_' || i` }],
}

/**
 * `id`: the group; `ids`: of its newest messages; `own`: what the asker has just written elsewhere; `n` is new each time.
 * What adds to the group comes last: it would stand before what is there.
 */
const requests = ({ id: conversation_id, ids, own: message_id, asker, held, n }) => [
  ['ask', 'state', { brief_last: 1 }],
  ['ask', 'state', { ...held, state_changes: 1, brief_last: 1 }],
  ['ask', 'presence_overview'],
  ['ask', 'typing_overview'],
  ['ask', 'conversation_probe', { conversation_id }],
  ['ask', 'messages', { conversation_id, lean: 1, open_anchor: 1, content_sync: 1 }],
  ['ask', 'messages', { conversation_id, limit: 80, lean: 1, before: ids[0] }],
  [
    'ask',
    'messages',
    { conversation_id, limit: 80, lean: 1, content_sync: 1, after: ids.at(-1), content_floor: ids[0] },
  ],
  ['ask', 'messages', { conversation_id, limit: 320, archive_sync: 1 }],
  ['ask', 'messages', { conversation_id, limit: 400 }],
  ['ask', 'seen_status', { conversation_id, ids: ids.join() }],
  ['ask', 'story_list'],
  ['ask', 'story_archive'],
  ['ask', 'member_visibility_get'],
  ['send', 'conversation_media_list', { conversation_id, kind: 'images' }],
  ['send', 'conversation_media_list', { conversation_id, kind: 'links' }],
  ['send', 'link_preview_work'],
  ['send', 'reminders'],
  ['send', 'due_reminders', { shown: [] }],
  ['send', 'my_login_devices'],
  ['send', 'halvo_member_login_devices'],
  ['send', 'halvo_member_access_overview'],
  ['send', 'delivery_ack', { receipts: ids.map((id) => ({ message_id: id })) }],
  ['send', 'mark_read_fast', { conversation_id, message_ids: ids }],
  ['send', 'read_clear_notify', { conversation_id }],
  ['send', 'conversation_list_action', { conversation_id, action: 'pin' }],
  ['send', 'active_conversation', { visible: 1, device_id: 'new', native_fcm_token: `${n}`.padStart(50, 'z') }],
  ['send', 'save_reminder', { note: 'Kenyér', remind_at: 4e9 }],
  ['send', 'save_profile', { name: `Tag ${n}` }],
  ['send', 'sos_start', { no_gps: 1 }],
  ['send', 'edit_message', { message_id, body: `Mégis ${n}` }],
  ['send', 'react', { message_id, reaction: 'heart' }],
  ['send', 'delete_message', { message_id }],
  ['send', 'delete_message', { message_id, erase: 1 }],
  ['send', 'delete_message', { client_nonce: `media_batch_${asker}_${n}` }],
  ['send', 'delete_self', { message_id: ids[n % ids.length] }],
  ['send', 'send', { conversation_id, body: 'Itt', client_nonce: `media_batch_${asker}_${n}` }],
  ['send', 'send', { conversation_id, body: `http://127.0.0.1/${n}` }],
  ['send', 'rename_conversation', { conversation_id, name: `Mi ${n}` }],
]

export async function* fullHouseRows({ buildFolder }, times) {
  const { site, close } = await openHouse(buildFolder)
  try {
    const { conversation_id } = await openGroup(site, 'Mindenki')
    const before = await costsIn(site, fillGroup(site, conversation_id, ...ordinary), times)
    const worst = before.map(() => ({ needs: [0] }))
    for (const [what, group] of await fill(site)) {
      for (const [at, cost] of (await costsIn(site, group, times)).entries())
        if (median(cost.needs) > median(worst[at].needs)) worst[at] = { ...cost, what: `${cost.what}: ${what}` }
    }
    for (const [at, row] of worst.entries()) {
      const floor = before[at].needs
      if (process.env.ALL || median(row.needs) > Math.max(longestMs, mostTimes * median(floor)))
        yield { ...row, floor, goal: mostTimes }
    }
  } finally {
    close()
  }
}

/** With the friend and some others. */
const openGroup = ({ send, everybody }, name, others = 199) =>
  send(hostile, 'create_group', { name, members: [friendsName, ...everybody.slice(0, others)] })

async function openHouse(buildFolder) {
  const dataFolder = mkdtempSync(join(tmpdir(), 'chat-bench-'))
  const { makeCommunity } = await bundled('tools/bench/community.ts')
  const { reader, writer } = makeCommunity(dataFolder, buildFolder)
  const { server, address } = await serve(buildFolder, dataFolder, { CHAT_OWNER: friendsName })
  const close = () => {
    server.kill()
    rmSync(dataFolder, { recursive: true, force: true })
  }
  // Also when a measurement fails.
  process.once('exit', close)
  const asking = askersOf({ sessions: { [hostile]: reader, [friend]: writer } }, address)
  const { people_directory: everybody } = (await asking.ask(hostile, 'state')).answer
  const db = new Libsql(join(dataFolder, 'chat.db'))
  /** In ms, whatever else the machine does. */
  const work = () =>
    Number(readFileSync(`/proc/${server.pid}/task/${server.pid}/schedstat`, 'utf8').split(' ')[0]) / 1e6
  return { site: { ...asking, everybody, db, work }, close }
}

/** Answers what is left in which group. */
async function fill(site) {
  const { db, send, everybody } = site
  const few = await openGroup(site, 'Hárman', 2)
  const groups = []
  await untilRefused(350, async (n) => {
    const answer = await openGroup(site, `Gyertek ${n}`)
    if (answer.ok) groups.push(answer.conversation_id)
    return answer
  })
  // The others are invited on other days.
  db.exec(`INSERT OR IGNORE INTO participants (conversation_id, member_id)
    SELECT c.id, m.id FROM conversations c JOIN members m ON m.id > 0 WHERE c.name LIKE 'Gyertek%'`)
  await untilRefused(everybody.length, (n) => send(hostile, 'create_private', { target: everybody[n] }))
  db.exec(`INSERT INTO messages (conversation_id, sender_id, created_at, body)
    SELECT conversation_id, ${hostile}, unixepoch(), ${longText} FROM participants WHERE member_id = ${hostile}`)

  await untilRefused(1000, (n) => send(hostile, 'save_reminder', { note: `${n}`.padEnd(500, 'x'), remind_at: 4e9 }))
  await untilRefused(200, (n) =>
    send(hostile, 'active_conversation', { device_id: `${n}`, native_fcm_token: `${n}`.padStart(4000, 'x') }),
  )
  db.exec(`INSERT INTO stories (id, member_id, kind, file, file_mime, overlays, audience, created_at) ${upTo(350)}
    SELECT 'story ' || i, ${hostile}, 'image', i || '.jpg', 'image/jpeg', '[]', 'only', unixepoch() - i * 1728 FROM n`)
  db.exec('INSERT INTO story_members SELECT s.id, m.id FROM stories s JOIN members m ON m.id > 1')

  const filled = Object.entries(left).map(([what, messages]) => [what, fillGroup(site, groups.pop(), ...messages)])
  await untilRefused(20_000, async (n) => {
    const sent = await send(hostile, 'send', { conversation_id: few.conversation_id, body: `http://127.0.0.1/${n}` })
    return sent.ok ? send(hostile, 'delete_self', { message_id: sent.message.id }) : sent
  })
  return [...filled, ['links hidden from their sender', few.conversation_id]]
}

/** Some at a time, as scripts do. */
async function untilRefused(most, ask) {
  let n = 0
  const goOn = async () => {
    while (n < most) if (!(await ask(n++)).ok) n = most
  }
  await Promise.all(Array.from({ length: 8 }, goOn))
}

const upTo = (count) => `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})`

/** As the site's actions leave it there. */
function fillGroup({ db }, id, count, columns) {
  const row = { conversation_id: id, sender_id: hostile, created_at: 'unixepoch()', ...columns }
  db.exec(`INSERT INTO messages (${Object.keys(row)}) ${upTo(count)} SELECT ${Object.values(row)} FROM n`)
  db.exec(`INSERT INTO links SELECT id, conversation_id, 'http://a.hu', 0, 0 FROM messages
    WHERE conversation_id = ${id} AND body LIKE '%http%'`)
  db.exec(`INSERT OR IGNORE INTO reads SELECT m.id, p.member_id, unixepoch() - 60, 1 FROM participants p
    JOIN (SELECT * FROM messages WHERE conversation_id = ${id} ORDER BY id DESC LIMIT 400) m
    ON m.conversation_id = p.conversation_id AND m.sender_id <> p.member_id`)
  return id
}

/** Of each request, asked by each of the two. */
async function costsIn({ ask, send, work }, id, times) {
  const costs = []
  for (const asker of [friend, hostile]) {
    const { conversation } = await send(asker, 'create_self')
    const { messages } = (await ask(asker, 'messages', { conversation_id: id, limit: 80, lean: 1 })).answer
    const ids = messages.map((message) => message.id)
    const { state_fingerprint, state_probe } = (await ask(asker, 'state')).answer
    for (const [at, [, action]] of requests({ ids }).entries()) {
      const cost = { what: `${asker === friend ? 'friend' : 'hostile'} ${action} ${at}`, needs: [] }
      for (let run = 0; run < times; run++) {
        const { message } = await send(asker, 'send', { conversation_id: conversation.id, body: 'Kenyér' })
        const known = { id, ids, asker, own: message.id, held: { state_fingerprint, state_probe }, n: Date.now() + run }
        const [how, , fields] = requests(known)[at]
        const start = work()
        const answer = await (how === 'ask' ? ask : send)(asker, action, fields)
        if (process.env.SAY && !(answer.answer ?? answer).ok) console.error(cost.what, JSON.stringify(answer))
        // What follows an answer, such as pushes, belongs to it.
        await passing(5)
        cost.needs.push(work() - start)
      }
      costs.push(cost)
    }
  }
  return costs
}

const median = (samples) => samples.toSorted((one, other) => one - other)[samples.length >> 1]
