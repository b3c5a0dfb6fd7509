/** Where the story modules and the files beside them lie. */

export const fileAddress = (name: string): string => new URL(name, import.meta.url).href

/**
 * Links a style sheet of this folder once, under the id that tells it from those of older releases. It settles when the
 * sheet is there, or won't come: modules that show something wait for it while they load, so that nobody sees it bare.
 */
export async function linkSheet(id: string, name: string): Promise<void> {
  const address = fileAddress(name)
  const link = (document.getElementById(id) as HTMLLinkElement | null) ?? document.createElement('link')
  if (link.href === address && link.sheet) return
  Object.assign(link, { id, rel: 'stylesheet', href: address })
  await new Promise((settle) => {
    link.addEventListener('load', settle)
    link.addEventListener('error', settle)
    document.head.append(link)
  })
}
