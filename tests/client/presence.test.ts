/** Who counts as here, how absences read, what stands for a face, and what kind of thing a message carries. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { time, when } from '../../src/core/clock.ts'
import { kvdQxMessageSourceLabel } from '../../src/core/device/source-device.ts'
import { avatarHtml, updateAvatarMenuPreview } from '../../src/core/model/avatars.ts'
import { convTitle, kvdQxSilenceCallEndUnreadV131, typingLabel } from '../../src/core/model/conversations.ts'
import {
  isQxChatMediaMsg,
  kvdQxIsAudioFileMessage,
  kvdQxIsChatSticker,
  kvdQxIsVideoMessage,
  kvdQxPublicImageName,
} from '../../src/core/model/message-kinds.ts'
import {
  isOnlineName,
  lastAvailableShortLabel,
  privateOtherAvailabilityText,
  presenceBadge,
  privateOtherPresence,
} from '../../src/core/model/presence.ts'
import { page } from '../../src/core/page.ts'
import { build } from '../../src/core/text.ts'
import { group, message, privateWith, sampleState, startPage } from './fixtures.ts'

/**
 * Seconds, like the times in the state; the absence case multiplies it by 1000, because
 * setSystemTime takes milliseconds.
 */
const server = 1_900_000_000

beforeEach(() => startPage())
afterEach(() => void vi.useRealTimers())

test('an entry counts for 65 seconds, one without a time for ever, and a renamed member by the new name', () => {
  chat.state = sampleState({
    server,
    online: { anna: server - 65, Bence: server - 66, Csilla: 0, Dóra: server },
    name_aliases: { Dorka: 'Dóra' },
  })
  // No clock is set in this case, so ages can only be measured against the state's own server
  // field: at 65 seconds anna still counts, at 66 Bence does not. The entry anna answers for Anna,
  // so case is ignored, and Dorka is found under Dóra through name_aliases. Elek has no entry,
  // which differs from Csilla's 0.
  expect(['Anna', 'Bence', 'Csilla', 'Dorka', 'Elek'].map(isOnlineName)).toEqual([true, false, true, true, false])
})

test('absences read in whole units, rounded down', () => {
  // The ages lie on both sides of each change of unit: 3599 / 60 is 59.98 and reads as 59 minutes,
  // 86 399 / 3600 is 23.99 and reads as 23 hours.
  const ages = { 59: 'most', 60: '1 perce', 3599: '59 perce', 3600: '1 órája', 86_399: '23 órája', 86_400: '1 napja' }
  vi.setSystemTime(server * 1000)
  for (const [age, label] of Object.entries(ages)) {
    chat.state = sampleState({ last_seen: { Réka: server - Number(age) } })
    expect(lastAvailableShortLabel('réka')).toBe(label)
  }
  // A time 30 seconds ahead of the clock must read as now and not as a negative age.
  chat.state = sampleState({ last_seen: { Réka: server + 30 } })
  expect(lastAvailableShortLabel('Réka')).toBe('most')
  expect(lastAvailableShortLabel('Bence')).toBe('')
})

test.each([0, undefined, 'x', Infinity])('%o is no time', (value) => {
  // Joining both results lets one comparison prove that each is empty.
  expect(time(value) + when(value)).toBe('')
})

test('a private conversation tells when the other was there, unless it has ended', () => {
  chat.state = sampleState()
  expect(privateOtherAvailabilityText(privateWith('Bence', 1))).toBe('Bence · online')
  const badge = presenceBadge('Réka', privateOtherPresence(privateWith('Réka', 2)))
  expect(build(badge).title).toBe('Réka · utoljára fent 10 perce')
  // Bence is still online in the state, so the empty texts come from the conversation's flag
  // alone.
  const ended = privateWith('Bence', 1, { my_blocked_by_other: 1 })
  expect(privateOtherAvailabilityText(ended) + privateOtherPresence(ended)).toBe('')
  expect(privateOtherPresence(group(3, ['Bence']))).toBe('')
})

test('an address or a name from outside stays inside its avatar', () => {
  // Pasted in as it is, this address would close the url(), set a colour and open a second url().
  // An empty color and a %22 in the picture's address show that the quotes were encoded.
  const address = '/kep.png"); color: red; x: url("'
  chat.state = sampleState({ profiles: { '<b>Réka</b>': { avatar: address } } })
  const avatar = build(avatarHtml('<b>Réka</b>'))
  expect(avatar.title).toBe('<b>Réka</b>')
  expect(avatar.style.color).toBe('')
  expect(avatar.style.backgroundImage).toContain('%22')
  // The profile belongs to the name with the tags, so plain Réka has no picture, and her avatar
  // gets no style attribute at all.
  expect(build(avatarHtml('Réka', 'kvdPelorixSeenAvatar')).hasAttribute('style')).toBe(false)
})

test('the own picture is painted when it changes, and only then', async () => {
  chat.state = sampleState({ profiles: { Anna: { avatar: '/anna.png' } } })
  updateAvatarMenuPreview()
  const trigger = page.profileAvatarTrigger!
  expect(trigger.style.backgroundImage).toContain('/anna.png')
  const changes = new MutationObserver(() => {})
  changes.observe(document.body, { subtree: true, attributes: true, childList: true, characterData: true })
  updateAvatarMenuPreview()
  // takeRecords reads the queued changes at once, without waiting for the observer's callback. An
  // empty list means that the second call, with the state unchanged, wrote nothing, not even an
  // equal value.
  expect(changes.takeRecords()).toEqual([])
  chat.state = sampleState({ profiles: {} })
  updateAvatarMenuPreview()
  expect([trigger.style.backgroundImage, trigger.textContent?.trim()]).toEqual(['', 'A'])
})

test('titles and typing lines name the others', () => {
  chat.state = sampleState({ me: 'Anna' })
  expect(convTitle(privateWith('Bence', 1))).toBe('Bence')
  expect(convTitle(privateWith('Anna', 1, { is_self: 1, members: ['Anna'] }))).toBe('Anna')
  const typing = ['anna', 'Bence', 'Réka', 'Dóra', 'Elek']
  // The member's own name is left out although it is written in lower case, and of the four others
  // only the first three are named.
  expect(typingLabel(group(3, [], { typing }))).toBe('Bence, Réka, Dóra ír…')
  chat.state._offline_cached = 1
  expect(typingLabel(group(3, [], { typing }))).toBe('')
})

test('the end of a call is no news', () => {
  const after = (body: string) =>
    kvdQxSilenceCallEndUnreadV131(privateWith('Bence', 1, { unread: 5, typing: ['Bence'], last: message(1, { body }) }))
      .unread
  // Accents, case and double spaces do not matter. Without accents the third text also contains
  // "hivas vege", but as the start of a longer word, so it keeps its 5 unread.
  expect(['☎ Hívás vége 2:10', 'hivas  vege', 'A hívás végeztével hívj', 'Hívás'].map(after)).toEqual([0, 0, 5, 5])
})

test('what a message carries', () => {
  const file = (fields: object) => message(1, { body: '', file_url: '/f', ...fields })
  const sticker = file({ file_mime: 'image/png', client_nonce: `sticker.${'0a'.repeat(16)}` })
  expect(kvdQxIsVideoMessage(file({ file_name: 'NYÁR.MOV?x=1' }))).toBe(true)
  // Built without the helper and so without its file_url: the name of a video is not enough.
  expect(kvdQxIsVideoMessage(message(1, { file_name: 'nyár.mov' }))).toBe(false)
  // A .webm may hold sound or film, so here the beginning of the name decides.
  expect(kvdQxIsAudioFileMessage(file({ file_name: 'hangüzenet_7s.webm' }))).toBe(true)
  expect(kvdQxIsAudioFileMessage(file({ file_name: 'nyár.webm' }))).toBe(false)
  // By its type the sticker is a PNG picture; the nonce, a prefix and 32 hex digits, takes it out
  // of the chat's media.
  expect([kvdQxIsChatSticker(sticker), isQxChatMediaMsg(sticker)]).toEqual([true, false])
  expect(isQxChatMediaMsg(file({ file_mime: 'image/jpeg' }))).toBe(true)
  expect(isQxChatMediaMsg(file({ file_mime: 'image/gif' }))).toBe(false)
  // A picture's name gives way to a sentence, even with a query behind the extension; another file
  // keeps its name, and an empty name becomes a general word.
  expect(['a.HEIC?x', 'levél.pdf', ''].map((name) => kvdQxPublicImageName(file({ file_name: name })))).toEqual([
    'Képet küldött',
    'levél.pdf',
    'fájl',
  ])
  const devices = [' ANDROID ', 'desktop', 'tablet', undefined]
  expect(devices.map((source_device) => kvdQxMessageSourceLabel({ source_device }))).toEqual([
    'Mobilról',
    'Webről',
    '',
    '',
  ])
})
