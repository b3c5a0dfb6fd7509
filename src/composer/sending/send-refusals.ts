/** What the member learns when the server refuses a message for good, and where the text of it goes. */
import { ask } from '../../core/ask.ts'
import { chat } from '../../core/chat.ts'
import { largestFile } from '../../core/largest-file.ts'
import { kvdAlert } from '../../core/layers/dialogs.ts'
import type { ApiResult } from '../../core/records.ts'
import { reasonOf } from '../../core/wire/failure-words.ts'
import { kvdQxHomeStateChangedV770 } from '../../core/wire/state-refresh.ts'
import { sendIntent } from '../box/composer-guards.ts'
import { giveTextBack } from '../box/drafts.ts'

interface Refused {
  kind: 'text' | 'media'
  conversation_id: number
  body: string
  quick_gift?: number
  file_name?: string
}

const reasons = new Map([
  ['too_big', `túl nagy fájl, max ${largestFile}`],
  ['file_too_big', `túl nagy fájl, max ${largestFile}`],
  ['bad_type', 'nem engedélyezett fájltípus'],
  ['server_upload_limit', 'szerver feltöltési limit túl kicsi'],
  ['forbidden', 'nincs jogosultság'],
  ['forbidden_gift', 'ezt az ajándékot nem küldheted'],
])

const fileReasons = new Map([
  ...reasons,
  ['forbidden', 'nincs jogosultság / a beszélgetés azonosító elveszett feltöltés közben'],
  ['readonly', 'ebben a beszélgetésben csak olvasási jogod van'],
  ['blocked', 'a beszélgetés nem elérhető'],
  ['offline_file_missing', 'a fájl már nincs meg ezen az eszközön'],
])

/** The member may not write there any more. */
export const isClosed = ({ err = '', conversation_unavailable: isGone }: ApiResult): boolean =>
  Boolean(isGone) || ['forbidden', 'blocked', 'readonly'].includes(err)

/**
 * Gives texts back and says why; a conversation that takes no messages is locked instead. All are texts of one
 * conversation, or all are its files.
 */
export function tellOfRefusal(answer: ApiResult, refused: readonly Refused[]): void {
  const { kind, conversation_id: conversation } = refused[0]!
  const isMedia = kind === 'media'
  const code = answer.err ?? ''
  const words = refused.flatMap(({ body, quick_gift }) => (isMedia || quick_gift ? [] : body)).join('\n')
  // The send that took them out of the box may not have looked for the last time whether they are gone.
  if (words) sendIntent.kvdQxComposerInputRevisionV1++
  const isBack = !words || giveTextBack(conversation, words)
  if (code === 'readonly' || code === 'blocked' || answer.conversation_unavailable) {
    lockConversation(conversation, code === 'readonly')
    if (!isMedia && isBack) return
  }
  const known = (isMedia ? fileReasons : reasons).get(code)
  const names = refused.flatMap(({ file_name }) => file_name || []).join(', ')
  const about = [known ?? reasonOf(answer), known && answer.detail, names].filter(Boolean).join(' — ')
  // As a draft they may lie where the member never comes again.
  tell(`${isMedia ? 'Fájl küldés hiba' : 'Nem ment el'}: ${about}${isBack ? '' : `\n\n${words}\n`}`)
}

/** What the member has not read yet: a newer dialog takes the place of the one before. */
let unread: string[] = []

function tell(line: string): void {
  unread.push(line)
  void kvdAlert(unread.join('\n')).then((isRead) => isRead && (unread = []))
}

/** The lock takes the text out of the box, and keeps it as a draft for the day it is lifted. */
function lockConversation(conversationId: number, readOnly: boolean): void {
  const conversation = chat.current === conversationId ? chat.currentConv : null
  if (conversation && readOnly) conversation.my_can_write = 0
  if (conversation && !readOnly) conversation.my_blocked_by_other = conversation.conversation_unavailable = 1
  if (conversation) ask.kvdQxEnsureBlockedNotice()
  kvdQxHomeStateChangedV770(30)
}
