/**
 * What the member changes shows at once; the server learns of it a moment later. The answer to a question that was asked
 * before would bring back what was: whoever asks the server for its state learns here that something has changed since.
 */
import type { ApiRequest } from './api-request.ts'

/** Posts that come all the time, with every start, or take long, and change nothing of what a state tells. */
const silent = new Set([
  'active_client_touch',
  'active_conversation',
  'conversation_media_list',
  'conversation_theme_get',
  'delivery_ack',
  'due_reminders',
  'gcal_events',
  'gcal_status',
  'link_preview_work',
  'my_login_devices',
  'push_status',
  'push_subscribe',
  'push_vapid_public',
  'read_clear_notify',
  'translate_message',
])

let count = 0
let running = 0
let waiting: (() => void)[] = []

/** This page has just learned something that is newer than any answer still to come. */
export function noteChange(): void {
  count++
}

/** For every request: call the answer when it is over, however it ended. */
export function changeBegins({ name, method }: ApiRequest): () => void {
  if (method === 'GET' || silent.has(name)) return () => {}
  noteChange()
  running++
  return () => {
    noteChange()
    running--
    if (running) return
    for (const go of waiting) go()
    waiting = []
  }
}

/** The answer tells later whether anything has changed since now, or is still on its way. */
export function watchChanges(): () => boolean {
  const before = count
  return () => count !== before || running > 0
}

/** Settles when no change is on its way. */
export const changesArrived = (): Promise<void> =>
  new Promise((arrived) => (running ? waiting.push(arrived) : arrived()))
