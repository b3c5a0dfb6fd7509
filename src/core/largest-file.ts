/**
 * The largest file that members can send or share: the server refuses more, and the client says so beforehand. A proxy
 * before the site has a limit of its own.
 */
export const largestFileBytes = 50 * 1024 * 1024

/** As members read it. */
export const largestFile = `${largestFileBytes / 1024 / 1024} MB`
