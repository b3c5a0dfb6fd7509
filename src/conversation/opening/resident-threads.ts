/**
 * The rows of the conversations left last, kept as they were: a return to one of them needs no drawing. They are valid
 * for the same member, as long as nothing was cleared and the member still sees the same messages.
 */
import { usedColourMap } from '../../appearance/member-colours.ts'
import { chat } from '../../core/chat.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { inHomeMode, page } from '../../core/page.ts'
import type { Message, State } from '../../core/records.ts'
import {
  kvdQxSameHistoryVisibilityV1,
  kvdQxThreadHistoryVersionV1,
  type HistoryPosition,
} from '../../store/history-record.ts'
import { kvdQxArchiveOwnerV741 } from '../../store/local-owner.ts'
import { clearCutoff, kvdQxThreadHistoryPositionV1, verified } from '../history/confirmed-position.ts'
import { endsEarly } from '../history/log-window.ts'
import { olderHistory } from '../history/older-history.ts'
import { allButNewest, kvdQxForgetMessageNodeRoot, kvdQxMessageRowsInRootRoot } from '../loading/row-release.ts'
import { joinRest } from './newest-first.ts'

const mostThreads = 3
const mostRows = { app: 28, browser: 96 }

interface ResidentThread {
  owner: string
  frag: DocumentFragment
  msgStore: Map<string, Message>
  lastId: number
  olderDone: boolean
  cutoff: number
  position?: HistoryPosition
  /** Those of the members when the rows were left. */
  colours: object
  /** The state whose names and pictures they show. */
  state: State | null
}

/** The one left last stands last. */
const kvdQxResidentConversationDomV738 = new Map<number, ResidentThread>()

export const isResident = (conversation: number): boolean => kvdQxResidentConversationDomV738.has(conversation)

/** Takes the open conversation's rows out of the log. False when there is nothing to keep. */
export function kvdQxResidentCaptureThreadV738(conversation: number): boolean {
  joinRest()
  const { log } = page
  const owner = kvdQxArchiveOwnerV741()
  if (!conversation || !owner || conversation !== chat.current || inHomeMode()) return false
  const rows = kvdQxMessageRowsInRootRoot(log)
  if (!rows.length || endsEarly()) return false
  const released = allButNewest(rows, mostRows[kvdQxNativeAndroidRuntimeV800() ? 'app' : 'browser'])
  const msgStore = new Map(chat.msgStore)
  for (const row of released) kvdQxForgetMessageNodeRoot(row, msgStore)
  for (const media of log.querySelectorAll<HTMLMediaElement>('audio, video')) media.pause()
  const frag = document.createDocumentFragment()
  frag.append(...log.childNodes)

  dropResidentThread(conversation)
  kvdQxResidentConversationDomV738.set(conversation, {
    owner,
    frag,
    msgStore,
    lastId: chat.lastId,
    olderDone: !released.length && olderHistory.qxOlderMessagesDone,
    cutoff: clearCutoff(conversation),
    position: kvdQxThreadHistoryPositionV1(conversation),
    colours: usedColourMap(),
    state: chat.state,
  })
  const [oldest] = kvdQxResidentConversationDomV738.keys()
  if (kvdQxResidentConversationDomV738.size > mostThreads) dropResidentThread(oldest!)
  return true
}

/** Gives the kept rows away, for the conversation that has just been opened; null when they are not valid. */
export function kvdQxTakeResidentHistoryV1(conversation: number): ResidentThread | null {
  const kept = kvdQxResidentConversationDomV738.get(conversation)
  if (!kept) return null
  const isValid =
    kept.frag.hasChildNodes() &&
    kept.owner === kvdQxArchiveOwnerV741() &&
    kept.cutoff === clearCutoff(conversation) &&
    kvdQxSameHistoryVisibilityV1(kept.position?.key, kvdQxThreadHistoryVersionV1(chat.currentConv))
  if (!isValid) {
    dropResidentThread(conversation)
    return null
  }
  kvdQxResidentConversationDomV738.delete(conversation)
  verified.kvdQxHistoryPositionV1 = kept.position
  return kept
}

/** Gives the kept rows up, and the memory of their media. */
export function dropResidentThread(conversation: number): void {
  const kept = kvdQxResidentConversationDomV738.get(conversation)
  if (!kept) return
  for (const row of kvdQxMessageRowsInRootRoot(kept.frag)) kvdQxForgetMessageNodeRoot(row, kept.msgStore)
  kvdQxResidentConversationDomV738.delete(conversation)
}
