/** Uploads on the disk. Each belongs to one message and goes with it. */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { reportFailure } from './report.ts'
import type { Site } from './subject.ts'

/** Removes the files once the surrounding write is stored. */
export function discardUploads({ db, settings }: Pick<Site, 'db' | 'settings'>, names: string[]): void {
  db.afterWrite(() => {
    for (const name of names.filter(Boolean)) {
      for (const path of [join(settings.uploadFolder, name), join(settings.thumbFolder, `${name}.jpg`)]) {
        rm(path, { force: true }).catch((failure) => reportFailure('files', failure))
      }
    }
  })
}
