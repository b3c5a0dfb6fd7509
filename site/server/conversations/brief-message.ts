/**
 * The list brings the last message of every conversation, mostly as it is: an opening then shows it at once. Of a long one
 * it brings what a row shows, or whoever writes much in many groups would have everybody load it at each start.
 */
import type { MessageRecord } from './message-records.ts'
import { firstLinkIn } from './message-text.ts'

/**
 * With its link card and what it answers. The client's composer writes no longer ones: what members have seen in the list
 * can be read without a network, too.
 */
const longestWhole = 2500
/** All that are longer than a beginning, in one list: forty groups full of words would be a load again. */
const wholeInList = 60_000
/** Rows show 220 letters. */
const beginningLength = 300

export function makeBrief(messages: MessageRecord[]): void {
  let room = wholeInList
  for (const message of messages) {
    const length = textsOf(message).join('').length
    if (length <= beginningLength) continue
    room -= length
    if (length > longestWhole || room < 0) cut(message)
  }
}

const textsOf = ({ body, link_url, link_title, link_description, reply }: MessageRecord) => [
  body,
  link_url,
  link_title,
  link_description,
  (reply as { body: string } | null | undefined)?.body,
]

/** Marks what has lost something: such a record is no message to show. */
function cut(message: MessageRecord): void {
  const body = String(message.body)
  Object.assign(message, {
    body: beginningOf(body),
    reply: undefined,
    // A row tells of a link wherever it stands.
    link_url: (String(message.link_url) || firstLinkIn(body)).slice(0, beginningLength),
    link_title: '',
    link_description: '',
    link_image: '',
    is_cut: 1,
  })
}

const letters = new Intl.Segmenter()

/** The sign at its end keeps the beginning from being what the whole is not, such as a gift or the end of a call. */
function beginningOf(body: string): string {
  const start = body.trimStart()
  if (start.length <= beginningLength) return start
  // Joined emoji stay whole, and with their words names and links.
  const end = letters.segment(start.slice(0, 2 * beginningLength)).containing(beginningLength)?.index
  return `${start.slice(0, end).replace(/(?<=\s)\S{1,60}$/, '')}…`
}
