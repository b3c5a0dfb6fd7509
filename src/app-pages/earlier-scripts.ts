/**
 * Client scripts of earlier releases that must not go on running on phones: the SHA-256 of each `app.js`, in lower-case
 * hexadecimal characters. The updater replaces exactly these.
 */
export const earlierScripts: readonly string[] = []
