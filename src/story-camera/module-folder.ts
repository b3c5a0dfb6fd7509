/** Where the story modules and the files beside them lie. */

export const fileAddress = (name: string): string => new URL(name, import.meta.url).href

/** Links a style sheet of this folder once, under the id that tells it from those of older releases. */
export function linkSheet(id: string, name: string): HTMLLinkElement {
  const address = fileAddress(name)
  const link = (document.getElementById(id) as HTMLLinkElement | null) ?? document.createElement('link')
  if (link.href === address) return link
  Object.assign(link, { id, rel: 'stylesheet', href: address })
  document.head.append(link)
  return link
}
