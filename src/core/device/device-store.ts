/**
 * The browser's key-value store. It may be full, switched off or refuse at any moment, so reading answers '' and
 * writing answers whether it worked.
 */

let freeSpace: () => boolean = () => false

/** Names what can be dropped when the store is full: called until it answers false. */
export function onFullStore(free: () => boolean): void {
  freeSpace = free
}

export function recall(key: string): string {
  try {
    return localStorage.getItem(key) ?? ''
  } catch {
    return ''
  }
}

/** Keeps a text; makes room first when the store is full. */
export function remember(key: string, value: string): boolean {
  for (;;) {
    if (tryRemember(key, value)) return true
    if (!freeSpace()) return false
  }
}

/** Keeps a text if there is room for it as things are: for copies of what the server has anyway. */
export function tryRemember(key: string, value: string): boolean {
  try {
    localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}

export function forget(key: string): void {
  try {
    localStorage.removeItem(key)
  } catch {
    // A store that can't be changed has nothing of ours to forget.
  }
}

export function storedKeys(): string[] {
  try {
    return Object.keys(localStorage)
  } catch {
    return []
  }
}
