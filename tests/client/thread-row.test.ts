/** What one conversation's row says. */
import { beforeEach, expect, test } from 'vitest'
import '../../src/home/rows/thread-list.css'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import type { Conversation, Message } from '../../src/core/records.ts'
import { build, html } from '../../src/core/text.ts'
import { groupSplitAvatarHtml } from '../../src/home/rows/group-avatar.ts'
import { kvdQxBuildThreadButton } from '../../src/home/rows/thread-row.ts'
import { threadSubHtml, threadSubtitle } from '../../src/home/rows/thread-subtitle.ts'
import { kvdQxMessageUiLabel } from '../../src/message-view/rows/message-label.ts'
import { group, message, now, privateWith, sampleState, startPage } from './fixtures.ts'
import { connectRooms } from './rooms.ts'

beforeEach(() => {
  startPage()
  connectRooms()
  chat.state = sampleState()
})

const last = (fields: Partial<Message>): Conversation => group(3, ['Bence'], { last: message(1, fields) })
const file = { body: '', file_url: '/f' }

test.each<[string, Partial<Message>, own: string, others: string]>([
  ['text', { body: ' Szia! ' }, 'Te: Szia!', 'Szia!'],
  ['address', { body: 'Nézd: HTTPS://pelorix.hu/a' }, 'Te linket küldtél', 'Bence linket küldött'],
  ['gift', { body: '🍺' }, 'Te 🍺 sört küldtél', 'Bence 🍺 sört küldött neked'],
  ['voice', { ...file, file_name: 'voice_7s.webm' }, 'Te hangüzenetet küldtél', 'Bence hangüzenetet küldött'],
  ['film', { ...file, file_name: 'a.webm' }, 'Te videót küldtél', 'Bence videót küldött'],
  ['moving picture', { ...file, file_mime: 'image/gif' }, 'Te GIF-et küldtél', 'Bence GIF-et küldött'],
  ['picture', { ...file, file_name: 'a.heic' }, 'Te képet küldtél', 'Bence képet küldött'],
  ['file', { ...file, file_name: 'a.pdf' }, 'Te fájlt küldtél', 'Bence fájlt küldött'],
])('the subtitle of a %s', (_kind, fields, own, others) => {
  expect(threadSubtitle(last({ ...fields, sender: 'anna' }))).toBe(own)
  expect(threadSubtitle(last({ ...fields, sender: 'Bence' }))).toBe(others)
})

test('typing comes before everything, then what holds the conversation back', () => {
  const muted = { conversation_push_mute_until: now() + 60 }
  const line = (fields: Partial<Conversation>) =>
    build(html`<p>${threadSubHtml(group(3, ['Bence'], fields))}</p>`).textContent
  expect(line(muted)).toBe('Némítva · Még nincs üzenet')
  expect(line({ ...muted, typing: ['Bence', 'Réka'] })).toBe('Bence, Réka ír')
  expect(line({ ...muted, member_visibility_hidden_by_me: 1 })).toContain('Elrejtve előle')
  expect(line({ type: 'private', my_can_write: 0 })).toBe('Most nem írható · láthatósági beállítás')
})

test('the side tells the unread, else who has seen the own last word; a blocked row tells neither', () => {
  const own = {
    last: message(5, { sender: 'Anna' }),
    seen: [
      { name: 'Anna', at: 1 },
      { name: 'Bence', at: now() },
    ],
  }
  const side = (fields: Partial<Conversation>) => {
    const row = kvdQxBuildThreadButton(privateWith('Bence', 1, { ...own, ...fields }))
    page.log.replaceChildren(row)
    const faces = [...row.querySelectorAll('.kvdPelorixThreadSide .kvdPelorixAvatar')]
    return [
      row.querySelector('.kvdPelorixThreadUnread')?.textContent ?? '',
      faces.filter((face) => face.checkVisibility()).length,
      row.matches('.has-unread'),
    ]
  }
  expect(side({})).toEqual(['', 1, false])
  expect(side({ unread: 150 })).toEqual(['99+', 0, true])
  expect(side({ unread: 3, my_blocked: 1 })).toEqual(['', 0, false])
  expect(side({ typing: ['Bence'] })).toEqual(['', 0, false])
})

test('marks beside the title, one for visibility at most', () => {
  const row = kvdQxBuildThreadButton(
    privateWith('Bence', 1, {
      my_is_pinned: 1,
      member_visibility_hidden_by_me: 1,
      visibility_restricted: 1,
      my_can_write: 0,
    }),
  )
  const flags = [...row.querySelectorAll('.kvdPelorixThreadFlag')].map((flag) => flag.getAttribute('aria-label'))
  expect(flags).toEqual(['Rögzítve', 'Elrejtetted magad előle', 'Csak olvasás'])
  expect(row.querySelectorAll('button')).toHaveLength(0)
})

test('a group shows its faces as slices, and borrows some when it has too few', () => {
  chat.state!.profiles = { Bence: { avatar: '/b.png")x' }, '<i>Ö</i>': {} }
  const avatar = (fields: Partial<Conversation>) => build(groupSplitAvatarHtml(group(3, [], fields)))
  const four = avatar({ avatar_members: ['Bence', 'bence', '<i>Ö</i>'] })
  expect(four.title).toBe('Bence, <i>Ö</i>, Anna, Réka')
  const slices = [...four.children] as HTMLElement[]
  expect(slices).toHaveLength(4)
  expect(slices[0]!.style.getPropertyValue('--kvd-sector').split(',')).toHaveLength(6)
  expect(slices[0]!.style.backgroundImage).toContain('%22')
  expect(slices[1]!.textContent).toBe('<')
  expect(avatar({ avatar_members: ['Réka'] }).title).toBe('Anna, Bence, Réka')

  Object.assign(chat.state!, { admins: ['Anna'], profiles: {} })
  const one = avatar({ avatar_members: ['Réka'] })
  expect([one.dataset.count, one.children.length]).toEqual(['2', 1])
})

test('one line for a quoted message', () => {
  const label = (fields: Partial<Message>) => kvdQxMessageUiLabel(message(1, fields), 'fájl')
  expect([
    label({ body: '🍺', sender: 'Anna' }),
    label({ body: '' }),
    label({ ...file, file_mime: 'image/png' }),
  ]).toEqual(['🍺 sört küldtem neki', 'fájl', 'Képet küldött'])
})
