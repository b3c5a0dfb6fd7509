/** Uploads on the disk. Each belongs to one message or story and goes with it. */
import { renameSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { reportFailure } from '../ground/report.ts'
import type { Site } from '../ground/site.ts'
import type { Upload } from '../ground/subject.ts'
import { fileTypeOf } from './file-types.ts'

/** One of full size at the best quality is about half of it. */
const largestStillBytes = 4 * 1024 * 1024

/** What a film looks like before it plays; without one, members see a sign in its place. */
export function keepStill({ settings }: Pick<Site, 'settings'>, still: Upload, film: string): void {
  if (still.size > largestStillBytes || fileTypeOf(still)?.mime !== 'image/jpeg') return
  renameSync(still.path, join(settings.thumbFolder, `${film}.jpg`))
}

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
