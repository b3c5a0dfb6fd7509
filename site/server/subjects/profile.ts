/** What members say of themselves: shown name, e-mail address, colour and picture. And how they leave for good. */
import { randomBytes } from 'node:crypto'
import { renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { kvdQxNormalizeBubbleColorKey } from '../../../src/appearance/colour-keys.ts'
import { costlyPicture } from '../../../src/core/model/message-kinds.ts'
import { goOnRemoving, isCoreMember, removeMember } from '../accounts/member-removal.ts'
import { oneLine } from '../conversations/message-text.ts'
import { fileTypeOf } from '../files/file-types.ts'
import { sizeOfFile } from '../files/picture-size.ts'
import { flag, has, text } from '../ground/fields.ts'
import { Refusal } from '../ground/refusal.ts'
import type { Caller, Site } from '../ground/site.ts'
import type { Answer, Request, Subject } from '../ground/subject.ts'
import { noteChangeForOthers } from '../members/changes-for-others.ts'
import { allMembers, isReservedFor, nameKey } from '../members/members.ts'
import { lookOf, mixesAlphabets } from '../members/name-look.ts'

const largestPictureBytes = 2 * 1024 * 1024
/** Everybody's device has every face in memory. */
const longestPictureSide = 1024

export const profile: Subject = {
  start: goOnRemoving,

  actions: {
    save_profile: save,
    upload_avatar: keepPicture,
    delete_self_account(site, { caller, fields }) {
      if (!flag(fields, 'confirm_delete')) throw new Refusal('confirm_required')
      if (isCoreMember(caller.name)) throw new Refusal('core_locked')
      removeMember(site, caller.id)
      return {}
    },
  },
}

/** The login name stays as it is, whatever the shown one becomes. */
function save({ db, hub }: Site, { caller, fields }: Request): Answer {
  // In another tab somebody else may have signed in since the page was opened.
  if (has(fields, 'old_name') && nameKey(text(fields, 'old_name')) !== nameKey(caller.name)) {
    throw new Refusal('account_changed')
  }
  const before = db.get('SELECT display_name, email, bubble_color FROM members WHERE id = ?', caller.id)!
  const name = oneLine(text(fields, 'name', 200), 200)
  const isRenamed = name !== oneLine(before.display_name, 200)
  if (isRenamed) requireName(db, caller, name)
  const email = Object.hasOwn(fields, 'email') ? text(fields, 'email').trim() : before.email
  if (email !== before.email && !isAddress(email)) throw new Refusal('bad_email')
  const colour = text(fields, 'color')
  const isColour = colour !== '' && kvdQxNormalizeBubbleColorKey(colour) === colour
  noteChangeForOthers(caller.id)
  db.write(() => {
    db.run(
      'UPDATE members SET display_name = ?, email = ?, bubble_color = ? WHERE id = ?',
      name,
      email,
      isColour ? colour : before.bubble_color,
      caller.id,
    )
    hub.announceToAll()
  })
  return { me: caller.name, me_display_name: name, my_email: email, renamed: isRenamed ? 1 : 0 }
}

/** Emoji may consist of several signs, some of which can't be seen. */
const allowed = /^[\p{L}\p{N} .\-\p{Extended_Pictographic}\p{EMod}\p{RI}\p{Join_C}\p{VS}]{2,40}$/u
const visible = /[\p{L}\p{N}\p{Extended_Pictographic}\p{RI}]/u

/** Nobody may pass for somebody else, or for the site. */
function requireName(db: Site['db'], caller: Caller, name: string): void {
  if (!allowed.test(name) || !visible.test(name) || mixesAlphabets(name)) throw new Refusal('bad_display_name')
  const look = lookOf(name)
  const others = allMembers(db).filter(({ id }) => id !== caller.id)
  const isTaken = others.some((other) => [other.name, other.display_name].some((known) => lookOf(known) === look))
  if (isTaken || isReservedFor(caller.name, name)) throw new Refusal('display_name_taken')
}

/** None is one too. Signs that mean more than themselves to a mail program, such as lists and pipes, are in none. */
export const isAddress = (email: string): boolean =>
  email === '' || (email.length < 255 && /^[\p{L}\p{N}._+'&%=~-]+@[\p{L}\p{N}.-]+\.[\p{L}\p{N}-]+$/u.test(email))

/** A new picture has a new name, so that nobody goes on seeing the old one. */
function keepPicture({ db, hub, settings }: Site, { caller, files }: Request): Answer {
  const file = files.find(({ field }) => field === 'avatar')
  if (!file) throw new Refusal('bad_request')
  if (file.size > largestPictureBytes)
    throw new Refusal('file_too_big', { detail: 'A kép túl nagy. Válassz kisebbet.' })
  const type = fileTypeOf(file)
  const { width, height } = sizeOfFile('jpg', file.path)
  if (type?.extension !== 'jpg' || !width || !height)
    throw new Refusal('bad_type', { detail: 'Ebből a képből nem lehet profilkép. Válassz másikat.' })
  if (type.mime === costlyPicture || Math.max(width, height) > longestPictureSide) {
    throw new Refusal('file_too_big', { detail: 'A kép túl nagy. Válassz kisebbet.' })
  }
  // Every device loads the picture, too.
  noteChangeForOthers(caller.id, { weight: 5 })
  const name = `${randomBytes(16).toString('hex')}.jpg`
  renameSync(file.path, join(settings.avatarFolder, name))
  const before = db.get('SELECT avatar FROM members WHERE id = ?', caller.id)?.avatar
  db.write(() => {
    db.run('UPDATE members SET avatar = ? WHERE id = ?', name, caller.id)
    db.afterWrite(() => before && rmSync(join(settings.avatarFolder, before), { force: true }))
    hub.announceToAll()
  })
  return {}
}
