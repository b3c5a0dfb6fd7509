/**
 * A phone's Back in the browser would leave the conversation. While a layer covers it, Back is an Escape on that layer,
 * where the browser lets a page know of it. The Android app calls the page instead.
 */
import { chatAsks, pageGlobal, publish } from '../page.ts'

export const takeBackPresses = (layer: HTMLElement): (() => void) => watchBackPresses(() => pressEscape(layer))

/** Answers whether anybody has left for it. */
export const pressEscape = (target: EventTarget): boolean =>
  !target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }))

/** Of watchers that began without a press between them, the browser ends all with one Back. It was for the last one. */
let isAnswered = false

export function watchBackPresses(answer: () => void): () => void {
  if (!('CloseWatcher' in window)) return () => {}
  let watcher: CloseWatcher | undefined
  const watch = () => {
    watcher = new CloseWatcher()
    watcher.onclose = () => {
      if (!isAnswered) {
        isAnswered = true
        setTimeout(() => (isAnswered = false))
        // Whoever began to watch while the chat was asking something lies below that.
        if (chatAsks()) pressEscape(document)
        else answer()
      }
      // It may have been for a question above the layer.
      if (watcher) watch()
    }
  }
  watch()
  return () => {
    watcher?.destroy()
    watcher = undefined
  }
}

const appHook = 'kvdPelorixHandleNativeBack'
type AppBack = (this: unknown, ...values: unknown[]) => unknown

/**
 * For what is open above all that answers the app's Back key otherwise. What the chat says above it is for the one who
 * answered before, as is everything for whoever keeps this answer longer than it is open.
 */
export function takeAppBack(isOpen: () => boolean, goBack: () => void): { answer: AppBack; release(): void } {
  const earlier = pageGlobal<AppBack>(appHook)
  const answer: AppBack = function (...values) {
    if (!isOpen() || chatAsks()) return earlier ? earlier.apply(this, values) : 'not_handled'
    goBack()
    return 'thread_closed'
  }
  publish(appHook, answer)
  return { answer, release: () => void (pageGlobal(appHook) === answer && publish(appHook, earlier)) }
}
