/** Where photos wait on the device. The page may end at any time; what is stored here is sent by the next one. */
import { photoDatabase, type PhotoOutboxJob } from '../../../src/composer/media/image-runtime.ts'
import { fileOf, storeFile, type StoredContent } from '../../../src/core/device/stored-file.ts'

/** A waiting photo with the account that it belongs to. */
export type StoredPhoto = Omit<PhotoOutboxJob, 'preview' | 'soundIntent' | 'storageUnavailable'> & { scope: string }

const store = 'photos'
const openMs = 8000

/** All of them fail when the device refuses. */
export const storePhoto = (photo: StoredPhoto): Promise<void> =>
  storeFile(photo.file, (file) => inStore((photos) => photos.put({ ...photo, file })))
export const forgetPhoto = (id: string): Promise<unknown> => inStore((photos) => photos.delete(id))
export const isStored = async (id: string): Promise<boolean> => (await inStore((photos) => photos.count(id))) > 0
export const storedPhotos = async (): Promise<StoredPhoto[]> => {
  const photos = await inStore<(StoredPhoto & { file: StoredContent })[]>((all) => all.getAll())
  return photos.map((photo) => ({ ...photo, file: fileOf(photo.file) }))
}

async function inStore<T>(work: (photos: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const database = await open()
  try {
    return await new Promise((resolve, reject) => {
      const transaction = database.transaction(store, 'readwrite')
      const request = work(transaction.objectStore(store))
      transaction.oncomplete = () => resolve(request.result)
      transaction.onerror = transaction.onabort = () => reject(transaction.error ?? request.error)
    })
  } finally {
    database.close()
  }
}

/** Photos are few and far between: no connection is kept, which could hold up whoever clears the device. */
function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(photoDatabase, 1)
    const limit = setTimeout(reject, openMs, new Error('The photo store does not open'))
    request.onupgradeneeded = () => request.result.createObjectStore(store, { keyPath: 'id' })
    request.onsuccess = () => {
      clearTimeout(limit)
      resolve(request.result)
    }
    request.onerror = () => {
      clearTimeout(limit)
      reject(request.error)
    }
  })
}
