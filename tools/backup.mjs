// `npm run backup` copies the site's data into a dated folder, while members go on writing: backups/ or the one named as
// argument. `npm run restore -- <copy>` puts such a copy back. Each copy is whole, but takes room only for what is new.
import {
  accessSync,
  chownSync,
  constants,
  copyFileSync,
  existsSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs'
import { dirname, join, resolve, sep } from 'node:path'
import { ensurePackages, root } from './setup.mjs'

// After an upgrade they are for the site to install: it could not replace those of root the next time.
if (!existsSync(join(root, 'node_modules/libsql'))) ensurePackages()
const { default: Libsql } = await import('libsql')

const dataFolder = resolve(root, process.env.CHAT_DATA || 'data')
const nameAt = (time) => new Date(time).toLocaleString('sv-SE').replace(' ', '_').replaceAll(':', '-')
const now = nameAt(Date.now())
/** No copy takes so long: what is unfinished after it was ended. */
const longestCopyMs = 12 * 3_600_000
/** Of this run of the server, of the disk, and what a restored copy has replaced. */
const passing = /^(chat\.db.*|server\.lock|temporary|lost\+found|restoring|replaced-.*)$/

/** For whoever runs the command, without the place in the program. */
class Problem extends Error {}

process.umask(0o077)
const [first, second] = process.argv.slice(2)
try {
  if (first === '--restore') restore(second)
  else backup(resolve(first ?? join(root, 'backups')))
} catch (failure) {
  console.error(failure instanceof Problem ? failure.message : failure)
  process.exit(1)
}

function backup(folder) {
  if (!existsSync(join(dataFolder, 'chat.db'))) throw new Problem(`Itt nincs mit menteni: ${dataFolder}`)
  if ((folder + sep).startsWith(dataFolder + sep)) {
    throw new Problem(`A mentés az adatmappával együtt veszne el: ${folder}. Válassz neki másik helyet.`)
  }
  const owner = statSync(dataFolder)
  makeFolder(folder, owner)
  const names = readdirSync(folder)
  for (const name of names) {
    const isLeft = name.endsWith('-unfinished') && name < nameAt(Date.now() - longestCopyMs)
    if (isLeft) rmSync(join(folder, name), { recursive: true, force: true })
  }
  const last = names
    .filter((name) => /^\d{4}-\d\d-\d\d_[\d-]+$/.test(name))
    .sort()
    .at(-1)
  const copy = join(folder, now)
  const unfinished = `${copy}-unfinished`
  const options = { owner, last: last && join(folder, last) }
  try {
    // Files are there before a message names them, and go after it: so both before and after the database.
    copyFiles(dataFolder, unfinished, options)
    copyDatabase(join(dataFolder, 'chat.db'), join(unfinished, 'chat.db'), options)
    copyFiles(dataFolder, unfinished, options)
    renameSync(unfinished, copy)
  } catch (failure) {
    rmSync(unfinished, { recursive: true, force: true })
    throw failure
  }
  console.log(`Kész a mentés, ellenőrizve: ${copy}`)
}

function restore(copy) {
  requireCopy(copy)
  mkdirSync(dataFolder, { recursive: true })
  const lock = lockData()
  // Root may have made the folder a moment ago, on a new machine.
  const owner = statSync(statSync(dataFolder).uid === 0 ? copy : dataFolder)
  for (const path of [dataFolder, join(dataFolder, 'server.lock')]) own(path, owner)
  const [restoring, replaced] = ['restoring', `replaced-${now}`].map((name) => join(dataFolder, name))
  rmSync(restoring, { recursive: true, force: true })
  try {
    copyFiles(copy, restoring, { owner })
    copyDatabase(join(copy, 'chat.db'), join(restoring, 'chat.db'), { owner })
    makeFolder(replaced, owner)
  } catch (failure) {
    // The disk may be full: the site could not write any more.
    rmSync(restoring, { recursive: true, force: true })
    throw failure
  }
  // Whoever wants to end it now gets all of it: half of each would be worse.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {})
  const stays = /^(server\.lock|lost\+found|restoring|replaced-.*)$/
  for (const name of readdirSync(dataFolder)) {
    if (!stays.test(name)) renameSync(join(dataFolder, name), join(replaced, name))
  }
  for (const name of readdirSync(restoring)) renameSync(join(restoring, name), join(dataFolder, name))
  rmSync(restoring, { recursive: true })
  lock.close()
  console.log(`Visszaállítva: ${dataFolder}\nAmi eddig ott volt, és törölhető: ${replaced}`)
}

function requireCopy(copy = '') {
  try {
    accessSync(`${copy}/chat.db`, constants.R_OK)
  } catch ({ code }) {
    const reason = code === 'EACCES' ? 'Ezt a mentést csak a tulajdonosa olvashatja' : 'Ez nem mentés'
    throw new Problem(`${reason}: ${copy}`)
  }
}

/** As the server does it: they must not work on the same folder. */
function lockData() {
  const lock = new Libsql(join(dataFolder, 'server.lock'))
  try {
    for (const step of ['PRAGMA journal_mode = OFF', 'BEGIN EXCLUSIVE']) lock.exec(step)
  } catch {
    throw new Problem('Előbb állítsd le a chatet.')
  }
  return lock
}

/** A plain copy of a database in use may be broken; this one is read through afterwards. */
function copyDatabase(from, to, { owner }) {
  const db = new Libsql(from)
  db.prepare('VACUUM INTO ?').run(to)
  db.close()
  const copy = new Libsql(to)
  const [result] = copy.pragma('integrity_check')
  copy.close()
  if (result?.integrity_check !== 'ok') throw new Problem(`Az adatbázis hibás: ${from}`)
  fsyncSync(openSync(to))
  own(to, owner)
}

/** What the last copy has already is shared with it. */
function copyFiles(from, to, { owner, last }) {
  makeFolder(to, owner)
  for (const name of readdirSync(from)) {
    if (passing.test(name)) continue
    const [source, target, before] = [from, to, last ?? to].map((folder) => join(folder, name))
    if (statSync(source, { throwIfNoEntry: false })?.isDirectory())
      copyFiles(source, target, { owner, last: last && before })
    else copyFile(source, target, { owner, before })
  }
}

function copyFile(source, target, { owner, before }) {
  const file = statSync(source, { throwIfNoEntry: false })
  // Its member has deleted it a moment ago, or an earlier round has copied it.
  if (!file || isSame(file, target)) return
  if (isSame(file, before) && shares(before, target)) return
  copyFileSync(source, target, constants.COPYFILE_FICLONE)
  utimesSync(target, file.atime, file.mtime)
  own(target, owner)
}

function isSame({ size, mtimeMs }, path) {
  const other = statSync(path, { throwIfNoEntry: false })
  return other?.size === size && Math.abs(other.mtimeMs - mtimeMs) < 1000
}

/** Not every disk can have one file in two folders. */
function shares(path, target) {
  try {
    linkSync(path, target)
    return true
  } catch {
    return false
  }
}

function makeFolder(path, owner) {
  if (existsSync(path)) return
  makeFolder(dirname(path), owner)
  mkdirSync(path)
  own(path, owner)
}

/** A copy that root has made belongs to the site all the same. */
function own(path, { uid, gid }) {
  if (process.getuid?.() === 0) chownSync(path, uid, gid)
}
