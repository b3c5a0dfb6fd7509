/**
 * A phone's Back in the browser would leave the conversation. While a layer covers it, Back is an Escape on that layer,
 * where the browser lets a page know of it. The Android app has a way of its own.
 */
export function takeBackPresses(layer: HTMLElement): () => void {
  if (!('CloseWatcher' in window)) return () => {}
  let watcher: CloseWatcher | undefined
  const watch = () => {
    watcher = new CloseWatcher()
    watcher.onclose = () => {
      layer.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }))
      // The Escape was for a question above the layer.
      if (watcher) watch()
    }
  }
  watch()
  return () => {
    watcher?.destroy()
    watcher = undefined
  }
}
