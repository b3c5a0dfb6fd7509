/** The people whom a story's text can name. The phone app's studio reads them from the tiles here. */
import { avatarHtml } from '../../core/model/avatars.ts'
import { displayName, prof } from '../../core/names.ts'
import { build, html, trimmed } from '../../core/text.ts'
import { kvdChatStoryAudiencePeople } from '../audience/audience.ts'
import { kvdChatStoryOnServer } from '../lists/story-model.ts'

interface MentionList {
  /** Shows the button when there is somebody to name, and answers whether there is. */
  offer(): boolean
  close(): void
}

export function mentionList(button: HTMLElement, list: HTMLElement, input: HTMLTextAreaElement): MentionList {
  function show(isOpen: boolean): void {
    button.ariaExpanded = String(isOpen)
    list.hidden = !isOpen
  }

  function toggle(): void {
    const opens = button.ariaExpanded !== 'true'
    if (opens) list.replaceChildren(...people().map((person) => tile(person, mention)))
    show(opens)
    list.scrollTo(0, 0)
    input.focus({ preventScroll: true })
  }

  function mention(name: string): void {
    const { selectionStart, selectionEnd, value, maxLength } = input
    const words = `@${name} `
    if (value.length - (selectionEnd - selectionStart) + words.length <= maxLength) {
      input.setRangeText(words, selectionStart, selectionEnd, 'end')
      input.dispatchEvent(new Event('input', { bubbles: true }))
    }
    show(false)
    input.focus({ preventScroll: true })
  }

  button.addEventListener('click', toggle)
  return {
    offer() {
      button.hidden = !kvdChatStoryAudiencePeople(kvdChatStoryOnServer()).length
      return !button.hidden
    },
    close: () => show(false),
  }
}

interface Person {
  account: string
  name: string
}

const byName = new Intl.Collator('hu', { sensitivity: 'base', ignorePunctuation: true, numeric: true })

const people = (): Person[] =>
  kvdChatStoryAudiencePeople(kvdChatStoryOnServer())
    .map((account) => ({ account, name: displayName(account) }))
    .sort(
      (one, other) =>
        byName.compare(one.name.normalize('NFKC'), other.name.normalize('NFKC')) ||
        one.account.localeCompare(other.account),
    )

function tile({ account, name }: Person, choose: (name: string) => void): HTMLElement {
  const picture = trimmed(prof(account)?.avatar)
  const button = build(
    html`<button type="button" class="kvdStoryMentionPerson" aria-label="Megjelölés: ${name}">
      ${avatarHtml(account, 'kvdStoryMentionAvatar', '', true)}<span class="kvdStoryMentionName oneLine">${name}</span>
    </button>`,
  )
  const avatar = button.querySelector<HTMLElement>('.kvdStoryMentionAvatar')!
  avatar.ariaHidden = 'true'
  avatar.removeAttribute('data-kvd-avatar-src')
  if (picture) avatar.append(build(html`<img src="${picture}" alt="" loading="lazy" />`))
  button.addEventListener('click', () => choose(name))
  return button
}
