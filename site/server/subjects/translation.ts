/** Translating messages. This site has no translator of its own, and gives its members' words to no other. */
import { Refusal } from '../refusal.ts'
import type { Subject } from '../subject.ts'

export const translation: Subject = {
  actions: {
    translate_message() {
      throw new Refusal('not_available')
    },
  },
}
