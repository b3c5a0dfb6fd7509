/**
 * Keeps a row of elements equal to a list of items. Each item names itself by a key and says cheaply what it looks
 * like; only what changed is written into the page, everything else stays the same node. So pictures don't flash, a
 * pressed row stays pressed, and a list that didn't change costs no more than comparing a few texts.
 */
import type { Markup } from './text.ts'

export interface ListItem {
  key: string
  /**
   * Equal texts, equal looks. Unequal texts may still draw the same: then nothing is written either. Without one an item
   * that is drawn already stays as it is.
   */
  signature?: string
  markup(): Markup
}

interface Drawn {
  element?: HTMLElement
  /** Those of its markup: others may have added some of their own. */
  attributes?: string[]
  signature?: string
  markup: string
}

interface Shown {
  items: readonly ListItem[]
  drawn: Map<string, Drawn>
}

const shownIn = new WeakMap<HTMLElement, Shown>()

/** Answers whether anything in the page had to change. */
export function patchList(container: HTMLElement, items: readonly ListItem[]): boolean {
  const before = shownIn.get(container) ?? { items: [], drawn: new Map<string, Drawn>() }
  if (isSame(before.items, items)) return false
  const drawn = new Map<string, Drawn>()
  const changed: Drawn[] = []
  for (const item of items) {
    if (drawn.has(item.key)) continue
    const known = before.drawn.get(item.key) ?? { markup: '' }
    drawn.set(item.key, known)
    if (looksNew(known, item)) changed.push(known)
  }
  draw(changed)
  shownIn.set(container, { items, drawn })
  return arrange(container, before.drawn, drawn) || changed.length > 0
}

const isSame = (before: readonly ListItem[], now: readonly ListItem[]): boolean =>
  before.length === now.length &&
  now.every(({ key, signature }, index) => {
    const old = before[index]!
    return key === old.key && (signature === undefined || signature === old.signature)
  })

function looksNew(known: Drawn, { signature, markup }: ListItem): boolean {
  if (known.element && (signature === undefined || signature === known.signature)) return false
  const before = known.markup
  known.signature = signature
  known.markup = markup().toString()
  return known.markup !== before
}

/** Makes the elements of many items with one parser call. */
function draw(items: readonly Drawn[]): void {
  if (!items.length) return
  const holder = document.createElement('div')
  holder.innerHTML = items.map((item) => item.markup).join('')
  const elements = [...holder.children] as HTMLElement[]
  items.forEach((item, index) => {
    const next = elements[index]!
    if (item.element) update(item.element, next, item.attributes!)
    else item.element = next
    item.attributes = next.getAttributeNames()
  })
}

/** Gives an element the look of a new one. It stays the same node, so focus and a finger that rests on it stay too. */
function update(element: HTMLElement, next: HTMLElement, attributes: string[]): void {
  keepAvatars(element, next)
  for (const name of attributes) if (!next.hasAttribute(name)) element.removeAttribute(name)
  for (const { name, value } of next.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value)
  }
  const focused = document.activeElement
  const place = element.contains(focused) ? controlsIn(element).findIndex((control) => control === focused) : -1
  element.replaceChildren(...next.childNodes)
  // The control that had the focus has gone: the one in its place gets it.
  if (place >= 0) controlsIn(element)[place]?.focus({ preventScroll: true })
}

const controlsIn = (element: HTMLElement): HTMLElement[] => [...element.querySelectorAll<HTMLElement>('button, input')]

/** Avatars that look the same move over from the old content, with their pictures decoded. */
function keepAvatars(from: HTMLElement, to: HTMLElement): void {
  const old = [...from.querySelectorAll<HTMLElement>('[data-kvd-avatar-key]')]
  for (const fresh of to.querySelectorAll<HTMLElement>('[data-kvd-avatar-key]')) {
    const index = old.findIndex((avatar) => avatar.dataset.kvdAvatarKey === fresh.dataset.kvdAvatarKey)
    if (index < 0) continue
    const [kept] = old.splice(index, 1)
    kept!.className = fresh.className
    kept!.title = fresh.title
    fresh.replaceWith(kept!)
  }
}

/** Puts the elements in the order of the items, moving as few as a simple walk can. */
function arrange(container: HTMLElement, before: Map<string, Drawn>, after: Map<string, Drawn>): boolean {
  let changed = false
  for (const [key, { element }] of before) {
    if (after.has(key)) continue
    element?.remove()
    changed = true
  }
  let next = container.firstElementChild
  for (const { element } of after.values()) {
    if (element === next) next = next?.nextElementSibling ?? null
    else if (element) {
      container.insertBefore(element, next)
      changed = true
    }
  }
  return changed
}
