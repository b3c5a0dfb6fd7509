/**
 * A new picture for the member's face: picked, cut out by a module that the page loads only now, and sent. It shows while
 * it is on its way; if the server refuses it, the old one comes back.
 */
import { guard } from '../core/guard.ts'
import { paintOwnAvatar, updateAvatarMenuPreview } from '../core/model/avatars.ts'
import { $, page, pageGlobal } from '../core/page.ts'
import { reasonOf } from '../core/wire/failure-words.ts'
import { reloadState } from '../core/wire/state-refresh.ts'
import { apiForm } from '../core/wire/transport.ts'
import { kvdQxProfileMsg } from './profile-status.ts'

export interface AvatarCropper {
  /** Nothing when the member gives up. */
  crop(file: File): Promise<{ blob?: Blob; name?: string } | null | undefined>
}

const loadTimeoutMs = 8000
const previewLivesMs = 5000

const input = (): HTMLInputElement | null => $('kvdPelorixAvatarInput') as HTMLInputElement | null
const faces = (): HTMLElement[] => [page.profileAvatarTrigger, page.profileModalAvatar].filter((face) => face !== null)

export function installProfilePicture(): void {
  for (const button of [...faces(), $('kvdPelorixProfileAvatarInsideBtn')]) {
    button?.addEventListener('click', kvdQxOpenProfileAvatarPicker)
  }
  input()?.addEventListener('change', () => void usePicked())
}

function kvdQxOpenProfileAvatarPicker(event: Event): void {
  event.preventDefault()
  // One of the faces stands inside the entry that opens the dialog.
  event.stopPropagation()
  const picker = input()
  if (!picker) return kvdQxProfileMsg('err', 'Profilkép feltöltő mező nem található.')
  picker.value = ''
  const isOpen = guard(() => {
    picker.click()
    return true
  })
  if (!isOpen) kvdQxProfileMsg('err', 'Profilkép választás nem indult el.')
}

async function usePicked(): Promise<void> {
  const file = input()?.files?.[0]
  if (!file) return
  try {
    const cropper = await kvdQxEnsureAvatarCropperV843()
    const cut = await cropper.crop(file)
    if (cut) await send(cut.blob ?? file, cut.name || file.name || 'avatar.jpg')
  } catch (failure) {
    console.warn('[KVD avatar crop]', failure)
    kvdQxProfileMsg('err', 'A profilkép körülvágása nem sikerült.')
  }
  // The same file may be picked again.
  input()!.value = ''
}

async function send(picture: Blob, name: string): Promise<void> {
  const preview = URL.createObjectURL(picture)
  showFace(preview)
  const form = new FormData()
  form.append('avatar', picture, name)
  const answer = await apiForm('upload_avatar', form)
  if (answer.ok) {
    await reloadState()
    kvdQxProfileMsg('ok', 'Profilkép frissítve.')
  } else
    kvdQxProfileMsg(
      'err',
      `Profilkép nem ment: ${answer.err === 'fetch_failed' ? 'hálózati vagy szerverhiba.' : reasonOf(answer)}`,
    )
  showFace()
  setTimeout(() => URL.revokeObjectURL(preview), previewLivesMs)
}

/** Without an address: the face that everybody sees. */
function showFace(preview?: string): void {
  page.profileModalAvatar?.classList.toggle('is-uploading', Boolean(preview))
  if (preview) for (const face of faces()) paintOwnAvatar(face, '', preview)
  else {
    // What stands there as painted has been painted over.
    delete page.profileAvatarTrigger?.dataset.kvdAvatarSig
    updateAvatarMenuPreview()
  }
}

const loadGlobal = window as { __kvdProfileAvatarCropperLoadV843?: Promise<AvatarCropper> }
const loaded = (): AvatarCropper | undefined => pageGlobal<AvatarCropper>('KVDProfileAvatarCropper')

/** One load for all who wait for it; after a failed one the next picture tries again. */
async function kvdQxEnsureAvatarCropperV843(): Promise<AvatarCropper> {
  const cropper = loaded()
  if (cropper) return cropper
  const loading = (loadGlobal.__kvdProfileAvatarCropperLoadV843 ??= loadCropper())
  try {
    return await loading
  } catch (failure) {
    delete loadGlobal.__kvdProfileAvatarCropperLoadV843
    throw failure
  }
}

function loadCropper(): Promise<AvatarCropper> {
  return new Promise((resolve, reject) => {
    const fail = (code: string) => () => reject(new Error(code))
    const build = pageGlobal<string>('__kvdPelorixBuild')
    const script = document.createElement('script')
    script.src = `assets/modules/profile-avatar-cropper.js${build ? `?v=${encodeURIComponent(build)}` : ''}`
    script.addEventListener('load', () => {
      const cropper = loaded()
      if (cropper) resolve(cropper)
      else fail('cropper_missing_after_load')()
    })
    script.addEventListener('error', fail('cropper_load_failed'))
    setTimeout(fail('cropper_load_timeout'), loadTimeoutMs)
    document.head.append(script)
  })
}
