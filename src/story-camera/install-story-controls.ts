/**
 * Joins the camera and the story editor that the Android app brings along to the chat page. Dialogs are found as they
 * open: by the time the observers tell, whoever opened one has finished with it.
 */
import { build, html } from '../core/text.ts'
import { addEffectCaption } from './camera/effect-caption.ts'
import { cameraImportMap } from './import-map.ts'
import type { attachStoryStudio } from './studio/story-studio-186.ts'

export function installStoryControls(styles: string): void {
  if (window.top !== window) return
  // The map doesn't wait for the document as `listen` does: it has to be there before a module
  // asks for an address that it redirects.
  whenHeadIsThere(() => document.head.append(importMap()))
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', () => listen(styles))
  else listen(styles)
}

function whenHeadIsThere(add: () => void): void {
  if (document.head) return add()
  const observer = new MutationObserver(() => {
    if (!document.head) return
    // Stops before adding, since `add` changes the watched tree itself.
    observer.disconnect()
    add()
  })
  observer.observe(document, { childList: true, subtree: true })
}

function importMap(): HTMLScriptElement {
  const script = document.createElement('script')
  script.type = 'importmap'
  script.textContent = cameraImportMap
  return script
}

function listen(styles: string): void {
  // The release functions of camera dialogs, by dialog. Both collections are weak, so that they
  // keep no removed element alive.
  const captions = new WeakMap<Node, () => void>()
  const panels = new WeakSet<Element>()

  const attachOpen = (root: Element) => root.querySelectorAll('dialog[open]').forEach(attach)
  attachOpen(document.body)
  watchPanel()
  observeChildren(document.body, (added, removed) => {
    // Removals go first: a dialog that was moved within the body is in both lists, and in the
    // other order its new caption would be released at once.
    for (const node of removed) {
      captions.get(node)?.()
      captions.delete(node)
    }
    added.forEach(attach)
    watchPanel()
  })

  /** The page may bring a new panel. */
  function watchPanel(): void {
    const panel = document.getElementById('kvdPelorixPanel')
    // Runs at every change of the body's children, but a panel gets one observer. A new element
    // with the same id counts as another panel.
    if (!panel || panels.has(panel)) return
    panels.add(panel)
    observeChildren(panel, (added) => added.forEach(attach))
    // The observer tells only of later additions; dialogs that are already open in the panel are
    // picked up here.
    attachOpen(panel)
  }

  function attach(node: Node): void {
    if (!(node instanceof HTMLDialogElement)) return
    // The composer needs the studio now and leaves here; the other two dialogs get the styles and
    // load the studio ahead.
    if (node.matches('.kvdChatStoryComposer')) return void attachStudio(node)
    if (node.matches('.kvdChatStoryCreator')) addAlbumBar(node)
    else if (node.matches('.kvd-story-camera')) {
      const release = addEffectCaption(node)
      if (release) captions.set(node, release)
    } else return
    addStyles(styles)
    // A story is about to be made.
    loadStudio().catch(() => {})
  }
}

function observeChildren(parent: Element, follow: (added: Node[], removed: Node[]) => void): void {
  const observer = new MutationObserver((changes) =>
    follow(
      changes.flatMap(({ addedNodes }) => [...addedNodes]),
      changes.flatMap(({ removedNodes }) => [...removedNodes]),
    ),
  )
  // Without `subtree` only direct children are reported, which is why the panel needs an observer
  // besides the body's.
  observer.observe(parent, { childList: true })
}

/** The app runs this script from an address of its own, which says nothing about the site. */
const loadStudio = (): Promise<{ attachStoryStudio: typeof attachStoryStudio }> =>
  import(new URL('/assets/modules/story-camera-v1/story-studio-186.js', location.origin).href)

async function attachStudio(dialog: HTMLDialogElement): Promise<void> {
  try {
    const studio = await loadStudio()
    studio.attachStoryStudio(dialog)
  } catch (failure) {
    console.error('Történetszerkesztő', failure)
  }
}

function addAlbumBar(dialog: HTMLDialogElement): void {
  const gallery = dialog.querySelector('.kvdChatStoryOutroGallery')
  const choose = gallery?.querySelector<HTMLElement>('.kvdChatStoryOutroChoose')
  // The same dialog can be attached more than once, for instance when it is put in again; a bar
  // that is there already ends it.
  if (!gallery || !choose || dialog.querySelector('.kvdStoryAlbumBar')) return
  const bar = build(html`
    <div class="kvdStoryAlbumBar"><button type="button" aria-label="Galéria és albumok">Galéria</button></div>
  `)
  // The new button only passes its click on, so the page's own chooser does the work.
  bar.firstElementChild!.addEventListener('click', () => choose.click())
  gallery.before(bar)
  dialog.dataset.storyGallery = ''
}

const styleId = 'kvdStoryControlsStyle'

function addStyles(text: string): void {
  if (document.getElementById(styleId)) return
  const style = document.createElement('style')
  style.id = styleId
  style.textContent = text
  document.head.append(style)
}
