/** Which rows show what became of messages: an album shows it for two of its pictures, every other row for its own. */
import { page } from '../../core/page.ts'
import { isMessageRow, type MessageRow } from '../rows/row-lookup.ts'

/** Ids that are no whole numbers belong to messages that the site doesn't know yet: nobody has seen those. */
const isStored = (id: string): boolean => /^\d+$/.test(id)

/** The rows for any number of messages, by their ids, found in one walk from the newest back. */
export function statusRows(ids: readonly string[], kind: 'seen' | 'reaction'): Map<string, MessageRow> {
  const target = `data-${kind}-target-id`
  const wanted = new Set(ids.filter(isStored))
  const found = new Map<string, MessageRow>()
  for (let child = page.log.lastElementChild; child && found.size < wanted.size; child = child.previousElementSibling) {
    const id = child.getAttribute(target) ?? child.getAttribute('data-mid')
    if (id && wanted.has(id) && !found.has(id) && isMessageRow(child)) found.set(id, child)
  }
  return found
}
