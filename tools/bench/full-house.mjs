// One member with a script has left on the site whatever the limits allow in a day, groups and stories in a week. A row
// for every request that then makes more than three times the work, and enough for others to notice: the site does one
// thing after the other. Only Linux tells how much one thread has worked.
import Libsql from 'libsql'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as passing } from 'node:timers/promises'
import { askersOf } from './requests.mjs'
import { bundled, serve } from './site.mjs'

const mostTimes = 3
/** Their ids. The friend runs the site, and so sees all that there is to see. */
const [hostile, friend] = [1, 2]
const friendsName = 'Bence Kovács'
/** The hostile one may as well ask for the state of 300 conversations, which takes as long. */
const askers = [
  { asker: friend, name: 'a friend', mostMs: 5 },
  { asker: hostile, name: 'whoever left them', mostMs: 15 },
]

const longText = `replace(hex(zeroblob(800)), '00', 'http://a.hu ')`
/** What fills a group: how many messages, and what stands in their columns. */
const ordinary = [500, { sender_id: '1 + i % 2', body: `'Ha ráérsz, nézd meg: http://a.hu/' || i` }]
/** Only the room on the disk ends these. */
const left = {
  'texts taken back': [400_000, { deleted_at: 1 }],
  'long texts': [1000, { body: longText, reply_to: 1 }],
  'small files': [300_000, { file: `'msg_' || i || '.txt'`, file_mime: `'text/plain'` }],
  'photos of one album': [300_000, { body: `'a'`, client_nonce: `'media_batch_${hostile}_' || i` }],
  links: [400_000, { body: `'http://a.hu/' || i` }],
}

/**
 * `ids`: of the newest messages in a group; `message_id`: what the asker has just written elsewhere; `n` is new each time.
 * What adds to the group comes last: it would hide what is there.
 */
const requests = ({ asker, conversation_id, ids, message_id, held, n }) => ({
  'The state': ['ask', 'state', { brief_last: 1 }],
  'The state after a change': ['ask', 'state', { ...held, brief_last: 1, state_changes: 1 }],
  'Who is there': ['ask', 'presence_overview'],
  'Who writes': ['ask', 'typing_overview'],
  'A probe': ['ask', 'conversation_probe', { conversation_id }],
  'An opening': ['ask', 'messages', { conversation_id, lean: 1, content_sync: 1, open_anchor: 1 }],
  'A page after a change': [
    'ask',
    'messages',
    { conversation_id, lean: 1, content_sync: 1, after: ids.at(-1), content_floor: ids[0] },
  ],
  'Older messages': ['ask', 'messages', { conversation_id, lean: 1, before: ids[0] }],
  'A page for the archive': ['ask', 'messages', { conversation_id, limit: 320, archive_sync: 1 }],
  'The longest page': ['ask', 'messages', { conversation_id, limit: 400 }],
  'Who has seen them': ['ask', 'seen_status', { conversation_id, ids: ids.join() }],
  Stories: ['ask', 'story_list'],
  'Old stories': ['ask', 'story_archive'],
  'Who may see whom': ['ask', 'member_visibility_get'],
  'Sent pictures': ['send', 'conversation_media_list', { conversation_id, kind: 'images' }],
  'Sent links': ['send', 'conversation_media_list', { conversation_id, kind: 'links' }],
  'A link’s preview': ['send', 'link_preview_work'],
  Reminders: ['send', 'reminders'],
  'Due reminders': ['send', 'due_reminders', { shown: [] }],
  'Own devices': ['send', 'my_login_devices'],
  'Everybody’s devices': ['send', 'halvo_member_login_devices'],
  'Everybody’s logins': ['send', 'halvo_member_access_overview'],
  Deliveries: ['send', 'delivery_ack', { receipts: ids.map((id) => ({ message_id: id })) }],
  'Read marks': ['send', 'mark_read_fast', { conversation_id, message_ids: ids }],
  'The end of a notification': ['send', 'read_clear_notify', { conversation_id }],
  'A pin': ['send', 'conversation_list_action', { conversation_id, action: 'pin' }],
  'A phone': [
    'send',
    'active_conversation',
    { visible: 1, device_id: 'new', native_fcm_token: `${n}`.padStart(50, 'z') },
  ],
  'A reminder': ['send', 'save_reminder', { note: 'Kenyér', remind_at: 4e9 }],
  'A new name': ['send', 'save_profile', { name: `Tag ${n}` }],
  'An alarm': ['send', 'sos_start', { no_gps: 1 }],
  'An edit': ['send', 'edit_message', { message_id, body: `Mégis ${n}` }],
  'A reaction': ['send', 'react', { message_id, reaction: 'heart' }],
  'A text taken back': ['send', 'delete_message', { message_id }],
  'A text erased': ['send', 'delete_message', { message_id, erase: 1 }],
  'A text that never came': ['send', 'delete_message', { client_nonce: `media_batch_${asker}_${n}` }],
  'A text hidden': ['send', 'delete_self', { message_id: ids[n % ids.length] }],
  'A photo of an album': ['send', 'send', { conversation_id, body: 'Itt', client_nonce: `media_batch_${asker}_${n}` }],
  'A link': ['send', 'send', { conversation_id, body: `http://127.0.0.1/${n}` }],
  'A group’s new name': ['send', 'rename_conversation', { conversation_id, name: `Mi ${n}` }],
})

export async function* fullHouseRows({ buildFolder }, times) {
  const { site, close } = await openHouse(buildFolder)
  try {
    const { conversation_id } = await openGroup(site, 'Mindenki')
    fillGroup(site, conversation_id, ...ordinary)
    const before = await worksIn(site, conversation_id, times)
    const worst = [...before]
    for (const [left, id] of await fill(site)) {
      for (const [at, row] of (await worksIn(site, id, times)).entries()) {
        if (median(row.needs) > median(worst[at].needs)) worst[at] = { ...row, what: `${row.what}, group of ${left}` }
      }
    }
    for (const [at, { what, needs, mostMs }] of worst.entries()) {
      const floor = before[at].needs
      if (median(needs) > Math.max(mostMs, mostTimes * median(floor))) yield { what, needs, floor, goal: mostTimes }
    }
  } finally {
    close()
  }
}

async function openHouse(buildFolder) {
  const dataFolder = mkdtempSync(join(tmpdir(), 'chat-bench-'))
  const { makeCommunity } = await bundled('tools/bench/community.ts')
  const { reader, writer } = makeCommunity(dataFolder, buildFolder)
  const { address, pid, close } = await serve(buildFolder, dataFolder, { CHAT_OWNER: friendsName })
  const { ask, send } = askersOf({ sessions: { [hostile]: reader, [friend]: writer } }, address)
  const site = {
    ask: async (...request) => (await ask(...request)).answer,
    send,
    db: new Libsql(join(dataFolder, 'chat.db')),
    /** In ms, whatever else the machine does. */
    work: () => Number(readFileSync(`/proc/${pid}/task/${pid}/schedstat`, 'utf8').split(' ')[0]) / 1e6,
  }
  const { people_directory } = await site.ask(hostile, 'state')
  return { site: { ...site, everybody: people_directory }, close }
}

/** With the friend and some others. */
const openGroup = ({ send, everybody }, name, others = 199) =>
  send(hostile, 'create_group', { name, members: [friendsName, ...everybody.slice(0, others)] })

/** Answers what is left in which group. */
async function fill(site) {
  const { db, send, everybody } = site
  const { conversation_id: few } = await openGroup(site, 'Hárman', 2)
  const groups = []
  await untilRefused(350, async (n) => {
    const answer = await openGroup(site, `Gyertek ${n}`)
    if (answer.ok) groups.push(answer.conversation_id)
    return answer
  })
  await untilRefused(everybody.length, (n) => send(hostile, 'create_private', { target: everybody[n] }))
  db.exec(`INSERT INTO messages (conversation_id, sender_id, created_at, body)
    SELECT conversation_id, ${hostile}, unixepoch(), ${longText} FROM participants WHERE member_id = ${hostile}`)
  db.exec(`INSERT INTO stories (id, member_id, kind, file, file_mime, overlays, audience, created_at) ${upTo(350)}
    SELECT 'story ' || i, ${hostile}, 'image', i || '.jpg', 'image/jpeg', '[]', 'only', unixepoch() - i * 1728 FROM n`)
  db.exec('INSERT INTO story_members SELECT s.id, m.id FROM stories s JOIN members m ON m.id > 1')
  const filled = Object.entries(left).map(([what, messages]) => {
    const id = groups.pop()
    fillGroup(site, id, ...messages)
    return [what, id]
  })

  await untilRefused(1000, (n) => send(hostile, 'save_reminder', { note: `${n}`.padEnd(500, 'x'), remind_at: 4e9 }))
  await untilRefused(200, (n) =>
    send(hostile, 'active_conversation', { device_id: `${n}`, native_fcm_token: `${n}`.padStart(4000, 'x') }),
  )
  await untilRefused(20_000, async (n) => {
    const sent = await send(hostile, 'send', { conversation_id: few, body: `http://127.0.0.1/${n}` })
    return sent.ok ? send(hostile, 'delete_self', { message_id: sent.message.id }) : sent
  })
  return [...filled, ['hidden links', few]]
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

/** As the site's actions leave it there. All have read the newest. */
function fillGroup({ db }, id, count, columns) {
  const row = { conversation_id: id, sender_id: hostile, created_at: 'unixepoch()', ...columns }
  db.exec(`INSERT INTO messages (${Object.keys(row)}) ${upTo(count)} SELECT ${Object.values(row)} FROM n`)
  db.exec(`INSERT INTO links SELECT id, conversation_id, 'http://a.hu', 0, 0 FROM messages
    WHERE conversation_id = ${id} AND body LIKE '%http%'`)
  db.exec(`INSERT INTO reads SELECT m.id, p.member_id, unixepoch() - 60, 1 FROM participants p
    JOIN (SELECT * FROM messages WHERE conversation_id = ${id} ORDER BY id DESC LIMIT 400) m
    ON m.conversation_id = p.conversation_id AND m.sender_id <> p.member_id`)
}

/** Of each request, from each of the askers. */
async function worksIn({ ask, send, work }, conversation_id, times) {
  const known = {}
  for (const { asker } of askers) {
    const { state_fingerprint, state_probe } = await ask(asker, 'state')
    const { messages } = await ask(asker, 'messages', { conversation_id, limit: 80, lean: 1 })
    const { conversation } = await send(asker, 'create_self')
    const ids = messages.map(({ id }) => id)
    known[asker] = { asker, conversation_id, ids, notes: conversation.id, held: { state_fingerprint, state_probe } }
  }
  const works = []
  for (const request of Object.keys(requests({ ids: [] }))) {
    for (const { asker, name, mostMs } of askers) {
      const needs = []
      for (let run = 0; run < times; run++) {
        const { message } = await send(asker, 'send', { conversation_id: known[asker].notes, body: 'Kenyér' })
        const [how, action, fields] = requests({ ...known[asker], message_id: message.id, n: Date.now() })[request]
        const start = work()
        const { ok, err } = await { ask, send }[how](asker, action, fields)
        // What follows an answer, such as pushes, belongs to it.
        await passing(5)
        needs.push(work() - start)
        if (!ok && asker === friend) throw new Error(`${action} is refused: ${err}`)
      }
      works.push({ what: `${request} for ${name}`, needs, mostMs })
    }
  }
  return works
}

const median = (samples) => samples.toSorted((one, other) => one - other)[samples.length >> 1]
