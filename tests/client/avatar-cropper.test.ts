/** Cutting a face out of a picture. */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import '../../src/styles.css'
import '../../src/later.css'
import '../../site/page/modules/profile-avatar-cropper.ts'
import type { AvatarCropper } from '../../src/account/profile-picture.ts'
import { pageGlobal } from '../../src/core/page.ts'

/** Three squares side by side: red, lime, blue. */
async function flag(): Promise<File> {
  const canvas = new OffscreenCanvas(300, 100)
  const drawing = canvas.getContext('2d')!
  for (const [index, colour] of ['red', 'lime', 'blue'].entries()) {
    drawing.fillStyle = colour
    drawing.fillRect(index * 100, 0, 100, 100)
  }
  return new File([await canvas.convertToBlob()], 'flag.png', { type: 'image/png' })
}

async function middleOf(blob: Blob): Promise<string> {
  const picture = await createImageBitmap(blob)
  const drawing = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!
  drawing.drawImage(picture, 0, 0)
  const colours = drawing.getImageData(picture.width / 2, picture.height / 2, 1, 1).data
  return ['red', 'lime', 'blue'][colours.slice(0, 3).findIndex((strength) => strength > 200)] ?? 'mixed'
}

const crop = (file: File) => pageGlobal<AvatarCropper>('KVDProfileAvatarCropper')!.crop(file)
const dialog = () => document.querySelector<HTMLDialogElement>('.avatarCropper[open]')!
const press = (name: string) =>
  [...dialog().querySelectorAll('button')].find((one) => one.textContent === name)!.click()

test('the middle is cut out unless the picture is moved, by hand or by keys', async () => {
  const moves: Record<string, () => Promise<void> | void> = {
    lime: () => {},
    red() {
      const canvas = dialog().querySelector('canvas')!
      const { left, width, top } = canvas.getBoundingClientRect()
      vi.spyOn(canvas, 'setPointerCapture').mockImplementation(() => {})
      const point = (type: string, clientX: number) =>
        canvas.dispatchEvent(new PointerEvent(type, { pointerId: 1, clientX, clientY: top + 50 }))
      point('pointerdown', left)
      // Much further than the picture goes.
      point('pointermove', left + width * 3)
      point('pointerup', left + width * 3)
    },
    blue: () => userEvent.keyboard('{ArrowRight>30/}'),
  }
  for (const [colour, move] of Object.entries(moves)) {
    const cutting = crop(await flag())
    await vi.waitFor(() => expect(dialog()).not.toBeNull())
    await move()
    press('Kész')
    const { blob, name } = (await cutting)!
    expect([await middleOf(blob!), blob!.type, name]).toEqual([colour, 'image/jpeg', 'avatar.jpg'])
  }
})

test('nothing comes of giving up, and a failure of what is no picture', async () => {
  const cutting = crop(await flag())
  await vi.waitFor(() => expect(dialog()).not.toBeNull())
  press('Mégse')
  expect(await cutting).toBeNull()
  await expect(crop(new File(['szöveg'], 'levél.txt'))).rejects.toThrow()
  expect(document.querySelector('.avatarCropper')).toBeNull()
})
