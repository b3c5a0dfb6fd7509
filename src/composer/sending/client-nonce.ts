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

/** For files sent together: each adds its own number, and those who read the messages know them by what is common. */
export const mediaBatchNonce = (): string => `media_batch_${sometime()}${something()}`

/** For a queued item that came without one. */
export const kvdQxOfflineMakeTempId = (): string => `off_${sometime()}_${something()}`
