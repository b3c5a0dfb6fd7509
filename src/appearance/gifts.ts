/** Starts what there is about gifts, before the first messages come. */
import { guardEach } from '../core/guard.ts'
import { installGiftArrivals } from './gift-arrivals.ts'
import { installGiftCatalogue } from './gift-catalogue.ts'

export const installGifts = (): void => guardEach(installGiftCatalogue, installGiftArrivals)
