/** Where photos wait on the device. The page may end at any time; what is stored here is sent by the next one. */
import { photoDatabase, type PhotoOutboxJob } from '../../../src/composer/media/image-runtime.ts'
import { endOf, type DatabaseLayout, withDatabase } from '../../../src/core/database.ts'
import { fileOf, storeFile, type StoredContent } from '../../../src/core/device/stored-file.ts'

/** A waiting photo with the account that it belongs to. */
type StoredPhoto = Omit<PhotoOutboxJob, 'preview' | 'soundIntent' | 'storageUnavailable'> & { scope: string }

const store = 'photos'
const layout: DatabaseLayout = {
  name: photoDatabase,
  version: 1,
  openMs: 8000,
  upgrade(database) {
    database.createObjectStore(store, { keyPath: 'id' })
    // Nothing is in there: it only tells this database from the next one.
    database.createObjectStore(`since ${Date.now()}`)
  },
}

/** The database that this page came upon last. */
let known = ''
let onLost = (): void => {}

/**
 * Browsers throw a damaged database away, under open pages, too. `step` runs when this page comes upon another one,
 * whichever tab has made that.
 */
export const onPhotosLost = (step: () => void): void => void (onLost = step)

/** All of them fail when the device refuses. */
export const storePhoto = (photo: StoredPhoto): Promise<void> =>
  storeFile(photo.file, (file) => inStore((photos) => photos.put({ ...photo, file })))
export const forgetPhoto = (id: string): Promise<unknown> => inStore((photos) => photos.delete(id))
export const storedPhotos = async (): Promise<StoredPhoto[]> => {
  const photos = await inStore<(StoredPhoto & { file: StoredContent })[]>((all) => all.getAll())
  return photos.map((photo) => ({ ...photo, file: fileOf(photo.file) }))
}

/** Whether another tab has taken it out. What went with its database has not been. */
export async function isTakenOut(id: string): Promise<boolean> {
  const database = known
  const isGone = !(await inStore((photos) => photos.count(id)))
  return isGone && database === known
}

function inStore<T>(work: (photos: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  return withDatabase(layout, async (database) => {
    meet([...database.objectStoreNames].join())
    const transaction = database.transaction(store, 'readwrite')
    const request = work(transaction.objectStore(store))
    await endOf(transaction)
    return request.result
  })
}

function meet(database: string): void {
  const isOther = known !== '' && database !== known
  known = database
  if (isOther) onLost()
}
