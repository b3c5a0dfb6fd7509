/** Starts what there is about gifts, before the first messages come. */
import { installGiftArrivals } from './gift-arrivals.ts'
import { installGiftCatalogue } from './gift-catalogue.ts'
import { installGiftFlights } from './gift-flight.ts'
import { installGiftPicker } from './gift-picker.ts'

export function installGifts(): void {
  installGiftCatalogue()
  installGiftArrivals()
  installGiftFlights()
  installGiftPicker()
}
