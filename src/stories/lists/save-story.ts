/** Saves a new story, or whom one is for: on the server, or on this device where the server knows no stories. */
import { kvdQxMaybeCompressImageFile } from '../../composer/media/image-runtime.ts'
import { wait } from '../../core/clock.ts'
import { kvdQxNativeAndroidRuntimeV800 } from '../../core/device/android-app.ts'
import { guardAsync } from '../../core/guard.ts'
import { largestFile } from '../../core/largest-file.ts'
import { same } from '../../core/names.ts'
import { qxPageVisible } from '../../core/page.ts'
import { fileUnread } from '../../core/wire/api-failures.ts'
import { api, apiForm } from '../../core/wire/transport.ts'
import { isCurrent, kvdChatStoryLoadLocal, kvdChatStoryRefresh, takeStoredStory } from './story-lists.ts'
import { kvdChatStory, kvdChatStoryOwner, kvdChatStoryServerItem } from './story-model.ts'
import type { ComposedStory, DeviceStory, PickedStoryMedia, Story } from './story-model.ts'

/** The upload shows for so long at least: shorter, it would only flicker. */
const shownMs = 780
const newsMs = 6000

export const tooLarge = `Ez a fájl túl nagy: egy történet legfeljebb ${largestFile} lehet.`

const unreadable = 'A fájl nem olvasható. Válaszd ki újra a galériából.'

/** By the codes of the server and the names of the device's failures. */
const reasons: Partial<Record<string, string>> = {
  invalid_audience_members: 'A kijelölt tagok közül valaki már nem választható. Ellenőrizd a kijelölést.',
  file_too_big: tooLarge,
  too_big: tooLarge,
  server_upload_limit: 'Ez a fájl túl nagy a szervernek. Válassz kisebbet.',
  too_many_stories: 'Ma már nem oszthatsz meg több történetet. Törölj egyet, vagy várj holnapig.',
  too_many_layers: 'A mai történeteiden már túl sok a felirat. Törölj néhányat, vagy várj holnapig.',
  disk_full: 'A szerveren most nincs hely új történetnek. Próbáld újra később.',
  bad_type: 'Ezt a fájltípust sok böngésző nem mutatja. Válassz JPEG vagy PNG képet, MP4 vagy WebM videót.',
  QuotaExceededError: 'Nincs elég szabad tárhely a történet mentéséhez.',
  NotReadableError: unreadable,
  [fileUnread]: unreadable,
}

/**
 * `editing`: an existing story gets another audience. `server` is the mode that the member saw. Answers whether it is
 * saved; `kvdChatStory.status` says what came of it, and stays empty when the reason for a failure is unknown.
 */
export async function kvdChatStorySave(
  record: ComposedStory | Story,
  editing: boolean,
  server: boolean,
): Promise<boolean> {
  const { owner } = record
  if (kvdChatStory.saving || !isCurrent(owner, server)) return false
  kvdChatStory.saving = true
  kvdChatStory.status = ''
  const shown = editing ? undefined : showUpload()
  const save = server ? saveOnServer : saveOnDevice
  const saved = await guardAsync(() => save(record, editing).catch((failure) => explain(owner, failure)), false)
  if (saved) {
    if (isOwners(owner) && qxPageVisible()) await shown
    sayInPassing(owner, savedText(editing, server))
  }
  kvdChatStory.uploadingOwner = ''
  kvdChatStory.saving = false
  kvdChatStoryRefresh()
  return saved
}

function showUpload(): Promise<void> {
  kvdChatStory.uploadingOwner = kvdChatStoryOwner()
  kvdChatStoryRefresh()
  return wait(shownMs)
}

const isOwners = (owner: string): boolean => same(owner, kvdChatStoryOwner())

function say(owner: string, text: string): void {
  if (isOwners(owner)) kvdChatStory.status = text
}

/** Good news is no news for long; what went wrong stays until the next attempt. */
export function sayInPassing(owner: string, text: string): void {
  say(owner, text)
  setTimeout(() => {
    if (kvdChatStory.status !== text) return
    kvdChatStory.status = ''
    kvdChatStoryRefresh()
  }, newsMs)
}

function explain(owner: string, failure: Error): false {
  const reason = reasons[failure.name]
  if (!reason) throw failure
  say(owner, reason)
  return false
}

function savedText(editing: boolean, server: boolean): string {
  if (editing) return 'A láthatóság mentve.'
  return server ? 'Megosztva a történetedben.' : 'A történet mentve.'
}

async function saveOnServer(record: ComposedStory | Story, editing: boolean): Promise<boolean> {
  const { id, owner, audience, members } = record
  const form = editing ? undefined : await formOf(record as ComposedStory)
  if (!isCurrent(owner, true)) return false
  const { ok, story, err } = form
    ? await apiForm<{ story: unknown }>('story_create', form)
    : await api<{ story: unknown }>('story_set_audience', { id, audience, members })
  if (!ok) {
    say(owner, reasons[err ?? ''] ?? '')
    return false
  }
  const isTheirs = kvdChatStoryServerItem(story) && same(story.owner, owner) && (!editing || story.id === id)
  if (!isTheirs || !isCurrent(owner, true)) return false
  takeStoredStory(story, !editing)
  return true
}

/** The studio exchanges the file in this form for the edited one: it knows it by size and type. */
async function formOf(record: ComposedStory): Promise<FormData> {
  const { id, name, audience, members, overlays } = record
  const file = await sentFile(record)
  const form = new FormData()
  form.append('file', file, name || 'tortenet')
  const poster = await record.thumbnail
  if (poster && poster.type === 'image/jpeg' && poster.size) form.append('poster', poster, 'boritokep.jpg')
  form.append('audience', audience)
  form.append('members', JSON.stringify(members))
  if (overlays?.length) form.append('overlays', JSON.stringify(overlays))
  // However often it is sent, it stays one story.
  form.append('client_nonce', id)
  return form
}

/** In the phone app the studio has to find the file that it knows. */
const sentFile = (story: ComposedStory): Blob | Promise<Blob> =>
  story.kind !== 'image' || kvdQxNativeAndroidRuntimeV800() ? story.file : photoAsSent(story)

/** As large as those in messages, and of a kind that everybody can see. */
export const photoAsSent = ({ file, name }: PickedStoryMedia): Promise<Blob> =>
  kvdQxMaybeCompressImageFile(new File([file], name, { type: file.type }))

async function saveOnDevice(given: ComposedStory | Story, editing: boolean): Promise<boolean> {
  const record = given as ComposedStory
  const { id, owner, kind, name, audience, members, overlays } = record
  const story: DeviceStory = {
    id,
    owner,
    kind,
    createdAt: (editing && record.createdAt) || Date.now(),
    file: await lastingFile(record, editing),
    thumbnail: (await record.thumbnail) ?? null,
    name,
    audience,
    members,
    overlays: overlays ?? [],
  }
  await kvdChatStoryLoadLocal(owner, 'put', story)
  return true
}

/** A picked picture may be gone from the gallery tomorrow, so its bytes are taken now. */
async function lastingFile({ kind, file }: ComposedStory, editing: boolean): Promise<Blob> {
  const isNewImage = kind === 'image' && !editing
  const lasting = isNewImage ? new Blob([await file.arrayBuffer()], { type: file.type }) : file
  if (!lasting.size || lasting.size !== file.size) throw new DOMException('The file reads short', 'NotReadableError')
  return lasting
}
