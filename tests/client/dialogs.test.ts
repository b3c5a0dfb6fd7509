import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { installDialogs, kvdAlert, kvdConfirm, kvdPrompt, onDialogOpening } from '../../src/core/layers/dialogs.ts'
import { $, page, pageGlobal } from '../../src/core/page.ts'
import { startPage } from './fixtures.ts'

const overlay = (): HTMLElement => $('kvdPelorixDialogOverlay')!
const part = (name: string): HTMLElement => overlay().querySelector<HTMLElement>(`.kvdPelorixDialog${name}`)!

/** Presses a key where the focus is, once the dialog has taken it. */
async function press(key: string, on?: string): Promise<void> {
  await vi.waitFor(() => expect(overlay().contains(document.activeElement)).toBe(true))
  if (on) part(on).focus()
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
}

beforeEach(() => startPage())

test('each way of answering gives its answer', async () => {
  const click = (name: string) => async () => part(name).click()
  const backdrop = async () => overlay().click()
  const ask = { alert: () => kvdAlert('?'), confirm: () => kvdConfirm('?'), prompt: () => kvdPrompt('?', 'szöveg') }
  const cases: [kind: keyof typeof ask, how: () => Promise<void>, answer: unknown][] = [
    ['alert', click('Ok'), true],
    ['alert', () => press('Escape'), true],
    ['confirm', click('Ok'), true],
    ['confirm', click('Cancel'), false],
    ['confirm', backdrop, false],
    ['confirm', () => press('Escape'), false],
    ['confirm', () => press('Enter'), true],
    ['confirm', () => press('Enter', 'Cancel'), false],
    ['confirm', () => press('Tab').then(() => press('Enter')), false],
    ['prompt', click('Ok'), 'szöveg'],
    ['prompt', click('Cancel'), null],
    ['prompt', backdrop, null],
    ['prompt', () => press('Enter'), 'szöveg'],
    ['prompt', () => press('Enter', 'Cancel'), null],
  ]
  for (const [kind, how, answer] of cases) {
    const asked = ask[kind]()
    await how()
    expect(await asked, `${kind}: ${how}`).toBe(answer)
    expect(document.querySelector('.kvdPelorixDialogOpen, .kvdPelorixDialogTopV451')).toBeNull()
  }
  await vi.waitFor(() => expect(overlay().hidden).toBe(true))
})

test('a finger that lay there before answers nothing when it is lifted', async () => {
  const asked = kvdConfirm('?')
  const click = () => part('Ok').dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  click()
  expect(document.body.classList.contains('kvdPelorixDialogOpen')).toBe(true)
  part('Ok').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  click()
  expect(await asked).toBe(true)
})

test('who types a message when it opens has not answered it with the next space', async () => {
  const asked = kvdConfirm('?')
  await vi.waitFor(() => expect(document.activeElement).toBe(part('Ok')))
  await userEvent.keyboard('most {Enter}')
  expect(document.body.classList.contains('kvdPelorixDialogOpen')).toBe(true)
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 1000)
  await userEvent.keyboard(' ')
  expect(await asked).toBe(true)
  clock.mockRestore()
})

test('a newer dialog answers the older with null and stays, also on a backdrop press', async () => {
  const closeMenu = vi.fn()
  onDialogOpening(closeMenu)
  installDialogs()
  const question = kvdConfirm('Töröljük?')
  window.alert('Első\nmásodik <b>sor</b>')
  expect(await question).toBeNull()
  expect(part('Body').textContent).toBe('Első\nmásodik <b>sor</b>')
  expect(closeMenu).toHaveBeenCalledTimes(2)
  overlay().click()
  expect(document.body.classList.contains('kvdPelorixDialogOpen')).toBe(true)
  part('Ok').click()
  expect(document.body.classList.contains('kvdPelorixDialogOpen')).toBe(false)
  expect(pageGlobal('kvdAlert')).toBe(kvdAlert)
})

test('a prompt is ready to be typed over, above a keyboard that nobody reports', async () => {
  const asked = kvdPrompt('Név?', 'Régi név')
  const input = part('Input') as HTMLInputElement
  await vi.waitFor(() => expect(document.activeElement).toBe(input))
  expect(input.value.slice(input.selectionStart!, input.selectionEnd!)).toBe('Régi név')
  expect(input.maxLength).toBe(120)
  const lift = Math.min(320, Math.max(180, Math.round(0.34 * innerHeight)))
  await vi.waitFor(() => expect(overlay().style.getPropertyValue('--kvd-dialog-keyboard-lift')).toBe(`${lift}px`))
  input.value = ''
  part('Ok').click()
  expect(await asked).toBe('')

  const next = kvdAlert('Kész')
  expect(overlay().style.getPropertyValue('--kvd-dialog-keyboard-lift')).toBe('0px')
  part('Ok').click()
  await next
})

test('who was writing goes on writing', async () => {
  page.panel.classList.remove('home-mode')
  page.inp!.focus()
  const told = kvdAlert('Nem ment el.')
  await press('Enter')
  await told
  expect(document.activeElement).toBe(page.inp)
})

test('the held key that raised a question does not answer it', async () => {
  const asked = kvdConfirm('Töröljük?')
  await vi.waitFor(() => expect(document.activeElement).toBe(part('Ok')))
  const held = new KeyboardEvent('keydown', { key: 'Enter', repeat: true, bubbles: true, cancelable: true })
  expect(part('Ok').dispatchEvent(held)).toBe(false)
  part('Cancel').click()
  expect(await asked).toBe(false)
})

test('a dialog over a native one can be seen and answered, and outlives it', async () => {
  document.body.insertAdjacentHTML('beforeend', '<dialog><button>Történet</button></dialog>')
  const story = document.querySelector('dialog')!
  const pressed = vi.fn()
  story.addEventListener('click', pressed)
  story.showModal()

  const warned = kvdAlert('Nincs hálózat')
  const { x, y } = part('Ok').getBoundingClientRect()
  expect(document.elementFromPoint(x + 1, y + 1)).toBe(part('Ok'))
  part('Ok').click()
  expect(await warned).toBe(true)
  expect(pressed).not.toHaveBeenCalled()
  expect(overlay().parentElement).toBe(document.body)

  const refused = kvdConfirm('Törlöd?')
  await userEvent.keyboard('{Escape}')
  expect(await refused).toBe(false)
  expect(story.open).toBe(true)

  const asked = kvdConfirm('Mented?')
  story.close()
  await vi.waitFor(() => expect(overlay().parentElement).toBe(document.body))
  part('Ok').click()
  expect(await asked).toBe(true)
})

/** The browser's own way back, as from a phone's key: the page hears of no Escape. */
async function pressBack(): Promise<void> {
  const rename = (key: KeyboardEvent) => Object.defineProperty(key, 'key', { value: 'BrowserBack' })
  addEventListener('keydown', rename, { capture: true, once: true })
  await userEvent.keyboard('{Escape}')
}

/** It can be seen, and has the keys. */
function isOnTop(): boolean {
  const { x, y } = part('Ok').getBoundingClientRect()
  return [document.elementFromPoint(x + 1, y + 1), document.activeElement].every((one) => one === part('Ok'))
}

test('it stays above native ones that open and close by themselves, with keys and Back', async () => {
  document.body.insertAdjacentHTML('beforeend', '<dialog><input></dialog><dialog><input></dialog>')
  const [story, composer] = document.querySelectorAll('dialog')
  await userEvent.click(document.body)
  story!.showModal()
  let told = kvdAlert('SOS')
  await vi.waitFor(() => expect(isOnTop()).toBe(true))
  composer!.showModal()
  await vi.waitFor(() => expect(isOnTop()).toBe(true))
  await pressBack()
  expect([await told, composer!.open]).toEqual([true, true])
  expect(document.activeElement, 'what lay below goes on with the keys').toBe(composer!.querySelector('input'))

  await userEvent.click(composer!)
  told = kvdAlert('SOS')
  for (const gone of [composer!, story!]) {
    gone.close()
    gone.remove()
    await vi.waitFor(() => expect(isOnTop()).toBe(true))
  }
  await userEvent.keyboard('{Escape}')
  expect(await told).toBe(true)
})

test('a film over the whole screen makes room for it', async () => {
  document.body.insertAdjacentHTML('beforeend', '<video controls></video>')
  const film = document.querySelector<HTMLVideoElement>('body > video')!
  document.body.addEventListener('click', () => void film.requestFullscreen(), { once: true })
  await userEvent.click(document.body)
  await vi.waitFor(() => expect(document.fullscreenElement).toBe(film))
  const told = kvdAlert('SOS')
  await vi.waitFor(() => expect(isOnTop()).toBe(true))
  await userEvent.keyboard('{Enter}')
  expect(await told).toBe(true)
})
