/** What a member has cleared for themselves never comes back. */
import { beforeEach, expect, test } from 'vitest'
import {
  kvdQxAcceptMessageBatchV766,
  kvdQxConversationClearCaptureV766,
  kvdQxFilterMessagesForClearV766,
  kvdQxObserveConversationCutoffsV766,
  onRaisedCutoff,
} from '../../src/core/model/clear-cutoffs.ts'
import { message, privateWith, startPage } from './fixtures.ts'

beforeEach(() => startPage())

const ids = (messages: { id: unknown }[] | null) => messages?.map(({ id }) => id)

test('an answer teaches its cutoff and brings only what lies above it', () => {
  const messages = [message(4), message(5), message(6)]
  const snapshot = kvdQxConversationClearCaptureV766(1)
  expect(ids(kvdQxAcceptMessageBatchV766(1, snapshot, { ok: true, messages }))).toEqual([4, 5, 6])
  expect(ids(kvdQxAcceptMessageBatchV766(1, snapshot, { ok: true, messages, cleared_last_id: 5 }))).toEqual([6])
  expect(ids(kvdQxFilterMessagesForClearV766(1, messages))).toEqual([6])
  expect(ids(kvdQxFilterMessagesForClearV766(2, messages))).toEqual([4, 5, 6])
})

test('a raised cutoff of a state answer is told once', () => {
  const raised: unknown[] = []
  onRaisedCutoff((...cutoff) => raised.push(cutoff))
  const conversations = [privateWith('Bence', 1, { cleared_last_id: 7 }), privateWith('Réka', 2)]
  kvdQxObserveConversationCutoffsV766(conversations)
  kvdQxObserveConversationCutoffsV766(conversations)
  expect(raised).toEqual([[1, 7]])
})
