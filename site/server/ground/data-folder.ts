/** The folder that holds everything: nobody else on the machine may look into it, and the site must be able to write. */
import {
  accessSync,
  chmodSync,
  constants,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { report } from './report.ts'
import { type Settings, WrongSetting } from './settings.ts'

const openToOthers = 0o077
/** Of folders that everybody shares, such as /tmp. */
const sticky = 0o1000
/** Lies in the folder when that is a disk of its own, and belongs to the system. */
const ofDisk = 'lost+found'

export function openDataFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true })
    const names = readdirSync(folder).filter((name) => name !== ofDisk)
    for (const name of ['', ...names]) accessSync(join(folder, name), constants.R_OK | constants.W_OK)
  } catch (failure) {
    const { code, path } = failure as NodeJS.ErrnoException
    throw new WrongSetting(`Az adatmappa nem használható: ${path} (${code}). A chat csak ott indul el, ahol írhat.`)
  }
  const { mode } = statSync(folder)
  if (!(mode & openToOthers) || mode & sticky) return
  try {
    chmodSync(folder, 0o700)
  } catch {
    report(`Az adatmappába mások is belátnak: ${folder}`)
  }
}

/** Call it once the data is ours: whatever a crash has cut off goes, and may be what has filled the disk. */
export function openFileFolders(settings: Settings): void {
  const { dataFolder, uploadFolder, thumbFolder, previewFolder, avatarFolder, stickerFolder, temporaryFolder } =
    settings
  const folders = [uploadFolder, thumbFolder, previewFolder, avatarFolder, stickerFolder, temporaryFolder]
  for (const folder of folders) mkdirSync(folder, { recursive: true })
  const left = readdirSync(temporaryFolder).map((name) => join(temporaryFolder, name))
  for (const path of [...left, join(dataFolder, 'restoring')]) rmSync(path, { recursive: true, force: true })

  const disk = statSync(temporaryFolder).dev
  const elsewhere = folders.filter((folder) => statSync(folder).dev !== disk)
  if (elsewhere.length) {
    report(`Az adatmappa csak egészben lehet egy másik lemezen. Ide nem kerülhet fájl: ${elsewhere.join(', ')}`)
  }
}

/** What the file holds, made at the first start. An empty one is what a full disk or a power cut has left of it. */
export function madeOnce(file: string, make: () => string | Buffer): Buffer {
  if (!statSync(file, { throwIfNoEntry: false })?.size) {
    writeFileSync(`${file}.new`, make(), { mode: 0o600, flush: true })
    renameSync(`${file}.new`, file)
  }
  return readFileSync(file)
}
