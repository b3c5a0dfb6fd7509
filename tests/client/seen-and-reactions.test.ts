/** Who has seen a message and how members reacted to it. */
import { beforeEach, expect, test, vi } from 'vitest'
import { kvdQxGetQuickReactions, kvdQxGetRecentReactions, reactionStores } from '../../src/actions/own-reactions.ts'
import { kvdQxFilterReactionItems } from '../../src/actions/reaction-search.ts'
import { kvdQxSyncQuickReactionBar } from '../../src/actions/reaction-sheet.ts'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Conversation, Message } from '../../src/core/records.ts'
import { scrollToEnd } from '../../src/message-view/log/log-place.ts'
import { logScroll } from '../../src/message-view/log/log-scroll.ts'
import { qxChatGroupMediaMessages } from '../../src/message-view/media/media-grouping.ts'
import { addMessages, addMsg } from '../../src/message-view/rows/message-row.ts'
import { lacksStatuses, refreshSeenStatusFast } from '../../src/message-view/status/newest-statuses.ts'
import { kvdQxReactionCats, kvdQxReactionItems } from '../../src/message-view/status/reaction-catalogue.ts'
import { updateReactionsUnder } from '../../src/message-view/status/reaction-pills.ts'
import { updateSeen, updateSeenUnder } from '../../src/message-view/status/seen-avatars.ts'
import { group, message, now, sampleState, site, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState()
  open(chat.state.conversations[0]!)
})

function open(conversation: Conversation): void {
  chat.current = conversation.id
  chat.currentConv = conversation
}

const own = (id: number, fields: Partial<Message> = {}) => message(id, { sender: 'Anna', ...fields })
const readAt = now()
const mark = (name: string) => ({ name, at: readAt })
const picture = { body: '', file_url: '/kep.png', file_mime: 'image/png' }

const shown = (selector: string) => [...page.log.querySelectorAll<HTMLElement>(selector)]
const pills = (selector = '.kvdPelorixReactPill') => shown(selector).map((pill) => `${pill.textContent} ${pill.title}`)
const readers = () => shown('.kvdPelorixSeenAvatarBtn').map((button) => button.title.split(' ', 1)[0])

test('each kind has one pill, in the order of the catalogue, in every quote too', () => {
  addMessages([message(1), message(2, { reply_to: 1, reply: { id: 1, sender: 'Bence', body: 'Szia' } })], page.log)
  updateReactionsUnder(1, { Bence: 'like', Anna: 'heart', Réka: 'heart', Új: 'zebra' }, 1)
  expect(pills()).toEqual(['❤️ Szív', '👍 Tetszik', 'zebra zebra'])
  expect(pills('.kvdPelorixReplyQuoteReactPill')).toEqual(['❤️ heart', '👍 like', 'zebra zebra'])

  const before = shown('.kvdPelorixReacts')[0]
  updateReactionsUnder(1, { Anna: 'like', Bence: 'heart', Réka: 'heart', Új: 'zebra' }, 1)
  expect(shown('.kvdPelorixReacts')[0]).toBe(before)

  updateReactionsUnder(1, {}, 1)
  expect(shown('[data-kvd-react-sig], .kvdHasReplyQuoteReacts')).toEqual([])
})

test('reactions stay with their message', () => {
  addMessages([message(34), own(0, { id: 'c3a4', _send_pending: 1 })], page.log)
  updateReactionsUnder('c3a4', { Bence: 'heart' })
  updateSeenUnder('c3a4', [mark('Bence')])
  updateReactionsUnder(34, { Bence: 'heart' }, 2)
  expect([...pills(), ...readers()]).toEqual([])
})

test('who has seen a message stands under it', () => {
  addMessages([own(1), message(2)], page.log)
  for (const id of [1, 2]) updateSeenUnder(id, [mark('Anna'), mark('Bence'), mark('Réka')])
  expect(readers()).toEqual(['Bence', 'Réka'])
  const before = shown('.kvdPelorixSeenAvatarBtn')[0]
  updateSeenUnder(1, [mark('Bence'), mark('Réka')])
  expect(shown('.kvdPelorixSeenAvatarBtn')[0]).toBe(before)
  updateSeenUnder(1, [])
  expect(shown('.kvdPelorixSeenUnder')[0]!.style.display).toBe('none')

  open(group(3, ['Weboldal'], { created_by: 'system:web_notifications' }))
  addMsg(message(3, { conversation_id: 3, sender: 'Weboldal' }), page.log)
  updateSeenUnder(3, [mark('Anna')])
  expect(readers()).toEqual(['Anna'])
})

test('a face is left out where its member has read on', () => {
  addMessages([own(1), own(2), own(3), own(4, { deleted_at: now() })], page.log)
  const places = () =>
    shown('[data-reader]:not([data-read-on])').map(
      (face) => `${face.dataset.reader} ${face.closest<HTMLElement>('.kvdPelorixMsg')!.dataset.mid}`,
    )
  updateSeen({ 1: [mark('Bence'), mark('Réka')], 2: [mark('Bence')] })
  expect(places()).toEqual(['Réka 1', 'Bence 2'])
  updateSeenUnder(3, [mark('Bence')])
  expect(places()).toEqual(['Réka 1', 'Bence 3'])
  // What was taken back shows nobody.
  updateSeenUnder(4, [mark('Réka')])
  expect(places()).toEqual(['Réka 1', 'Bence 3', 'Réka 4'])
  // A correction draws the row anew, with all who have read it.
  addMsg(own(2, { body: 'Átírva', edited_at: now(), seen: [mark('Bence')] }))
  expect(places()).toEqual(['Réka 1', 'Bence 3', 'Réka 4'])
  updateSeenUnder(3, [])
  expect(places()).toContain('Bence 2')
})

test('an album shows the reactions to its first picture and who has seen its last', () => {
  const [album] = qxChatGroupMediaMessages([own(1, picture), own(2, picture), own(3, picture)])
  addMsg(album!, page.log)
  for (const id of [1, 2, 3]) {
    updateReactionsUnder(id, { Bence: ['heart', 'wow', 'sad'][id - 1]! }, 1)
    updateSeenUnder(id, [mark(['Bence', 'Réka', 'Zita'][id - 1]!)])
  }
  expect(pills()).toEqual(['❤️ Szív'])
  expect(readers()).toEqual(['Zita'])
})

const asked = () => site.asked('seen_status').map(({ query }) => query.get('ids')!.split(',').map(Number))

test('the site is asked about the newest messages and those that they quote', async () => {
  const quote = { reply_to: 7, reply: { id: 7, sender: 'Bence', body: 'Régi' } }
  const album = qxChatGroupMediaMessages([own(99, picture), own(100, picture)])
  addMessages([...Array.from({ length: 97 }, (_, at) => own(at + 1)), own(98, quote), ...album], page.log)
  site.answer('seen_status', { seen: { 98: [mark('Bence')] }, reactions: { 7: { Réka: 'haha' } }, ok: true })
  await refreshSeenStatusFast(true)
  await refreshSeenStatusFast()
  expect(asked()).toEqual([[...Array.from({ length: 79 }, (_, at) => at + 22), 7]])
  await vi.waitFor(() => expect(readers()).toEqual(['Bence']))
  expect(pills()).toEqual(['😆 Nevetős'])
})

test('faces that come later make rows higher, and the newest message stays in view', async () => {
  page.panel.classList.remove('home-mode')
  page.log.style.cssText = 'height: 200px; overflow: auto; overflow-anchor: none'
  addMessages(
    Array.from({ length: 40 }, (_, at) => own(at + 1)),
    page.log,
  )
  scrollToEnd()
  const { scrollHeight } = page.log
  const seen = Object.fromEntries(Array.from({ length: 40 }, (_, at) => [at + 1, [mark('Bence')]]))
  site.answer('seen_status', { seen, ok: true })
  await refreshSeenStatusFast(true)
  await vi.waitFor(() => expect(page.log.scrollHeight).toBeGreaterThan(scrollHeight + 100))
  await vi.waitFor(() => expect(page.log.scrollHeight - page.log.clientHeight - page.log.scrollTop).toBeLessThan(1))
})

test('an answer for a conversation that is no longer open is dropped, and none comes under the hand', async () => {
  addMsg(own(1), page.log)
  site.answer('seen_status', () => {
    open(chat.state!.conversations[1]!)
    return { ok: true, seen: { 1: [mark('Bence')] } }
  })
  await refreshSeenStatusFast(true)
  await new Promise(requestAnimationFrame)
  expect(readers()).toEqual([])

  logScroll.isByMember = true
  await refreshSeenStatusFast(true)
  logScroll.isByMember = false
  expect(asked()).toHaveLength(1)
})

test('a question that got no answer is remembered for the next opening', async () => {
  addMsg(own(1), page.log)
  site.answer('seen_status', new Error('no network'))
  await refreshSeenStatusFast(true)
  expect(lacksStatuses(chat.current)).toBe(true)
  site.answer('seen_status', { ok: true, seen: { 1: [mark('Bence')] } })
  await refreshSeenStatusFast(true)
  await vi.waitFor(() => expect(lacksStatuses(chat.current)).toBe(false))
})

test.each([
  ['while the site is being asked', { ok: true, seen: {} }, (): void => void refreshSeenStatusFast(true)],
  ['before a question that got lost', new DOMException('Gone', 'AbortError'), () => {}],
])('what changes %s is not missed', async (_, answer, meanwhile) => {
  addMsg(own(1), page.log)
  site.answer('seen_status', () => {
    site.answer('seen_status', { ok: true, seen: { 1: [mark('Bence')] } })
    meanwhile()
    if (answer instanceof Error) throw answer
    return answer
  })
  await refreshSeenStatusFast(true)
  await vi.waitFor(() => expect(readers()).toEqual(['Bence']))
  expect(asked()).toHaveLength(2)
})

test('the catalogue has every kind once, and the search finds it by any word', () => {
  const keys = (search: string) => kvdQxFilterReactionItems(search).map(({ key }) => key)
  expect(new Set(kvdQxReactionItems.map(({ key }) => key)).size).toBe(222)
  const counts = kvdQxReactionCats.map(({ id }) => kvdQxReactionItems.filter(({ cat }) => cat === id).length)
  expect(counts).toEqual([7, 79, 23, 40, 22, 17, 28, 6])
  const hearts = kvdQxReactionItems.filter(({ key }) => key.includes('heart') || key === 'rainbow')
  expect(hearts).toHaveLength(28)
  expect(kvdQxFilterReactionItems('SZIV')).toEqual(hearts)
  expect([keys('oleles'), keys(' Ölel '), keys('100')]).toEqual([['care', 'hug'], ['care', 'hug'], ['hundred']])
})

test('the member’s own choice fills the quick row; what is broken or gone is left out', () => {
  expect(kvdQxGetRecentReactions()).toEqual(['pink_heart', 'like'])
  localStorage.setItem(reactionStores.quick, '["fire","zebra","wow","fire"]')
  kvdQxSyncQuickReactionBar()
  const buttons = [...document.querySelectorAll<HTMLElement>('.kvdPelorixMsgReactPick')]
  expect(buttons.map(({ textContent, title }) => `${textContent} ${title}`).slice(0, 3)).toEqual([
    '🔥 Tűz',
    '😮 Meglepődött',
    '❤️ Szív',
  ])
  expect(buttons.map(({ dataset }) => dataset.overlayReact)).toEqual(kvdQxGetQuickReactions())
  localStorage.setItem(reactionStores.quick, '{')
  expect(kvdQxGetQuickReactions()).toEqual(['heart', 'haha', 'wow', 'sad', 'angry', 'like'])
})

test('of hundreds of readers two lines of faces stand between two notices', async () => {
  // Last in this file: the other tests count on rows without a look.
  await import('../../src/styles.css')
  page.panel.classList.remove('home-mode')
  open(group(3, ['Weboldal'], { created_by: 'system:web_notifications' }))
  addMsg(message(3, { conversation_id: 3, sender: 'Weboldal' }), page.log)
  updateSeenUnder(
    3,
    Array.from({ length: 300 }, (_, at) => mark(`Tag${at}`)),
  )
  const { offsetHeight } = shown('.kvdPelorixSeenUnder')[0]!
  expect([offsetHeight > 20, offsetHeight < 60]).toEqual([true, true])
})
