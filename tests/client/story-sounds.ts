/** The panel in which a member mixes a story's sounds, and their hands on it. */
import { afterEach, beforeEach, vi } from 'vitest'
import { page, userEvent, type Locator } from 'vitest/browser'
import { openSoundMixer, type SoundMixerOptions } from '../../src/story-camera/sound/story-mix-186.ts'
import { surfaceOf } from './story-media.ts'

export let dialog: HTMLDialogElement
export let mixer: ReturnType<typeof openSoundMixer> | undefined
export const onDone = vi.fn<SoundMixerOptions['onDone']>()
export const onCancel = vi.fn()

/** For the top of a test file. */
export function useSoundPanel(): void {
  beforeEach(async () => {
    localStorage.clear()
    document.body.innerHTML = '<dialog><button>Hangerő</button></dialog>'
    dialog = document.querySelector('dialog')!
    dialog.showModal()
    // The page may only make sound after a press.
    await userEvent.click(dialog.querySelector('button')!)
  })
  afterEach(() => {
    mixer?.close()
    vi.restoreAllMocks()
    onDone.mockReset()
    onCancel.mockReset()
  })
}

export function openPanel(options: Partial<SoundMixerOptions> = {}): void {
  const media = surfaceOf(90, 160, '#00aa00')
  mixer = openSoundMixer({ dialog, media, owner: 'Anna', value: {}, openMusic: false, onDone, onCancel, ...options })
}

export const button = (name: string): Locator => page.getByRole('button', { name, exact: true })
export const slider = (name: string): Locator => page.getByRole('slider', { name })
export const status = (): string | undefined => dialog.querySelector('.mx-status')?.textContent
