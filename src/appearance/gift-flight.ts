/**
 * A gift's moment: it rises over the whole page, sways, is drunk or eaten on the way, and fades. It takes no presses
 * and ends by itself, and a newer gift takes its place. The browser moves everything by itself, without a script
 * between the frames; what happens within a gift (a drink that sinks, chips that go) stands in the style sheet.
 */
import { chat, me } from '../core/chat.ts'
import { wait } from '../core/clock.ts'
import { followers } from '../core/followers.ts'
import { guardAsync } from '../core/guard.ts'
import { doors } from '../core/later.ts'
import { inHomeMode, publish, qxPageVisible } from '../core/page.ts'
import { build, html, noMarkup, raw, type Markup } from '../core/text.ts'
import { isDrawn, kvdQxGiftAssetSrc, kvdQxPhotoGiftV1, photoAddress, photoHtml, type PhotoGift } from './gift-art.ts'
import { quickGift } from './gift-choice.ts'
import { kvdQxGiftById, kvdQxParseGift, type Gift, type GiftSprite } from './gift-messages.ts'

export const flightMs = 5600
/** Two of the same within this time are one. */
const repeatMs = 260
const pictureLimitMs = 6000
const spriteLimitMs = 5000
const frameCount = 80

/** What flies, and after which share of the flight it fades. */
interface Flyer {
  look: Markup
  fades: number
}

const starts = followers<[gift: Gift, overlay: Element]>()
/** Follows every start of a flight. */
export const onGiftFlight = starts.add

export function installGiftFlights(): void {
  Object.assign(doors, { kvdQxPlayBeerGift, preloadGift })
  const gift = quickGift()
  if (gift) preloadGift(gift)
  publish('kvdQxPlayBeerGift', kvdQxPlayBeerGift)
  publish('kvdQxGiftTest', (id = 'beer') => kvdQxPlayBeerGift(me(), `test:${Date.now()}:${id}`, id))
  publish('kvdQxBeerTest', () => kvdQxPlayBeerGift(me(), `test:${Date.now()}`, 'beer'))
}

let last = { key: '', at: 0 }

/** Shows a gift, named by its id or by a message's body, once its picture is there. `key` tells one play from others. */
export async function kvdQxPlayBeerGift(sender: string, key: string, giftId: string): Promise<void> {
  const gift = kvdQxGiftById(giftId) ?? kvdQxParseGift(giftId) ?? kvdQxGiftById('beer')!
  const { current } = chat
  const account = me()
  const flyer = await guardAsync(() => flyerOf(gift), iconFlyer(gift))
  const isSame = chat.current === current && me() === account
  if (!isSame || !qxPageVisible() || inHomeMode()) return
  const play = { key: key || sender || 'beer', at: Date.now() }
  if (play.key === last.key && play.at - last.at < repeatMs) return
  last = play
  fly(gift, flyer)
}

function fly(gift: Gift, { look, fades }: Flyer): void {
  for (const older of document.querySelectorAll('[data-kvd-beer-overlay]')) older.remove()
  const overlay = build(
    html`<div data-kvd-beer-overlay="v102" aria-hidden="true"><div data-kvd-beer-flyer="v102">${look}</div></div>`,
  )
  const flyer = overlay.firstElementChild as HTMLElement
  const keyboard = Math.max(0, Math.round(innerHeight - (visualViewport?.height ?? innerHeight)))
  flyer.style.setProperty('--keyboard', `${keyboard}px`)
  document.body.append(overlay)
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches
  flyer.animate(isStill ? appearing(keyboard) : rising(keyboard, fades), { duration: flightMs, fill: 'forwards' })
  if (gift.sprite) showFrames(overlay, gift.sprite)
  setTimeout(() => overlay.remove(), flightMs)
  starts.tell(gift, overlay)
}

/** The way up in px: most of what can be seen above the keyboard. */
function riseAbove(keyboard: number): number {
  const free = innerHeight - keyboard - 18 - 0.14 * innerHeight
  return Math.round(Math.min(0.74 * innerHeight, Math.max(260, free)))
}

function rising(keyboard: number, fades: number): Keyframe[] {
  const rise = riseAbove(keyboard)
  return Array.from({ length: frameCount + 1 }, (_, frame) => {
    const p = frame / frameCount
    const up = rise * (1 - (1 - p) ** 3)
    const sway = 18 * Math.sin(4.4 * Math.PI * p)
    const tilt = 11 * Math.sin(5.5 * Math.PI * p)
    const size = 1.02 + 0.2 * Math.sin(Math.PI * p)
    const opacity = Math.min(1, (1 - p) / (1 - fades)) ** 2
    return { transform: `translate3d(${sway}px, ${-up}px, 0) rotate(${tilt}deg) scale(${size})`, opacity }
  })
}

/** For members who want nothing to move. */
function appearing(keyboard: number): Keyframe[] {
  const transform = `translateY(${-riseAbove(keyboard) / 2}px)`
  const at = (offset: number, opacity: number): Keyframe => ({ transform, offset, opacity })
  return [at(0, 0), at(0.05, 1), at(0.45, 1), at(0.55, 0), at(1, 0)]
}

/** The sheet of frames jumps behind its window. */
function showFrames(overlay: Element, { columns, rows, frame_ends: ends }: GiftSprite): void {
  const sheet = overlay.querySelector('.giftSprite > img')
  if (!sheet) return
  const frames = [0, ...ends].map((offset, frame): Keyframe => {
    const [x, y] = [frame % columns, Math.floor(frame / columns)]
    return { transform: `translate(${(-100 * x) / columns}%, ${(-100 * y) / rows}%)`, offset, easing: 'step-end' }
  })
  sheet.animate([...frames, { ...frames.at(-1), offset: 1 }], { duration: flightMs, fill: 'forwards' })
}

async function flyerOf(gift: Gift): Promise<Flyer> {
  const { id, sprite } = gift
  const photo = kvdQxPhotoGiftV1(id)
  if (photo && (await kvdQxPreloadPhotoGiftV1(photo))) return { look: drainingPhoto(photo), fades: 0.86 }
  const drawn = drawnFlyers.get(id)
  if (drawn) return drawn
  const fries = id === 'fries' && (await artOf(id))
  if (fries) return { look: html`<div class="giftFries">${raw(fries)}</div>`, fades: 0.74 }
  if (sprite && isComplete(sprite) && (await isLoaded(sprite.url, spriteLimitMs))) {
    return { look: spriteWindow(sprite), fades: 0.46 }
  }
  const source = kvdQxGiftAssetSrc(id)
  if (!source || !(await isLoaded(source, pictureLimitMs))) return iconFlyer(gift)
  return {
    look: html`<img src="${source}" alt="" class="${isDrawn(id) ? 'giftDrawing' : 'giftPicture'}" />`,
    fades: 0.46,
  }
}

const iconFlyer = ({ icon }: Gift): Flyer => ({ look: html`<span class="giftIcon">${icon}</span>`, fades: 0.46 })

const loads = new Map<string, Promise<boolean>>()

/** Settles when a picture can be drawn without a delay. One that failed is loaded anew next time. */
function isLoaded(address: string, limitMs: number): Promise<boolean> {
  const load = async (): Promise<boolean> => {
    const picture = new Image()
    picture.src = address
    const arrived = picture.decode().then(
      () => true,
      () => false,
    )
    if (await Promise.race([arrived, wait(limitMs)])) return true
    picture.src = ''
    loads.delete(address)
    return false
  }
  const known = loads.get(address) ?? load()
  loads.set(address, known)
  return known
}

/** A gift that may be sent at any moment has what its flight needs. */
function preloadGift({ id }: Pick<Gift, 'id'>): void {
  const photo = kvdQxPhotoGiftV1(id)
  if (photo) void kvdQxPreloadPhotoGiftV1(photo)
}

async function kvdQxPreloadPhotoGiftV1(photo: PhotoGift): Promise<boolean> {
  const sides = (['original.jpg', 'empty.png'] as const).map((side) => photoAddress(photo, side))
  return (await Promise.all(sides.map((side) => isLoaded(side, pictureLimitMs)))).every(Boolean)
}

/** The full glass is seen through a window that sinks over the empty one. */
function drainingPhoto(photo: PhotoGift): Markup {
  const { crop, top, bottom, print } = photo
  const share = (y: number): string => `${((100 * (y - crop[1])) / crop[3]).toFixed(1)}%`
  const style = `--top:${share(top)};--bottom:${share(bottom)};aspect-ratio:${crop[2]}/${crop[3]}`
  return html`<div class="giftPhoto ${photo.base}" style="${style}">
    ${photoHtml(photo, 'empty.png')}
    <div class="drink">${photoHtml(photo)}</div>
    ${print ? photoHtml(photo, 'original.jpg', print) : noMarkup}
  </div>`
}

const isComplete = ({ size, columns, rows, frame_ends: ends }: Partial<GiftSprite>): boolean =>
  [size, columns, rows].every((count) => Number(count) > 0) &&
  Array.isArray(ends) &&
  ends.every((end, at) => typeof end === 'number' && end >= (ends[at - 1] ?? 0) && end <= 1)

const spriteWindow = ({ url, size, columns, rows }: GiftSprite): Markup =>
  html`<div class="giftSprite" style="width:${size}px;height:${size}px">
    <img src="${url}" alt="" style="width:${columns * size}px;height:${rows * size}px" />
  </div>`

/** A drawing whose parts move has to be part of the page. '' when it doesn't come. */
const artOf = (id: string): Promise<string> =>
  fetch(kvdQxGiftAssetSrc(id)).then(
    (answer) => (answer.ok ? answer.text() : ''),
    () => '',
  )

const parts = (...names: string[]): Markup => html`${names.map((name) => html`<i class="${name}"></i>`)}`

const drink = (kind: string): Markup =>
  html`<div class="giftDrink ${kind}">
    ${parts('straw')}
    <div class="glass">
      <div class="liquid">${parts('wave', 'bubble', 'bubble', 'bubble')}</div>
      ${parts('ice', 'ice', 'shine')}
    </div>
    ${parts('garnish')}
  </div>`

/** Drawn by the style sheet. Those that have photos, too, fly like this when the photos don't come. */
const drawnFlyers = new Map<string, Flyer>([
  ['beer', { look: html`<div class="giftMug">${parts('fill', 'handle', 'glass', 'foam')}</div>`, fades: 0.46 }],
  ['whiskey', { look: drink('whiskey'), fades: 0.72 }],
  ['lemonade', { look: drink('lemonade'), fades: 0.72 }],
  ['vimo', { look: drink('vimo'), fades: 0.58 }],
  ['vodkaorange', { look: drink('vodkaorange'), fades: 0.58 }],
  [
    'sackshit',
    {
      look: html`<div class="giftSack">${parts('bit', 'bit', 'bit', 'bit', 'bag', 'mouth', 'tie')}</div>`,
      fades: 0.46,
    },
  ],
])
