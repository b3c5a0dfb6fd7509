/** The pictures that members keep to send again and again. Each has their own; what was sent stays when one is removed. */
import { createHash, randomBytes } from 'node:crypto'
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { MessageDraft } from '../conversations/store-message.ts'
import { takeRoom } from '../files/disk-room.ts'
import { fileTypeOf } from '../files/file-types.ts'
import { text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import { type Answer, type Request, StoredFile, type Subject } from '../ground/subject.ts'

const largestBytes = 2 * 1024 * 1024
/** Of one member: the keyboard shows them all. */
const mostKept = 500

export const stickers: Subject = {
  migrations: [
    // The id is the hash of the picture.
    `CREATE TABLE stickers (
      member_id INTEGER NOT NULL REFERENCES members ON DELETE CASCADE,
      id TEXT NOT NULL,
      saved_at INTEGER NOT NULL,
      PRIMARY KEY (member_id, id)
    )`,
  ],

  actions: {
    chat_stickers(site, request) {
      requireScope(request.caller, request.fields, 'scope')
      const action = text(request.fields, 'action')
      if (action === 'save') return save(site, request)
      if (action === 'delete') return remove(site, request)
      throw new Refusal('bad_request')
    },
  },

  reads: {
    chat_stickers: ({ db }, { caller }) => ({
      stickers: db.all('SELECT id FROM stickers WHERE member_id = ? ORDER BY saved_at DESC, id', caller.id),
    }),
    chat_sticker_asset: (site, { caller, fields }) =>
      new StoredFile(site.settings.stickerFolder, ownSticker(site, caller, text(fields, 'id')), {
        'Content-Type': 'image/png',
        'Cache-Control': 'private, max-age=31536000, immutable',
      }),
  },
}

/** The keyboard names whom it was opened for: in another tab somebody else may have signed in since. */
function requireScope(caller: Caller, fields: Request['fields'], name: string): void {
  if (text(fields, name) !== caller.name) throw new Refusal('sticker_account_changed')
}

const fileOf = (memberId: number, id: string): string => `${memberId}_${id}.png`

function save({ db, settings }: Site, { caller, files: [file] }: Request): Answer {
  if (!file) throw new Refusal('bad_request')
  if (file.size > largestBytes) throw new Refusal('file_too_big')
  if (fileTypeOf(file)?.mime !== 'image/png') throw new Refusal('bad_type')
  const { kept } = db.get('SELECT count(*) AS kept FROM stickers WHERE member_id = ?', caller.id)!
  if (kept >= mostKept) throw new Refusal('too_many_stickers')
  const id = createHash('sha256').update(readFileSync(file.path)).digest('hex')
  renameSync(file.path, join(settings.stickerFolder, fileOf(caller.id, id)))
  db.run('INSERT OR REPLACE INTO stickers (member_id, id, saved_at) VALUES (?, ?, ?)', caller.id, id, Date.now())
  return { id }
}

function remove({ db, settings }: Site, { caller, fields }: Request): Answer {
  const id = text(fields, 'id')
  const { changes } = db.run('DELETE FROM stickers WHERE member_id = ? AND id = ?', caller.id, id)
  if (changes) rmSync(join(settings.stickerFolder, fileOf(caller.id, id)), { force: true })
  return {}
}

/** Answers the name of its file. */
function ownSticker({ db }: Site, caller: Caller, id: string): string {
  if (!db.get('SELECT 1 FROM stickers WHERE member_id = ? AND id = ?', caller.id, id)) throw new Refusal('not_found')
  return fileOf(caller.id, id)
}

/** The message gets a copy of its own, which lives and goes with it. */
export function sendSticker(site: Site, caller: Caller, fields: Request['fields']): Partial<MessageDraft> {
  requireScope(caller, fields, 'sticker_scope')
  const path = join(site.settings.stickerFolder, ownSticker(site, caller, text(fields, 'sticker_id')))
  const picture = readFileSync(path)
  takeRoom(caller.id, picture.length)
  const file = `sticker_${Date.now()}_${randomBytes(12).toString('hex')}.png`
  writeFileSync(join(site.settings.uploadFolder, file), picture, { mode: 0o600, flush: true })
  // Of those kept by older releases some are costly to show.
  const { mime } = fileTypeOf({ path, name: '', mime: '' })!
  return { file, fileName: 'Matrica.png', fileMime: mime, fileSize: picture.length }
}
