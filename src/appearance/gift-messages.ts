/**
 * Gifts are messages whose whole body names one: this room knows the gifts, reads them from a body, words them, and
 * tells which ones the member may send. It stores nothing; the server's own gifts are added from outside.
 */
import { chat } from '../core/chat.ts'
import { pageGlobal } from '../core/page.ts'
import type { Message } from '../core/records.ts'
import { isRecord, trimmed, withoutAccents } from '../core/text.ts'

export interface Gift {
  id: string
  /** The message body that stands for the gift. */
  token: string
  icon: string
  name: string
  /** The name in the accusative, of which the sentences are made. */
  acc: string
  /** What its sender reads; built-in gifts only. */
  own?: string
  /** What its receiver reads; built-in gifts only. */
  other?: string
  /** Address of the picture of a gift of the server. */
  preview?: string
  sound?: { url: string; at: number } | null
  sprite?: GiftSprite | null
}

/** The frames of a moving gift, row by row in one picture. */
export interface GiftSprite {
  url: string
  /** Side of a frame as it is drawn, in px. */
  size: number
  columns: number
  rows: number
  /** Each frame but the last shows until this share of the flight. */
  frame_ends: number[]
}

/** Id, icon, name, accusative; the order is that of the gift picker. */
const builtIn = [
  ['beer', '🍺', 'Sör', 'sört'],
  ['like', '👍', 'Like', 'like jelet'],
  ['whiskey', '🥃', 'Whisky', 'whiskyt'],
  ['lemonade', '🍋', 'Limonádé', 'limonádét'],
  ['vimo', '🥤', 'Vimo', 'Vimót'],
  ['vodkaorange', '🍹', 'Vodka narancs', 'vodka narancsot'],
  ['fries', '🍟', 'Mekis krumpli', 'mekis krumplit'],
  ['frontin', '💊', 'Frontin', 'Frontint'],
  ['xanax', '💊', 'Xanax', 'Xanaxot'],
  ['sackshit', '💩', 'Zsák szar', 'zsák szart'],
  ['diaper', '🧷', 'Pelenka', 'pelenkát'],
  ['csaj', '💃', 'Retek', 'retket'],
  ['retek2', '💃', 'Retek 2', 'retek 2-t'],
  ['bika', '🐂', 'Tele a tököm', 'Tele a tököm ajándékot'],
  ['fuck', '🖕', 'Fuck', 'fuck jelet'],
] as const

const builtInGift = ([id, icon, name, acc]: (typeof builtIn)[number]): Gift => ({
  id,
  token: `[[gift:${id}]]`,
  icon,
  name,
  acc,
  own: `${acc} küldtem neki`,
  other: `${acc} küldött neked`,
})

export const KVD_QXCHAT_GIFTS: ReadonlyMap<string, Gift> = new Map(builtIn.map((row) => [row[0], builtInGift(row)]))

/** The gifts that the server's catalogue adds. */
export const kvdQxServerGiftsV1 = new Map<string, Gift>()

/** The body sent for the beer gift, in place of its token. */
export const KVD_QXCHAT_BEER_BODY = '🍺'
const clinkingBeers = '🍻'

const aliases = new Map(
  Object.entries({
    vimo: ['boroskola'],
    csaj: ['retek'],
    retek2: ['retek_2', 'retek-2'],
    bika: ['bikas', 'bika_gift', 'bull'],
    fries: ['krumpli', 'mekis', 'mekiskrumpli', 'mekis_krumpli', 'mcdonalds', 'mcdonalds_fries'],
    frontin: ['frontint', 'fr'],
    xanax: ['xanaxot', 'xani', 'x'],
  }).flatMap(([id, words]) => words.map((word) => [word, id] as const)),
)

export function kvdQxGiftById(id: unknown): Gift | null {
  const word = trimmed(id).toLowerCase()
  const wanted = aliases.get(word) ?? word
  return kvdQxServerGiftsV1.get(wanted) ?? KVD_QXCHAT_GIFTS.get(wanted) ?? null
}

/** The gift that a message body stands for; null when it is a text like any other. */
export function kvdQxParseGift(body: unknown): Gift | null {
  const text = trimmed(String(body ?? '').replaceAll('\uFE0F', ''))
  if (text === KVD_QXCHAT_BEER_BODY || text === clinkingBeers) return kvdQxGiftById('beer')
  const id = /^\[\[gift:([a-z0-9_-]+)\]\]$/i.exec(text)?.[1]
  return id ? kvdQxGiftById(id) : null
}

export const kvdQxIsGiftBody = (body: unknown): boolean => kvdQxParseGift(body) !== null

/** The sentence of a gift or of a body, "" when it is none. */
export function kvdQxGiftLabel(giftOrBody: Gift | string | null | undefined, mine: boolean): string {
  const gift = isRecord(giftOrBody) && giftOrBody.id ? (giftOrBody as unknown as Gift) : kvdQxParseGift(giftOrBody)
  if (!gift) return ''
  return mine ? gift.own || `${gift.acc} küldtem neki` : gift.other || `${gift.acc} küldött neked`
}

/** What the list says of a conversation that ends with a gift, "" when it ends otherwise. */
export function kvdQxGiftThreadSubtitle(last: Message | null | undefined, own: boolean): string {
  const gift = kvdQxParseGift(last?.body)
  if (!gift) return ''
  if (own) return `Te ${gift.icon} ${gift.acc} küldtél`
  return `${trimmed(last?.sender) || 'Valaki'} ${gift.icon} ${gift.other || `${gift.acc} küldött`}`
}

const restricted = ['csaj', 'retek2', 'bika']
const owners = ['halvo', 'tazel']

/** Whether the member may send a gift: the server's list decides, without one the owners may send more. */
export function kvdQxCanUseGiftV413(id: unknown): boolean {
  const gift = kvdQxGiftById(id)
  if (!gift) return false
  const allowed = chat.state?.gift_allowed_ids
  return Array.isArray(allowed) ? allowed.includes(gift.id) : isGrantedTo(currentMember(), gift.id)
}

/** The rule for whom nobody has decided otherwise. */
export const isGrantedTo = (member: string, id: string): boolean =>
  !restricted.includes(id) || owners.includes(withoutAccents(member.toLowerCase()))

const currentMember = (): string => trimmed(chat.state?.me || pageGlobal<string>('KVD_QXCHAT_ME'))
