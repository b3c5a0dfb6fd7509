/** The pencil beside the name: it takes the member into the field, with the old name ready to be written over. */
import { publish } from '../../../src/core/page.ts'

interface Parts {
  button: HTMLElement | null
  input: HTMLInputElement
}

export function installProfileNameEditor(): void {
  publish('KVDProfileNameEditor', {
    bind({ button, input }: Parts) {
      button?.addEventListener('click', () => {
        input.focus()
        input.select()
      })
    },
  })
}
