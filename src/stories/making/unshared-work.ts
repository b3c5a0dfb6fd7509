/** What a member has made for a story and nobody else has yet: it doesn't go without a question. */
import { kvdChatStoryConfirm } from '../lists/story-confirm.ts'

interface UnsharedWork {
  /** True at once when there is nothing to lose. */
  mayGo(): true | Promise<boolean>
  /** It is being saved: the composer may close, but not the page. */
  follow(saving: Promise<unknown>): void
  /** The composer has closed. */
  leave(): void
}

/** `layers`: what stands on the picture of the composer. */
export function unsharedWork(composer: HTMLDialogElement, layers: () => readonly unknown[]): UnsharedWork {
  const over = new AbortController()
  let isOnItsWay = false

  function exists(): boolean {
    const { storyCameraSource, storyEditMode } = composer.dataset
    return storyCameraSource === 'camera' || storyEditMode === 'text' || layers().length > 0
  }

  // Then the browser asks.
  window.addEventListener('beforeunload', (end) => (isOnItsWay || exists()) && end.preventDefault(), over)
  return {
    mayGo: () =>
      !exists() ||
      kvdChatStoryConfirm(
        'Elveted a történetet?',
        'Ha elveted a történetet, az eddigi módosításaid is elvesznek.',
        'Szerkesztés folytatása',
        'Történet elvetése',
      ),
    follow(saving) {
      isOnItsWay = true
      void saving.then(() => over.abort())
    },
    leave: () => isOnItsWay || over.abort(),
  }
}
