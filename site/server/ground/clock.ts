/** Unix time in whole seconds, as the tables hold it. */
export const nowSeconds = (): number => Math.floor(Date.now() / 1000)
