/** Which name members read for an account: their own choice, else a nickname or shown name, else the account's. */
import { entryOf, same } from '../../../src/core/names.ts'
import { publish } from '../../../src/core/page.ts'
import type { State } from '../../../src/core/records.ts'
import { trimmed } from '../../../src/core/text.ts'

export function installIdentityDisplay(): void {
  publish('KVDIdentityDisplay', { displayName })
}

/** Never empty for an account that has a name: the chat shows the answer as it is. */
function displayName(state: Partial<State> | null, account: string): string {
  const current = trimmed(entryOf(state?.name_aliases, account)) || account
  const own = same(current, state?.me) && trimmed(state?.me_display_name)
  return own || trimmed(entryOf(state?.display_names, current)) || account
}
