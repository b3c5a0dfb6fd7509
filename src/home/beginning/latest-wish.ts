/**
 * Presses whose answer opens a conversation. The pressed button shows that it was heard; when the answer comes, it may
 * only lead somewhere while the member still waits for it, and has not turned to something else.
 */
import { chat } from '../../core/chat.ts'
import { topLayer } from '../../core/layers/layers.ts'
import { homeFolder } from '../../core/model/home-folder.ts'
import { kvdQxConversationIntentGeneration } from '../../core/model/intent.ts'
import { kvdChatHome } from '../ground/home-state.ts'

/** The answer tells, at any later moment, whether the member is still where they pressed. */
export function latestWish(): () => boolean {
  const places = () => [
    kvdQxConversationIntentGeneration(),
    chat.current,
    kvdChatHome.page,
    homeFolder.open,
    topLayer(),
  ]
  const pressed = places()
  return () => places().every((place, at) => place === pressed[at])
}

/** Shows on the button that its press is being answered. */
export async function whileBusy<T>(button: HTMLElement | undefined, work: () => Promise<T>): Promise<T> {
  if (button) button.ariaBusy = 'true'
  try {
    return await work()
  } finally {
    if (button) button.ariaBusy = null
  }
}
