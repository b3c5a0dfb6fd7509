/*
 * Starts the client by importing its main module, which has to come last because it runs on
 * import, after the answer and the hash are set; the unknown conversation 999 ends on the list of
 * two after one state request.
 */
import { expect, test, vi } from 'vitest'
import { chat } from '../../src/core/chat.ts'
import { page } from '../../src/core/page.ts'
import { sampleState, site, startPage } from './fixtures.ts'

test('a page opened for a conversation that nobody knows ends on the list', async () => {
  startPage()
  chat.qxInitialRestorePending = true
  site.answer('state', { ...sampleState() })
  location.hash = '#c=999'
  await import('../../src/main.ts')
  await vi.waitFor(() => expect(page.log.querySelectorAll('.kvdPelorixThreadBtn')).toHaveLength(2))
  expect(chat.qxInitialRestorePending).toBe(false)
  expect(site.asked('state')).toHaveLength(1)
})
