/** Views in which a label gets its words. */
import at from '../../../art/icons/at-sign.svg'
import calendar from '../../../art/icons/calendar.svg'
import hash from '../../../art/icons/hashtag.svg'
import type from '../../../art/icons/letters.svg'
import pin from '../../../art/icons/map-pin.svg'
import { build, html } from '../../core/text.ts'
import { badge } from './sticker-art.ts'
import type { PickerView } from './sticker-view.ts'

const forms = {
  location: { title: 'Helyszín', hint: 'Hely neve', mark: pin, colour: '#4daabd' },
  event: { title: 'Esemény', hint: 'Esemény neve', mark: calendar, colour: '#cf4776' },
  caption: { title: 'Felirat', hint: 'Írj egy rövid feliratot', mark: type, colour: '#a450c1' },
  hashtag: { title: 'Hashtag', hint: 'Címke', mark: hash, colour: '#b65b94' },
}

/**
 * Builds the form in a detail view and redraws the label with every input. What is typed goes
 * through `written` each time, so the preview, the button and the finished label agree on the same
 * cleaned text.
 */
export function openForm({ openDetail, pick }: PickerView, key: keyof typeof forms): void {
  const { title, hint, mark, colour } = forms[key]
  const { body } = openDetail(title)
  const form = build<HTMLFormElement>(html`
    <form class="stickers-form">
      <input maxlength="60" placeholder="${hint}" aria-label="${hint}" enterkeyhint="done" autocomplete="off" />
      <div class="stickers-preview" aria-hidden="true"></div>
      <button class="stickers-add">Hozzáadás</button>
    </form>
  `)
  const input = form.querySelector('input')!
  const add = form.querySelector('button')!
  const preview = form.querySelector('.stickers-preview')!
  // An empty result means that there is nothing to add: it disables the button and stops the
  // submit.
  const written = () => (key === 'hashtag' ? hashtag : oneLine)(input.value)
  const show = () => {
    add.disabled = !written()
    // `badge` needs at least one word, so the title stands in while the field is empty.
    preview.replaceChildren(badge(written() || title, mark, colour).art)
  }
  input.addEventListener('input', show)
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    if (written()) pick(badge(written(), mark, colour))
  })
  body.append(form)
  // Sets the button and the preview for the empty field, before any input event.
  show()
  input.focus({ preventScroll: true })
}

const oneLine = (text: string): string => text.trim().replace(/\s+/g, ' ')

/** One word after one sign; nothing when there is no word. */
function hashtag(text: string): string {
  // Spaces go first, so signs apart from each other are removed too: `# #nyári buli` becomes
  // `##nyáribuli`, then `#nyáribuli`. A lone `#` leaves an empty string, which is returned as it
  // is.
  const word = text.replace(/\s/g, '').replace(/^#+/, '')
  return word && `#${word}`
}

/** The editor's text page does it better, where there is one. */
export function nameSomebody({ openDetail, pick, leave, people, onMention }: PickerView): void {
  if (onMention) return leave(onMention)
  const { body } = openDetail('Megjelölés')
  // People come as plain names or as records. Missing names drop out, and equal ones share a
  // single row in the place of the first.
  const names = new Set(people.map((person) => (typeof person === 'string' ? person : person.name)).filter(Boolean))
  if (!names.size) body.append(build(html`<p class="stickers-status">Nincs megjelölhető ismerős.</p>`))
  for (const name of names) {
    const row = build(html`<button type="button" class="stickers-person">${name}</button>`)
    // The label is drawn only for the name that is chosen.
    row.addEventListener('click', () => pick(badge(`@${name}`, at, '#459f95')))
    body.append(row)
  }
}
