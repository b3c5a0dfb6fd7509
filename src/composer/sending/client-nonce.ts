/**
 * The name that this device gives a message before the server knows it. Row, queued item and every attempt carry the
 * same one, and the server stores a message once for each: that is why sending again is always safe.
 */

const accepted = /^[A-Za-z0-9_.:-]{1,96}$/

export const isClientNonce = (value: unknown): value is string => typeof value === 'string' && accepted.test(value)

const sometime = (): string => Date.now().toString(36)
const something = (): string => Math.floor(Math.random() * 1_000_000).toString(36)

/** For a text. */
export const textNonce = (): string => `c${sometime()}${something()}`

/**
 * For files sent together, in their order. Those who read the messages know them by what is common, but the first one
 * doesn't tell them what the next will be called.
 */
export function mediaBatchNonces(count: number): string[] {
  const batch = `media_batch_${sometime()}${something()}`
  const secrets = crypto.getRandomValues(new Uint32Array(count))
  return [...secrets].map((secret, at) => `${batch}_${at}${String(secret).padStart(10, '0')}`)
}

/** For a queued item that came without one. */
export const kvdQxOfflineMakeTempId = (): string => `off_${sometime()}_${something()}`
