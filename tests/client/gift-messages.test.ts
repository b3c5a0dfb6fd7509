/** Gifts are messages whose whole body names one. */
import { beforeEach, expect, test } from 'vitest'
import {
  kvdQxCanUseGiftV413,
  kvdQxGiftLabel,
  kvdQxGiftThreadSubtitle,
  kvdQxParseGift,
  kvdQxServerGiftsV1,
} from '../../src/appearance/gift-messages.ts'
import { chat } from '../../src/core/chat.ts'
import { message, sampleState, startPage } from './fixtures.ts'

beforeEach(() => {
  startPage()
  chat.state = sampleState()
})

test.each([
  ['🍺', 'beer'],
  [' 🍻\uFE0F\n', 'beer'],
  [' [[GIFT:Beer]] ', 'beer'],
  ['[[gift:x]]', 'xanax'],
  ['[[gift:Retek-2]]', 'retek2'],
  ['🍺🍺', undefined],
  ['🍺 nektek', undefined],
  ['[[gift: beer]]', undefined],
  ['[[gift:nincs]]', undefined],
  ['[[gift:constructor]]', undefined],
  [null, undefined],
])('%o is the gift %s', (body, id) => {
  expect(kvdQxParseGift(body)?.id).toBe(id)
})

test('the sentences of a gift, for both sides and in the list', () => {
  const cake = { id: 'cake', token: '[[gift:cake]]', icon: '🎂', name: 'Torta', acc: 'tortát' }
  kvdQxServerGiftsV1.set('cake', cake)
  expect(kvdQxGiftLabel('🍺', true)).toBe('sört küldtem neki')
  expect(kvdQxGiftLabel(cake, false)).toBe('tortát küldött neked')
  expect(kvdQxGiftLabel('szia', true)).toBe('')
  expect(kvdQxGiftThreadSubtitle(message(1, { body: '🍺' }), true)).toBe('Te 🍺 sört küldtél')
  expect(kvdQxGiftThreadSubtitle(message(1, { body: '🍺' }), false)).toBe('Bence 🍺 sört küldött neked')
  expect(kvdQxGiftThreadSubtitle(message(1, { body: cake.token }), false)).toBe('Bence 🎂 tortát küldött')
  kvdQxServerGiftsV1.clear()
})

test('who may send what', () => {
  const may = (...ids: string[]) => ids.filter(kvdQxCanUseGiftV413)
  expect(may('beer', 'retek', 'bika', 'nincs')).toEqual(['beer'])
  chat.state!.me = ' TAZEL '
  expect(may('beer', 'retek2', 'nincs')).toEqual(['beer', 'retek2'])
  chat.state!.gift_allowed_ids = ['beer', 'retek']
  expect(may('beer', 'csaj', 'like')).toEqual(['beer'])
})
