/** Files of messages: only members who have the message get its file, asked anew at each request. */
import { existsSync, rmSync } from 'node:fs'
import { extname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { costlyPicture, isPictureType } from '../../../src/core/model/message-kinds.ts'
import { contentChanged, memberIdsOf } from '../conversations/conversation-access.ts'
import { stillThere } from '../conversations/message-access.ts'
import { stillAddress, uploadAddress } from '../conversations/message-records.ts'
import { oneLine } from '../conversations/message-text.ts'
import { forgetCameraNotes } from '../files/camera-notes.ts'
import { fileTypeOf, honestName } from '../files/file-types.ts'
import type { Row } from '../ground/database.ts'
import { text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import { guarded, reportFailure } from '../ground/report.ts'
import type { Site } from '../ground/site.ts'
import { type Request, StoredFile, type Subject } from '../ground/subject.ts'
import { pictureAddress } from '../outside/link-preview.ts'

export const uploads: Subject = {
  migrations: [
    // What members had stored before new files were freed of their cameras' notes.
    'CREATE TABLE files_with_notes (file TEXT PRIMARY KEY) WITHOUT ROWID',
    `INSERT INTO files_with_notes SELECT DISTINCT file FROM messages WHERE file <> ''`,
    // What pages show by themselves, and was stored before anybody asked what that costs them: pictures, faces, and what
    // films and links look like.
    `INSERT OR IGNORE INTO files_with_notes SELECT file FROM messages WHERE file <> '' AND file_mime LIKE 'image/%'
     UNION SELECT avatar FROM members WHERE avatar <> ''
     UNION SELECT file || '.jpg' FROM messages WHERE file <> '' AND file_mime LIKE 'video/%'
     UNION SELECT replace(link_image, '${pictureAddress}', '') FROM messages WHERE link_image LIKE '${pictureAddress}%'`,
    'ALTER TABLE files_with_notes RENAME TO files_to_look_at',
  ],

  reads: {
    /** Opened as a page by the app: whatever happens, the answer is never one. */
    download_upload(site, request) {
      const name = text(request.fields, 'file')
      if (!/^msg_\w+\.[a-z\d]{1,12}$/i.test(name)) throw new Refusal('bad_request')
      const message = messageWithFile(site, request, name)
      const shownName = oneLine(text(request.fields, 'name'), 200) || message.file_name
      return new StoredFile(site.settings.uploadFolder, name, asDownload(message, shownName))
    },
  },

  files: {
    [uploadAddress](site, request, name) {
      const message = messageWithFile(site, request, name)
      // Pages show a link to a picture of this site as that picture, which must not bring back what is a mere file. What
      // a photo is asked for passes the service worker: that leaves nothing but this to tell it by.
      const isToBeShown = request.header('Accept').startsWith('image/')
      if (isToBeShown && !isPictureType(message.file_mime)) throw new Refusal('forbidden')
      const asItIs = { 'Content-Type': message.file_mime, ...neverChanges }
      const headers = playsInPage(message) ? asItIs : asDownload(message, message.file_name)
      return new StoredFile(site.settings.uploadFolder, name, headers)
    },

    [stillAddress](site, request, name) {
      messageWithFile(site, request, name.replace(/\.jpg$/, ''))
      return new StoredFile(site.settings.thumbFolder, name, { 'Content-Type': 'image/jpeg', ...neverChanges })
    },
  },

  start(site) {
    lookAgain(site).catch((failure) => reportFailure('stored files', failure))
  },
}

/** A large one keeps the disk busy for a moment: the others come when everybody has had their turn. */
const betweenFilesMs = 100
const filesAtOnce = 50

/** What is asked of new files holds for old ones, too. */
async function lookAgain(site: Site): Promise<void> {
  const { db, settings } = site
  const { uploadFolder, avatarFolder, thumbFolder, previewFolder } = settings
  for (;;) {
    const files = db.all('SELECT file FROM files_to_look_at LIMIT ?', filesAtOnce).map(({ file }) => file)
    if (!files.length) return
    for (const file of files) {
      await wait(betweenFilesMs, undefined, { ref: false })
      const folder = [uploadFolder, avatarFolder, thumbFolder, previewFolder].find((one) => existsSync(join(one, file)))
      if (!folder) continue
      const path = join(folder, file)
      guarded('stored files', () => {
        forgetCameraNotes(path)
        if (fileTypeOf({ path, name: '', mime: '' })?.mime !== costlyPicture) return
        showNoMore(site, file)
        if (folder !== uploadFolder) rmSync(path)
      })()
    }
    db.run('DELETE FROM files_to_look_at WHERE file IN (SELECT value FROM json_each(?))', JSON.stringify(files))
  }
}

/** Messages keep their picture as a file; a face gives way to the first letter of the name, all else to a sign. */
function showNoMore({ db, hub }: Site, file: string): void {
  db.write(() => {
    if (db.run(`UPDATE members SET avatar = '' WHERE avatar = ?`, file).changes) hub.announceToAll()
    for (const { id, conversation_id: cid } of db.all(
      `SELECT id, conversation_id FROM messages WHERE file = ? AND file <> ''`,
      file,
    )) {
      db.run('UPDATE messages SET file_mime = ? WHERE id = ?', costlyPicture, id)
      contentChanged({ db }, cid)
      hub.announce({ kind: 'message_edit', cid, mid: id }, memberIdsOf(db, cid))
    }
  })
}

/** A file keeps its name for good, and the name its file. */
const neverChanges = { 'Cache-Control': 'private, max-age=2592000, immutable' }

function messageWithFile({ db }: Site, { caller }: Request, file: string): Row {
  const message = db.get(
    `SELECT m.* FROM messages m
     JOIN participants me ON me.conversation_id = m.conversation_id AND me.member_id = ?
     WHERE m.file = ? AND m.file <> '' AND m.id > me.cleared_last_id AND ${stillThere}`,
    caller.id,
    file,
    caller.id,
  )
  if (!message) throw new Refusal('forbidden')
  return message
}

/** Vector pictures may hold scripts: in a page of their own these would run with the member's rights. */
const playsInPage = ({ file_mime: mime }: Row): boolean => /^(image|audio|video)\//.test(mime) && !mime.includes('svg')

/** The browser must not keep it: a page that wants to show it would get it from there, and nobody would be asked. */
export const asDownload = ({ file, file_mime: mime }: Row, name: string): Record<string, string> => ({
  'Content-Type': mime || 'application/octet-stream',
  'Content-Disposition': `attachment; filename*=UTF-8''${encodeName(honestName(name, { extension: extname(file).slice(1), mime }))}`,
  'Content-Security-Policy': `default-src 'none'; sandbox`,
  'Cache-Control': 'no-store',
})

/** These stand for something else in the header, though addresses may hold them. */
const encodeName = (name: string): string =>
  encodeURIComponent(name).replace(/['()*]/g, (letter) => `%${letter.charCodeAt(0).toString(16).toUpperCase()}`)
