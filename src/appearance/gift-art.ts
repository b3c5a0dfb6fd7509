/**
 * How a gift looks wherever it stands still: a glass cut out of a photo, a picture or a drawing, and without any of them
 * its icon. All art is files of the site that load when something shows them.
 */
import { html, type Markup } from '../core/text.ts'
import { giftFolder } from './gift-catalogue.ts'
import { kvdQxServerGiftsV1, type Gift } from './gift-messages.ts'

/** Two photos of the same glass, full and empty. All measures are px of the photos. */
export interface PhotoGift {
  base: string
  width: number
  height: number
  /** The part that is shown: x, y, width, height. */
  crop: readonly [number, number, number, number]
  /** The outline of the glass. */
  path: string
  /** Where the drink begins and ends. */
  top: number
  bottom: number
  /** What is printed on the glass stays when the drink has gone. */
  print?: string
}

const KVD_QXCHAT_PHOTO_GIFTS_V1: ReadonlyMap<string, PhotoGift> = new Map(
  Object.entries<PhotoGift>({
    beer: {
      base: 'beer',
      width: 365,
      height: 547,
      crop: [100, 28, 163, 494],
      path: 'M101.9 38A79.6 9.2 0 0 1 261.1 38C258.5 191 249.5 344.1 236.6 497.1 234.5 512.3 230 517.2 181.5 517.2 133 517.2 128.5 512.3 126.4 497.1 113.5 344.1 104.5 191 101.9 38z',
      top: 120,
      bottom: 493,
      print:
        'M181.5 214L192 237.6L217.6 240.3L198.5 257.5L203.8 282.7L181.5 269.9L159.2 282.7L164.5 257.5L145.4 240.3L171 237.6zM128 296Q181.5 320 235 296V329Q181.5 353 128 329z',
    },
    whiskey: {
      base: 'whiskey_cola',
      width: 543,
      height: 543,
      crop: [73, 32, 398, 483],
      path: 'M75.4 56.9A196.6 22.9 0 0 1 468.6 56.9C459.8 194.6 450.1 332.3 438.4 470 437.1 495.8 425.4 510.3 272 510.3 118.6 510.3 106.9 495.8 105.6 470 93.9 332.3 84.2 194.6 75.4 56.9z',
      top: 110,
      bottom: 411,
    },
    lemonade: {
      base: 'lemonade',
      width: 388,
      height: 774,
      crop: [5, 0, 378, 774],
      path: 'M7.4 23.7A186.6 21.7 0 0 1 380.6 23.7C364.9 264.4 352.2 505.2 324.2 746 320.4 754.8 311.7 768.6 194 768.6 76.3 768.6 67.6 754.8 63.8 746 35.8 505.2 23.1 264.4 7.4 23.7z',
      top: 112,
      bottom: 690,
    },
  }),
)

const pictures = new Map([
  ['csaj', 'gift_csaj.png?v=108'],
  ['retek2', 'gift_retek2.png?v=561'],
  ['bika', 'gift_bika.png?v=567'],
  ['fuck', 'gift_fuck.png?v=123'],
])

const drawings = ['like', 'vimo', 'vodkaorange', 'fries', 'frontin', 'xanax', 'sackshit', 'diaper']

export const kvdQxPhotoGiftV1 = (id: string): PhotoGift | undefined => KVD_QXCHAT_PHOTO_GIFTS_V1.get(id)

export const isDrawn = (id: string): boolean => drawings.includes(id)

/** Address of a gift's picture or drawing, '' for photos and for gifts that have only an icon. */
export function kvdQxGiftAssetSrc(id: string): string {
  const own = kvdQxServerGiftsV1.get(id)
  if (own) return own.preview ?? ''
  const file = isDrawn(id) ? `${id}.svg?v=1` : pictures.get(id)
  return file ? giftFolder + file : ''
}

export const photoAddress = ({ base }: PhotoGift, side: 'original.jpg' | 'empty.png'): string =>
  `${giftFolder}gift_${base}_${side}?v=photo-v2`

/** What lies within the outline, as large as its frame. */
export function photoHtml(
  photo: PhotoGift,
  side: 'original.jpg' | 'empty.png' = 'original.jpg',
  outline = photo.path,
): Markup {
  const { crop, width, height } = photo
  const cut = `clip-path:path('${outline}')`
  return html`<svg viewBox="${crop.join(' ')}">
    <image href="${photoAddress(photo, side)}" width="${width}" height="${height}" style="${cut}" />
  </svg>`
}

/** For a place that is hidden from assistive technology and has a size of its own. */
export function giftHtml({ id, icon }: Gift): Markup {
  const photo = kvdQxPhotoGiftV1(id)
  if (photo) return photoHtml(photo)
  const source = kvdQxGiftAssetSrc(id)
  if (!source) return html`${icon || '🎁'}`
  return html`<img src="${source}" alt="" draggable="false" ${isDrawn(id) && html`class="giftDrawing"`} />`
}
