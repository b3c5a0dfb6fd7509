/** What was just deleted does not come back with an older answer. */
import { afterEach, expect, test, vi } from 'vitest'
import {
  kvdQxApplyDeleteTombstonesToMessages,
  kvdQxDeleteTombstones,
  kvdQxRememberDeleteTombstones,
} from '../../src/core/model/delete-tombstones.ts'
import { message } from './fixtures.ts'

afterEach(() => {
  kvdQxDeleteTombstones.clear()
  vi.useRealTimers()
})

test('for a minute and a half it is gone, or stays a marker where it was deleted for everybody', () => {
  vi.useFakeTimers()
  const secret = message(2, { body: 'Titok', file_url: '/titok.jpg', link_url: 'https://titok.hu/', sender: 'Réka' })
  kvdQxRememberDeleteTombstones(['1', 'c5a', 0], 'remove')
  kvdQxRememberDeleteTombstones([2, 3], 'marker', { ...secret, sender: 'Anna' })
  const deletedThere = message(3, { deleted_at: 5, body: '' })
  const answer = [message(1), secret, deletedThere, message(4)]

  const [marker, ...rest] = kvdQxApplyDeleteTombstonesToMessages(answer)
  expect(marker).toMatchObject({ id: 2, sender: 'Réka', body: '', file_url: '', link_url: '', reactions: {} })
  expect(marker!.deleted_at).toBeGreaterThan(0)
  expect(rest).toEqual([deletedThere, message(4)])

  vi.advanceTimersByTime(90_001)
  expect(kvdQxApplyDeleteTombstonesToMessages(answer)).toEqual(answer)
})
