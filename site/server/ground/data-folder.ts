/** The folder that holds everything: nobody else on the machine may look into it, and the site must be able to write. */
import { accessSync, chmodSync, constants, mkdirSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { report } from './report.ts'
import { WrongSetting } from './settings.ts'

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
