/** The people whom a story's text can name, and how they get into it. */
import { build, html } from '../../core/text.ts'
import type { StoryPerson } from '../story-layer.ts'

type Named = Omit<StoryPerson, 'name'>

const lower = (text: string): string => text.toLocaleLowerCase('hu')

/** Whom a story can name, from the composer's own list, which is filled only when it opens. */
export function peopleFrom(dialog: HTMLDialogElement): StoryPerson[] {
  const toggle = dialog.querySelector<HTMLElement>('.kvdStoryTextMention')
  const tiles = () => [...dialog.querySelectorAll('.kvdStoryMentionPerson')]
  if (!toggle) return []
  if (!tiles().length) toggle.click()
  if (!tiles().length && toggle.ariaExpanded !== 'true') toggle.click()
  if (toggle.ariaExpanded === 'true') toggle.click()
  return tiles().flatMap((tile) => {
    const name = tile.querySelector('.kvdStoryMentionName')?.textContent?.trim()
    const picture = tile.querySelector('img')
    return name ? [{ name, label: name, avatar: picture?.currentSrc || picture?.getAttribute('src') || '' }] : []
  })
}

/** Everybody once, by name. */
export function roster(people: readonly (string | Partial<StoryPerson>)[]): Named[] {
  const known = new Map<string, Named>()
  for (const person of people) {
    const { label, name, avatar = '' } = typeof person === 'string' ? { label: person } : person
    const shown = (label || name || '').trim()
    if (shown) known.set(lower(shown), { label: shown, avatar })
  }
  return [...known.values()].sort((one, other) => one.label.localeCompare(other.label, 'hu'))
}

/** What is written after the "@" before the caret; null when nobody is being named. */
export function mentionBeforeCaret({ value, selectionStart, selectionEnd }: HTMLTextAreaElement): string | null {
  if (selectionStart !== selectionEnd) return null
  return /(?:^|\s)@([\p{L}\p{M}\p{N}._-]*)$/u.exec(value.slice(0, selectionStart))?.[1] ?? null
}

export const matching = (people: readonly Named[], run: string | null): Named[] =>
  people.filter(({ label }) => lower(label).includes(lower(run ?? '')))

/** Nothing is inserted when the text would get too long. */
export function insertMention(input: HTMLTextAreaElement, label: string): void {
  const { value, selectionStart, selectionEnd, maxLength } = input
  const run = mentionBeforeCaret(input)
  const start = run === null ? selectionStart : selectionStart - run.length - 1
  const space = /[\p{L}\p{M}\p{N}]$/u.test(value.slice(0, start)) ? ' ' : ''
  const words = `${space}@${label} `
  if (value.length - (selectionEnd - start) + words.length > maxLength) return
  input.setRangeText(words, start, selectionEnd, 'end')
}

const isPicture = (address: string): boolean => /^(https?:\/\/|\/(?!\/)|data:image\/)/i.test(address)

export function personTile({ label, avatar }: Named, choose: () => void): HTMLElement {
  const tile = build(html`
    <button type="button" aria-label="${label}">
      <span class="type-avatar">
        ${[...label][0]!.toLocaleUpperCase('hu')}
        ${isPicture(avatar) && html`<img src="${avatar}" alt="" draggable="false" />`}
      </span>
      <span class="type-name oneLine">${label}</span>
    </button>
  `)
  tile.addEventListener('click', choose)
  return tile
}
