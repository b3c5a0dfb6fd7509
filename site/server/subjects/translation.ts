/** Translating messages. This site has no translator of its own, and gives its members' words to no other. */
import { Refusal } from '../refusal.ts'
import type { Subject } from '../subject.ts'

export const translation: Subject = {
  actions: {
    translate_message() {
      // The client shows it as it is.
      throw new Refusal('ezen az oldalon nincs fordító')
    },
  },
}
