/**
 * The gifts that the server adds, and which ones the member may send. Several answers carry both; the catalogue comes
 * only where it has changed, and is asked for when an answer names one that is not here yet.
 */
import { chat, me } from '../core/chat.ts'
import { followers } from '../core/followers.ts'
import type { ApiResult, State } from '../core/records.ts'
import { isRecord } from '../core/text.ts'
import { api, onAnswer } from '../core/wire/transport.ts'
import { KVD_QXCHAT_GIFTS, kvdQxServerGiftsV1, type Gift, type GiftSprite } from './gift-messages.ts'

type GiftFields = Partial<Pick<State, 'gift_allowed_ids' | 'gift_catalog' | 'gift_catalog_version'>>

export const giftFolder = 'assets/gifts/'
const imageName = /^[a-z0-9][\w.-]{0,95}\.(png|webp|jpe?g|gif)$/i
const soundName = /^[a-z0-9][\w.-]{0,95}\.(wav|mp3)$/i
/** A sound that began later would go on after the gift. */
const latestSound = 0.75

/** Version of the catalogue that was taken last. */
let kvdQxGiftCatalogVersionV1 = ''
let request: { account: string; done: Promise<void> } | undefined
/** What the followers have heard of. */
let told = ''

const changes = followers()
/** Follows every change of what there is to send. */
export const onGiftsChanged = changes.add

export const tellGiftsChanged = changes.tell

export function installGiftCatalogue(): void {
  onAnswer(({ name }) => {
    const account = me()
    const version = kvdQxGiftCatalogVersionV1
    return (answer) => {
      if (answer.err === 'forbidden_gift') return kvdQxSyncGiftPermissionsV1(answer)
      const carriesGifts = answer.ok && (name === 'messages' || name === 'presence_overview')
      const isCurrent = account === me() && version === kvdQxGiftCatalogVersionV1
      return carriesGifts && isCurrent ? kvdQxSyncGiftPermissionsV1(answer) : undefined
    }
  })
}

/** Takes what an answer says of gifts; one that names no gifts at all says nothing. */
export function kvdQxSyncGiftPermissionsV1(answer: GiftFields | ApiResult): void {
  const { gift_allowed_ids: allowed, gift_catalog_version: version } = answer as GiftFields
  if (!chat.state || !Array.isArray(allowed)) return
  kvdQxApplyGiftCatalogV1(answer)
  if (version && version !== kvdQxGiftCatalogVersionV1) void kvdQxRefreshGiftCatalogV1()
  // Requests for messages name the catalogue that is here.
  chat.state.gift_catalog_version = kvdQxGiftCatalogVersionV1
  chat.state.gift_allowed_ids = allowed
  const now = [kvdQxGiftCatalogVersionV1, ...allowed].join()
  if (now === told) return
  told = now
  tellGiftsChanged()
}

/** Gifts that a later catalogue lacks stay known: they stand in old messages. */
function kvdQxApplyGiftCatalogV1(answer: GiftFields | ApiResult): void {
  const { gift_catalog: catalogue, gift_catalog_version } = answer as GiftFields
  const version = String(gift_catalog_version ?? '')
  if (!/^[0-9a-f]{16}$/.test(version) || version === kvdQxGiftCatalogVersionV1 || !isRecord(catalogue)) return
  for (const [id, item] of Object.entries(catalogue)) {
    if (!/^[a-z][a-z0-9_-]{0,35}$/.test(id) || !isRecord(item) || KVD_QXCHAT_GIFTS.has(id)) continue
    kvdQxServerGiftsV1.set(id, giftOf(id, item, version))
  }
  kvdQxGiftCatalogVersionV1 = version
}

function giftOf(id: string, item: Record<string, unknown>, version: string): Gift {
  const address = (file: unknown, allowed: RegExp): string =>
    typeof file === 'string' && allowed.test(file) ? `${giftFolder}${file}?v=${version}` : ''
  const sound = isRecord(item.sound) ? item.sound : {}
  const sprite = isRecord(item.sprite) ? item.sprite : {}
  const soundUrl = address(sound.file, soundName)
  const sheet = address(sprite.file, imageName)
  const { at } = sound
  const isInTime = typeof at === 'number' && at >= 0 && at <= latestSound
  return {
    id,
    token: `[[gift:${id}]]`,
    name: String(item.name ?? ''),
    acc: String(item.acc ?? ''),
    icon: String(item.icon || '🎁'),
    preview: address(item.preview, imageName),
    sound: soundUrl && isInTime ? { url: soundUrl, at } : null,
    sprite: sheet ? ({ ...sprite, url: sheet } as unknown as GiftSprite) : null,
  }
}

/** One question at a time for each account; its failure is made up for by the next occasion. */
export async function kvdQxRefreshGiftCatalogV1(): Promise<void> {
  const account = me()
  if (!account) return
  if (request?.account === account) return request.done
  const asked = { account, done: Promise.resolve() }
  request = asked
  asked.done = api('gift_catalog', {}, 'GET').then((answer) => {
    if (answer.ok && request === asked && me() === account) kvdQxSyncGiftPermissionsV1(answer)
    if (request === asked) request = undefined
  })
  return asked.done
}
