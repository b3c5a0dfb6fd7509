/** Another page of the same site, with the client's store running in it: a second tab, or one that is about to end. */
import type * as Chat from '../../src/core/chat.ts'
import type { State } from '../../src/core/records.ts'
import type * as ArchivePut from '../../src/store/archive-put.ts'

export interface SecondPage {
  put: typeof ArchivePut.kvdQxArchivePutManyV741
  /** Ends the page at once, whatever it is doing. */
  kill(): void
}

export async function openSecondPage(me: string): Promise<SecondPage> {
  const frame = document.createElement('iframe')
  document.documentElement.append(frame)
  const root = import.meta.url.slice(0, import.meta.url.indexOf('tests/client/'))
  const load = <T>(file: string) =>
    (frame.contentWindow as Window & typeof globalThis).eval(`import('${root}${file}')`) as T
  const clear = await load<Promise<{ installConversationClear(): void }>>('site/page/modules/conversation-clear.ts')
  clear.installConversationClear()
  const { chat } = await load<Promise<typeof Chat>>('src/core/chat.ts')
  chat.state = { me, conversations: [] } as unknown as State
  const { kvdQxArchivePutManyV741 } = await load<Promise<typeof ArchivePut>>('src/store/archive-put.ts')
  return { put: kvdQxArchivePutManyV741, kill: () => frame.remove() }
}
