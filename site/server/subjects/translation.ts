/** Translating messages. This site has no translator of its own, and gives its members' words to no other. */
import { Refusal } from '../ground/refusal.ts'
import type { Subject } from '../ground/subject.ts'

export const translation: Subject = {
  actions: {
    translate_message() {
      // The client shows it as it is.
      throw new Refusal('ezen az oldalon nincs fordító')
    },
  },
}
